// The views that operators have defined.
#include "zek-config/views.hpp"

#include "access-control/user_info.hpp"
#include "server/api/config/config.hpp"
#include "server/api/config/view_layout.hpp"
#include "server/api/entries.hpp"

using namespace router;
using namespace schema;
using zek_config::ViewConfig;

namespace api {
namespace {

void check_layout(const std::string& layout) {
  // A view may lack a layout. The parser refuses an empty text, so it must not get that far.
  if (layout.empty()) return;
  bool has_unknown = false;
  try {
    has_unknown = has_unknown_widgets(view_layout::parse_view_template(layout));
  } catch (const Error& error) {
    throw ParameterError("layout", fmt::format("layout is not valid: '{}'", error.message()));
  }
  // Thrown after the try block, so that the handler above can't catch it and wrap it as a parse
  // error.
  if (has_unknown) throw ParameterError("layout", "layout has unknown widgets");
}

// Gives the entry templates what is particular to views: the file, the member that serves as key,
// the messages, whose {} takes the id, and a check before storing.
struct ViewEntries {
  using Entry = ViewConfig;
  static constexpr auto& file = zek_config::views_file;
  static constexpr auto id = &ViewConfig::id;
  static constexpr EntryTexts texts{.missing = "no such view '{}'",
                                    .exists = "view '{}' already exists.",
                                    .not_removable = "view '{}' does not exist."};

  static void check(const ViewConfig& view, const Update<ViewConfig>* changes) {
    // Without changes the layout is always checked, with them only if they give one. So another
    // member can still be updated when the stored layout has widgets that aren't known here.
    if (!changes || changes->gives("layout")) check_layout(view.layout);
  }
};

std::vector<ViewConfig> list_views(NoParameters, RpcEnvironment env) {
  // The method is open to anybody, so this has to be tested before the id is dereferenced below.
  if (!env.auth_id()) throw Error("no authid available");
  // One set of rights is loaded for the whole list, so that all views are judged by the same
  // state.
  const auto users = access_control::CachedUserInfo::load();
  const auto may_read = [&](std::initializer_list<std::string_view> path) {
    return (users->lookup_privs(*env.auth_id(), path) & access_control::kResourceAudit) != 0;
  };
  const bool may_read_all = may_read({"view"});  // also where the right doesn't propagate
  // Whoever may audit "view" gets everything without a lookup for each id. Someone with the right
  // on view/a alone gets just "a", and someone with none an empty list, not an error.
  return list_entries<ViewEntries>(env, [&](const std::string& id) { return may_read_all || may_read({"view", id}); });
}

constexpr Permission kMayAuditView = privilege("view/{id}", access_control::kResourceAudit);
constexpr Permission kMayModifyView = privilege("view/{id}", access_control::kResourceModify);
// For adding and deleting, which need the right on "view" as a whole. Updating a view needs it
// only on that view's own path.
constexpr Permission kMayModifyViews = privilege("view", access_control::kResourceModify);

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_views>({.description = "List views.",
                            .access = &anybody,
                            .access_description = "Returns the views the user has access to."});
static constexpr ApiMethod kAdd =
    api_method<add_entry<ViewEntries>>({.description = "Add new view.", .access = &kMayModifyViews});
static constexpr ApiMethod kGet =
    api_method<get_entry<ViewEntries>>({.description = "Get the config of a single view.", .access = &kMayAuditView});
static constexpr ApiMethod kUpdate =
    api_method<update_entry<ViewEntries>>({.description = "Update View.", .access = &kMayModifyView});
static constexpr ApiMethod kDelete = api_method<remove_entry<ViewEntries>>(
    {.description = "Delete the view with the given id.", .access = &kMayModifyViews});

static constexpr Router kView{.get = &kGet, .put = &kUpdate, .del = &kDelete};
// The path element is passed on as "id", the name that the {id} in the permission paths above
// refers to. Renaming one means renaming the other.
constinit const Router views{.get = &kList, .post = &kAdd, .match_all = {"id", &kView}};

}  // namespace api
