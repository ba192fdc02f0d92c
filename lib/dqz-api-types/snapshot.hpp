// Backups on a backup server and the namespaces that they are ordered in.
#pragma once
#include <variant>

#include "identity/upid.hpp"
#include "identity/userid.hpp"
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace dqz {

extern const text::Regex namespace_pattern;  // lets one component more through than a NamespacePath takes

// A place in a datastore: "team/project". The root has no components and an empty text.
class NamespacePath {
 public:
  static constexpr std::size_t kMaxDepth = 7;
  static constexpr std::size_t kMaxLength = 256;

  static NamespacePath parse(std::string_view text);
  void push(std::string_view component);

  const std::string& to_string() const { return text_; }
  std::size_t depth() const { return depth_; }
  friend bool operator==(const NamespacePath&, const NamespacePath&) = default;

  static constexpr auto text_form() {
    return schema::StringSchema{
        .description = "Namespace.", .max_length = NamespacePath::kMaxLength, .format = &namespace_pattern};
  }
  static constexpr std::string_view expecting = "valid backup namespace";

 private:
  std::string text_;
  std::size_t depth_ = 0;
};

struct NamespaceListItem {
  NamespacePath ns;
  std::optional<std::string> comment;

  static const schema::RecordOf<NamespaceListItem> record;
};

using VerifyState = schema::OpenEnum<"VerifyState", "ok", "failed">;

struct SnapshotVerifyState {
  identity::Upid upid;
  VerifyState state;

  static const schema::RecordOf<SnapshotVerifyState> record;
};

using CryptMode = schema::OpenEnum<"CryptMode", "none", "encrypt", "sign-only">;

// An archive of a backup.
struct BackupContent {
  std::string filename;
  std::optional<CryptMode> crypt_mode;
  std::optional<std::uint64_t> size;

  static const schema::RecordOf<BackupContent> record;
};

// Of the key that a backup is encrypted with.
class KeyFingerprint {
 public:
  static KeyFingerprint parse(std::string_view text);  // 64 digits, with colons anywhere
  const std::string& to_string() const { return text_; }

  static constexpr auto text_form() { return schema::StringSchema{.description = "Fingerprint of encryption key"}; }

 private:
  std::string text_;
};

using BackupType = schema::OpenEnum<"BackupType", "vm", "ct", "host">;

struct SnapshotListItem {
  std::vector<BackupContent> files;
  std::optional<std::string> comment;
  std::optional<SnapshotVerifyState> verification;
  std::optional<KeyFingerprint> fingerprint;
  std::optional<std::uint64_t> size;
  std::optional<identity::Authid> owner;
  bool is_protected = false;
  std::int64_t backup_time;
  BackupType backup_type;
  std::string backup_id;

  static const schema::RecordOf<SnapshotListItem> record;
};

struct SnapshotList {
  std::vector<SnapshotListItem> data;

  static const schema::RecordOf<SnapshotList> record;
};

// What a server sends for each backup while it lists them, {"data":…}, or {"error":…} where it can't read one.
using SnapshotStreamRecord = std::variant<SnapshotListItem, JsonValue>;
SnapshotStreamRecord parse_snapshot_stream_record(std::string_view json);

}  // namespace dqz
