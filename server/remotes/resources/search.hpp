// The search field above the list of resources: "web status:run +type:qemu +type:lxc". Plain terms must all hold, of
// those with a plus one must. A term may name what it looks at.
#pragma once
#include "zek-api-types/resources.hpp"
#include "zek-config/remotes.hpp"

namespace server {

enum class SearchCategory { type, network_type, name, id, status, is_template, remote, remote_type, property, view };
constexpr auto words(SearchCategory) {
  return schema::enumeration({{"type"},
                              {"network-type"},
                              {"name"},
                              {"id"},
                              {"status"},
                              {"template"},
                              {"remote"},
                              {"remote-type"},
                              {"property"},
                              {"view"}});
}

struct SearchTerm {
  std::string value;
  std::optional<std::string> category;
  bool plain = true;
};

struct Search {
  std::vector<SearchTerm> plain, plus;
  bool empty() const { return plain.empty() && plus.empty(); }
  // Whether the terms hold together, each judged by `test`.
  template <class Test>
  bool matches(Test&& test) const {
    return std::ranges::all_of(plain, test) && (plus.empty() || std::ranges::any_of(plus, test));
  }
};

SearchTerm parse_search_term(std::string_view text);
Search parse_search(std::string_view text);

std::optional<std::string> search_view_name(const Search& search);  // the last view that it names
bool search_concerns_only_remotes(const Search& search);
bool search_can_find_resources(const Search& search);

// Before anything is known of a remote but its configuration, its state is open.
enum class RemoteState { unknown, online, offline };
bool remote_admits_term(std::string_view remote, zek::RemoteType type, const SearchTerm& term);
bool remote_matches_term(std::string_view remote, zek::RemoteType type, RemoteState state, const SearchTerm& term);

// Whether a resource of that remote passes the search and, where one is given, is of that type. What is known of a
// remote that is offline has the status "unknown".
bool resource_kept(const zek::Resource& resource, std::string_view remote, RemoteState state,
                   std::optional<zek::ResourceType> type, const Search& search);

}  // namespace server
