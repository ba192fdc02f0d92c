/*
 * Collects the parameters of an API call from body, query and path into one JSON object and checks
 * them against the method's schema. The content type picks a form or a JSON reader. Both end in a
 * stricter check of words, so a handler gets values that passed both. Long bodies are parsed away
 * from the event loop.
 */
#include "rest-server/parameters.hpp"

#include "json/reader.hpp"
#include "json/writer.hpp"
#include "schema/parse.hpp"
#include "schema/verify.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

namespace rest_server {
namespace {

// Remotes may answer with words of tomorrow, but our callers choose among those known today.
JsonValue check_words(const schema::Schema& schema, JsonValue parameters) {
  // Problems are gathered and thrown together at the end, so a caller sees all bad words at once.
  schema::ParameterError errors;
  for (const auto& [name, value] : parameters.items()) {
    const auto* property = schema::lookup_property(schema, name);
    if (!property) continue;
    const auto* text = property->schema->as<schema::StringSchema>();
    const auto* inner = text ? std::get_if<schema::PropertyStringFormat>(&text->format) : nullptr;
    // A word may stand alone, in a list, or in a list packed into one string. This finds the
    // schema of the word in each case; anything else, such as a packed object, yields none and is
    // skipped.
    const schema::Schema* whole = inner ? inner->schema : property->schema;
    const auto* list = whole->as<schema::ArraySchema>();
    const auto* word = (list ? list->items : whole)->as<schema::StringSchema>();
    if (!word || !word->skip_format_check) continue;
    // A copy, because the schema itself must stay lenient for its other users.
    schema::StringSchema strict = *word;
    strict.skip_format_check = false;
    try {
      // Brings the three shapes to one list, so that a single loop checks them.
      const JsonValue words = inner  ? schema::property_string_to_value(*whole, value.get_ref<const std::string&>())
                              : list ? value
                                     : JsonValue::array({value});
      for (const JsonValue& one : words) schema::check_string_constraints(strict, one.get_ref<const std::string&>());
    } catch (const Error& error) {
      errors.push_error(name, error.message());
    }
  }
  errors.throw_if_any();
  return parameters;
}

schema::TextPairs query_parameters(std::string_view query) {
  schema::TextPairs pairs = text::parse_form(query);
  std::erase_if(pairs, [](const auto& pair) { return pair.first == "_dc"; });  // browsers add it against caches
  return pairs;
}

JsonValue parse_form(const schema::Schema& schema, std::string_view body, std::string_view query,
                     const router::PathParameters& path) {
  schema::TextPairs pairs = text::parse_form(body);
  // All three sources go into one list of pairs before parsing, so the schema sees them together.
  std::ranges::move(query_parameters(query), std::back_inserter(pairs));
  for (const auto& parameter : path)  // a directory's index has no use for those of the directories above
    if (schema::lookup_property(schema, parameter.first)) pairs.push_back(parameter);
  return check_words(schema, schema::parse_query_parameters(schema, pairs, true));
}

JsonValue parse_json(const schema::Schema& schema, std::string_view body, std::string_view query,
                     const router::PathParameters& path) {
  JsonValue value = body.empty() ? JsonValue::object() : json::parse(body);
  // A body of "null" counts as no parameters, like an empty one.
  if (value.is_null()) value = JsonValue::object();
  if (value.is_object()) {
    const JsonValue in_url = schema::parse_query_parameters(schema, query_parameters(query), false);
    for (const auto& [name, given] : in_url.items())
      if (!value.emplace(name, given).second) throw schema::ParameterError(name, "duplicate parameter.");
    for (const auto& [name, text] : path)
      if (const auto* property = schema::lookup_property(schema, name))
        value[name] = schema::parse_simple_value(*property->schema, text);
  }
  // Comes after the merge, so a required parameter may stand in the query or the path. A value
  // that isn't an object skips the merge and is judged here.
  schema::verify_json_object(schema, value);
  return check_words(schema, std::move(value));
}

}  // namespace

// Writes values in the form that the parser gives them, so different spellings of one value become
// the same text. Strings are passed over, as to_text would put them in quotes.
void make_canonical(const schema::Schema& schema, router::PathParameters& path) {
  for (auto& [name, text] : path) {
    const auto* property = schema::lookup_property(schema, name);
    if (!property || property->schema->as<schema::StringSchema>()) continue;
    try {
      text = json::to_text(schema::parse_simple_value(*property->schema, text));
    } catch (const Error&) {
      // stays as it is, and is refused with the other parameters
    }
  }
}

JsonValue parse_query_and_path(const schema::Schema& schema, const http::Request& request,
                               const router::PathParameters& path) {
  return parse_form(schema, "", request.query(), path);
}

Async<JsonValue> collect_request_parameters(const router::ApiMethod& method, http::Request& request,
                                            const router::PathParameters& path) {
  const schema::Schema& schema = *method.parameters;
  bool is_json = false;
  if (const std::string* type = request.headers.find("Content-Type")) {
    // "application/json;charset=UTF-8" is cut to "application/json". A request without this header
    // is read as a form.
    std::string_view essence = std::string_view(*type).substr(0, type->find(';'));
    is_json = essence == "application/json";
    if (!is_json && essence != "application/x-www-form-urlencoded")
      throw Error("unsupported content type {}", json::quoted(text::to_utf8(*type)));
  }
  std::optional<std::string> body;
  try {
    body = co_await request.body.read_all(method.most_bytes);
  } catch (const std::exception& error) {
    throw Error::http(400, "Problems reading request body: {}", error.what());
  }
  if (!body) throw Error::http(400, "Request body too large");
  if (!text::is_utf8(*body)) throw Error("Request body not uft8: invalid sequence of bytes");
  // Measured before the body is moved into the task. 10000 bytes are still parsed right here;
  // 10001 go to async::computing.
  const bool is_long = body->size() > 10'000;  // and might hold up all others on this loop
  // The task owns body, query and path. Only the schema is a reference, and it belongs to the
  // method.
  auto parse = [&schema, read = is_json ? parse_json : parse_form, body = std::move(*body),
                query = std::string(request.query()), path] { return read(schema, body, query, path); };
  if (is_long) co_return co_await async::computing(std::move(parse));
  co_return parse();
}

}  // namespace rest_server
