// A configuration for tests and benchmarks.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/formats.hpp"
#include "schema/text_members.hpp"
#include "section-config/section_config.hpp"

namespace sample {

inline constinit const text::Regex host_pattern{R"(^(?:{DNS_NAME}|{IPV4}|\[{IPV6}\])(?::{PORT})?$)",
                                                schema::expand_pieces};
inline constinit const text::Regex authid_pattern{
    R"(^(?:[^\s:/[:cntrl:]]+)@(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)(?:!(?:[A-Za-z0-9_][A-Za-z0-9._\-]*))?$)"};

struct Node {
  std::string hostname;
  std::optional<std::string> fingerprint;
};

enum class Kind { vxq, dqz };

}  // namespace sample

template <>
struct schema::describe<sample::Node> {
  using Node = sample::Node;
  static constexpr Fields fields{
      field<&Node::hostname>("hostname", "The node address.", StringSchema{.format = &sample::host_pattern}),
      field<&Node::fingerprint>("fingerprint", "Fingerprint.", StringSchema{.format = &fingerprint_pattern})};
  static constexpr Record record{"Node", "A node.", fields, {.default_key = "hostname"}};
};

template <>
struct schema::describe<sample::Kind> {
  static constexpr auto words = enumeration({{"vxq", "A cluster."}, {"dqz", "A backup server."}});
};

namespace sample {

struct Remote {
  Kind type;
  std::string id;
  std::vector<schema::PropertyString<Node>> nodes;
  std::string authid;
  std::string token;
  std::optional<bool> enable;
};

}  // namespace sample

template <>
struct schema::describe<sample::Remote> {
  using Remote = sample::Remote;
  static constexpr Fields fields{
      field<&Remote::type>("type", "Kind of remote."),
      field<&Remote::id>("id", "Remote ID.",
                         StringSchema{.min_length = 2, .max_length = 32, .format = &identifier_pattern}),
      field<&Remote::nodes>("nodes", "Its nodes."),
      field<&Remote::authid>("authid", "Who to log in as.",
                             StringSchema{.min_length = 3, .max_length = 64, .format = &sample::authid_pattern}),
      field<&Remote::token>("token", "The secret."),
      field<&Remote::enable>("enable", "Whether it is used.")};
  static constexpr Record record{"Remote", "A remote.", fields};
};

namespace sample {

inline constexpr auto kRemotes = section_config::section_config<Remote>({{"vxq", "id", "type"}, {"dqz", "id", "type"}});

}  // namespace sample
