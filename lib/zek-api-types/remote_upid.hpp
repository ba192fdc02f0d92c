// How the console names a task that runs on a remote: vxq:cluster-1!UPID:node1:…
#pragma once
#include <variant>

#include "identity/upid.hpp"
#include "vxq-api-types/upid.hpp"
#include "zek-api-types/enumerations.hpp"

namespace zek {

struct RemoteUpid {
  std::string remote;
  std::string upid;  // exactly as the remote gave it
  RemoteType remote_type;

  // Both find out the kind of remote by the form of its identifier; a text may also begin with it.
  static RemoteUpid create(std::string remote, std::string upid);
  static RemoteUpid parse(std::string_view text);
  // What callers name a task of this remote: as above, or just as the remote does. Throws where it can be none.
  static RemoteUpid of_remote(std::string_view remote, RemoteType type, std::string_view text);
  std::string to_string() const;

  // Throws unless the task runs on this remote.
  void check_owner(std::string_view id, RemoteType type) const;
  vxq::VxqUpid vxq_upid() const;
  std::variant<vxq::VxqUpid, identity::Upid> parse_upid() const;  // in the form of its kind of remote

  auto operator<=>(const RemoteUpid&) const = default;

  static constexpr auto text_form() { return schema::StringSchema{.description = "A remote UPID", .min_length = 42}; }
  static constexpr std::string_view expecting = "valid remote upid";
};

}  // namespace zek
