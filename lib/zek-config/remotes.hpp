// The clusters and backup servers that the console manages. Their secrets lie apart, in remotes.shadow: a token of "-"
// says so.
#pragma once
#include "config/config_file.hpp"
#include "identity/userid.hpp"
#include "schema/text_members.hpp"
#include "schema/update.hpp"
#include "zek-api-types/enumerations.hpp"
#include "zek-api-types/schemas.hpp"

namespace zek_config {

using zek::RemoteType;

struct NodeUrl {
  std::string hostname;  // with an optional port
  std::optional<std::string> fingerprint;
};

struct Remote {
  RemoteType type;
  std::string id;
  std::vector<schema::PropertyString<NodeUrl>> nodes;
  identity::Authid authid;
  std::string token;
  std::optional<std::string> web_url;
};

struct RemoteShadow {
  RemoteType type;
  std::string id;
  std::string token;
};

using Remotes = section_config::SectionConfigData<Remote>;
using RemoteShadows = section_config::SectionConfigData<RemoteShadow>;

using RemotesFile = config::ConfigFile<Remotes>;
using ShadowFile = config::ConfigFile<RemoteShadows>;
extern const RemotesFile remotes_file;
extern const ShadowFile shadow_file;

// Every read takes the file as it is now; the digest is that of remotes.cfg.
inline RemotesFile::Content remotes_config() { return remotes_file.read(); }

// The same without its digest, for every request: read again only when the file has changed.
std::shared_ptr<const Remotes> cached_remotes_config();

std::vector<Remote> configured_remotes();  // in the order of their file

std::string remote_token(const Remote& remote, const ShadowFile& shadow = shadow_file);

// Changes the remotes while nobody else does. Hold the lock from before the first read until after the save.
inline sys::FileLockGuard lock_remotes_config() { return remotes_file.lock(); }

// Moves all tokens but "-" to the shadow file. Whenever this is cut short, no configured remote has lost its secret.
void save_remotes_config(const Remotes& remotes, const RemotesFile& file = remotes_file,
                         const ShadowFile& shadow = shadow_file);

}  // namespace zek_config

template <>
struct schema::describe<zek_config::NodeUrl> {
  using NodeUrl = zek_config::NodeUrl;
  static constexpr Fields fields{
      field<&NodeUrl::hostname>("hostname", "The node address.", StringSchema{.format = &zek::host_pattern}),
      field<&NodeUrl::fingerprint>("fingerprint", "Certificate fingerprint.",
                                   StringSchema{.format = &fingerprint_pattern})};
  static constexpr Record record{
      "NodeUrl", "A node and its certificate information.", fields, {.default_key = "hostname"}};
};

template <>
struct schema::describe<zek_config::Remote> {
  using Remote = zek_config::Remote;
  static constexpr StringSchema kId{
      .description = "Remote ID.", .min_length = 2, .max_length = 32, .format = &identifier_pattern};
  static constexpr Fields fields{field<&Remote::type>("type", "The type of a remote entry.").fixed(),
                                 field<&Remote::id>("id", "", kId).fixed(),
                                 field<&Remote::nodes>("nodes", "A list of cluster node addresses."),
                                 field<&Remote::authid>("authid", "Authentication ID"),
                                 field<&Remote::token>("token", "The access token's secret."),
                                 field<&Remote::web_url>("web-url", "Configuration for the Web UI URL link generation.",
                                                         StringSchema{.format = &uri_text_pattern})};
  static constexpr Record record{"Remote", "The information required to connect to a remote instance.", fields};
};

template <>
struct schema::describe<zek_config::RemoteShadow> {
  using RemoteShadow = zek_config::RemoteShadow;
  static constexpr Fields fields{field<&RemoteShadow::type>("type", "The type of a remote entry."),
                                 field<&RemoteShadow::id>("id", "", describe<zek_config::Remote>::kId),
                                 field<&RemoteShadow::token>("token", "The access token's secret.")};
  static constexpr Record record{"RemoteShadow", "The information required to connect to a remote instance.", fields};
};
