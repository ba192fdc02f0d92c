// Prints every method of the API, one a line, with tabs between: verb, URL, right, daemon, description. With a path, it
// prints all there is to know about the methods there. With "check", it reads answers, one a line (path, tab, JSON),
// and prints those that differ from what GET returns there.
#include <iostream>

#include "access-control/privileges.hpp"
#include "command-line/parameter_text.hpp"
#include "json/writer.hpp"
#include "schema/verify.hpp"
#include "server/api/root.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;

namespace {

auto methods(const Router& router) {
  return std::vector{std::pair("GET", router.get), {"PUT", router.put}, {"POST", router.post}, {"DELETE", router.del}};
}

const char* daemon_of(const ApiMethod& method) { return method.is_protected ? "zek-privd" : "zek-apid"; }

void list(const Router& router, const std::string& url) {
  for (const auto& [verb, method] : methods(router))
    if (method)
      fmt::print("{}\t{}\t{}\t{}\t{}\n", verb, url.empty() ? "/" : url, access_control::to_text(*method->access),
                 daemon_of(*method), json::quoted(method->description));
  for (const Branch& child : router.branches) list(*child.router, fmt::format("{}/{}", url, child.name));
  if (router.match_all.router) list(*router.match_all.router, fmt::format("{}/{{{}}}", url, router.match_all.name));
}

std::string limits_of(const StringSchema& text) {
  std::string limits;
  if (text.min_length || text.max_length)
    limits = fmt::format(" ({} to {} characters)", text.min_length.value_or(0),
                         text.max_length ? std::to_string(*text.max_length) : "any number of");
  if (const auto* pattern = std::get_if<const text::Regex*>(&text.format))
    limits += fmt::format(" matching {}", (*pattern)->pattern());
  return limits;
}

void print_properties(const Schema& object, std::size_t indent);

// One line with its type, then what it is and what it consists of.
void print_value(std::string_view name, const Schema& value, std::size_t indent) {
  const auto* list = value.as<ArraySchema>();
  const Schema& one = list ? *list->items : value;
  const auto* text = one.as<StringSchema>();
  fmt::print("{:{}}{}: {}{}{}{}\n", "", indent, name, list ? "list of " : "", command_line::schema_type_text(one),
             text ? limits_of(*text) : "", command_line::default_text(value));
  const std::string margin(indent + 4, ' ');
  if (const auto description = value.description(); !description.empty())
    fmt::print("{}\n", command_line::wrap_description(description, margin, margin, 110));
  if (one.is_object_like()) print_properties(one, indent + 4);
}

void print_properties(const Schema& object, std::size_t indent) {
  for (const SchemaPropertyEntry* property : iter_properties(object))
    print_value(fmt::format("{}{}{}", property->name, property->family ? "N" : "", property->optional ? "?" : ""),
                *property->schema, indent);
}

std::vector<std::string_view> components_of(std::string_view path) {
  std::vector<std::string_view> components = text::split(path, '/');
  std::erase(components, "");
  return components;
}

void check(std::string_view path, std::string_view answer) try {
  PathParameters names;
  verify_json_value(*lookup_route(api::root, components_of(path), names)->get->returns, json::parse(answer));
} catch (const Error& error) {
  fmt::print("{}: {}\n", path, error.message());
}

bool explain(std::string_view path) {
  const std::vector<std::string_view> components = components_of(path);
  PathParameters names;
  const Router* router = lookup_route(api::root, components, names);
  if (!router) return false;
  for (const auto& [verb, method] : methods(*router)) {
    if (!method) continue;
    fmt::print("{} /{}\n  {}\n  Right: {}. {}\n  Runs in {}.\n", verb, fmt::join(components, "/"), method->description,
               access_control::to_text(*method->access), method->access_description, daemon_of(*method));
    if (!iter_properties(*method->parameters).empty()) fmt::print("  Parameters:\n");
    print_properties(*method->parameters, 4);
    print_value("  Result", *method->returns, 0);
    fmt::print("\n");
  }
  fmt::print("What is marked with \"?\" may be left out; in results it may also be null.\n");
  return true;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 2) {
    list(api::root, "");
  } else if (arguments[1] == std::string_view("check")) {
    for (std::string path, answer; std::getline(std::getline(std::cin, path, '\t'), answer);) check(path, answer);
  } else if (!explain(arguments[1])) {
    fmt::print(stderr, "The API has no {}\n", arguments[1]);
    return 1;
  }
}
