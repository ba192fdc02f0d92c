// The views that operators have defined.
#include "server/api/config/views.hpp"

#include "access-control/user_info.hpp"
#include "server/api/config/view_layout.hpp"
#include "zek-config/views.hpp"

using namespace router;
using namespace schema;
using zek_config::ViewConfig;
using zek_config::Views;
using zek_config::views_file;

namespace api {
namespace {

struct ViewId {
  std::string id;

  static constexpr auto fields() { return Fields{field<&ViewId::id>(ViewConfig::kId)}; }
};
struct AddView : ViewConfig {
  std::optional<std::string> digest;

  static constexpr auto fields() { return Fields{ViewConfig::fields(), field<&AddView::digest>(kDigest)}; }
};
struct UpdateView {
  std::string id;
  std::optional<std::string> digest;
  Update<ViewConfig> changes;

  static constexpr auto fields() {
    return Fields{field<&UpdateView::id>(ViewConfig::kId), field<&UpdateView::digest>(kDigest),
                  update<&UpdateView::changes>()};
  }
};
struct DeleteView {
  std::string id;
  std::optional<std::string> digest;

  static constexpr auto fields() {
    return Fields{field<&DeleteView::id>(ViewConfig::kId), field<&DeleteView::digest>(kDigest)};
  }
};

[[noreturn]] void refuse(std::string parameter, std::string message) {
  schema::ParameterError error;
  error.push_error(std::move(parameter), std::move(message));
  throw error;
}

void check_layout(const std::string& layout) {
  if (layout.empty()) return;
  bool has_unknown = false;
  try {
    has_unknown = has_unknown_widgets(view_layout::parse_view_template(layout));
  } catch (const Error& error) {
    refuse("layout", fmt::format("layout is not valid: '{}'", error.message()));
  }
  if (has_unknown) refuse("layout", "layout has unknown widgets");
}

template <class V>
auto& existing_view(V& views, const std::string& id) {
  auto* view = views.find(id);
  if (!view) throw Error::http(404, "no such view '{}'", id);
  return *view;
}

std::vector<ViewConfig> list_views(NoParameters, RpcEnvironment env) {
  auto [views, digest] = views_file.read();
  if (!env.auth_id()) throw Error("no authid available");
  auto users = access_control::CachedUserInfo::load();
  const auto may_read = [&](std::initializer_list<std::string_view> path) {
    return (users->lookup_privs(*env.auth_id(), path) & access_control::kResourceAudit) != 0;
  };
  const bool may_read_all = may_read({"view"});  // also where the right doesn't propagate
  std::vector<ViewConfig> visible;
  for (const auto& [id, view] : views)
    if (may_read_all || may_read({"view", id})) visible.push_back(view);
  env.set_result_attribute("digest", digest);
  return visible;
}

ViewConfig get_view(ViewId parameters, RpcEnvironment env) {
  auto [views, digest] = views_file.read();
  ViewConfig view = existing_view(views, parameters.id);
  env.set_result_attribute("digest", digest);
  return view;
}

void add_view(AddView parameters, RpcEnvironment) {
  views_file.edit(parameters.digest, [&](Views& views) {
    check_layout(parameters.layout);
    std::string id = parameters.id;
    if (views.find(id)) refuse("id", fmt::format("view '{}' already exists.", id));
    views.insert(id, std::move(parameters));
  });
}

void update_view(UpdateView parameters, RpcEnvironment) {
  views_file.edit(parameters.digest, [&](Views& views) {
    ViewConfig& view = existing_view(views, parameters.id);
    parameters.changes.apply(view);
    if (parameters.changes.gives("layout")) check_layout(view.layout);
  });
}

void delete_view(DeleteView parameters, RpcEnvironment) {
  views_file.edit(parameters.digest, [&](Views& views) {
    if (!views.remove(parameters.id)) throw Error::http(404, "view '{}' does not exist.", parameters.id);
  });
}

constexpr Permission kMayRead = privilege("view/{id}", access_control::kResourceAudit);
constexpr Permission kMayChange = privilege("view/{id}", access_control::kResourceModify);
constexpr Permission kMayChangeAll = privilege("view", access_control::kResourceModify);

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_views>({.description = "List views.",
                            .access = &anybody,
                            .access_description = "Returns the views the user has access to."});
static constexpr ApiMethod kAdd = api_method<add_view>({.description = "Add new view.", .access = &kMayChangeAll});
static constexpr ApiMethod kGet =
    api_method<get_view>({.description = "Get the config of a single view.", .access = &kMayRead});
static constexpr ApiMethod kUpdate = api_method<update_view>({.description = "Update View.", .access = &kMayChange});
static constexpr ApiMethod kDelete =
    api_method<delete_view>({.description = "Delete the view with the given id.", .access = &kMayChangeAll});

static constexpr Router kView{.get = &kGet, .put = &kUpdate, .del = &kDelete};
constinit const Router views{.get = &kList, .post = &kAdd, .match_all = {"id", &kView}};

}  // namespace api
