/*
 * Gives callers in this process a method's result as one value. A stream of records is first
 * drained into a JSON list, another result is read whole, and either text is then parsed.
 */
#include "router/method.hpp"

#include "json/reader.hpp"
#include "json/writer.hpp"

namespace router {

Async<std::string> collect_records(Records records) {
  json::Writer out;
  out.begin_array();
  while (auto record = co_await records->next()) {
    if (record->is_error) {
      const JsonValue error = json::parse(record->json);
      throw Error(error.is_string() ? error.get<std::string>() : record->json);
    }
    // Counted before it is appended, so a limit can stop an endless source.
    if (json::Memory* memory = records->memory()) memory->use(record->json.size());
    out.raw(record->json);
  }
  out.end_array();
  co_return out.take_text();
}

Async<JsonValue> call_method(const ApiMethod& method, JsonValue parameters, RpcEnvironment env) {
  if (const auto* records = std::get_if<ApiMethod::RecordsCall>(&method.handler))
    co_return json::parse(co_await collect_records(co_await (*records)(std::move(parameters), std::move(env))));
  // A handler of type HttpCall ends in std::bad_variant_access.
  http::Body result = co_await std::get<ApiMethod::Call>(method.handler)(std::move(parameters), std::move(env));
  co_return json::parse((co_await result.read_all(SIZE_MAX)).value());
}

}  // namespace router
