/*
 * Reads and writes task names of the form kind:remote!upid. Where the kind is written it is
 * believed; where it is missing, it is found by trying the parsers of both kinds on the
 * identifier. of_remote() builds on this for callers that already know the remote: it accepts
 * shorter forms, compares the owner and then parses the identifier.
 */
#include "zek-api-types/remote_upid.hpp"

#include "schema/formats.hpp"

namespace zek {
namespace {

void check_remote(std::string_view id) {
  if (!schema::identifier_pattern.matches(id)) throw Error("bad remote id in remote upid");
}

// Uses the parser itself as the test, so there is no second definition of the form. Only Error
// counts as a no; other exceptions pass through.
template <class Upid>
bool is_a(std::string_view text) {
  try {
    Upid::parse(text);
    return true;
  } catch (const Error&) {
    return false;
  }
}

RemoteType type_of(std::string_view upid) {
  // The order decides: a text that both parsers accepted would count as VXQ.
  if (is_a<vxq::VxqUpid>(upid)) return RemoteType::vxq;
  if (is_a<identity::Upid>(upid)) return RemoteType::dqz;
  throw Error("invalid upid: {}", upid);
}

}  // namespace

RemoteUpid RemoteUpid::create(std::string remote, std::string upid) {
  check_remote(remote);
  // Checked before any parsing; 500 characters still pass, 501 don't.
  if (upid.size() > 500) throw Error("invalid upid: no task has one of {} characters", upid.size());  // they are kept
  // Has to come before the return, which moves upid away.
  const RemoteType type = type_of(upid);
  return {std::move(remote), std::move(upid), type};
}

RemoteUpid RemoteUpid::parse(std::string_view text) {
  // The first '!' is the separator, because an identifier may contain another one, as in
  // root@pam!t.
  const std::size_t mark = text.find('!');
  if (mark == text.npos) throw Error("missing '!' separator in remote upid");
  const std::string_view head = text.substr(0, mark), upid = text.substr(mark + 1);
  const std::size_t colon = head.find(':');
  // No kind is given, so create() has to find it, which also means that the identifier must parse.
  if (colon == head.npos) return create(std::string(head), std::string(upid));
  const std::string_view type = head.substr(0, colon), remote = head.substr(colon + 1);
  check_remote(remote);
  const auto known = schema::from_name<RemoteType>(type);
  if (!known) throw Error("unknown variant `{}`, expected `vxq` or `dqz`", type);
  // With a written kind the identifier is taken over unread: dqz:r1!anything is accepted. It is
  // parsed when parse_upid() or vxq_upid() is called.
  return {std::string(remote), std::string(upid), *known};
}

RemoteUpid RemoteUpid::of_remote(std::string_view remote, RemoteType type, std::string_view text) {
  RemoteUpid task = text.starts_with("UPID:") ? RemoteUpid{std::string(remote), std::string(text), type} : parse(text);
  task.check_owner(remote, type);
  // Called only for its exception; the result is dropped.
  task.parse_upid();  // it becomes part of a path on the remote
  return task;
}

std::string RemoteUpid::to_string() const {
  return fmt::format("{}:{}!{}", schema::name_of(remote_type), remote, upid);
}

void RemoteUpid::check_owner(std::string_view id, RemoteType type) const {
  if (remote != id) throw Error("remote '{}' does not match remote in upid ('{}')", id, remote);
  if (remote_type != type) throw Error("upid does not belong to a {} remote", schema::name_of(type));
}

vxq::VxqUpid RemoteUpid::vxq_upid() const {
  if (remote_type == RemoteType::vxq) return vxq::VxqUpid::parse(upid);
  // A malformed identifier is reported as such first; only a well-formed one gets the message
  // about the wrong kind.
  identity::Upid::parse(upid);
  throw Error("got a DQZ UPID when expecting a VXQ UPID");
}

std::variant<vxq::VxqUpid, identity::Upid> RemoteUpid::parse_upid() const {
  if (remote_type == RemoteType::vxq) return vxq::VxqUpid::parse(upid);
  return identity::Upid::parse(upid);
}

}  // namespace zek
