#include "server/start/pages.hpp"

#include "auth-api/request_auth.hpp"
#include "server/auth/session.hpp"
#include "sys/host.hpp"
#include "templates/page_templates.hpp"
#include "text/url.hpp"

namespace server {
namespace {

// Who is logged in; the page is nobody's for programs with an API token.
std::optional<identity::Userid> user_of(const router::RpcEnvironment& env) {
  if (!env.auth_id()) return {};
  try {
    identity::Authid caller = identity::Authid::parse(*env.auth_id());
    if (!caller.is_token()) return caller.user;
  } catch (const Error&) {
  }
  return {};
}

http::Response serve_page(templates::PageTemplates& pages, std::string_view query, const router::RpcEnvironment& env) {
  std::optional<identity::Userid> user = user_of(env);
  const char* page = "index";
  bool debug = false;
  for (const auto& [name, value] : text::parse_form(query)) {
    if (name == "console") page = "console";
    if (name == "debug" && value != "0" && value != "false") debug = true;
  }
  JsonValue data{{"NodeName", sys::nodename()},
                 {"UserName", user ? user->to_string() : ""},
                 {"CSRFPreventionToken", user ? auth_api::make_csrf_token(auth_api::csrf_secret(), *user) : ""},
                 {"debug", debug}};
  // Others could have the page clicked in a frame of theirs.
  http::Response response{.headers = {{"Content-Security-Policy", "frame-ancestors 'self'"}}};
  if (user) response.auth_id = user->to_string();
  try {
    response.body = pages.render(page, data);
    response.headers.set("Content-Type", "text/html");
  } catch (const std::exception& error) {
    response.body = fmt::format("Error rendering template: {}", error.what());
    response.headers.set("Content-Type", "text/plain");
  }
  return response;
}

// A ticket that holds no more would slow down every further look at the page. One that is refused for another reason
// may hold again.
void forget_void_tickets(const http::Headers& request, http::Response& response) {
  for (std::string_view name : {auth_api::kHostCookieName, auth_api::kCookieName}) {
    const std::vector<std::string> tickets = auth_api::find_cookies(request, name);
    if (!tickets.empty() && std::ranges::all_of(tickets, auth_api::is_void_ticket)) auth::forget_cookie(response, name);
  }
}

}  // namespace

std::function<Async<http::Response>(const http::Request&, router::RpcEnvironment)> load_pages() {
  auto pages = std::make_shared<templates::PageTemplates>();
  pages->register_template("index", std::filesystem::path(kWebDirectory) / "index.hbs");
  pages->register_template("console", "/usr/share/vxq-xtermjs/index.html.hbs");
  return [pages](const http::Request& request, router::RpcEnvironment env) -> Async<http::Response> {
    http::Response response = serve_page(*pages, request.query(), env);
    forget_void_tickets(request.headers, response);
    co_return response;
  };
}

}  // namespace server
