// An API method is a typed function and a constant that names it:
//
//   static Async<std::vector<Remote>> list_remotes(ListRemotes parameters, RpcEnvironment env);  // waits
//   static void update_notes(UpdateNotes parameters, RpcEnvironment env);                        // plain: may block
//
//   constexpr ApiMethod kList = api_method<list_remotes>({.description = "List all remotes.", .access = &anybody});
//
// Parameters are a record, the result is any value that has a codec, or nothing. Schemas and the adaptor follow from
// the function's type. The REST server and the command line call a method through the same entry.
#pragma once
#include "async/async.hpp"
#include "http/message.hpp"
#include "router/environment.hpp"
#include "router/permission.hpp"
#include "schema/record.hpp"

namespace router {

using NoParameters = schema::Nothing;

// Records that are made while the answer is sent: as a JSON text sequence where the client takes one, else as a list.
class RecordSource {
 public:
  struct Item {
    Item(std::string text, bool error = false) : json(std::move(text)), is_error(error) {}
    std::string json;
    bool is_error;  // says what is wrong with one record; others may follow
  };
  virtual ~RecordSource() = default;
  virtual Async<std::optional<Item>> next() = 0;  // throws what ends the stream

  // Where a list of the records is counted while it is made; null where nobody can make it endless.
  virtual json::Memory* memory() { return nullptr; }
};
using Records = std::unique_ptr<RecordSource>;

// A result that is JSON text already. It may be written while it is sent, as the resources of a whole fleet are.
template <class T>
struct Written {
  using Value = T;
  http::Body json;
};

struct ApiMethod {
  using Call = Async<http::Body> (*)(JsonValue parameters, RpcEnvironment env);  // the result as JSON text
  using RecordsCall = Async<Records> (*)(JsonValue parameters, RpcEnvironment env);
  using HttpCall = Async<http::Response> (*)(http::Request request, JsonValue parameters, RpcEnvironment env);

  std::string_view description;
  const schema::Schema* parameters;
  const schema::Schema* returns;
  std::variant<Call, RecordsCall, HttpCall> handler;
  const Permission* access;
  std::string_view access_description;  // what the expression can't say
  bool is_protected;                    // runs in the privileged daemon
  bool reload_timezone;                 // the time zone may be another one afterwards
  const schema::Schema* body;           // where the method reads it itself; parameters come from path and query only
  std::size_t most_bytes;               // of the request's body
};

struct MethodOptions {
  std::string_view description;
  const Permission* access = &superuser;
  std::string_view access_description = {};
  bool is_protected = false;
  bool reload_timezone = false;
  const schema::Schema* body = nullptr;
  std::size_t most_bytes = (512 << 10) - 1;
};

namespace detail {

template <class>
struct Signature;
template <class R, class P>
struct Signature<R (*)(P, RpcEnvironment)> {
  using Result = R;
  using Parameters = P;
  static constexpr bool waits = false, http = false;
};
template <class R, class P>
struct Signature<Async<R> (*)(P, RpcEnvironment)> {
  using Result = R;
  using Parameters = P;
  static constexpr bool waits = true, http = false;
};
template <class P>
struct Signature<Async<http::Response> (*)(http::Request, P, RpcEnvironment)> {
  using Result = void;
  using Parameters = P;
  static constexpr bool waits = true, http = true;
};

template <class T>
constexpr bool is_long(const T& value) {
  if constexpr (requires { value.size(); })
    return value.size() > 1000;
  else
    return false;
}

// A call that was given up by its client may go on for a while on its own thread, so the work owns all it touches.
template <auto Function>
Async<http::Body> call(JsonValue parameters, RpcEnvironment env) {
  using S = Signature<decltype(Function)>;
  using Result = typename S::Result;
  auto typed = schema::from_value<typename S::Parameters>(parameters);
  if constexpr (!S::waits) {
    co_return co_await async::blocking([typed = std::move(typed), env = std::move(env)]() mutable {
      if constexpr (std::is_void_v<Result>) {
        Function(std::move(typed), std::move(env));
        return std::string("null");
      } else {
        return schema::write_json(Function(std::move(typed), std::move(env)));
      }
    });
  } else if constexpr (std::is_void_v<Result>) {
    co_await Function(std::move(typed), std::move(env));
    co_return "null";
  } else {
    Result value = co_await Function(std::move(typed), std::move(env));
    if constexpr (requires { typename Result::Value; }) {
      co_return std::move(value.json);
    } else {
      if (!is_long(value)) co_return schema::write_json(value);
      co_return co_await async::computing([value = std::move(value)] { return schema::write_json(value); });
    }
  }
}

template <auto Function>
Async<Records> call_records(JsonValue parameters, RpcEnvironment env) {
  using Parameters = typename Signature<decltype(Function)>::Parameters;
  return Function(schema::from_value<Parameters>(parameters), std::move(env));
}

template <auto Function>
Async<http::Response> call_http(http::Request request, JsonValue parameters, RpcEnvironment env) {
  using Parameters = typename Signature<decltype(Function)>::Parameters;
  return Function(std::move(request), schema::from_value<Parameters>(parameters), std::move(env));
}

inline constexpr schema::Schema kNothing{schema::NullSchema{}};

template <auto Function>
constexpr decltype(ApiMethod::handler) handler() {
  using S = Signature<decltype(Function)>;
  if constexpr (S::http)
    return ApiMethod::HttpCall(&call_http<Function>);
  else if constexpr (std::same_as<typename S::Result, Records>)
    return ApiMethod::RecordsCall(&call_records<Function>);
  else
    return ApiMethod::Call(&call<Function>);
}

template <class Result>
constexpr const schema::Schema* result_schema() {
  if constexpr (std::is_void_v<Result> || std::same_as<Result, Records>)
    return &kNothing;
  else if constexpr (requires { typename Result::Value; })
    return schema::schema_of<typename Result::Value>();
  else
    return schema::schema_of<typename schema::bare<Result>::type>();
}

}  // namespace detail

// Every {name} in the path of a privilege is a parameter of the method.
constexpr void check_names(const Permission& access, const schema::Schema& parameters) {
  for (const Permission& inner : access.inner) check_names(inner, parameters);
  if (access.kind != Permission::Kind::privilege) return;
  const auto& properties = std::get<schema::ObjectSchema>(parameters.kind).properties;
  for (std::size_t at = 0; (at = access.name.find('{', at)) != access.name.npos; ++at) {
    const std::string_view name = access.name.substr(at + 1, access.name.find('}', at) - at - 1);
    if (std::ranges::find(properties, name, &schema::SchemaPropertyEntry::name) == properties.end())
      throw "the permission names a parameter that the method does not have";
  }
}

// All records as one JSON list; an error among them is thrown.
Async<std::string> collect_records(Records records);

// A method's result as a value, for callers in this process. They need no right, and check parameters themselves.
Async<JsonValue> call_method(const ApiMethod& method, JsonValue parameters, RpcEnvironment env);

template <auto Function>
constexpr ApiMethod api_method(MethodOptions options) {
  using S = detail::Signature<decltype(Function)>;
  check_names(*options.access, schema::describe<typename S::Parameters>::record.schema);
  return {.description = options.description,
          .parameters = &schema::describe<typename S::Parameters>::record.schema,
          .returns = detail::result_schema<typename S::Result>(),
          .handler = detail::handler<Function>(),
          .access = options.access,
          .access_description = options.access_description,
          .is_protected = options.is_protected,
          .reload_timezone = options.reload_timezone,
          .body = options.body,
          .most_bytes = options.most_bytes};
}

}  // namespace router
