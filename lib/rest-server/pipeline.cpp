/*
 * Takes a request from its raw path to a response. handle_api_request normalizes and measures the
 * path, then picks the API, the index page or a static file. For the API, serve_api resolves the
 * route, finds out who calls, makes the path parameters canonical and checks the right before
 * run_method has the body read. run_method then calls the method here or forwards the request. One
 * request object is passed by reference through these steps until a raw handler or the other
 * daemon gets it by move, so whatever is needed from it afterwards has to be read earlier.
 */
#include "rest-server/pipeline.hpp"

#include "async/party.hpp"
#include "http/content_type.hpp"
#include "http/deflate.hpp"
#include "logging/log.hpp"
#include "rest-server/environment.hpp"
#include "rest-server/formatter.hpp"
#include "rest-server/parameters.hpp"
#include "rest-server/records.hpp"
#include "rest-server/static_files.hpp"
#include "text/utf8.hpp"

namespace rest_server {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Compared with the normalized path plus the query, without the question mark between them; one
// byte more is answered with 414.
constexpr std::size_t kMostTargetBytes = 3072;
constexpr auto kAuthenticationPause = 3s;  // slows guessing down; it holds nothing but the request itself
constexpr auto kPermissionPause = 500ms;

// Stands in where no caller was looked up, so that the permission check has a valid object to ask,
// in which nobody has a group or a privilege.
struct NoUsers : router::UserInfo {
  bool is_superuser(std::string_view) const override { return false; }
  bool is_group_member(std::string_view, std::string_view) const override { return false; }
  std::uint64_t lookup_privs(std::string_view, std::span<const std::string_view>) const override { return 0; }
};

// Shared by the check before the body is read and the one after a slow body, so that both refuse
// in the same words.
Error no_permission() { return Error::http(403, "permission check failed"); }

// Anybody may cause any number of refusals, even without waiting for them. With HTTP/2 a few bytes are enough for large
// headers, so these don't stay until then.
Async<void> delay_refusal(http::Request& request, Clock::time_point end) {
  // Not a coroutine: the headers are gone as soon as it is called. Nothing after it may count on
  // them, so the access log entry is filled in before.
  request.headers = {};
  return async::sleep(end - Clock::now());
}

Async<Caller> require_caller(const ApiConfig& config, http::Request& request, const router::RpcEnvironment& env);

// The request belongs to the first coroutine; those inside it only refer to it, which keeps them small.
Async<http::Response> call_method(const ApiConfig& config, const router::ApiMethod& method, Format format,
                                  http::Request& request, const router::PathParameters& path,
                                  const router::RpcEnvironment& env) {
  const auto begin = Clock::now();
  // Both header questions are settled now, because a raw handler below takes the whole request
  // away.
  bool compress = http::extract_compression_method(request.headers).has_value();
  bool takes_records = accepts_json_seq(request.headers);
  // A method that declares a body reads it itself, so here it must stay untouched and only path
  // and query are parsed.
  JsonValue parameters = method.body ? parse_query_and_path(*method.parameters, request, path)
                                     : co_await collect_request_parameters(method, request, path);
  // A body may take its time, and who sent it may have lost his account or his right meanwhile.
  if (env.auth_id() && Clock::now() - begin > 1s) {
    // Needs the credentials in the headers, so it has to come before the request is moved into a
    // handler.
    const Caller caller = co_await require_caller(config, request, env);
    // More than 1 s has passed since begin, longer than the 500 ms that a 403 waits below, so this
    // one is thrown without a sleep.
    if (!router::check_api_permission(*method.access, caller.auth_id, path, *caller.users)) throw no_permission();
  }
  http::Response response;
  // Kept beyond the handler because C++ allows no co_await inside a catch block, and the pauses
  // below need one.
  std::exception_ptr error;
  try {
    if (const auto* call = std::get_if<router::ApiMethod::Call>(&method.handler)) {
      response = format_data(format, co_await (*call)(std::move(parameters), env), env);
    } else if (const auto* records_call = std::get_if<router::ApiMethod::RecordsCall>(&method.handler)) {
      router::Records records = co_await (*records_call)(std::move(parameters), env);
      if (takes_records) {
        response = stream_records(std::move(records));
      } else {
        // Gathers the records before anything is sent, so an error among them still decides the
        // status: two numbers and then a throw give a 400, not a 200 that breaks off.
        response = format_data(format, co_await router::collect_records(std::move(records)), env);
      }
    } else {
      // The response is taken as the handler made it; the format matters here for errors only.
      response = co_await std::get<router::ApiMethod::HttpCall>(method.handler)(std::move(request),
                                                                                std::move(parameters), env);
    }
  } catch (...) {
    error = std::current_exception();
  }
  if (error) {
    const auto* known = find_error<Error>(error);
    // Counted from begin, so the method's own time is part of the pause: a login that fails after
    // 1 s sleeps 2 s more.
    if (known && known->status() == 401) co_await async::sleep(begin + kAuthenticationPause - Clock::now());
    if (known && known->status() == 403) co_await async::sleep(begin + kPermissionPause - Clock::now());
    response = format_error(format, error);
  }
  if (method.reload_timezone) tzset();
  // 204 and 304 have no body to compress, and a status below 200 is not a final answer.
  if (compress && response.status >= 200 && response.status != 204 && response.status != 304) {
    response.headers.set("Content-Encoding", "deflate");
    response.body = http::deflate(std::move(response.body), takes_records);
  }
  co_return response;
}

// The other daemon judges the request again on its own, and logs it.
Async<http::Response> forward(const ApiConfig& config, http::Request& request, const http::SocketAddress& client) {
  // client_of in rest.cpp reads this form back, from the opening quote to the next one.
  request.headers.set("Forwarded", fmt::format("for=\"{}\";", client.text()));
  http::Response response = co_await config.privileged_daemon(std::move(request));
  // log_answer returns at once for such a response, which keeps the request from being logged
  // twice.
  response.logged = true;
  co_return response;
}

// What a path asks for, and in which form.
struct Route {
  Format format;
  const router::ApiMethod* method = nullptr;  // absent where there is none
  router::PathParameters parameters;
};

// The path is /api2/FORMAT/…
Route find_route(const ApiConfig& config, std::string_view http_method, std::string_view path) {
  // Both callers pass a normalized path that begins with /api2, so two components are certain.
  // "/api2/json/guests/101" splits into "", "api2", "json", "guests" and "101", and the router
  // gets the last two. The components are views into the path, which has to outlive them.
  const std::vector<std::string_view> components = text::split(path, '/');  // the first two are "" and "api2"
  if (components.size() == 2) throw Error::http(404, "invalid api path '{}'", path);
  if (components[2] != "json" && components[2] != "extjs")
    throw Error("Unsupported output format '{}'.", components[2]);
  Route route{.format = components[2] == "json" ? Format::json : Format::extjs};
  route.method = router::lookup_method(*config.api, std::span(components).subspan(3), http_method, route.parameters);
  return route;
}

// Who calls, or nobody; throws what is wrong with the credentials.
Async<std::optional<Caller>> check_auth(const ApiConfig& config, const http::Request& request) {
  // With no check configured nobody is ever known, and each method that is not open to the world
  // ends in a 401.
  if (!config.check_auth) co_return std::nullopt;
  co_return co_await config.check_auth(request);
}

// Who calls. Everybody else waits before he is refused.
Async<Caller> require_caller(const ApiConfig& config, http::Request& request, const router::RpcEnvironment& env) {
  // Goes to the authentication log only. The client gets the same short text whatever the reason
  // was.
  std::string refusal = "no authentication credentials provided.";
  try {
    if (auto caller = co_await check_auth(config, request)) co_return std::move(*caller);
  } catch (const Error& error) {
    if (error.status() == 503) throw;  // nobody could tell
    refusal = chain(error);
  } catch (const std::exception& error) {
    refusal = error.what();
  }
  // A check that was cut short may also arrive here as an exception, and that is no failed login
  // to be logged.
  if (!!(co_await boost::asio::this_coro::cancellation_state).cancelled()) throw Error("the client has gone");
  // Taken before the logging, so that the time for it is part of the pause.
  const auto end = Clock::now() + kAuthenticationPause;
  env.log_auth_failure({}, refusal);
  co_await delay_refusal(request, end);
  throw Error::http(401, "authentication failed");
}

// Here, or in the daemon that has the rights for it.
Async<http::Response> run_method(const ApiConfig& config, const Route& route, http::Request& request,
                                 const http::SocketAddress& client, const router::RpcEnvironment& env) {
  // A protected method runs right here if no privileged daemon is configured. Once forwarded, the
  // request has been moved away.
  if (!route.method->is_protected || !config.privileged_daemon)
    co_return co_await call_method(config, *route.method, route.format, request, route.parameters, env);
  http::Response response = co_await forward(config, request, client);
  // The time zone was changed in the other process, whose tzset does not reach this one.
  if (route.method->reload_timezone) tzset();
  co_return response;
}

// Sleeps before it looks, so a departure is noticed up to about a second late. It does not end
// while the client stays; the race in until_departure is won by the answer then.
Async<void> departure(const router::RpcEnvironment& env) {
  do {
    co_await async::sleep(1s);
  } while (!env.is_abandoned());
}

// Logins and the like change nothing for good before their answer, and anybody may ask for any number of them.
Async<http::Response> until_departure(const router::RpcEnvironment& env, Async<http::Response> answer) {
  auto first = co_await async::race(std::move(answer), departure(env));
  if (first.index() == 1) throw Error("the client has gone");
  co_return std::get<0>(std::move(first));
}

// The path is taken by value, so that it lives in this coroutine for the messages after the first
// wait.
Async<http::Response> serve_api(const ApiConfig& config, http::Request& request, const http::SocketAddress& client,
                                std::string path) {
  Route route = find_route(config, request.method, path);
  const router::ApiMethod* method = route.method;
  router::RpcEnvironment env = new_rest_environment(config, client);
  env.set_is_abandoned(request.is_abandoned);

  static const auto kNobody = std::make_shared<const NoUsers>();
  std::shared_ptr<const router::UserInfo> users = kNobody;
  // An unknown path takes a login as well, so a stranger cannot tell it from one that exists but
  // is closed to him.
  if (!method || method->access->kind != router::Permission::Kind::world) {
    // Outside the try below, so its 401 leaves as an exception and is answered as plain text, not
    // in the route's format.
    Caller caller = co_await require_caller(config, request, env);
    env.set_auth_id(std::move(caller.auth_id));
    users = std::move(caller.users);
  }
  // These answers return early, past the line that sets auth_id at the end, so the user for the
  // access log is set here.
  const auto refuse = [&](const Error& error) {
    http::Response refusal = format_error(route.format, std::make_exception_ptr(error));
    refusal.auth_id = env.auth_id();
    return refusal;
  };
  if (!method) co_return refuse(Error::http(404, "Path '{}' not found.", path));

  // Has to come before the check: "0100" would otherwise be judged as another guest than the 100
  // that the method then reads.
  make_canonical(*method->parameters, route.parameters);
  if (!router::check_api_permission(*method->access, env.auth_id(), route.parameters, *users)) {
    if (config.describe_right) {
      const logging::CountFor own(env.auth_id() ? account_of(*env.auth_id()) : async::current_party());
      logging::warn("{} may not {} {}: this takes {}", env.auth_id().value_or("nobody"), request.method, path,
                    config.describe_right(*method->access));
    }
    co_await delay_refusal(request, Clock::now() + kPermissionPause);
    co_return refuse(no_permission());
  }

  http::Response response;
  try {
    auto answer = run_method(config, route, request, client, env);
    // Covers requests without a known caller that are not GET. A change by somebody logged in is
    // not raced, since it could be stopped halfway.
    if (!env.auth_id() && request.method != "GET") answer = until_departure(env, std::move(answer));
    response = co_await async::in_name_of(env.auth_id() ? account_of(*env.auth_id()) : async::current_party(),
                                          std::move(answer));
  } catch (...) {
    response = format_error(route.format, std::current_exception());
  }
  response.auth_id = env.auth_id();
  co_return response;
}

Async<http::Response> serve_index(const ApiConfig& config, const http::Request& request,
                                  const http::SocketAddress& client) {
  router::RpcEnvironment env = new_rest_environment(config, client);
  bool refused = false;
  try {
    if (auto caller = co_await check_auth(config, request)) env.set_auth_id(caller->auth_id);
  } catch (const std::exception&) {
    // Bad credentials do not refuse the page. It is made as for nobody, and the failure costs only
    // the pause below.
    refused = true;
  }
  http::Response page{.status = 404};
  if (config.index_page) page = co_await config.index_page(request, env);
  // A cookie is cleared at once: later, the browser could have that of a new login in its place.
  if (refused && !page.headers.find("Set-Cookie")) co_await async::sleep(kAuthenticationPause);
  co_return page;
}

}  // namespace

// Cuts at the first "!" after the last "@": "root@pam!x@zek!y" gives "root@pam!x@zek". Without a
// token or an "@" the search finds nothing and the whole id is returned.
std::string account_of(const std::string& auth_id) {
  return auth_id.substr(0, auth_id.find('!', auth_id.rfind('@')));  // a name may have such a mark, too
}

// "//api2//json" becomes "/api2/json", and "/" becomes the empty string, which handle_api_request
// takes for the index page.
std::optional<std::string> normalize_path(std::string_view path) {
  std::string out;
  for (std::string_view component : text::split(path, '/')) {
    if (component.starts_with('.')) return std::nullopt;
    if (!component.empty()) out.append("/").append(component);
  }
  return out;
}

// The access log calls this for requests of every kind, so a path that find_route rejects with an
// Error gives null instead. It normalizes as handle_api_request does and so arrives at the same
// method.
const router::ApiMethod* find_method(const ApiConfig& config, const http::Request& request) try {
  const auto path = normalize_path(request.path());
  return path && path->starts_with("/api2/") ? find_route(config, request.method, *path).method : nullptr;
} catch (const Error&) {
  return nullptr;
}

Async<http::Response> handle_api_request(const ApiConfig& config, http::Request& request,
                                         const http::SocketAddress& client) {
  std::optional<std::string> path = normalize_path(request.path());
  if (!path) throw Error("path contains illegal components");
  if (path->size() + request.query().size() > kMostTargetBytes) co_return http::Response{.status = 414};

  http::Response response;
  // The slash matters: "/api2x" is no API path and is looked up as a static file.
  if (path == "/api2" || path->starts_with("/api2/")) {
    response = co_await serve_api(config, request, client, std::move(*path));
  } else if (request.method != "GET") {
    throw Error::http(400, "invalid http method for path");
  } else if (path->empty()) {
    response = co_await serve_index(config, request, client);
  } else {
    const bool compress = http::extract_compression_method(request.headers).has_value();
    // Returns at once, so static files do not get the header that forbids caching.
    co_return co_await serve_static_file(config, std::move(*path), compress);
  }
  // It was made for one reader, and no browser may show it after his logout.
  response.headers.set("Cache-Control", "no-store");
  co_return response;
}

}  // namespace rest_server
