// The dashboard layout of a view: rows of widgets that the web interface draws. Here it is only checked.
#pragma once
#include "schema/text_members.hpp"
#include "zek-api-types/enumerations.hpp"

namespace view_layout {

// Here and in the enumerations below, the words have no values of their own and must stand in the
// order of the enumerators.
enum class GuestType { qemu, lxc };
constexpr auto words(GuestType) { return schema::enumeration({{"qemu"}, {"lxc"}}); }
enum class LeaderboardType { guest_cpu, node_cpu, node_memory };
constexpr auto words(LeaderboardType) { return schema::enumeration({{"guest-cpu"}, {"node-cpu"}, {"node-memory"}}); }
enum class TaskSummaryGrouping { category, remote };
constexpr auto words(TaskSummaryGrouping) { return schema::enumeration({{"category"}, {"remote"}}); }
enum class NodeResourceType { cpu, memory, storage };
constexpr auto words(NodeResourceType) { return schema::enumeration({{"cpu"}, {"memory"}, {"storage"}}); }

struct Nodes {
  std::optional<zek::RemoteType> remote_type;
  // Only declared, since the type is still incomplete within its own body; the source file defines
  // it from the list of fields.
  static const schema::RecordOf<Nodes> record;
};
struct Guests {
  std::optional<GuestType> guest_type;
  static const schema::RecordOf<Guests> record;
};
struct Remotes {
  // Not optional, so that a remotes widget without "show-wizard" fails to parse and counts as
  // unknown.
  bool show_wizard;
  static const schema::RecordOf<Remotes> record;
};
struct Leaderboard {
  LeaderboardType leaderboard_type;
  static const schema::RecordOf<Leaderboard> record;
};
struct TaskSummary {
  TaskSummaryGrouping grouping;
  static const schema::RecordOf<TaskSummary> record;
};
struct NodeResourceGauge {
  std::optional<NodeResourceType> resource;
  std::optional<zek::RemoteType> remote_type;
  static const schema::RecordOf<NodeResourceGauge> record;
};
// Widgets without settings.
struct DqzDatastores : schema::Nothing {};
struct Subscription : schema::Nothing {};
struct Sdn : schema::Nothing {};
struct ResourceTree : schema::Nothing {};
struct Map : schema::Nothing {};

using WidgetType = std::variant<Nodes, Guests, DqzDatastores, Remotes, Subscription, Sdn, Leaderboard, TaskSummary,
                                ResourceTree, NodeResourceGauge, Map>;

struct RowPlace {
  std::optional<double> flex;
  std::optional<std::string> title;
  // Takes every member but flex and title, including "widget-type". The codec looks up the tag
  // here and writes the widget from here, which is how an unknown one keeps its members.
  schema::OtherMembers members;  // of the widget

  static const schema::RecordOf<RowPlace> record;
};
// The widget is a typed reading of the inherited members, made when the JSON is read. Whoever
// changes one must change the other, as only the members are written.
struct RowWidget : RowPlace {
  std::optional<WidgetType> widget;  // unset where the members fit no widget that this version knows
};

struct Rows {
  // The outer list holds the rows, the inner ones the widgets of a row. Either may be empty.
  std::vector<std::vector<RowWidget>> rows;
  static const schema::RecordOf<Rows> record;
};
using ViewLayout = std::variant<Rows>;

struct ViewTemplate {
  std::string description;
  ViewLayout layout;
  static const schema::RecordOf<ViewTemplate> record;
};

// Throws an Error if the text is no valid layout. An unknown widget isn't an error here, so a
// caller that wants to refuse those has to ask has_unknown_widgets as well.
ViewTemplate parse_view_template(std::string_view text);
bool has_unknown_widgets(const ViewTemplate& view);

}  // namespace view_layout
