// The API tree: constant data in the shape of the URLs.
//
//   constexpr auto kChildren = branches({{"status", &on_get<kStatus>}, {"tasks", &tasks}});
//   constexpr Router remotes{.get = &kList, .match_all = {"id", &index_of<kChildren>}};
#pragma once
#include <algorithm>
#include <array>

#include "router/method.hpp"

namespace router {

struct Router;

struct Branch {
  std::string_view name;
  const Router* router;
};

struct Router {
  const ApiMethod* get = nullptr;
  const ApiMethod* put = nullptr;
  const ApiMethod* post = nullptr;
  const ApiMethod* del = nullptr;
  std::span<const Branch> branches = {};  // sorted by name
  Branch match_all = {};                  // any name continues here, as the value of the named parameter
};

template <std::size_t N>
constexpr std::array<Branch, N> branches(const Branch (&list)[N]) {
  auto sorted = std::to_array(list);
  std::ranges::sort(sorted, {}, &Branch::name);
  if (std::ranges::adjacent_find(sorted, {}, &Branch::name) != sorted.end()) throw "a branch is given twice";
  return sorted;
}

// Follows percent-encoded path components; path parameters are recorded on the way. Null where the path leads nowhere.
const Router* lookup_route(const Router& root, std::span<const std::string_view> components,
                           PathParameters& parameters);
const ApiMethod* lookup_method(const Router& root, std::span<const std::string_view> components,
                               std::string_view http_method, PathParameters& parameters);

// Ignored.
struct AnyParameters : schema::Nothing {
  static constexpr schema::RecordOptions options{.description = "Directory index.", .additional = true};
};

struct IndexEntry {
  std::string subdir;

  static constexpr schema::RecordOptions options{.description = "A directory."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&IndexEntry::subdir>("Name of the directory.")};
  }
};

template <const auto& Children, class Parameters>
std::vector<IndexEntry> list_children(Parameters, RpcEnvironment) {
  std::vector<IndexEntry> entries;
  for (const Branch& child : Children) entries.push_back({std::string(child.name)});
  return entries;
}

template <const auto& Children, class Parameters = AnyParameters>
inline constexpr ApiMethod branch_index =
    api_method<list_children<Children, Parameters>>({.description = "Directory index.", .access = &anybody});

template <const auto& Children>
inline constexpr Router index_of{.get = &branch_index<Children>, .branches = Children};

template <const ApiMethod& Method>
inline constexpr Router on_get{.get = &Method};
template <const ApiMethod& Method>
inline constexpr Router on_post{.post = &Method};

}  // namespace router
