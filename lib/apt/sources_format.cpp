// Paragraphs of fields, one for many repositories at once:
//   Types: deb
//   URIs: https://deb.example/debian
//   Suites: bookworm bookworm-updates
//   Components: main
#include <fmt/ranges.h>

#include "apt/formats.hpp"
#include "text/complain.hpp"
#include "text/utf8.hpp"

namespace apt {
namespace {

std::vector<std::string> split_words(std::string_view text) {
  const auto words = text::split_words(text);
  return {words.begin(), words.end()};
}

// Allows printable ASCII without blanks. Bytes of 0x80 and above fail whether char is signed or
// not: as negative numbers they are below the blank, as positive ones above 0x7F.
bool is_valid_key(std::string_view key) {
  return !key.starts_with('-') && std::ranges::all_of(key, [](char c) { return c > ' ' && c < 0x7F; });
}

// The last definition wins: `Suites: a` followed by `Suites: b` leaves just b, with a complaint.
void set_list(std::vector<std::string>& list, std::string_view name, std::string_view value) {
  if (!list.empty()) text::complain("key '{}' was defined twice", name);
  list = split_words(value);
}

// Known keys are compared in lower case, so `uris` and `URIs` are the same. Other keys become
// options in the order and spelling of the file, which is how they are written again.
void parse_field(std::string_view key, std::string_view value, RepositoryEntry& entry) {
  const std::string name = text::to_lower(key);
  if (name == "types") {
    if (!entry.Types.empty()) text::complain("key 'Types' was defined twice");
    entry.Types.clear();
    for (const std::string& type : split_words(value)) entry.Types.push_back(parse_package_type(type));
  } else if (name == "uris") {
    set_list(entry.URIs, "URIs", value);
  } else if (name == "suites") {
    set_list(entry.Suites, "Suites", value);
  } else if (name == "components") {
    set_list(entry.Components, "Components", value);
  } else if (name == "enabled") {
    constexpr std::string_view kOff[]{"0", "no", "off", "false", "without", "disable"};
    // Whatever isn't in the list means on, even a word that makes no sense here.
    set_entry_enabled(entry, !std::ranges::count(kOff, text::to_lower(trim(value))));
  } else {
    // Stored before the option is added, so the present size is the position that the option is
    // about to get. The raw text is needed because splitting into words loses the line breaks.
    if (value.contains('\n')) entry.long_options[entry.Options.size()] = value;
    entry.Options.push_back({std::string(key), split_words(value)});
  }
}

// Nothing where no field says anything.
std::optional<RepositoryEntry> parse_sources_stanza(const std::vector<std::string>& fields) {
  RepositoryEntry entry;
  entry.FileType = APTRepositoryFileType::sources;
  bool has_key = false;
  for (std::string_view field : fields) {
    field = trim(field);
    const std::size_t mark = field.find(':');
    // The first colon ends the key, so those inside a URI stay in the value.
    if (mark == field.npos) throw Error("got invalid line - '{}'", field);
    const std::string_view key = trim(field.substr(0, mark)), value = field.substr(mark + 1);
    if (key.empty()) throw Error("option has no key: '{}'", field);
    // The field was trimmed as a whole, so `Suites:` followed by nothing but blanks counts as
    // empty too. Such a field is skipped, as is one with an invalid key.
    if (value.empty()) {
      text::complain("option has no value: '{}'", field);
    } else if (!is_valid_key(key)) {
      text::complain("option with invalid key '{}'", key);
    } else {
      parse_field(key, value, entry);
      has_key = true;
    }
  }
  return has_key ? std::optional(std::move(entry)) : std::nullopt;
}

}  // namespace

// Collects fields until an empty line or the end of the text finishes the stanza. Comments gather
// in `last_comment` and move to the entry once it is complete, so what remains at the end stood
// behind the last entry. Several empty lines in a row do no harm: a stanza without fields yields
// no entry and leaves the comment for the next one.
RepositoryText parse_sources_file(std::string_view text) {
  RepositoryText out;
  std::vector<std::string> fields;  // of the stanza that is being read, each with all its lines
  const auto finish = [&] {
    try {
      auto entry = parse_sources_stanza(std::exchange(fields, {}));
      if (!entry) return;
      entry->Comment = std::exchange(out.last_comment, {});
      out.entries.push_back(*std::move(entry));
    } catch (const Error& error) {
      // Counts the entries found so far, so a stanza that yielded none isn't counted.
      throw Error("malformed entry in stanza {} - {}", out.entries.size() + 1, error.message());
    }
  };
  for (std::string_view line : text::split_lines(text)) {
    const std::string_view trimmed = trim(line);
    if (trimmed.empty()) {
      finish();
    } else if (line.starts_with('#') || (fields.empty() && trimmed.starts_with('#'))) {
      out.last_comment.append(trimmed.substr(1)) += '\n';  // also between the lines of one field
    } else if ((line.starts_with(' ') || line.starts_with('\t')) && !fields.empty()) {
      // The line keeps its indent, which marks it as a continuation when it is written again.
      fields.back().append("\n").append(line);
    } else {
      fields.emplace_back(line);
    }
  }
  finish();
  return out;
}

// The caller writes the comment and the empty line between stanzas. `Enabled` appears here just as
// one of the options, so the state must be changed through set_entry_enabled.
void write_sources_stanza(const RepositoryEntry& entry, std::string& out) {
  out += "Types:";
  for (const auto type : entry.Types) out.append(" ").append(schema::name_of(type));
  fmt::format_to(std::back_inserter(out), "\nURIs: {}\nSuites: {}\n", fmt::join(entry.URIs, " "),
                 fmt::join(entry.Suites, " "));
  if (!entry.Components.empty())
    fmt::format_to(std::back_inserter(out), "Components: {}\n", fmt::join(entry.Components, " "));
  for (std::size_t i = 0; i < entry.Options.size(); ++i) {
    const auto& [key, values] = entry.Options[i];
    // The stored text wins over the split values. It holds everything behind the colon, including
    // any leading blank, so none is added: a value that starts on the next line comes out as
    // `Key:` and a line break.
    const auto text = entry.long_options.find(i);
    if (text != entry.long_options.end())
      out.append(key).append(":").append(text->second) += '\n';
    else
      fmt::format_to(std::back_inserter(out), "{}: {}\n", key, fmt::join(values, " "));
  }
}

}  // namespace apt
