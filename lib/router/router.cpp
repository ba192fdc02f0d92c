/*
 * Finds the API method for a URL by walking the constant tree one component at a time, collecting
 * path parameters. The HTTP method then picks a slot of the node reached; an empty slot looks the
 * same as an unknown path.
 */
#include "router/router.hpp"

#include "text/url.hpp"
#include "text/utf8.hpp"

namespace router {

const Router* lookup_route(const Router& root, std::span<const std::string_view> components,
                           PathParameters& parameters) {
  const Router* here = &root;
  for (std::string_view component : components) {
    // Decoded after the path was split, so "%2F" gives a slash inside a name and no further level.
    std::string name = text::percent_decode(component);
    if (!text::is_utf8(name)) return nullptr;
    // Comes before the branches: a node that has both never looks at them.
    if (here->match_all.router) {
      parameters.insert_or_assign(std::string(here->match_all.name), std::move(name));
      here = here->match_all.router;
      continue;
    }
    // The binary search relies on the order that branches() establishes.
    auto child = std::ranges::lower_bound(here->branches, name, {}, &Branch::name);
    if (child == here->branches.end() || child->name != name) return nullptr;
    here = child->router;
  }
  return here;
}

const ApiMethod* lookup_method(const Router& root, std::span<const std::string_view> components,
                               std::string_view http_method, PathParameters& parameters) {
  const Router* node = lookup_route(root, components, parameters);
  if (!node) return nullptr;
  if (http_method == "GET") return node->get;
  if (http_method == "PUT") return node->put;
  if (http_method == "POST") return node->post;
  if (http_method == "DELETE") return node->del;
  return nullptr;
}

}  // namespace router
