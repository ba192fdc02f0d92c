// One line an entry: deb [ arch=amd64 ] https://deb.example/debian bookworm main
#include <fmt/ranges.h>

#include "apt/formats.hpp"
#include "text/utf8.hpp"

namespace apt {
namespace {

// Double quotes and brackets keep blanks together; the quotes are no part of the words.
class Words {
 public:
  explicit Words(std::string_view text) : rest_(text) {}

  // Gives nothing at the end of the text, but an empty word for a pair of quotes. Within a pair,
  // blanks and further opening signs are plain text, and pairs don't nest. Quotes are dropped and
  // brackets kept: "a b"c gives a bc, while [a b] stays as it is.
  std::optional<std::string> next() {
    // With only blanks left the search gives npos, which min() cuts down to the remaining length.
    rest_.remove_prefix(std::min(rest_.find_first_not_of(kBlanks), rest_.size()));
    if (rest_.empty()) return std::nullopt;
    std::string word;
    char closing = 0;
    while (!rest_.empty()) {
      const char c = rest_.front();
      rest_.remove_prefix(1);
      if (closing == 0 && kBlanks.contains(c)) break;
      if (c == closing) {
        closing = 0;
      } else if (closing == 0 && (c == '[' || c == '"')) {
        closing = c == '[' ? ']' : '"';
      }
      if (c != '"') word += c;
    }
    if (closing != 0) throw Error("missing terminating '{}'", closing);
    return word;
  }

 private:
  std::string_view rest_;
};

// The caller has already taken off the opening bracket, so the closing one reaches this loop as a
// plain character. It may stand alone or end the last option: "arch=amd64 ]" and "arch=amd64]"
// read alike.
std::vector<APTRepositoryOption> parse_options(Words& words) {
  std::vector<APTRepositoryOption> options;
  for (bool is_last = false; !is_last;) {
    auto word = words.next();
    if (!word) throw Error("options not closed by ']'");
    is_last = word->ends_with(']');
    // Takes off one bracket only: in "a=[x]]" the inner one belongs to the value. A bracket that
    // stood alone leaves an empty word, skipped below.
    if (is_last) word->pop_back();
    if (word->empty()) continue;
    const std::size_t mark = word->find('=');
    if (mark == word->npos) throw Error("got invalid option - '{}'", *word);
    if (mark == 0) throw Error("option has no key: '{}'", *word);
    if (mark + 1 == word->size()) throw Error("option has no value: '{}'", *word);
    APTRepositoryOption& option = options.emplace_back(word->substr(0, mark));
    for (std::string_view value : text::split(std::string_view(*word).substr(mark + 1), ','))
      option.Values.emplace_back(value);
  }
  return options;
}

// Takes all of the comment, to which it first adds what the line itself ends with.
std::optional<RepositoryEntry> parse_entry(std::string_view line, std::string& comment) {
  if (const std::size_t mark = line.find('#'); mark != line.npos) {
    comment.append(line.substr(mark + 1)) += '\n';
    line = line.substr(0, mark);
  }
  const std::size_t end = line.find_first_of(kBlanks);
  // Empty lines and pure comments end here; the text of the comment has been added to `comment` by
  // then.
  if (end == line.npos) return std::nullopt;
  RepositoryEntry entry;
  entry.Types = {parse_package_type(line.substr(0, end))};
  line = trim(line.substr(end));
  const bool has_options = line.starts_with('[');
  Words words(line.substr(has_options ? 1 : 0));
  if (has_options) entry.Options = parse_options(words);
  const auto take = [&](const char* name) {
    if (auto word = words.next()) return *std::move(word);
    throw Error("missing {}", name);
  };
  entry.URIs = {take("URI")};
  entry.Suites = {take("suite")};
  while (auto component = words.next()) entry.Components.push_back(*std::move(component));
  // Hands over the comment gathered so far and empties it, so that the next entry starts with
  // none.
  entry.Comment = std::exchange(comment, {});
  return entry;
}

std::optional<RepositoryEntry> parse_list_line(std::string_view line, std::string& comment) {
  line = trim(line);
  // A commented line is first tried as an entry that is switched off, whatever number of "#" and
  // blanks it begins with. The trial works on a copy of the comment, so a failure leaves the real
  // one untouched, and parse_entry() below then adds the line to it as text.
  if (const std::size_t start = line.find_first_not_of("#\t\f\r "); line.starts_with('#') && start != line.npos) try {
      std::string trial = comment;
      if (auto entry = parse_entry(line.substr(start), trial)) {
        check_repository_entry(*entry);
        set_entry_enabled(*entry, false);
        comment = std::move(trial);
        return entry;
      }
    } catch (const Error&) {  // just a comment
    }
  return parse_entry(line, comment);
}

// Puts quotes where Words would otherwise split or misread the value: a blank outside brackets, an
// unclosed bracket or no text at all. A leading "[" is quoted too, as it would look like the start
// of the options. So "a b" needs quotes and "x[a b]" doesn't. Quotes inside the value are erased,
// since Words drops them anyway.
std::string quote_list_value(std::string_view value) {
  std::string text(value);
  std::erase(text, '"');
  bool in_brackets = false, has_blank = false;
  for (const char c : text) {
    has_blank |= !in_brackets && kBlanks.contains(c);
    if (c == (in_brackets ? ']' : '[')) in_brackets = !in_brackets;
  }
  const bool needs_quotes = has_blank || in_brackets || text.empty() || text.starts_with('[');
  return needs_quotes ? '"' + text + '"' : text;
}

}  // namespace

// The comment is carried from line to line until an entry takes it; what is left after the last
// entry stays in last_comment. One malformed line makes the whole file fail.
RepositoryText parse_list_file(std::string_view text) {
  RepositoryText out;
  std::size_t number = 0;
  for (std::string_view line : text::split(text, '\n')) try {
      ++number;
      if (auto entry = parse_list_line(line, out.last_comment)) out.entries.push_back(*std::move(entry));
    } catch (const Error& error) {
      throw Error("malformed entry on line {} - {}", number, error.message());
    }
  return out;
}

bool reads_as_entry(std::string_view comment) {
  std::string above;
  // Goes through the reader itself, so the answer can't differ from what reading the written
  // comment would give.
  return parse_list_line(fmt::format("#{}", comment), above).has_value();
}

// A line holds one type, one URI and one suite, so the first of each is written, and none of these
// lists may be empty. The last option must have a value as well.
void write_list_line(const APTRepository& entry, std::string& out) {
  if (!entry.Enabled) out += "# ";
  out.append(schema::name_of(entry.Types.front())) += ' ';
  if (!entry.Options.empty()) {
    out += "[ ";
    for (const auto& [key, values] : entry.Options)
      out.append(quote_list_value(fmt::format("{}={}", key, fmt::join(values, ",")))) += ' ';
    // A "]" that belongs to the last value is told from the closing one only when both stand together.
    if (entry.Options.back().Values.back().ends_with(']')) out.pop_back();
    out += "] ";
  }
  out.append(quote_list_value(entry.URIs.front())) += ' ';
  out.append(quote_list_value(entry.Suites.front())) += ' ';
  for (const std::string& component : entry.Components) out.append(quote_list_value(component)) += ' ';
  if (!entry.Components.empty()) out.pop_back();
}

}  // namespace apt
