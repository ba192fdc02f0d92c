#include "identity/userid.hpp"

#include "schema/verify.hpp"

namespace identity {
namespace {

constinit const text::Regex kUserName{R"(^(?:[^\s:\/\x00-\x1F\x7F]+)$)"};

std::size_t find_realm(std::string_view text) {
  std::size_t at = text.rfind('@');
  if (at == text.npos) throw Error("not a valid user id");
  return at;
}

}  // namespace

constinit const text::Regex kUserIdPattern{R"(^(?:[^\s:\/\x00-\x1F\x7F]+)@(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)$)"};
constinit const text::Regex kTokenIdPattern{
    R"(^(?:[^\s:\/\x00-\x1F\x7F]+)@(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)!(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)$)"};
constinit const text::Regex kAuthIdPattern{
    R"(^(?:(?:[^\s:\/\x00-\x1F\x7F]+)@(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)(?:!(?:[A-Za-z0-9_][A-Za-z0-9._\-]*))?)$)"};

Userid Userid::parse(std::string_view text) {
  std::size_t at = find_realm(text);
  if (!kUserName.matches(text.substr(0, at))) throw Error("invalid user name in user id");
  try {
    schema::check_string_constraints(kRealm, text.substr(at + 1));
  } catch (const Error&) {
    throw Error("invalid realm in user id");
  }
  Userid user;
  user.text_ = text;
  user.name_size_ = at;
  return user;
}

TokenName TokenName::parse(std::string_view text) {
  if (!schema::identifier_pattern.matches(text)) throw Error("invalid token name");
  TokenName name;
  name.text_ = text;
  return name;
}

// A "!" before the realm belongs to the user's name.
Authid Authid::parse(std::string_view text) {
  std::size_t at = find_realm(text), mark = text.rfind('!');
  if (mark == text.npos || mark < at) return {Userid::parse(text), {}};
  if (mark + 1 == text.size()) throw Error("empty token name in userid");
  Userid user = Userid::parse(text.substr(0, mark));
  return {std::move(user), TokenName::parse(text.substr(mark + 1))};
}

const Userid& root_userid() {
  static const Userid root = Userid::parse("root@pam");
  return root;
}

const Authid& root_authid() {
  static const Authid root{root_userid(), {}};
  return root;
}

}  // namespace identity
