// Prints every method of the API, one a line, with tabs between: verb, URL, right, daemon, description. With a path, it
// prints all there is to know about the methods there; with "all", about every method. With "check", it reads answers,
// one a line (path, tab, JSON), and prints those that differ from what GET returns there.
#include <iostream>

#include "access-control/privileges.hpp"
#include "command-line/parameter_text.hpp"
#include "json/writer.hpp"
#include "schema/formats.hpp"
#include "schema/verify.hpp"
#include "server/api/root.hpp"
#include "text/utf8.hpp"
#include "zek-api-types/schemas.hpp"

using namespace router;
using namespace schema;

namespace {

// A verb that the path doesn't offer is still in the list, with an empty method, so callers must
// test the method before they use it. The first pair spells out the element type for the others.
auto methods(const Router& router) {
  return std::vector{std::pair("GET", router.get), {"PUT", router.put}, {"POST", router.post}, {"DELETE", router.del}};
}

const char* daemon_of(const ApiMethod& method) { return method.is_protected ? "zek-privd" : "zek-apid"; }

void list(const Router& router, std::string_view url) {
  for (const auto& [verb, method] : methods(router))
    if (method)
      fmt::print("{}\t{}\t{}\t{}\t{}\n", verb, url, access_control::to_text(*method->access), daemon_of(*method),
                 json::quoted(method->description));
}

// Patterns that are too long to read go by a name.
std::string name_of(const text::Regex& format) {
  // Holds addresses, as the search below compares which object a format is and not what its
  // pattern says. A separate Regex with the same text as url_pattern would be printed as a
  // pattern.
  static constexpr std::pair<const text::Regex*, const char*> kNamed[] = {
      {&url_pattern, "an http or https URL"},
      {&ipv4_pattern, "an IPv4 address"},
      {&ipv6_pattern, "an IPv6 address"},
      {&ip_pattern, "an IP address"},
      {&ipv4_cidr_pattern, "an IPv4 network, as in 192.0.2.0/24"},
      {&ipv6_cidr_pattern, "an IPv6 network, as in 2001:db8::/32"},
      {&cidr_pattern, "an IP network, as in 192.0.2.0/24"},
      {&zek::host_pattern, "a name or IP address with an optional port, as in node1:8006 or [::1]"}};
  const auto named = std::ranges::find(kNamed, &format, &std::pair<const text::Regex*, const char*>::first);
  return named == std::end(kNamed) ? " matching " + format.pattern() : fmt::format(" that is {}", named->second);
}

std::string limits_of(const StringSchema& text) {
  std::string limits;
  // One bound is enough to print both: a minimum of 3 alone gives "3 to any number of characters",
  // a maximum of 64 alone "0 to 64 characters".
  if (text.min_length || text.max_length)
    limits = fmt::format(" ({} to {} characters)", text.min_length.value_or(0),
                         text.max_length ? std::to_string(*text.max_length) : "any number of");
  // Formats of other kinds add nothing to the text.
  if (const auto* pattern = std::get_if<const text::Regex*>(&text.format)) limits += name_of(**pattern);
  return limits;
}

// No result has them, but for the proxy's URL, which only holds one.
bool is_kept_back(const SchemaPropertyEntry& property) {
  // `text` is null for anything but a string, which is then never held back. A secret that is not
  // optional stays in the listing.
  const auto* text = property.schema->as<StringSchema>();
  return text && text->is_secret && property.optional && property.name != "http-proxy";
}

enum class Side { taken, returned };

// Declared ahead because print_value and print_properties call each other, down through nested
// objects.
void print_properties(const Schema& object, std::size_t indent, Side side);

// One line with its type, then what it is and what it consists of.
void print_value(std::string_view name, const Schema& value, std::size_t indent, Side side) {
  // Peels off one array after the other until `items` is no array. An array of arrays first gives
  // "list of ", then "lists of ", together "list of lists of " before the type of the innermost
  // items.
  std::string lists;
  const Schema* items = &value;
  for (; const auto* list = items->as<ArraySchema>(); items = list->items)
    lists += lists.empty() ? "list of " : "lists of ";
  const Schema& one = *items;
  const auto* text = one.as<StringSchema>();
  // The type and its limits are those of the innermost items, but the default and the description
  // are taken from `value`, so a list shows its own. The empty string padded to `indent` makes the
  // margin.
  fmt::print("{:{}}{}: {}{}{}{}\n", "", indent, name, lists, command_line::schema_type_text(one),
             text ? limits_of(*text) : "", command_line::default_text(value));
  const std::string margin(indent + 4, ' ');
  if (const auto description = value.description(); !description.empty())
    fmt::print("{}\n", command_line::wrap_description(description, margin, margin, 110));
  // Also reached for lists of objects, whose properties then stand four columns deeper than the
  // list.
  if (one.is_object_like()) print_properties(one, indent + 4, side);
}

// `side` is handed on through all levels, so that secrets deep inside a result are left out as
// well. The name carries the marks: an optional family called "net" is printed as "netN?".
void print_property(const SchemaPropertyEntry& property, std::size_t indent, Side side) {
  if (side == Side::returned && is_kept_back(property)) return;
  print_value(fmt::format("{}{}{}", property.name, property.family ? "N" : "", property.optional ? "?" : ""),
              *property.schema, indent, side);
}

void print_properties(const Schema& object, std::size_t indent, Side side) {
  // The members together describe one object, so their properties are printed at the same indent,
  // as if they stood in a single schema.
  if (const auto* all_of = object.as<AllOfSchema>()) {
    for (const Schema* member : all_of->members) print_properties(*member, indent, side);
  } else if (const auto* one_of = object.as<OneOfSchema>()) {
    // The property that selects the variant comes first, as the "where" lines below refer to it by
    // name. Each variant's own properties follow, indented below its line.
    print_property(one_of->type_property, indent, side);
    for (const auto& [name, variant] : one_of->variants) {
      // Such a variant has no properties to print, so it gets no heading either.
      if (!variant->is_object_like()) continue;
      fmt::print("{:{}}where {} is {}:\n", "", indent, one_of->type_property.name, name);
      print_properties(*variant, indent + 4, side);
    }
  } else {
    for (const SchemaPropertyEntry* property : iter_properties(object)) print_property(*property, indent, side);
  }
}

// Dropping empty components makes "/nodes//x/" the same as "nodes/x", and "/" an empty list. The
// views point into `path`, which must outlive them.
std::vector<std::string_view> components_of(std::string_view path) {
  std::vector<std::string_view> components = text::split(path, '/');
  std::erase(components, "");
  return components;
}

// The try spans the whole body: an Error from the parser or the verification becomes one printed
// line, and the caller goes on with the next answer. An answer that fits prints nothing.
void check(std::string_view path, std::string_view answer) try {
  PathParameters names;
  verify_json_value(*lookup_route(api::root, components_of(path), names)->get->returns, json::parse(answer));
} catch (const Error& error) {
  fmt::print("{}: {}\n", path, error.message());
}

void explain(const Router& router, std::string_view url) {
  for (const auto& [verb, method] : methods(router)) {
    if (!method) continue;
    fmt::print("{} {}\n  {}\n  Right: {}. {}\n  Runs in {}.\n", verb, url, method->description,
               access_control::to_text(*method->access), method->access_description, daemon_of(*method));
    if (!iter_properties(*method->parameters).empty()) fmt::print("  Parameters:\n");
    print_properties(*method->parameters, 4, Side::taken);
    if (method->body) print_value("  Body", *method->body, 0, Side::taken);
    print_value("  Result", *method->returns, 0, Side::returned);
    fmt::print("\n");
  }
}

// Visits a router before its children, and the branch for arbitrary names last. The root comes in
// as "", so that its children become "/nodes" and not "//nodes"; just the visitor is shown "/"
// instead. In the format for `match_all`, doubled braces print as single ones: "/nodes" with the
// name "node" gives "/nodes/{node}".
void for_each(const Router& router, const std::string& url, void (*visit)(const Router&, std::string_view url)) {
  visit(router, url.empty() ? "/" : url);
  for (const Branch& child : router.branches) for_each(*child.router, fmt::format("{}/{}", url, child.name), visit);
  if (router.match_all.router)
    for_each(*router.match_all.router, fmt::format("{}/{{{}}}", url, router.match_all.name), visit);
}

}  // namespace

int main(int count, char** arguments) {
  const std::string_view wanted = count > 1 ? arguments[1] : "";
  if (wanted.empty()) {
    for_each(api::root, "", list);
    return 0;
  }
  if (wanted == "check") {
    // The inner getline reads up to the first tab, the outer one the rest of the line, so later
    // tabs stay in the answer. The loop ends as soon as either read fails.
    for (std::string path, answer; std::getline(std::getline(std::cin, path, '\t'), answer);) check(path, answer);
    return 0;
  }
  if (wanted == "all") {
    for_each(api::root, "", explain);
  } else {
    const std::vector<std::string_view> components = components_of(wanted);
    PathParameters names;
    const Router* router = lookup_route(api::root, components, names);
    if (!router) {
      fmt::print(stderr, "The API has no {}\n", wanted);
      return 1;
    }
    // Put together again from the components, so the heading has one leading slash and no doubled
    // ones, however the path was typed.
    explain(*router, fmt::format("/{}", fmt::join(components, "/")));
  }
  // Explains the mark that print_property sets, so the plain list and "check" return before it.
  fmt::print("What is marked with \"?\" may be left out; in results it may also be null.\n");
}
