// A terminal on a node of a remote. The remote runs it as the identity that it knows the console by; who may open it is
// decided here.
#include "auth-api/request_auth.hpp"
#include "dqz-client/node.hpp"
#include "http/websocket.hpp"
#include "logging/log.hpp"
#include "schema/secret.hpp"
#include "server/api/places.hpp"
#include "server/api/remotes/remotes.hpp"
#include "server/host/terminals.hpp"
#include "server/remotes/connections.hpp"
#include "text/url.hpp"
#include "vxq-client/nodes.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using zek_config::Remote;

struct AtNode : InNode {
  std::string binding(const identity::Userid& user) const {
    return fmt::format("{}/shell/{}/{}", user.to_string(), remote, node);
  }
};

struct ShellTicket {
  std::string user, ticket;
  std::int64_t port = 0;

  static constexpr RecordOptions options{.description = "Object with the user and ticket"};
  static constexpr auto fields() {
    return Fields{field<&ShellTicket::user>("User that obtained the VNC ticket."),
                  field<&ShellTicket::ticket>("VNC ticket used to authenticate websocket upgrade."),
                  field<&ShellTicket::port>("Always '0'.")};
  }
};

struct OpenShell : AtNode {
  std::int64_t port = 0;
  Secret vncticket;

  static constexpr auto fields() {
    return Fields{AtNode::fields(), field<&OpenShell::port>("Terminal port"),
                  field<&OpenShell::vncticket>("Terminal ticket")};
  }
};

ShellTicket start_shell(AtNode at, RpcEnvironment env) {
  const identity::Userid user = server::terminal_user(env);
  return {user.to_string(), auth_api::new_terminal_ticket().sign(auth_api::keyring(), at.binding(user))};
}

// The terminal that the remote has started, and how its websocket is asked for.
struct Started {
  std::string ticket, path;
};

Async<Started> start_on(Remote remote, std::string node) {
  std::string ticket;
  std::int64_t port = 0;
  if (remote.type == zek_config::RemoteType::vxq) {
    const vxq::VxqClient cluster(server::connect_to_remote(remote));
    auto started = co_await cluster(vxq::open_node_termproxy, node, {});
    ticket = std::move(started.ticket), port = started.port;
  } else {
    const dqz::DqzClient backup_server(server::connect_to_remote(remote));
    auto started = co_await backup_server(dqz::start_dqz_termproxy);
    ticket = std::move(started.ticket), port = started.port;
  }
  std::string path =
      fmt::format("/api2/json/nodes/{}/vncwebsocket?vncticket={}&port={}", node, text::percent_encode(ticket), port);
  co_return Started{std::move(ticket), std::move(path)};
}

Async<std::shared_ptr<http::Stream>> open_remote_terminal(AtNode at) {
  const auto remotes = zek_config::cached_remotes_config();
  const Remote* found = remotes->find(at.remote);
  if (!found) throw Error::http(404, "no such node '{}'", at.remote);
  const Remote remote = *found;
  if (!remote.authid.is_token()) throw Error("shell not supported with ticket-based authentication");
  const Started started = co_await start_on(remote, at.node);
  auto terminal = co_await server::connect_to_remote(remote)->open_websocket(started.path);
  co_await terminal->write(fmt::format("{}:{}\n", remote.authid.to_string(), started.ticket));
  co_return terminal;
}

Async<void> relay_to(AtNode at, std::shared_ptr<http::Stream> browser) {
  std::shared_ptr<http::Stream> terminal;
  try {
    terminal = co_await open_remote_terminal(at);
  } catch (const std::exception& error) {
    logging::warn("no terminal on node '{}' of '{}': {}", at.node, at.remote, error.what());
    co_return;
  }
  try {
    co_await http::relay(std::move(browser), std::move(terminal));
  } catch (const std::exception& error) {
    logging::warn("error while copying between websockets: {}", error.what());
  }
}

Async<http::Response> open_shell(http::Request request, OpenShell parameters, RpcEnvironment env) {
  const identity::Userid user = server::terminal_user(env);
  const AtNode at = parameters;
  co_return server::open_terminal(
      request, parameters.vncticket.reveal(), at.binding(user),
      {user, fmt::format("resource/{}/node/{}", at.remote, at.node)},
      [at](std::shared_ptr<http::Stream> browser) { return relay_to(at, std::move(browser)); });
}

constexpr ApiMethod kStart = api_method<start_shell>({.description = "Call termproxy and return shell ticket",
                                                      .access = &kMayOpenNodeConsole,
                                                      .access_description = "Restricted to users",
                                                      .is_protected = true});
constexpr ApiMethod kOpen =
    api_method<open_shell>({.description = "Upgraded to websocket",
                            .access = &kMayOpenNodeConsole,
                            .access_description = "The user needs Sys.Console on /resource/{remote}/node/{node}."});

}  // namespace

constinit const Router remote_termproxy{.post = &kStart};
constinit const Router remote_vncwebsocket{.get = &kOpen};

}  // namespace api
