// The users and API tokens that the system knows, whatever their realm.
#pragma once
#include <map>

#include "config/config_file.hpp"
#include "identity/userid.hpp"
#include "schema/record.hpp"
#include "schema/update.hpp"

namespace access_control {

inline constexpr schema::StringSchema kComment{
    .description = "Comment.", .max_length = 128, .format = &schema::single_line_pattern};
inline constexpr schema::BooleanSchema kEnable{
    "Enable the account (default). You can set this to '0' to disable the account.", true};
inline constexpr schema::IntegerSchema kExpire{
    "Account expiration date (seconds since epoch). '0' means no expiration date.", 0, 0, {}};

struct User {
  identity::Userid userid;
  std::optional<std::string> comment;
  std::optional<bool> enable;          // unless set to false
  std::optional<std::int64_t> expire;  // 0 is never
  std::optional<std::string> firstname, lastname, email;
  bool operator==(const User&) const = default;

  static constexpr schema::StringSchema kName{
      .min_length = 1, .max_length = 64, .format = &schema::single_line_pattern};
  static constexpr schema::StringSchema kAddress{
      .min_length = 2, .max_length = 64, .format = &schema::single_line_pattern};

  static constexpr schema::RecordOptions options{.description = "User properties."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&User::userid>("User ID").fixed(),
        field<&User::comment>(kComment).when_deleted("Clear the comment field."),
        field<&User::enable>(kEnable).when_deleted("Reset the enabled state to its default of being enabled."),
        field<&User::expire>(kExpire).when_deleted("Clear the expiration date."),
        field<&User::firstname>("First name.", kName).when_deleted("Clear the first name."),
        field<&User::lastname>("Last name.", kName).when_deleted("Clear the last name."),
        field<&User::email>("E-Mail Address.", kAddress).when_deleted("Clear the associated email address.")};
  }
};

struct ApiToken {
  identity::Authid tokenid;
  std::optional<std::string> comment;
  std::optional<bool> enable;
  std::optional<std::int64_t> expire;

  static constexpr schema::RecordOptions options{.description = "ApiToken properties."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&ApiToken::tokenid>(identity::kTokenId).fixed(), field<&ApiToken::comment>(kComment),
                  field<&ApiToken::enable>(kEnable).undeletable(), field<&ApiToken::expire>(kExpire).undeletable()};
  }
};

// The sections of user.cfg, by user id or token id.
using UserConfig = section_config::SectionConfigData<std::variant<User, ApiToken>>;
extern const config::ConfigFile<UserConfig> user_config;  // always holds the superuser

std::shared_ptr<const UserConfig> cached_user_config();

// Throws where an account of this name would be of no use: the file can't hold every name, a longer one makes all of it
// unreadable, and none with a dot in front can be called by its path.
void check_new_user(const identity::Userid& id);

// Throws where another system has brought more users into a realm than any company has: every login reads them all.
void refuse_crowd(const UserConfig& users, std::string_view realm);

std::map<identity::Userid, std::vector<ApiToken>> tokens_by_owner(const UserConfig& users);

}  // namespace access_control
