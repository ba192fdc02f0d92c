/*
 * Cuts a page into texts and tags in two passes. Splitter first takes tag after tag off the front,
 * recognizes its kind by the mark behind the braces and records where white space is to be
 * trimmed. Then remove_lines_of_tags() changes the texts beside the tags, which needs the finished
 * list because it looks at neighbours on both sides. Comments are dropped last.
 */
#include "templates/page_tags.hpp"

#include <algorithm>

#include "text/error.hpp"
#include "text/utf8.hpp"

namespace templates {
namespace {

// The first set stays within a line, the second reaches across line breaks.
constexpr std::string_view kBlanks = " \t", kSpace = " \t\r\n\v\f";

class Splitter {
 public:
  // Both views end at the same place, so the difference of their sizes is the position that line()
  // counts from.
  explicit Splitter(std::string_view page) : page_(page), rest_(page) {}

  std::vector<Piece> run() {
    while (!rest_.empty()) {
      std::size_t start = rest_.find("{{");
      std::string_view before = take(std::min(start, rest_.size()));
      bool escaped = !rest_.empty() && before.ends_with('\\');
      if (escaped) before.remove_suffix(1);
      // \{{a}} prints the braces, while \\{{a}} prints one backslash and then the value: one of
      // the two was removed above, and the other shows that the tag counts.
      if (escaped && before.ends_with('\\')) escaped = false;  // the backslash itself is meant
      add_text(before);
      if (rest_.empty()) break;
      if (escaped) {
        // Only the braces become text here; what follows them is read as usual in the next round.
        add_text(take(2));
      } else if (rest_.starts_with("{{{{")) {
        take_raw_block();
      } else {
        take_tag();
      }
    }
    return std::move(pieces_);
  }

 private:
  // `size` must not exceed what is left, as remove_prefix() doesn't check it.
  std::string_view take(std::size_t size) {
    std::string_view taken = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return taken;
  }

  // Up to `end`, which is taken too.
  std::string_view take_until(std::string_view end) {
    std::size_t size = rest_.find(end);
    if (size == rest_.npos) throw Error("line {}: '{}' is missing", line(), end);
    std::string_view taken = take(size);
    take(end.size());
    return taken;
  }

  std::size_t line() const { return 1 + std::ranges::count(page_.substr(0, page_.size() - rest_.size()), '\n'); }

  void add_text(std::string_view text) {
    // Texts that meet are joined, so two neighbouring pieces are never both text and the trimming
    // below has to look at just one on each side.
    if (!pieces_.empty() && pieces_.back().kind == Piece::text) {
      pieces_.back().content += text;
    } else if (!text.empty()) {
      pieces_.push_back({Piece::text, std::string(text), line()});
    }
  }

  // {{{{raw}}}} … {{{{/raw}}}}
  void take_raw_block() {
    take(4);
    if (text::trim(take_until("}}}}"), kSpace) != "raw") throw Error("line {}: only 'raw' takes four braces", line());
    // What stands between goes into the text unread, with its braces.
    add_text(take_until("{{{{/raw}}}}"));
  }

  void take_tag() {
    Piece tag{.kind = Piece::output, .content = {}, .line = line()};
    take(2);
    tag.trims_before = skip("~");
    std::string_view closing;  // before the last braces
    if (skip("{")) {
      tag.kind = Piece::unescaped;
      closing = "}";
    } else if (skip("!--")) {
      // Has to be tried before the single "!" below, which would end the comment at the first "}}"
      // instead of "--}}".
      tag.kind = Piece::comment;
      closing = "--";
    } else {
      constexpr std::string_view kMarks = "!&#/>^";
      // In the order of kMarks: the position of a mark there selects its kind here.
      constexpr Piece::Kind kKinds[] = {Piece::comment, Piece::unescaped, Piece::open,
                                        Piece::close,   Piece::part,      Piece::otherwise};
      std::size_t mark = rest_.empty() ? kMarks.npos : kMarks.find(rest_[0]);
      if (mark != kMarks.npos) {
        tag.kind = kKinds[mark];
        take(1);
      }
    }
    // Quotes mean nothing in comments; otherwise the apostrophe in {{! don't }} would hide the
    // end.
    std::string_view content = take(find_end(closing, tag.kind != Piece::comment));
    take(closing.size());
    tag.trims_after = skip("~");
    take(2);

    content = text::trim(content, kSpace);
    // The blank keeps names such as "elsewhere" as output. "else if b" leaves "if b" as content,
    // and a bare "else" leaves nothing.
    if (tag.kind == Piece::output && (content == "else" || content.starts_with("else "))) {
      tag.kind = Piece::otherwise;
      content = text::trim(content.substr(4), kSpace);
    }
    tag.content = content;
    pieces_.push_back(std::move(tag));
  }

  bool skip(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    take(text.size());
    return true;
  }

  // Braces within quotes end nothing.
  std::size_t find_end(std::string_view closing, bool has_quotes) const {
    char quote = 0;
    for (std::size_t i = 0; i < rest_.size(); ++i) {
      char c = rest_[i];
      if (quote) {
        // Skips the character after a backslash, so an escaped quote doesn't end the text.
        if (c == '\\') ++i;
        if (c == quote) quote = 0;
      } else if (has_quotes && (c == '"' || c == '\'')) {
        quote = c;
      } else if (std::string_view end = rest_.substr(i); end.starts_with(closing)) {
        end.remove_prefix(closing.size());
        // The "~" may stand before the braces; it is left for take_tag() to read.
        if (end.starts_with("}}") || end.starts_with("~}}")) return i;
      }
    }
    throw Error("line {}: a tag without an end", line());
  }

  std::string_view page_, rest_;
  std::vector<Piece> pieces_;
};

// Whether the line ends after the tag before `i`, with only blanks until then. A text of blanks
// counts only at the end of the page, since otherwise another tag follows on the same line.
bool begins_with_blank_line(const std::vector<Piece>& pieces, std::size_t i) {
  if (i == pieces.size()) return true;
  if (pieces[i].kind != Piece::text) return false;
  std::size_t end = pieces[i].content.find_first_not_of(" \t\r");
  return end == std::string::npos ? i + 1 == pieces.size() : pieces[i].content[end] == '\n';
}

// The counterpart for the first `size` pieces: a text of blanks counts only at the start of the
// page.
bool ends_with_blank_line(const std::vector<Piece>& pieces, std::size_t size) {
  if (size == 0) return true;
  if (pieces[size - 1].kind != Piece::text) return false;
  std::size_t last = pieces[size - 1].content.find_last_not_of(kBlanks);
  return last == std::string::npos ? size == 1 : pieces[size - 1].content[last] == '\n';
}

// A line with nothing but a tag that prints nothing itself leaves no line behind.
void remove_lines_of_tags(std::vector<Piece>& pieces) {
  std::vector<bool> alone(pieces.size());
  // Decided for all tags before a text changes: in "{{#if a}}\n{{#if b}}\n" the first tag removes
  // the line break by which the second is known to start a line. The comparison relies on the
  // order of Piece::Kind, with the kinds that print nothing themselves after `unescaped`.
  for (std::size_t i = 0; i < pieces.size(); ++i)
    alone[i] =
        pieces[i].kind > Piece::unescaped && ends_with_blank_line(pieces, i) && begins_with_blank_line(pieces, i + 1);
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    std::string* before = i > 0 && pieces[i - 1].kind == Piece::text ? &pieces[i - 1].content : nullptr;
    std::string* after = i + 1 < pieces.size() && pieces[i + 1].kind == Piece::text ? &pieces[i + 1].content : nullptr;
    // A part keeps the blanks before it, as they indent what it prints.
    if (alone[i] && before && pieces[i].kind != Piece::part) before->erase(before->find_last_not_of(kBlanks) + 1);
    if (alone[i] && after) {
      std::size_t end = after->find('\n');
      // Without a line break this is the blank end of the page, which goes completely.
      after->erase(0, end == std::string::npos ? end : end + 1);
    }
    // If there is nothing but white space, npos + 1 is 0 and the whole text goes.
    if (pieces[i].trims_before && before) before->erase(before->find_last_not_of(kSpace) + 1);
    if (pieces[i].trims_after && after) after->erase(0, after->find_first_not_of(kSpace));
  }
}

}  // namespace

std::vector<Piece> split_page(std::string_view page) {
  std::vector<Piece> pieces = Splitter(page).run();
  remove_lines_of_tags(pieces);
  // Not earlier, since a comment alone on its line has to take that line with it.
  std::erase_if(pieces, [](const Piece& piece) { return piece.kind == Piece::comment; });
  return pieces;
}

}  // namespace templates
