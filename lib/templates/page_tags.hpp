// A page cut into its tags and the texts between them; only for the sources of this folder.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace templates {

struct Piece {
  enum Kind { text, output, unescaped, comment, open, close, otherwise, part };

  Kind kind;
  std::string content;  // of a tag without its braces, its mark and the blanks around
  std::size_t line;
  bool trims_before = false, trims_after = false;  // {{~ name ~}}
};

// White space that belongs to tags and not to the page is gone.
std::vector<Piece> split_page(std::string_view page);

}  // namespace templates
