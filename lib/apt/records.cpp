/*
 * Ties the records about packages and repositories to the descriptions and rules by which they are
 * read and written. Each type has a constexpr table of its fields, and its static `record` joins
 * that table with a description of the whole. `constinit` has the records ready before any code
 * runs, so start-up code elsewhere can't meet a half-built one. Beside these tables, the one piece
 * of logic is the parser for digests.
 */
#include "apt/records.hpp"

#include "text/base64.hpp"
#include "text/utf8.hpp"

using namespace schema;
using namespace apt;

// Takes exactly 64 hexadecimal digits and keeps them in lower case, so that one digest in two
// spellings ends up as the same text: a leading `AB` becomes `ab`. The decoded bytes are dropped,
// since decoding serves as the test of the digits. Empty text fails on its length.
ConfigurationDigest ConfigurationDigest::parse(std::string_view text) {
  if (text.size() != 64 || !text::from_hex(text)) throw Error("not a digest");
  return {text::to_lower(text)};
}

// `field` gets the member and a description but no name, so the name that travels follows from the
// member itself. That is why the members keep their mixed spelling, such as `Key` here and `path`
// below: renaming one changes the format for other hosts.
static constexpr Fields kOption{field<&APTRepositoryOption::Key>("Option key."),
                                field<&APTRepositoryOption::Values>("Option values.")};
constinit const RecordOf<APTRepositoryOption> APTRepositoryOption::record{
    kOption,
    {.description = "Additional options for an APT repository.\nUsed for both single- and multi-value options."}};

// The five lists and the comment carry both marks, `defaulted` and `unless_empty`. They belong
// together: what is left out when empty must also be allowed to be absent when the record is read
// from another host.
static constexpr Fields kRepository{
    field<&APTRepository::Types>("List of package types.").defaulted().unless_empty(),
    field<&APTRepository::URIs>("List of repository URIs.").defaulted().unless_empty(),
    field<&APTRepository::Suites>("List of distributions.").defaulted().unless_empty(),
    field<&APTRepository::Components>("List of repository components.").defaulted().unless_empty(),
    field<&APTRepository::Options>("Additional options.").defaulted().unless_empty(),
    field<&APTRepository::Comment>("Associated comment.").defaulted().unless_empty(),
    field<&APTRepository::FileType>("The type of format used for an APT repository."),
    field<&APTRepository::Enabled>("Whether the repository is enabled or not.").lenient()};
constinit const RecordOf<APTRepository> APTRepository::record{kRepository,
                                                              {.description = "Describes an APT repository."}};

// The digest of one file is 32 numbers here, while the one of the whole result is a text of 64
// digits, so the two can't be compared as they stand. get_repositories fills the path and the
// digest but leaves `content` unset, as the entries are already parsed.
static constexpr Fields kFile{
    field<&APTRepositoryFile::path>("The path to the file. If None, `contents` must be set directly."),
    field<&APTRepositoryFile::file_type>("The type of format used for an APT repository."),
    field<&APTRepositoryFile::repositories>("List of APT repositories."),
    field<&APTRepositoryFile::content>("The file content, if already parsed."),
    field<&APTRepositoryFile::digest>("SHA-256 of the file, as 32 numbers.")};
constinit const RecordOf<APTRepositoryFile> APTRepositoryFile::record{
    kFile, {.description = "Represents an abstract APT repository file."}};

static constexpr Fields kFileError{field<&APTRepositoryFileError::path>("The path to the problematic file."),
                                   field<&APTRepositoryFileError::error>("The error message.")};
constinit const RecordOf<APTRepositoryFileError> APTRepositoryFileError::record{
    kFileError, {.description = "Error type for problems with APT repository files."}};

// Path and index together point to the entry: index 2 means the third of the `repositories` in the
// file with that path. This counts from 0, whereas the error messages of check_all count from 1.
static constexpr Fields kInfo{
    field<&APTRepositoryInfo::path>("Path to the defining file.").defaulted().unless_empty(),
    field<&APTRepositoryInfo::index>("Index of the associated repository within the file (starting from 0).",
                                     IntegerSchema{.minimum = 0}),
    field<&APTRepositoryInfo::property>("The property from which the info originates (e.g. \"Suites\")"),
    field<&APTRepositoryInfo::kind>("Info kind (e.g. \"warning\")"),
    field<&APTRepositoryInfo::message>("Info message")};
constinit const RecordOf<APTRepositoryInfo> APTRepositoryInfo::record{
    kInfo, {.description = "Additional information for a repository."}};

// The status has three states, so absent and false must not be merged: absent means that no entry
// matches, false that the matching ones are all disabled, true that at least one is enabled.
static constexpr Fields kStandard{
    field<&APTStandardRepository::handle>(),
    field<&APTStandardRepository::status>("Configuration status of the associated repository, where `None` means\n"
                                          "not configured, and `Some(bool)` indicates enabled or disabled.")
        .lenient(),
    field<&APTStandardRepository::name>("Display name of the repository."),
    field<&APTStandardRepository::description>("Description of the repository.")};
constinit const RecordOf<APTStandardRepository> APTStandardRepository::record{
    kStandard, {.description = "Reference to a standard repository and configuration status."}};

static constexpr Fields kResult{
    field<&APTRepositoriesResult::errors>("List of problematic files."),
    field<&APTRepositoriesResult::standard_repos>("List of standard repositories and their configuration status."),
    field<&APTRepositoriesResult::infos>("List of additional information/warnings about the repositories"),
    field<&APTRepositoriesResult::files>("List of parsed repository files."), field<&APTRepositoriesResult::digest>()};
constinit const RecordOf<APTRepositoriesResult> APTRepositoriesResult::record{
    kResult, {.description = "Result from parsing the APT repository files in /etc/apt/."}};

// Serves for installed packages too. OldVersion is optional because a package that an upgrade
// would newly bring in, or one that product_versions doesn't find, has none.
static constexpr Fields kUpdateInfo{
    field<&APTUpdateInfo::Package>("Package name."),
    field<&APTUpdateInfo::Title>("Package title."),
    field<&APTUpdateInfo::Arch>("Package architecture."),
    field<&APTUpdateInfo::Description>("Human readable package description."),
    field<&APTUpdateInfo::Version>("New version to be updated to."),
    field<&APTUpdateInfo::OldVersion>("Old version currently installed."),
    field<&APTUpdateInfo::Origin>("Package origin."),
    field<&APTUpdateInfo::Priority>("Package priority in human-readable form."),
    field<&APTUpdateInfo::Section>("Package section."),
    field<&APTUpdateInfo::ExtraInfo>("Custom extra field for additional package information.")};
constinit const RecordOf<APTUpdateInfo> APTUpdateInfo::record{
    kUpdateInfo, {.description = "Describes a package for which an update is available."}};
