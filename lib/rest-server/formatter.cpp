/*
 * Turns results and errors into HTTP answers in either API format. Results are enclosed in their
 * JSON object without being parsed. Errors get their text and status from the exception, and the
 * format decides whether the status goes into the HTTP answer or the body.
 */
#include "rest-server/formatter.hpp"

#include "json/writer.hpp"
#include "schema/parameter_error.hpp"

namespace rest_server {

http::Response json_response(http::Body json) {
  return {.headers = {{"Content-Type", "application/json;charset=UTF-8"}}, .body = std::move(json)};
}

// Written around the data where they stand: the resources of a whole fleet are 60 MB.
http::Response format_data(Format format, http::Body data, const router::RpcEnvironment& env) {
  std::map<std::string, JsonValue> members = env.result_attributes();
  // insert keeps what is there, so a result attribute named "status" or "success" wins over these.
  if (format == Format::extjs) members.insert({{"status", 200}, {"success", true}});
  // Taken out of the map as well, so that "data" isn't written twice.
  if (auto in_its_place = members.extract("data")) data = json::to_text(in_its_place.mapped());

  std::string before = "{", after;
  for (const auto& [name, value] : members) {
    const std::string member = json::quoted(name) + ":" + json::to_text(value);
    // The map is sorted, and this keeps "data" in its alphabetical place: "changes" goes before it
    // with a comma after, "total" behind it with a comma in front.
    if (name < "data") {
      before += member + ",";
    } else {
      after += "," + member;
    }
  }
  data.enclose(before + "\"data\":", after + "}");
  return json_response(std::move(data));
}

static int status_of(const std::exception_ptr& error) {
  const auto* known = find_error<Error>(error);
  // A status of 0 counts as none, and becomes 400 like an error of another type.
  return known && known->status() ? known->status() : 400;
}

http::Response plain_error(const std::exception_ptr& error) {
  std::string text = message_of(error);
  return {.status = status_of(error), .headers = {{"Cache-Control", "no-store"}}, .body = text, .error_message = text};
}

http::Response format_error(Format format, const std::exception_ptr& error) {
  if (format == Format::json) {
    http::Response response = plain_error(error);
    response.headers.set("Content-Type", "application/json;charset=UTF-8");  // clients rely on it
    return response;
  }
  std::string message = message_of(error);
  JsonValue errors = JsonValue::object();
  if (const auto* parameters = find_error<schema::ParameterError>(error)) {
    message = "parameter verification failed";
    // Problems are keyed by parameter, so of two with the same name the later one stays.
    for (const auto& problem : parameters->problems()) errors[problem.name] = problem.message;
  }
  // The status stands only in the body; that of the HTTP answer is left at its default.
  JsonValue body{{"errors", std::move(errors)}, {"message", message}, {"status", status_of(error)}, {"success", false}};
  http::Response response = json_response(json::to_text(body));
  response.error_message = std::move(message);
  return response;
}

}  // namespace rest_server
