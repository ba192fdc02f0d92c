/*
 * Describes to the schema library how a view's layout is read from and written to JSON, and finds
 * widgets that aren't known. parse_view_template goes through the records defined below, and each
 * entry of a row through the codec of RowWidget, which leaves the widget unset if its members fit
 * no known type. has_unknown_widgets then looks for such unset ones. The specialisations come
 * first, since they must be declared before anything that would instantiate the general templates.
 */
#include "server/api/config/view_layout.hpp"

using namespace view_layout;

namespace schema {

template <>
struct describe<WidgetType> {
  // The names are matched with the alternatives of WidgetType by position, so both lists must keep
  // the same order; "map", for instance, is the eleventh in each.
  static constexpr Union tagged{"WidgetType", "widget-type",
                                std::array<EnumValueEntry, 11>{{{"nodes"},
                                                                {"guests"},
                                                                {"dqz-datastores"},
                                                                {"remotes"},
                                                                {"subscription"},
                                                                {"sdn"},
                                                                {"leaderboard"},
                                                                {"task-summary"},
                                                                {"resource-tree"},
                                                                {"node-resource-gauge"},
                                                                {"map"}}}};
};

// The widget's members stand beside those of its place in the row.
template <>
struct ValueCodec<RowWidget> {
  static constexpr Schema schema(std::string_view description) {
    // The widget's own members aren't listed in this schema, so further properties have to be
    // allowed.
    return {ObjectSchema{.description = description, .additional_properties = true}};
  }
  static void read(json::Reader& in, const json::Token& token, RowWidget& value) {
    if (token.kind != json::Token::object) in.refuse_type(token, "struct RowWidget");
    // The object is gone through up to three times: for the place in the row, for the widget, and
    // for the count of tags if the widget fails. The clones must be made now, as read_record moves
    // the reader past the members.
    auto for_widget = in.clone(), for_type = in.clone();
    // Stands outside the try: a wrong placement, such as "flex":"2", refuses the whole layout and
    // doesn't count as an unknown widget.
    read_record(in, token, RowPlace::record, &value);
    try {
      ValueCodec<WidgetType>::read(*for_widget, token, value.widget.emplace());
    } catch (const Error&) {
      // emplace has already set the widget before its reading failed, so the half-read value must
      // go. has_unknown_widgets relies on its absence.
      value.widget.reset();
      std::size_t types = 0;
      std::string_view name;
      // Tells an unknown widget from something that is no widget at all, for which exactly one tag
      // with text is needed. A single "widget-type":"Nodes" gives 1 and passes with the widget
      // unset, whereas {} gives 0 and a repeated tag 2, and both are refused.
      while (for_type->next_member(name)) {
        types += name == "widget-type";
        for_type->skip();
      }
      // The tag is found among the members because RowPlace gathers there whatever is neither flex
      // nor title.
      if (types != 1 || !value.members["widget-type"].is_string())
        throw in.error("data did not match any variant of untagged enum WidgetType");
    }
  }
  // The members already contain all that belongs to the widget, so writing the widget too would
  // repeat them. A change made to the widget alone is therefore not written.
  static void write(json::Writer& out, const RowWidget& value) { write_record(out, RowPlace::record, &value); }
};

template <>
struct describe<ViewLayout> {
  static constexpr Union tagged{"ViewLayout", "layout-type", std::array{EnumValueEntry{"rows", ""}}};
};
}  // namespace schema

namespace view_layout {

using namespace schema;

static constexpr Fields kNodes{field<&Nodes::remote_type>()};
constinit const RecordOf<Nodes> Nodes::record{kNodes};

static constexpr Fields kGuests{field<&Guests::guest_type>()};
constinit const RecordOf<Guests> Guests::record{kGuests};

static constexpr Fields kRemotes{field<&Remotes::show_wizard>()};
constinit const RecordOf<Remotes> Remotes::record{kRemotes};

static constexpr Fields kLeaderboard{field<&Leaderboard::leaderboard_type>()};
constinit const RecordOf<Leaderboard> Leaderboard::record{kLeaderboard};

constinit const RecordOf<TaskSummary> TaskSummary::record{members<&TaskSummary::grouping>};

constinit const RecordOf<NodeResourceGauge> NodeResourceGauge::record{
    members<&NodeResourceGauge::resource, &NodeResourceGauge::remote_type>};

static constexpr Fields kRowPlace{members<&RowPlace::flex, &RowPlace::title>, others<&RowPlace::members>()};
constinit const RecordOf<RowPlace> RowPlace::record{kRowPlace};

// Without "rows" the layout has no rows, but an explicit null is refused. The same goes for the
// description below.
static constexpr Fields kRows{field<&Rows::rows>().defaulted()};
constinit const RecordOf<Rows> Rows::record{kRows};

static constexpr Fields kViewTemplate{field<&ViewTemplate::description>().defaulted(), field<&ViewTemplate::layout>()};
constinit const RecordOf<ViewTemplate> ViewTemplate::record{kViewTemplate};

ViewTemplate parse_view_template(std::string_view text) { return schema::read_json<ViewTemplate>(text); }

bool has_unknown_widgets(const ViewTemplate& view) {
  // Rows is the only alternative of ViewLayout, so std::get can't fail; a second kind of layout
  // would need a branch here.
  for (const auto& row : std::get<Rows>(view.layout).rows)
    for (const RowWidget& widget : row)
      if (!widget.widget) return true;
  return false;
}

}  // namespace view_layout
