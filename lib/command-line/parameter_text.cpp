/*
 * Writes the help text of parameters from their schemas: a label, the type, the default and a
 * wrapped description. property_description_text puts these together from schema_type_text,
 * default_text and description_of. wrap_description handles each paragraph by itself: add_pieces
 * cuts its words into unbreakable pieces, choose_breaks finds the cheapest set of lines, and the
 * pieces are then joined again with spaces, line breaks and indents.
 */
#include "command-line/parameter_text.hpp"

#include <algorithm>
#include <cctype>
#include <fmt/ranges.h>
#include <limits>

#include "text/display_width.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace command_line {

using namespace schema;

namespace {

constexpr std::size_t kMostListedWords = 3;  // inside a property string
constexpr std::size_t kWidth = 80;

// These overloads serve limits and defaults of each type. A const char* would pick the one for
// bool, as a built-in conversion beats the one to string_view, so text has to come as a
// string_view.
std::string to_text(std::int64_t value) { return std::to_string(value); }
std::string to_text(double value) { return text::format_number(value); }
std::string to_text(bool value) { return value ? "true" : "false"; }
std::string to_text(std::string_view value) { return std::string(value); }

// An open end is shown by a letter: a minimum of 1 alone gives "<integer> (1 - N)", a maximum of 5
// alone "<integer> (-N - 5)".
std::string with_range(std::string_view type, const auto& limits) {
  if (!limits.minimum && !limits.maximum) return std::string(type);
  return fmt::format("{} ({} - {})", type, limits.minimum ? to_text(*limits.minimum) : "-N",
                     limits.maximum ? to_text(*limits.maximum) : "N");
}

// Null where the string has another format. The pointer leads into the schema.
const std::span<const EnumValueEntry>* words_of(const StringSchema& schema) {
  return std::get_if<std::span<const EnumValueEntry>>(&schema.format);
}

std::string join_words(std::span<const EnumValueEntry> words) {
  std::vector<std::string_view> names;
  for (const EnumValueEntry& word : words) names.push_back(word.value);
  return fmt::format("{}", fmt::join(names, "|"));
}

// Accepts only kinds without parts and throws for objects and lists. With list_words, three words
// are written out as "a|b|c", while four become "<enum>".
std::string get_simple_type_text(const Schema& schema, bool list_words) {
  if (schema.as<NullSchema>()) return "<null>";
  if (schema.as<BooleanSchema>()) return "<1|0>";
  if (schema.as<IntegerSchema>()) return "<integer>";
  if (schema.as<NumberSchema>()) return "<number>";
  const auto* string = schema.as<StringSchema>();
  if (!string) throw Error("get_simple_type_text: expected simple type");
  if (!string->type_text.empty()) return std::string(string->type_text);
  const auto* words = words_of(*string);
  if (!words) return "<string>";
  return list_words && words->size() <= kMostListedWords ? join_words(*words) : "<enum>";
}

// [hostname=<string> [,fingerprint=<string>]]: the default key first, then what is required.
std::string get_property_string_type_text(const Schema& schema) {
  if (const auto* list = schema.as<ArraySchema>())
    return fmt::format("[{}, ...]", get_simple_type_text(*list->items, true));
  if (!schema.is_object_like()) throw Error("get_property_string_type_text: expected array or object");
  const std::string_view first = default_key(schema);
  auto properties = iter_properties(schema);
  // Sorts by rank and then by name: 0 for the default key, even an optional one, 1 for required
  // and 2 for optional properties. With default key b, required c and optional a, the order is b,
  // c, a.
  std::ranges::sort(properties, {}, [&](const SchemaPropertyEntry* property) {
    return std::pair(property->name == first ? 0 : property->optional ? 2 : 1, property->name);
  });
  std::vector<std::string> parts;
  for (const SchemaPropertyEntry* property : properties) {
    // The comma belongs to the part behind it, so it falls inside the brackets of an optional one
    // and goes away together with it.
    const std::string part = fmt::format("{}{}={}", parts.empty() ? "" : ",", property->name,
                                         get_simple_type_text(*property->schema, false));
    parts.push_back(property->optional ? fmt::format("[{}]", part) : part);
  }
  return fmt::format("[{}]", fmt::join(parts, " "));
}

std::string description_of(const Schema& schema) {
  if (schema.as<NullSchema>()) return "null";
  std::string text(schema.description());
  if (schema.as<ArraySchema>()) text += " Can be specified more than once.";
  return text;
}

// A part of a line that is never broken.
struct Piece {
  std::string text;
  std::size_t width;
  bool ends_word;
};

// Appends the word's pieces, cut behind hyphens and wherever a piece fills the room, so that even
// a very long word can be wrapped. Only the last piece has ends_word set, which tells where a
// space belongs.
void add_pieces(std::string_view word, std::size_t room, std::vector<Piece>& pieces) {
  auto is = [&](int (*kind)(int), std::size_t i) {
    // The cast is needed because the functions of cctype are undefined for negative values, which
    // bytes beyond ASCII may be as char.
    return i < word.size() && kind(static_cast<unsigned char>(word[i]));
  };
  std::string piece;
  for (std::size_t i = 0; i < word.size(); ++i) {
    piece += word[i];
    // "single-line" may break into "single-" and "line", but "--output" and "utf-8" stay whole:
    // the first has no letter or digit before its hyphens, the second no letter behind.
    const bool behind_hyphen = word[i] == '-' && i > 0 && is(std::isalnum, i - 1) && is(std::isalpha, i + 1);
    // A byte of the form 10xxxxxx continues a UTF-8 character, so no cut is made in front of one.
    const bool between_characters = i + 1 == word.size() || (word[i + 1] & 0xC0) != 0x80;
    if (behind_hyphen || i + 1 == word.size() || (between_characters && text::display_width(piece) >= room)) {
      const std::size_t width = text::display_width(piece);
      pieces.push_back({std::exchange(piece, {}), width, i + 1 == word.size()});
    }
  }
}

// Where each line begins, so that the lines are as few and as even as can be.
std::vector<std::size_t> choose_breaks(const std::vector<Piece>& pieces, std::size_t first_room, std::size_t room) {
  constexpr double kLine = 1000, kShortEnd = 25, kHyphen = 25;
  struct Best {
    double cost = std::numeric_limits<double>::infinity();
    std::size_t line_begin = 0;
  };
  std::vector<Best> best(pieces.size() + 1);  // of the text up to each piece
  best[0].cost = 0;
  // Lines lead only forward, so best[begin] is final once the loop gets here.
  for (std::size_t begin = 0; begin < pieces.size(); ++begin) {
    const std::size_t line_room = begin == 0 ? first_room : room;
    std::size_t width = 0;
    for (std::size_t end = begin + 1; end <= pieces.size(); ++end) {
      // A space is counted only behind a finished word; parts of one word join without it.
      if (end > begin + 1 && pieces[end - 2].ends_word) ++width;
      width += pieces[end - 1].width;
      // A single piece is allowed even if it is too wide, since otherwise no chain of lines could
      // reach the end.
      if (width > line_room && end > begin + 1) break;
      // Converted before subtracting, because the unsigned difference would wrap for a piece that
      // is too wide.
      const auto gap = static_cast<double>(line_room) - static_cast<double>(width);
      double cost = best[begin].cost + kLine;
      if (end < pieces.size()) cost += gap * gap;
      // With room for 80, a last line narrower than 20 costs 25 more.
      if (end == pieces.size() && width < line_room / 4) cost += kShortEnd;
      if (!pieces[end - 1].ends_word) cost += kHyphen;
      if (cost < best[end].cost) best[end] = {cost, begin};
    }
  }
  std::vector<std::size_t> begins;
  // Follows the chosen lines from the end back to piece 0, hence the reversal. The first entry is
  // 0 whenever there are pieces.
  for (std::size_t end = pieces.size(); end > 0; end = best[end].line_begin) begins.push_back(best[end].line_begin);
  std::ranges::reverse(begins);
  return begins;
}

}  // namespace

std::string schema_type_text(const Schema& schema) {
  // A list shows the type of one item; description_of adds that it can be repeated.
  if (const auto* list = schema.as<ArraySchema>()) return schema_type_text(*list->items);
  if (schema.as<NullSchema>()) return "<null>";
  if (schema.as<BooleanSchema>()) return "<boolean>";
  if (const auto* integer = schema.as<IntegerSchema>()) return with_range("<integer>", *integer);
  if (const auto* number = schema.as<NumberSchema>()) return with_range("<number>", *number);
  const auto* string = schema.as<StringSchema>();
  if (!string) return "<object>";
  if (!string->type_text.empty()) return std::string(string->type_text);
  if (const auto* words = words_of(*string)) return join_words(*words);
  if (const auto* inner = std::get_if<PropertyStringFormat>(&string->format))
    return get_property_string_type_text(*inner->schema);
  return "<string>";
}

std::string default_text(const Schema& schema) {
  return std::visit(
      [](const auto& kind) -> std::string {
        // Kinds of schema without a default_value member give an empty text. The test asks whether
        // a default exists, so a default of false is shown too.
        if constexpr (requires { kind.default_value; })
          if (kind.default_value) return fmt::format("   (default={})", to_text(*kind.default_value));
        return {};
      },
      schema.kind);
}

std::string property_description_text(std::string_view name, const Schema& schema, ParamLabelStyle style,
                                      UsageFormat format) {
  struct Label {
    const char *text, *rst;
  };
  // Indexed by the number of the ParamLabelStyle, so the entries have to keep the order of its
  // enumerators, and a new style needs an entry here.
  static constexpr Label kLabels[] = {
      {"{}:", "``{}`` : "}, {"{}=", "``{}`` = "}, {"--{}", "``--{}`` "}, {"<{}>", "``<{}>`` : "}};
  const Label& label = kLabels[static_cast<std::size_t>(style)];
  const std::string type = schema_type_text(schema) + default_text(schema);
  const std::string description = description_of(schema);
  if (format == UsageFormat::kRst)
    return fmt::format("{}``{}``\n{}", fmt::format(fmt::runtime(label.rst), name), type,
                       wrap_description(description, "  ", "  ", kWidth));
  const std::string indent(13, ' ');
  // Labels are padded to 10 columns; a longer one pushes the type to the right.
  return fmt::format(" {:<10} {}\n{}", fmt::format(fmt::runtime(label.text), name), type,
                     wrap_description(description, indent, indent, kWidth));
}

std::string wrap_description(std::string_view text, std::string_view first_indent, std::string_view indent,
                             std::size_t width) {
  std::string out;
  // Paragraphs are parted by an empty line. In the last one end is npos, for which substr takes
  // all that remains, and the loop then stops. The width has to exceed both indents, or the
  // unsigned room would wrap.
  for (std::size_t begin = 0, end = 0; end != text.npos; begin = end + 2) {
    end = text.find("\n\n", begin);
    std::vector<Piece> pieces;
    for (const std::string_view word : text::split_words(text.substr(begin, end - begin)))
      add_pieces(word, width - indent.size(), pieces);
    // Skipped before the separator is added, so empty paragraphs leave no extra blank lines.
    if (pieces.empty()) continue;
    if (!out.empty()) out += "\n\n";
    const std::string_view own_indent = out.empty() ? first_indent : indent;
    const auto begins = choose_breaks(pieces, width - own_indent.size(), width - indent.size());
    for (std::size_t i = 0, line = 0; i < pieces.size(); ++i) {
      // As begins[0] is 0, the first piece takes this branch and pieces[i - 1] is never read for i
      // = 0. Only a paragraph's first line gets own_indent, and no line break goes before it.
      if (line < begins.size() && begins[line] == i)
        out.append(line++ == 0 ? "" : "\n").append(i == 0 ? own_indent : indent);
      else if (pieces[i - 1].ends_word)
        out += ' ';
      out += pieces[i].text;
    }
  }
  return out;
}

}  // namespace command_line
