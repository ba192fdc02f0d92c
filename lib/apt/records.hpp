// What is told about the packages of a host and where they come from. These records travel: the console answers with
// them for its own host, and reads them from those that it manages.
#pragma once
#include "apt/handle.hpp"
#include "schema/enumeration.hpp"
#include "schema/record.hpp"
#include "schema/update.hpp"

namespace apt {

enum class APTRepositoryPackageType : std::uint8_t { deb, deb_src };
constexpr auto words(APTRepositoryPackageType) {
  return schema::enumeration({{"deb", "Debian package"}, {"deb-src", "Debian source package"}});
}

enum class APTRepositoryFileType : std::uint8_t { list, sources };
constexpr auto words(APTRepositoryFileType) {
  return schema::enumeration({{"list", "One-line-style format"}, {"sources", "DEB822-style format"}});
}

// A SHA-256 of configuration files, as 64 hexadecimal digits.
struct ConfigurationDigest {
  std::string text;

  static ConfigurationDigest parse(std::string_view text);
  const std::string& to_string() const { return text; }
  static constexpr auto text_form() { return schema::kDigest; }
  static constexpr std::string_view expecting = "valid configuration digest";
};

struct APTRepositoryOption {
  std::string Key;
  std::vector<std::string> Values;
  bool operator==(const APTRepositoryOption&) const = default;

  static const schema::RecordOf<APTRepositoryOption> record;
};

// One entry of a repository file.
struct APTRepository {
  std::vector<APTRepositoryPackageType> Types;
  std::vector<std::string> URIs, Suites, Components;
  std::vector<APTRepositoryOption> Options;
  std::string Comment;  // lines, each with its line feed
  APTRepositoryFileType FileType = APTRepositoryFileType::list;
  bool Enabled = true;
  bool operator==(const APTRepository&) const = default;

  static const schema::RecordOf<APTRepository> record;
};

struct APTRepositoryFile {
  std::optional<std::string> path;
  APTRepositoryFileType file_type;
  std::vector<APTRepository> repositories;
  std::optional<std::string> content;
  std::optional<std::array<std::uint8_t, 32>> digest;  // SHA-256 of the file

  static const schema::RecordOf<APTRepositoryFile> record;
};

struct APTRepositoryFileError {
  std::string path, error;

  static const schema::RecordOf<APTRepositoryFileError> record;
};

// A note on one entry.
struct APTRepositoryInfo {
  std::string path;
  std::uint64_t index;                  // of the entry in its file, from 0
  std::optional<std::string> property;  // the member of the entry that it is about
  std::string kind, message;
  bool operator==(const APTRepositoryInfo&) const = default;

  static const schema::RecordOf<APTRepositoryInfo> record;
};

struct APTStandardRepository {
  APTRepoHandle handle;
  std::optional<bool> status;  // whether it is enabled, where it is configured
  std::string name, description;

  static const schema::RecordOf<APTStandardRepository> record;
};

struct APTRepositoriesResult {
  std::vector<APTRepositoryFileError> errors;
  std::vector<APTStandardRepository> standard_repos;
  std::vector<APTRepositoryInfo> infos;
  std::vector<APTRepositoryFile> files;
  ConfigurationDigest digest;  // of all files together

  static const schema::RecordOf<APTRepositoriesResult> record;
};

// One package of a list: what can be upgraded, or what is installed.
struct APTUpdateInfo {
  std::string Package, Title, Arch, Description;
  std::string Version;                    // the one that an upgrade would install
  std::optional<std::string> OldVersion;  // the one that is installed
  std::string Origin, Priority, Section;
  std::optional<std::string> ExtraInfo;

  static const schema::RecordOf<APTUpdateInfo> record;
};

}  // namespace apt
