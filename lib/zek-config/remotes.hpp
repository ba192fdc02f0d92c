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

  bool operator==(const NodeUrl&) const = default;

  static constexpr schema::RecordOptions options{.description = "A node and its certificate information.",
                                                 .default_key = "hostname"};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&NodeUrl::hostname>("The node address.", StringSchema{.format = &zek::host_pattern}),
        field<&NodeUrl::fingerprint>("Certificate fingerprint.", StringSchema{.format = &fingerprint_pattern})};
  }
};

struct Remote {
  RemoteType type;
  std::string id;
  std::vector<schema::PropertyString<NodeUrl>> nodes;
  identity::Authid authid;
  std::string token;
  std::optional<std::string> web_url;

  bool operator==(const Remote&) const = default;

  static constexpr schema::StringSchema kId{
      .description = "Remote ID.", .min_length = 2, .max_length = 32, .format = &schema::identifier_pattern};

  static constexpr schema::RecordOptions options{.description =
                                                     "The information required to connect to a remote instance."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&Remote::type>("The type of a remote entry.",
                             StringSchema{.default_value = "vxq",
                                          .format = std::span<const EnumValueEntry>(words_of<RemoteType>.entries)})
            .fixed(),
        field<&Remote::id>(kId).fixed(),
        field<&Remote::nodes>(
            ArraySchema{"A list of cluster node addresses.", schema_of<PropertyString<NodeUrl>>(), 1, {}}),
        field<&Remote::authid>("Authentication ID"),
        field<&Remote::token>("The access token's secret.").secret(),
        field<&Remote::web_url>("Configuration for the Web UI URL link generation.",
                                StringSchema{.format = &uri_text_pattern})};
  }
};

struct RemoteShadow {
  RemoteType type;
  std::string id;
  std::string token;

  static constexpr schema::RecordOptions options{.description =
                                                     "The information required to connect to a remote instance."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&RemoteShadow::type>("The type of a remote entry."), field<&RemoteShadow::id>(Remote::kId),
                  field<&RemoteShadow::token>("The access token's secret.")};
  }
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

// In the order of their file; with a type, only those of that type.
std::vector<Remote> configured_remotes(std::optional<RemoteType> type = {});

// Whether both are the same cluster or server: one of its nodes has stayed. Another one may have the old one's name.
bool is_same_remote(const Remote& one, const Remote& other);
bool is_still_configured(const Remote& remote);

std::string remote_token(const Remote& remote, const ShadowFile& shadow = shadow_file);

// As remotes_file.edit(). New settings and the secret that belongs to them take effect at once, in one file; only then
// does the secret move to the other one. So whenever this is cut short, every remote has its own.
void edit_remotes_config(const std::optional<std::string>& digest, const std::function<void(Remotes&)>& edit,
                         const RemotesFile& file = remotes_file, const ShadowFile& shadow = shadow_file);

}  // namespace zek_config
