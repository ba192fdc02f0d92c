// What the service for unattended installations keeps: prepared configurations, the tokens that installers present, and
// a record of each installation.
#pragma once
#include "config/config_file.hpp"
#include "identity/userid.hpp"
#include "installer/prepared_config.hpp"
#include "installer/report.hpp"
#include "schema/update.hpp"

namespace zek_config {

using PreparedConfigs = section_config::SectionConfigData<installer::StoredConfig>;
using PreparedConfigsFile = config::ConfigFile<PreparedConfigs>;
extern const PreparedConfigsFile prepared_configs_file;

// The secrets of tokens lie apart, as hashes.
struct AnswerToken {
  std::string id;
  identity::Userid created_by;
  std::optional<std::string> comment;
  std::optional<bool> enabled;
  std::optional<std::int64_t> expire_at;

  static constexpr schema::RecordOptions options{
      .description = "A token for authenticating requests from the automated installer."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&AnswerToken::id>(installer::kTokenId).fixed(),
        field<&AnswerToken::created_by>("Name of the user that created it").fixed(),
        field<&AnswerToken::comment>("Comment.", StringSchema{.max_length = 128, .format = &single_line_pattern})
            .when_deleted("Delete the comment"),
        field<&AnswerToken::enabled>("Whether this token is enabled", BooleanSchema{.default_value = true})
            .undeletable(),
        field<&AnswerToken::expire_at>("Token expiration date (seconds since epoch). '0' means no expiration date.",
                                       IntegerSchema{.minimum = 0})
            .when_deleted("Delete the expiration date")};
  }

  bool is_active() const;
};

using AnswerTokens = section_config::SectionConfigData<AnswerToken>;
using AnswerTokensFile = config::ConfigFile<AnswerTokens>;
extern const AnswerTokensFile answer_tokens_file;

enum class InstallationStatus : std::uint8_t { answer_sent, no_answer_found, in_progress, finished };
constexpr auto words(InstallationStatus) {
  return schema::enumeration(
      {{"answer-sent",
        "An appropriate answer file was found and sent to the machine. Post-hook was unavailable, so no further status "
        "is received."},
       {"no-answer-found", "Found no matching answer configuration and no default was set."},
       {"in-progress", "The installation is currently underway."},
       {"finished", "The installation was finished successfully."}});
}

// In lower case with dashes, whatever was read.
struct Uuid {
  std::string text;

  static Uuid parse(std::string_view text);
  const std::string& to_string() const { return text; }
  static constexpr auto text_form() {
    return schema::StringSchema{.description = "UUID of a installation.", .format = &schema::uuid_pattern};
  }
};

struct Installation {
  Uuid uuid;
  std::int64_t received_at = 0;
  InstallationStatus status = {};
  installer::SystemInfo info;
  std::optional<std::string> answer_id;
  std::optional<installer::PostHookInfo> post_hook_data;
  std::optional<std::string> post_hook_token;

  static constexpr schema::RecordOptions options{
      .description = "A installation received from some quorvex-auto-installer instance.", .refuse_others = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&Installation::uuid>(),
        field<&Installation::received_at>("Time the installation request was received (Unix Epoch).",
                                          IntegerSchema{.minimum = 0}),
        field<&Installation::status>("Current status of an installation."),
        field<&Installation::info>(),
        field<&Installation::answer_id>("Answer that was sent to the target machine."),
        field<&Installation::post_hook_data>(),
        field<&Installation::post_hook_token>("Per-installation secret used to authenticate the post-hook callback. "
                                              "Persisted on disk only; stripped before being returned over the API.")
            .secret()};
  }
};

// Each installation has a file of its own, so that a report costs the same among thousands as among ten. A new one
// needs no lock, and neither do readers; who changes or removes those that are there holds this one.
sys::FileLockGuard lock_installations();

std::vector<Installation> read_installations();  // sorted by uuid
std::optional<Installation> read_installation(const Uuid& uuid);
// The token is the one that a new machine came with. When all take too much room, the oldest of the greediest token go.
void save_installation(const Installation& installation, const std::string& token = {});
bool remove_installation(const Uuid& uuid);  // false where there is none

}  // namespace zek_config
