/*
 * Turns the text of a repository file into entries and back, for both formats. Reading checks for
 * UTF-8, hands the text to the parser of its format and then checks the entries; writing makes the
 * same checks before it produces any text. A comment belongs to the entry that follows it, and
 * what follows the last entry is kept apart.
 */
#include "apt/repository_text.hpp"

#include "apt/formats.hpp"
#include "text/utf8.hpp"

namespace apt {

// A suite that ends in a slash, such as `./`, is a path and takes no components, while one like
// `bookworm` needs at least one. An entry that mixes both kinds therefore fails with or without
// components. The last three checks hold for the one-line format, which has room for a single
// type, URI and suite.
void check_repository_entry(const APTRepository& entry) {
  if (entry.Types.empty()) throw Error("missing package type(s)");
  if (entry.URIs.empty()) throw Error("missing URI(s)");
  if (entry.Suites.empty()) throw Error("missing suite(s)");
  for (const std::string& uri : entry.URIs)
    if (uri.size() < 3 || !uri.contains(':')) throw Error("invalid URI: '{}'", uri);
  for (const std::string& suite : entry.Suites) {
    const bool is_absolute = suite.ends_with('/');
    if (is_absolute && !entry.Components.empty()) throw Error("absolute suite '{}' does not allow component(s)", suite);
    if (!is_absolute && entry.Components.empty()) throw Error("missing component(s)");
  }
  if (entry.FileType != APTRepositoryFileType::list) return;
  if (entry.Types.size() > 1) throw Error("more than one package type");
  if (entry.URIs.size() > 1) throw Error("more than one URI");
  if (entry.Suites.size() > 1) throw Error("more than one suite");
}

namespace {

// Stops at the first bad entry and puts its number, counted from 1, before the message: the second
// entry gives `check for repository 2 - ...`.
void check_all(const std::vector<RepositoryEntry>& entries) {
  for (std::size_t i = 0; i < entries.size(); ++i) try {
      check_repository_entry(entries[i]);
    } catch (const Error& error) {
      throw Error("check for repository {} - {}", i + 1, error.message());
    }
}

void write_comment(std::span<const std::string_view> lines, std::string& out) {
  for (std::string_view line : lines) out.append("#").append(line) += '\n';
}

}  // namespace

APTRepositoryPackageType parse_package_type(std::string_view text) {
  if (const auto type = schema::from_name<APTRepositoryPackageType>(text)) return *type;
  throw Error("unknown variant `{}`, expected `deb` or `deb-src`", text);
}

// A sources entry holds its state twice, as the flag and as an option, because
// write_sources_stanza looks at the options and not at the flag. A missing option is appended at
// the end, so the positions that `long_options` refers to stay right.
void set_entry_enabled(APTRepository& entry, bool enabled) {
  entry.Enabled = enabled;
  if (entry.FileType != APTRepositoryFileType::sources) return;
  auto option = std::ranges::find(entry.Options, "Enabled", &APTRepositoryOption::Key);
  if (option == entry.Options.end()) option = entry.Options.insert(option, {.Key = "Enabled"});
  option->Values = {enabled ? "true" : "false"};
}

RepositoryText parse_repositories(APTRepositoryFileType type, std::string_view text) {
  if (!text::is_utf8(text)) throw Error("input error - stream did not contain valid UTF-8");
  RepositoryText out = type == APTRepositoryFileType::list ? parse_list_file(text) : parse_sources_file(text);
  check_all(out.entries);
  return out;
}

std::string write_repositories(const RepositoryText& repositories) {
  check_all(repositories.entries);
  std::string out;
  // The empty line is more than looks: in the sources format it ends a stanza, and without it two
  // entries would be read as one.
  const auto separate = [&] {
    if (!out.empty()) out += '\n';
  };
  for (const RepositoryEntry& entry : repositories.entries) {
    separate();
    std::vector<std::string_view> comment = text::split_lines(entry.Comment);
    if (entry.FileType == APTRepositoryFileType::sources) {
      write_comment(comment, out);
      write_sources_stanza(entry, out);
      continue;
    }
    // It stood behind the entry, the only place where it is no entry itself.
    std::string_view behind;
    if (!comment.empty() && reads_as_entry(comment.back())) {
      behind = comment.back();
      comment.pop_back();
    }
    write_comment(comment, out);
    write_list_line(entry, out);
    if (!behind.empty()) out.append(" #").append(behind);
    out += '\n';
  }
  if (!repositories.last_comment.empty()) {
    separate();
    write_comment(text::split_lines(repositories.last_comment), out);
  }
  return out;
}

}  // namespace apt
