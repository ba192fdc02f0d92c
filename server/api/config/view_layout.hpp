// The dashboard layout of a view: rows of widgets that the web interface draws. Here it is only checked.
#pragma once
#include "schema/text_members.hpp"
#include "zek-api-types/enumerations.hpp"

namespace view_layout {

enum class GuestType { qemu, lxc };
enum class LeaderboardType { guest_cpu, node_cpu, node_memory };
enum class TaskSummaryGrouping { category, remote };
enum class NodeResourceType { cpu, memory, storage };

struct Nodes {
  std::optional<zek::RemoteType> remote_type;
};
struct Guests {
  std::optional<GuestType> guest_type;
};
struct Remotes {
  bool show_wizard;
};
struct Leaderboard {
  LeaderboardType leaderboard_type;
};
struct TaskSummary {
  TaskSummaryGrouping grouping;
};
struct NodeResourceGauge {
  std::optional<NodeResourceType> resource;
  std::optional<zek::RemoteType> remote_type;
};
// Widgets without settings.
struct DqzDatastores {};
struct Subscription {};
struct Sdn {};
struct ResourceTree {};
struct Map {};

using WidgetType = std::variant<Nodes, Guests, DqzDatastores, Remotes, Subscription, Sdn, Leaderboard, TaskSummary,
                                ResourceTree, NodeResourceGauge, Map>;

struct RowWidget {
  std::optional<double> flex;
  std::optional<std::string> title;
  schema::OtherMembers members;      // of the widget
  std::optional<WidgetType> widget;  // unset where the members fit no widget that this version knows
};

struct Rows {
  std::vector<std::vector<RowWidget>> rows;
};
using ViewLayout = std::variant<Rows>;

struct ViewTemplate {
  std::string description;
  ViewLayout layout;
};

ViewTemplate parse_view_template(std::string_view text);
bool has_unknown_widgets(const ViewTemplate& view);

}  // namespace view_layout
