/*
 * Finds remembered secrets in a text without knowing them. ToldSecret::of keeps a salted hash, the
 * length and a mark of 16 bits. For each length among the secrets, hide_secrets slides a Window of
 * that many characters over the text, first as it stands and then with its escapes decoded. Where
 * the mark fits, the window is hashed with the secret's salt, and only an equal hash gets it
 * replaced. Marks fit only while sum_of and Window reckon alike.
 */
#include "client/discreet.hpp"

#include <bitset>
#include <charconv>
#include <set>

#include "sys/digest.hpp"
#include "sys/random.hpp"

namespace client {
namespace {

constexpr std::uint32_t kFactor = 0x01000193;

// Of texts of one length. When it moves on by a character, a few operations give the next sum.
std::uint32_t sum_of(std::string_view text) {
  std::uint32_t sum = 0;
  for (const char c : text) sum = sum * kFactor + static_cast<unsigned char>(c);
  return sum;
}
std::uint16_t mark_of(std::uint32_t sum) { return static_cast<std::uint16_t>(sum >> 16); }

struct Character {
  char value;
  std::size_t size;  // in the text
};

// What a text begins with; it may be written as %2D, \u002d or \".
Character first_character(std::string_view text) {
  if (text[0] != '%' && text[0] != '\\') return {text[0], 1};
  const std::size_t start = text[0] == '%' ? 1 : text.starts_with("\\u00") ? 4 : 0;
  const std::string_view digits = text.substr(start, 2);
  unsigned char code = 0;
  if (start > 0 && digits.size() == 2 && std::from_chars(digits.begin(), digits.end(), code, 16).ptr == digits.end())
    return {static_cast<char>(code), start + 2};
  if (text[0] == '\\' && text.size() > 1) return {text[1], 2};
  return {text[0], 1};
}

// The last characters that were read, and where in the text they stand.
class Window {
 public:
  explicit Window(std::size_t length) : characters_(length, '\0'), places_(length) {
    for (std::size_t i = 0; i < length; ++i) weight_of_first_ *= kFactor;
  }

  void add(char value, std::size_t place) {
    // The sum wraps at 32 bits, which doesn't disturb the subtraction. With length 2 and F for
    // kFactor, "ab" followed by c gives (a*F + b)*F + c - a*F*F = b*F + c, just what sum_of gives
    // for "bc".
    sum_ = sum_ * kFactor + static_cast<unsigned char>(value) -
           static_cast<unsigned char>(characters_[first_]) * weight_of_first_;
    characters_[first_] = value;
    places_[first_] = place;
    if (++first_ == characters_.size()) first_ = 0;
  }
  std::uint32_t sum() const { return sum_; }
  std::size_t place() const { return places_[first_]; }
  std::string text() const { return characters_.substr(first_) + characters_.substr(0, first_); }

 private:
  std::string characters_;  // a ring
  std::vector<std::size_t> places_;
  std::size_t first_ = 0;
  std::uint32_t sum_ = 0, weight_of_first_ = 1;
};

enum class Spelling { kPlain, kEscaped };

std::string hide_secrets_of_length(std::size_t length, std::string text, const ToldSecrets& secrets,
                                   Spelling spelling) {
  std::bitset<1 << 16> marks;
  for (const ToldSecret& secret : secrets)
    if (secret.length == length) marks.set(secret.mark);
  std::string shown;
  std::size_t copied = 0;
  Window window(length);
  for (std::size_t position = 0; position < text.size();) {
    const Character next = spelling == Spelling::kPlain ? Character{text[position], 1}
                                                        : first_character(std::string_view(text).substr(position));
    window.add(next.value, position);
    position += next.size;
    const std::uint16_t mark = mark_of(window.sum());
    if (!marks[mark]) continue;
    const auto is_here = [&](const ToldSecret& secret) { return secret.mark == mark && secret.is(window.text()); };
    if (std::ranges::none_of(secrets, is_here)) continue;
    // For "abc" in "ababcabd" the window begins at 2 and `position` is 5: "ab" and *** are added,
    // and copying goes on from 5.
    shown.append(text, copied, window.place() - copied).append("***");
    copied = position;
    // Begins anew, so that the next match can't overlap this one: its place would lie before
    // `copied`, and the count above would wrap.
    window = Window(length);
  }
  if (copied == 0) return text;
  return shown.append(text, copied);
}

}  // namespace

constinit const schema::RecordOf<ToldSecret> ToldSecret::record{
    schema::members<&ToldSecret::salt, &ToldSecret::hash, &ToldSecret::length, &ToldSecret::mark>};

ToldSecret ToldSecret::of(std::string_view secret) {
  std::string salt = sys::random_uuid();
  std::string hash = sys::sha256_hex(fmt::format("{}{}", salt, secret));
  return {std::move(salt), std::move(hash), static_cast<std::uint16_t>(secret.size()), mark_of(sum_of(secret))};
}

bool ToldSecret::is(std::string_view text) const {
  return text.size() == length && sys::sha256_hex(fmt::format("{}{}", salt, text)) == hash;
}

std::string hide_secrets(std::string text, const ToldSecrets& secrets) {
  std::set<std::size_t> lengths;  // most often there is one
  for (const ToldSecret& secret : secrets) lengths.insert(secret.length);
  // An empty secret can't be looked for: Window needs at least one character.
  lengths.erase(0);
  for (const std::size_t length : lengths) {
    // A percent sign in front of a plain one would take its first characters for a number.
    text = hide_secrets_of_length(length, std::move(text), secrets, Spelling::kPlain);
    // Without these signs both spellings read alike, so a second pass would find nothing new.
    if (text.find_first_of("%\\") != text.npos)
      text = hide_secrets_of_length(length, std::move(text), secrets, Spelling::kEscaped);
  }
  return text;
}

}  // namespace client
