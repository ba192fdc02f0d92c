// Who somebody is: NAME@REALM for a user, NAME@REALM!TOKEN for an API token of that user.
#pragma once
#include "schema/codec.hpp"
#include "schema/formats.hpp"

namespace identity {

extern const text::Regex kUserIdPattern, kAuthIdPattern, kTokenIdPattern;

// The identities as API parameters, where their length is limited too.
inline constexpr schema::StringSchema kUserId{
    .description = "User ID", .min_length = 3, .max_length = 64, .format = &kUserIdPattern};
inline constexpr schema::StringSchema kAuthId{
    .description = "Authentication ID", .min_length = 3, .max_length = 64, .format = &kAuthIdPattern};
inline constexpr schema::StringSchema kTokenId{
    .description = "API Token ID", .min_length = 3, .max_length = 64, .format = &kTokenIdPattern};
inline constexpr schema::StringSchema kRealm{.description = "Authentication domain ID",
                                             .min_length = 2,
                                             .max_length = 32,
                                             .format = &schema::identifier_pattern};
inline constexpr schema::StringSchema kTokenName{
    .description =
        "The token ID part of an API token authentication id.\n\nThis alone does NOT uniquely identify the "
        "API token - use a full `Authid` for such use cases.",
    .format = &schema::identifier_pattern};

class Userid {
 public:
  Userid() = default;  // nobody
  static Userid parse(std::string_view text);

  const std::string& to_string() const { return text_; }
  std::string_view name() const { return std::string_view(text_).substr(0, name_size_); }
  std::string_view realm() const { return std::string_view(text_).substr(name_size_ + 1); }

  friend bool operator==(const Userid&, const Userid&) = default;
  friend auto operator<=>(const Userid& a, const Userid& b) { return a.text_ <=> b.text_; }

  static constexpr auto text_form() { return kUserId; }
  static constexpr std::string_view expecting = "valid user id";

 private:
  std::string text_;
  std::size_t name_size_ = 0;
};

// Names a token only together with its owner.
class TokenName {
 public:
  TokenName() = default;
  static TokenName parse(std::string_view text);
  const std::string& to_string() const { return text_; }
  friend auto operator<=>(const TokenName&, const TokenName&) = default;

  static constexpr auto text_form() { return kTokenName; }

 private:
  std::string text_;
};

struct Authid {
  Userid user;
  std::optional<TokenName> token;

  static Authid parse(std::string_view text);
  std::string to_string() const { return token ? user.to_string() + "!" + token->to_string() : user.to_string(); }
  bool is_token() const { return token.has_value(); }
  friend auto operator<=>(const Authid&, const Authid&) = default;

  static constexpr auto text_form() { return kAuthId; }
  static constexpr std::string_view expecting = "valid user id or token id";
};

const Userid& root_userid();
const Authid& root_authid();

}  // namespace identity
