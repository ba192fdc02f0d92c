// Enumerations as one table of words each.
//
// A closed one is an enum class whose values count from 0:
//   enum class RemoteType { vxq, dqz };
//   constexpr auto words(RemoteType) {
//     return schema::enumeration({{"vxq", "A hypervisor cluster."}, {"dqz", "A backup server."}});
//   }
// Where the function otherwise(RemoteType) stands beside it, every other text reads as its result.
//
// One that remotes may extend at any time is simply its text, at most 31 bytes, held inline; the words known today
// serve schemas and comparisons, which don't compile with a word that doesn't exist:
//   using IsRunning = schema::OpenEnum<"IsRunning", "running", "stopped">;
//   if (guest.status == "running") …
#pragma once
#include <algorithm>
#include <array>
#include <cstring>

#include "schema/codec.hpp"

namespace schema {

struct Word {
  std::string_view name, description = {};
  bool alias = false;  // another spelling of the word before it, accepted but never written
};

template <std::size_t N>
struct Words {
  std::array<EnumValueEntry, N> entries{};
  std::array<std::uint8_t, N> values{};

  constexpr Words(const Word (&words)[N]) {
    std::uint8_t value = 0;
    for (std::size_t i = 0; i < N; ++i) {
      if (i > 0 && !words[i].alias) ++value;
      entries[i] = {words[i].name, words[i].description};
      values[i] = value;
    }
  }
  constexpr std::string_view name_of(std::size_t value) const {
    return entries[std::ranges::find(values, value) - values.begin()].value;
  }
};

template <std::size_t N>
constexpr Words<N> enumeration(const Word (&words)[N]) {
  return Words<N>(words);
}

// A name, or an object with one member of that name whose value is null; returns the position among `names`.
std::size_t read_word(json::Reader& in, const json::Token& token, std::span<const EnumValueEntry> names);
// The same in two steps, for names that have data: between them stands the member's value, if the token is an object.
std::size_t enter_word(json::Reader& in, const json::Token& token, std::span<const EnumValueEntry> names);
void leave_word(json::Reader& in, const json::Token& token);
std::optional<std::size_t> find_word(std::span<const EnumValueEntry> names, std::string_view text);

// "`a`", "`a` or `b`", "one of `a`, `b`, `c`", for messages about another word.
std::string one_of(std::span<const EnumValueEntry> names);

template <class T>
concept ClosedEnum = std::is_enum_v<T> && requires(T value) { words(value); };

template <ClosedEnum T>
inline constexpr auto words_of = words(T{});

template <ClosedEnum T>
constexpr std::string_view name_of(T value) {
  return words_of<T>.name_of(static_cast<std::size_t>(value));
}

template <ClosedEnum T>
std::optional<T> from_name(std::string_view name) {
  auto found = find_word(words_of<T>.entries, name);
  return found ? std::optional(static_cast<T>(words_of<T>.values[*found])) : std::nullopt;
}

template <ClosedEnum T>
struct ValueCodec<T> {
  static constexpr Schema schema(std::string_view description) {
    return {StringSchema{.description = description, .format = std::span<const EnumValueEntry>(words_of<T>.entries)}};
  }
  static void read(json::Reader& in, const json::Token& token, T& value) {
    if constexpr (requires { otherwise(value); })
      if (token.kind == json::Token::string) return void(value = from_name<T>(token.text).value_or(otherwise(value)));
    value = static_cast<T>(words_of<T>.values[read_word(in, token, words_of<T>.entries)]);
  }
  static void write(json::Writer& out, const T& value) { out.value(name_of(value)); }
};

template <std::size_t N>
struct Literal {
  char text[N];
  constexpr Literal(const char (&literal)[N]) { std::ranges::copy(literal, text); }
  constexpr std::string_view view() const { return {text, N - 1}; }
};

class InlineText {
 public:
  static constexpr std::size_t kCapacity = 31;

  constexpr std::string_view view() const { return {text_, size_}; }
  constexpr bool empty() const { return size_ == 0; }
  constexpr void assign(std::string_view text) {  // at most kCapacity bytes
    std::ranges::copy(text, text_);
    size_ = static_cast<std::uint8_t>(text.size());
  }

 private:
  char text_[kCapacity] = {};
  std::uint8_t size_ = 0;
};

template <Literal Name, Literal... Known>
class OpenEnum : public InlineText {
 public:
  static constexpr std::string_view kName = Name.view();
  static constexpr std::array<EnumValueEntry, sizeof...(Known)> kWords{EnumValueEntry{Known.view(), {}}...};

  struct KnownWord {
    std::string_view text;
    consteval KnownWord(const char* word) : text(word) {
      if (std::ranges::find(kWords, text, &EnumValueEntry::value) == kWords.end()) throw "no word of this enumeration";
    }
  };

  constexpr OpenEnum() = default;
  constexpr OpenEnum(KnownWord word) { assign(word.text); }

  friend constexpr bool operator==(const OpenEnum& a, KnownWord b) { return a.view() == b.text; }
  friend constexpr bool operator==(const OpenEnum& a, const OpenEnum& b) { return a.view() == b.view(); }
  friend constexpr auto operator<=>(const OpenEnum& a, const OpenEnum& b) { return a.view() <=> b.view(); }
};

void read_open_word(json::Reader& in, const json::Token& token, std::string_view enumeration,
                    std::span<const EnumValueEntry> known, InlineText& value);

template <Literal Name, Literal... Known>
struct ValueCodec<OpenEnum<Name, Known...>> {
  using T = OpenEnum<Name, Known...>;
  static constexpr Schema schema(std::string_view description) {
    return {StringSchema{
        .description = description, .format = std::span<const EnumValueEntry>(T::kWords), .skip_format_check = true}};
  }
  static void read(json::Reader& in, const json::Token& token, T& value) {
    read_open_word(in, token, T::kName, T::kWords, value);
  }
  static void write(json::Writer& out, const T& value) { out.value(value.view()); }
};

}  // namespace schema
