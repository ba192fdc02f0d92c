#include "server/api/config/view_layout.hpp"

using namespace view_layout;

namespace schema {

template <>
struct describe<GuestType> {
  static constexpr auto words = enumeration({{"qemu"}, {"lxc"}});
};
template <>
struct describe<LeaderboardType> {
  static constexpr auto words = enumeration({{"guest-cpu"}, {"node-cpu"}, {"node-memory"}});
};
template <>
struct describe<TaskSummaryGrouping> {
  static constexpr auto words = enumeration({{"category"}, {"remote"}});
};
template <>
struct describe<NodeResourceType> {
  static constexpr auto words = enumeration({{"cpu"}, {"memory"}, {"storage"}});
};

template <class T>
concept WithoutSettings = std::is_empty_v<T> && requires(WidgetType widget) { std::get<T>(widget); };
template <WithoutSettings T>
struct describe<T> {
  static constexpr Fields<0> fields{};
  static constexpr Record record{"Widget", "", fields};
};
template <>
struct describe<Nodes> {
  static constexpr Fields fields{field<&Nodes::remote_type>("remote-type")};
  static constexpr Record record{"Nodes", "", fields};
};
template <>
struct describe<Guests> {
  static constexpr Fields fields{field<&Guests::guest_type>("guest-type")};
  static constexpr Record record{"Guests", "", fields};
};
template <>
struct describe<Remotes> {
  static constexpr Fields fields{field<&Remotes::show_wizard>("show-wizard")};
  static constexpr Record record{"Remotes", "", fields};
};
template <>
struct describe<Leaderboard> {
  static constexpr Fields fields{field<&Leaderboard::leaderboard_type>("leaderboard-type")};
  static constexpr Record record{"Leaderboard", "", fields};
};
template <>
struct describe<TaskSummary> {
  static constexpr Fields fields{field<&TaskSummary::grouping>("grouping")};
  static constexpr Record record{"TaskSummary", "", fields};
};
template <>
struct describe<NodeResourceGauge> {
  static constexpr Fields fields{field<&NodeResourceGauge::resource>("resource"),
                                 field<&NodeResourceGauge::remote_type>("remote-type")};
  static constexpr Record record{"NodeResourceGauge", "", fields};
};
template <>
struct describe<WidgetType> {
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

template <>
struct describe<RowWidget> {
  static constexpr Fields fields{field<&RowWidget::flex>("flex"), field<&RowWidget::title>("title"),
                                 others<&RowWidget::members>()};
  static constexpr Record record{"RowWidget", "", fields};
};

// The widget's members stand beside those of its place in the row.
template <>
struct ValueCodec<RowWidget> {
  static void read(json::Reader& in, const json::Token& token, RowWidget& value) {
    if (token.kind != json::Token::object) in.refuse_type(token, "struct RowWidget");
    auto for_widget = in.clone(), for_type = in.clone();
    read_record(in, token, describe<RowWidget>::record, &value);
    try {
      ValueCodec<WidgetType>::read(*for_widget, token, value.widget.emplace());
    } catch (const Error&) {
      value.widget.reset();
      std::size_t types = 0;
      std::string_view name;
      while (for_type->next_member(name)) {
        types += name == "widget-type";
        for_type->skip();
      }
      if (types != 1 || !value.members["widget-type"].is_string())
        throw in.error("data did not match any variant of untagged enum WidgetType");
    }
  }
  static void write(json::Writer& out, const RowWidget& value) {
    write_record(out, describe<RowWidget>::record, &value);
  }
};

template <>
struct describe<Rows> {
  static constexpr Fields fields{field<&Rows::rows>("rows").defaulted()};
  static constexpr Record record{"Rows", "", fields};
};
template <>
struct describe<ViewLayout> {
  static constexpr Union tagged{"ViewLayout", "layout-type", std::array{EnumValueEntry{"rows", ""}}};
};
template <>
struct describe<ViewTemplate> {
  static constexpr Fields fields{field<&ViewTemplate::description>("description").defaulted(),
                                 field<&ViewTemplate::layout>("layout")};
  static constexpr Record record{"ViewTemplate", "", fields};
};

}  // namespace schema

namespace view_layout {

ViewTemplate parse_view_template(std::string_view text) { return schema::read_json<ViewTemplate>(text); }

bool has_unknown_widgets(const ViewTemplate& view) {
  for (const auto& row : std::get<Rows>(view.layout).rows)
    for (const RowWidget& widget : row)
      if (!widget.widget) return true;
  return false;
}

}  // namespace view_layout
