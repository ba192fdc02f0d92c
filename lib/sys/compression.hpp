// Files read and written piece by piece, plain or compressed with zstd: they may be larger than what a daemon should
// ever hold.
#pragma once
#include <filesystem>
#include <memory>

#include "sys/file.hpp"

struct ZSTD_CCtx_s;
struct ZSTD_DCtx_s;

namespace sys {

class PieceReader {
 public:
  explicit PieceReader(const std::filesystem::path& path);  // compressed where its name ends in .zst
  ~PieceReader();

  std::string_view read();  // valid until the next call; empty at the end

 private:
  std::string_view read_raw();

  Fd file_;
  std::unique_ptr<ZSTD_DCtx_s, std::size_t (*)(ZSTD_DCtx_s*)> decoder_;
  std::string raw_, out_;
  std::string_view input_;
  bool inside_ = false;  // a compressed frame that has not ended
};

class PieceWriter {
 public:
  PieceWriter(int file, bool compressed);
  ~PieceWriter();

  void write(std::string_view data);
  void finish();  // everything is in the file then

 private:
  void flush();

  int file_;
  std::unique_ptr<ZSTD_CCtx_s, std::size_t (*)(ZSTD_CCtx_s*)> encoder_;
  std::string buffer_;
};

// Puts the compressed content under the name `to` and removes `from`, in this order.
void compress_file(const std::filesystem::path& from, const std::filesystem::path& to, const CreateOptions& options);

}  // namespace sys
