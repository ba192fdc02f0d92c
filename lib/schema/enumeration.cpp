/*
 * Matches names in JSON against a table of words, where a name is a text or the single member of
 * an object. enter_word() leaves an object open at the member's value, which the caller must take
 * before leave_word() checks that no other member follows. read_word() does both for names without
 * data, and read_open_word() also keeps texts that the table lacks.
 */
#include "schema/enumeration.hpp"

#include "text/quote.hpp"

namespace schema {

using json::Reader;
using json::Token;

// Gives the position in the table, where aliases count too, so closed enumerations still have to
// map it through Words::values.
std::optional<std::size_t> find_word(std::span<const EnumValueEntry> names, std::string_view text) {
  auto found = std::ranges::find(names, text, &EnumValueEntry::value);
  return found == names.end() ? std::nullopt : std::optional(static_cast<std::size_t>(found - names.begin()));
}

std::string one_of(std::span<const EnumValueEntry> names) {
  std::vector<std::string_view> words;
  for (const EnumValueEntry& entry : names) words.push_back(entry.value);
  return text::one_of(words);
}

std::size_t enter_word(Reader& in, const Token& token, std::span<const EnumValueEntry> names) {
  auto recognise = [&](std::string_view text) {
    if (auto found = find_word(names, text)) return *found;
    throw in.quoting_error(fmt::format("unknown variant `{}`, expected {}", text, one_of(names)));
  };
  if (token.kind == Token::string) return recognise(token.text);
  if (token.kind != Token::object) in.refuse_type(token, "string or map");
  std::string_view name;
  if (!in.next_member(name)) in.refuse_members(token);
  return recognise(name);
}

void leave_word(Reader& in, const Token& token) {
  std::string_view name;
  if (token.kind == Token::object && in.next_member(name)) in.refuse_members(token);
}

std::size_t read_word(Reader& in, const Token& token, std::span<const EnumValueEntry> names) {
  const std::size_t found = enter_word(in, token, names);
  if (token.kind == Token::object)
    if (Token data = in.take(); data.kind != Token::null) in.refuse_type(data, "unit");
  leave_word(in, token);
  return found;
}

void read_open_word(Reader& in, const Token& token, std::string_view enumeration, std::span<const EnumValueEntry> known,
                    InlineText& value) {
  // InlineText::assign() doesn't check the length, so a text of 32 bytes goes to the error below
  // and isn't cut.
  if (token.kind == Token::string && token.text.size() <= InlineText::kCapacity) return value.assign(token.text);
  if (token.kind == Token::object) {
    std::string_view name;
    if (in.next_member(name)) {
      auto found = find_word(known, name);
      // Unlike a text, an object must name a known word. Its value is taken before next_member()
      // looks for a second member.
      if (found && in.take().kind == Token::null && !in.next_member(name)) return value.assign(known[*found].value);
    }
  }
  throw in.error(fmt::format("data did not match any variant of untagged enum {}", enumeration));
}

}  // namespace schema
