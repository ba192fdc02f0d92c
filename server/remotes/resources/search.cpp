/*
 * Splits the text of the search field into terms and judges remotes and resources by them.
 * parse_search sorts the terms into plain and plus ones. Some functions then look at the search
 * alone, to tell whether resources can be found at all; remote_admits_term and remote_matches_term
 * judge a remote, as the holder of resources or as a result itself; resource_kept judges a single
 * resource. Names of categories are looked up anew for each term, and an unknown one matches
 * nothing.
 */
#include "server/remotes/resources/search.hpp"

#include "text/number.hpp"
#include "text/utf8.hpp"

namespace server {
namespace {

using zek::RemoteType;
using enum SearchCategory;

bool starts_with(std::string_view candidate, std::string_view value) {
  return text::to_lower_unicode(candidate).starts_with(text::to_lower_unicode(value));
}
bool contains(std::string_view candidate, std::string_view value) {
  return text::to_lower_unicode(candidate).find(text::to_lower_unicode(value)) != std::string::npos;
}
bool lists(const std::string& words, std::string_view value) {
  std::string lower = text::to_lower_unicode(words);
  auto list = text::split(lower, ',');
  return std::ranges::find(list, text::to_lower_unicode(value)) != list.end();
}

// The value may be cut short: "type:rem" counts as well as "type:remote", because the value has to
// be a prefix of "remote".
bool is_remote_term(const SearchTerm& term) { return term.category == "type" && starts_with("remote", term.value); }

bool resource_matches_term(const zek::Resource& resource, const zek::ResourceFacts& known, std::string_view remote,
                           const SearchTerm& term) {
  const std::string& value = term.value;
  if (!term.category) return contains(known.name, value) || contains(resource_local_id(resource), value);
  auto category = schema::from_name<SearchCategory>(*term.category);
  if (!category) return false;
  switch (*category) {
    case type:
      return starts_with(schema::name_of(known.type), value);
    case network_type:
      return !known.network_type.empty() && starts_with(known.network_type, value);
    case name:
      return contains(known.name, value);
    case id:
      return contains(resource_local_id(resource), value);
    case status:
      return starts_with(known.status, value);
    case is_template:
      // Whatever is no guest fails here, whichever flag the term asks for.
      return known.guest && text::to_flag(value) == known.guest->is_template;
    case SearchCategory::remote:
      return contains(remote, value);
    case property:
      return lists(datastore_property_words(resource), value);
    case remote_type:
    case view:
      return true;  // decided for the whole remote
  }
  return false;
}

}  // namespace

SearchTerm parse_search_term(std::string_view text) {
  SearchTerm term{.plain = !text.starts_with('+') || text.size() == 1};
  if (!term.plain) text.remove_prefix(1);
  std::size_t colon = text.find(':');
  // Only a colon with text on both sides divides, and only the first: "id:a:b" gives category "id"
  // and value "a:b", while ":a" and "a:" stay whole as values.
  if (colon != text.npos && colon > 0 && colon + 1 < text.size()) {
    term.category = text.substr(0, colon);
    text.remove_prefix(colon + 1);
  }
  term.value = text;
  return term;
}

Search parse_search(std::string_view text) {
  Search search;
  for (text = text::trim_start(text); !text.empty(); text = text::trim_start(text)) {
    std::string_view rest = text;
    // Length in bytes of the characters before the next white space. It grows only after a
    // character has passed the test, so the white space that ends the loop isn't counted: "web +a"
    // gives 3.
    std::size_t length = 0;
    while (!rest.empty() && !text::is_white_space(text::take_character(rest))) length = text.size() - rest.size();
    SearchTerm term = parse_search_term(text.substr(0, length));
    (term.plain ? search.plain : search.plus).push_back(std::move(term));
    text.remove_prefix(length);
  }
  return search;
}

std::optional<std::string> search_view_name(const Search& search) {
  std::optional<std::string> name;
  // Plus terms come second, so a view among them wins over a plain one wherever it stands:
  // "+view:b view:c" gives "b".
  for (const auto* terms : {&search.plain, &search.plus})
    for (const SearchTerm& term : *terms)
      if (term.category == "view") name = term.value;
  return name;
}

bool search_concerns_only_remotes(const Search& search) {
  // all_of holds for an empty list; without the check for emptiness, a search with no plain terms
  // would count as one for remotes only.
  return std::ranges::any_of(search.plus, is_remote_term) ||
         (!search.plain.empty() && std::ranges::all_of(search.plain, is_remote_term));
}

bool search_can_find_resources(const Search& search) {
  // Plain terms must all hold and no resource is a remote, so "web type:remote" rules out
  // resources although "web" alone could match some.
  return !search_concerns_only_remotes(search) && std::ranges::none_of(search.plain, is_remote_term);
}

bool remote_admits_term(std::string_view remote, RemoteType type, const SearchTerm& term) {
  // A term without a category may still match a resource on this remote, so it can't rule the
  // remote out yet.
  if (!term.category) return true;
  auto category = schema::from_name<SearchCategory>(*term.category);
  if (category == SearchCategory::remote) return contains(remote, term.value);
  return category && (category != remote_type || schema::name_of(type) == term.value);
}

bool remote_matches_term(std::string_view remote, RemoteType type, RemoteState state, const SearchTerm& term) {
  // Free text is also compared with the word "remote" itself, so "rem" finds each remote whatever
  // its name.
  if (!term.category) return contains(remote, term.value) || starts_with("remote", term.value);
  auto category = schema::from_name<SearchCategory>(*term.category);
  if (!category) return false;
  switch (*category) {
    case SearchCategory::type:
      return starts_with("remote", term.value);
    case name:
    case id:
    case SearchCategory::remote:
      return contains(remote, term.value);
    case status:
      // While the state is open, any status passes, so that the remote isn't dropped before it has
      // been asked.
      return state == RemoteState::unknown ||
             starts_with(state == RemoteState::online ? "online" : "offline", term.value);
    case remote_type:
      return schema::name_of(type) == term.value;
    case view:
      return true;
    default:
      return false;
  }
}

bool resource_kept(const zek::Resource& resource, std::string_view remote, RemoteState state,
                   std::optional<zek::ResourceType> wanted, const Search& search) {
  zek::ResourceFacts known = facts(resource);
  // The status last told no longer counts: "status:run" drops a resource of an offline remote, and
  // "status:unk" finds it.
  if (state == RemoteState::offline) known.status = "unknown";
  return (!wanted || known.type == *wanted) &&
         search.matches([&](const SearchTerm& term) { return resource_matches_term(resource, known, remote, term); });
}

}  // namespace server
