// How much memory a text may take once it is read. All readers of its parts count in one place.
#pragma once
#include <cstddef>

namespace json {

class Memory {
 public:
  // What a small piece of its own counts, such as a node of a tree. It is less, but of very many the most stay with the
  // process for a while after they are freed.
  static constexpr std::size_t kPiece = 256;

  virtual ~Memory() = default;

  // To be called before so many bytes are used; throws where they are too many.
  void use(std::size_t bytes) {
    if (bytes > reserved_) reserve(bytes - reserved_);
    reserved_ -= bytes;
  }

 private:
  void reserve(std::size_t bytes);
  virtual void take(std::size_t) {}  // from what several texts share; throws where nothing is left

  std::size_t reserved_ = 0, taken_ = 0;
};

}  // namespace json
