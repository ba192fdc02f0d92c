// A configuration for tests and benchmarks.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/formats.hpp"
#include "schema/text_members.hpp"
#include "section-config/section_config.hpp"

namespace sample {

// The port is optional. An IPv6 address needs brackets, which keep its own colons apart from the
// one before the port, as in "[::1]:8007".
inline constinit const text::Regex host_pattern{R"(^(?:{DNS_NAME}|{IPV4}|\[{IPV6}\])(?::{PORT})?$)",
                                                schema::expand_pieces};
// The part before the last "@" may hold anything but blanks, colons, slashes and control
// characters, even another "@". The part after "!" is optional, so both "root@pam" and
// "root@pam!console" match.
inline constinit const text::Regex authid_pattern{
    R"(^(?:[^\s:/[:cntrl:]]+)@(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)(?:!(?:[A-Za-z0-9_][A-Za-z0-9._\-]*))?$)"};

struct Node {
  std::string hostname;
  std::optional<std::string> fingerprint;

  // With this default key a node can be written as its bare address: "n1" sets the hostname and
  // leaves the fingerprint unset.
  static constexpr schema::RecordOptions options{.description = "A node.", .default_key = "hostname"};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&Node::hostname>("The node address.", StringSchema{.format = &host_pattern}),
                  field<&Node::fingerprint>("Fingerprint.", StringSchema{.format = &fingerprint_pattern})};
  }
};

enum class Kind { vxq, dqz };
// The words name no enumerators, so their order must be that of Kind. The parameter serves to
// select this overload by type.
constexpr auto words(Kind) { return schema::enumeration({{"vxq", "A cluster."}, {"dqz", "A backup server."}}); }

struct Remote {
  Kind type;
  std::string id;
  std::vector<schema::PropertyString<Node>> nodes;
  std::string authid;
  std::string token;
  // Unset is kept apart from false, so a remote that doesn't mention it is written without it.
  std::optional<bool> enable;

  static constexpr schema::RecordOptions options{.description = "A remote."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&Remote::type>("Kind of remote."),
                  field<&Remote::id>("Remote ID.",
                                     StringSchema{.min_length = 2, .max_length = 32, .format = &identifier_pattern}),
                  field<&Remote::nodes>("Its nodes."),
                  field<&Remote::authid>("Who to log in as.",
                                         StringSchema{.min_length = 3, .max_length = 64, .format = &authid_pattern}),
                  field<&Remote::token>("The secret."),
                  field<&Remote::enable>("Whether it is used.")};
  }
};

// Both section types share the one record. The header fills two members: its word goes to `type`,
// its identifier to `id`. The words here must therefore be those of Kind.
inline constexpr auto kRemotes = section_config::section_config<Remote>({{"vxq", "id", "type"}, {"dqz", "id", "type"}});

}  // namespace sample
