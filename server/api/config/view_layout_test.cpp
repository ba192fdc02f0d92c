/*
 * Tests which layouts are accepted, which contain unknown widgets and which are refused. The
 * helper check parses a text, looks for unknown widgets and reduces the result to a word or the
 * error's message, so that the cases are plain pairs of JSON and outcome. One test puts single
 * widgets into a fixed layout, the other passes whole documents.
 */
#include "server/api/config/view_layout.hpp"

#include <gtest/gtest.h>

namespace view_layout {
namespace {

std::string check(std::string_view text) {
  try {
    return has_unknown_widgets(parse_view_template(text)) ? "unknown" : "fine";
  } catch (const Error& error) {
    return error.message();
  }
}

// "unknown" is expected where there is one tag with text but the widget doesn't fit: "Nodes"
// differs in case, and show-wizard is missing, text or repeated.
TEST(ViewLayout, KnowsItsWidgets) {
  struct Case {
    std::string_view widget, outcome;
  } cases[] = {
      {R"({"widget-type":"nodes"})", "fine"},
      {R"({"flex":2,"remote-type":"dqz","title":null,"widget-type":"nodes"})", "fine"},
      {R"({"widget-type":"sdn","further":[1]})", "fine"},
      {R"({"widget-type":"leaderboard","leaderboard-type":"node-memory"})", "fine"},
      {R"({"widget-type":"leaderboard","leaderboard-type":"node-disk"})", "unknown"},
      {R"({"widget-type":"remotes"})", "unknown"},
      {R"({"widget-type":"remotes","show-wizard":"true"})", "unknown"},
      {R"({"widget-type":"remotes","show-wizard":true,"show-wizard":true})", "unknown"},
      {R"({"widget-type":"Nodes"})", "unknown"},
      {R"({})", "data did not match any variant of untagged enum WidgetType"},
      {R"({"widget-type":["map"]})", "data did not match any variant of untagged enum WidgetType"},
      {R"({"widget-type":"map","widget-type":"map"})", "data did not match any variant of untagged enum WidgetType"},
      {R"({"widget-type":"map","flex":"2"})", "invalid type: string \"2\", expected f64"},
  };
  for (const Case& one : cases) {
    // Doubled braces stand for single ones in fmt, and the {} between them takes the widget. The
    // empty row in front makes sure that the search goes on to the next row.
    std::string text = fmt::format(R"({{"layout":{{"layout-type":"rows","rows":[[],[{}]]}}}})", one.widget);
    // Only the beginning is compared, so a message may go on after the expected words.
    EXPECT_TRUE(check(text).starts_with(one.outcome)) << one.widget << check(text);
  }
}

TEST(ViewLayout, NeedsRows) {
  EXPECT_EQ(check(R"({"layout":{"layout-type":"rows"}, "other": 1} )"), "fine");
  // Whatever isn't "fine" will do, so the messages aren't laid down here. Null differs from a
  // missing member, and text after the closing brace is refused.
  for (std::string_view wrong :
       {"", "5", "{}", R"({"layout":{"layout-type":"grid"}})", R"({"layout":{"rows":[]}})",
        R"({"description":null,"layout":{"layout-type":"rows"}})", R"({"layout":{"layout-type":"rows","rows":null}})",
        R"({"layout":{"layout-type":"rows"}} x)", R"({"layout":{"layout-type":"rows","rows":[[5]]}})"})
    EXPECT_NE(check(wrong), "fine") << wrong;
}

}  // namespace
}  // namespace view_layout
