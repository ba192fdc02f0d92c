// The words of the interfaces file, line by line. A backslash at the end of a line joins it with the next one that
// isn't empty.
//   while (lines.next()) { if (lines.take() == "mtu") mtu = lines.text(); lines.end(); }
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace network {

// What messages call a word: its own name if it has a meaning, otherwise Text.
std::string_view kind_of(std::string_view word);

std::string canonical(std::string_view word);  // attributes are the same with hyphens and with underscores

class Lines {
 public:
  explicit Lines(std::string_view text) : rest_(text) {}

  std::size_t number = 1;  // of the first line that hasn't been read to its end

  bool next();                                                   // to the next line; false at the end of the file
  const std::string& as_written() const { return as_written_; }  // with its line feeds
  std::string_view line() const { return line_; }
  std::string_view word() const;  // empty at the line's end

  std::string_view take();
  std::string text();               // a word without a meaning of its own
  void end();                       // there must be no further word
  std::string rest();               // the words up to the end, with single blanks
  std::vector<std::string> list();  // the same as names

 private:
  void skip_blanks();

  std::string_view rest_;
  std::string line_, as_written_;
  std::string_view words_;  // of the line, not yet taken
  std::size_t length_ = 0;  // how many lines it joins
};

}  // namespace network
