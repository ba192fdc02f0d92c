/*
 * Reads and writes files in bounded pieces, plain or through zstd; a null decoder or encoder means
 * plain. `PieceReader` returns one piece per call until an empty one, and `PieceWriter` gathers
 * data until 64 KiB are there and needs `finish` as its last call. `compress_file` connects the
 * two through a temporary file before it removes the source.
 */
#include "sys/compression.hpp"

#include <fcntl.h>
#include <zstd.h>

#include "sys/guarded_path.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

constexpr std::size_t kPiece = 64 << 10;

// zstd returns errors in the same number as its sizes and hints, so each result passes through
// here before use.
static std::size_t check(std::size_t result) {
  if (ZSTD_isError(result)) throw Error("zstd: {}", ZSTD_getErrorName(result));
  return result;
}

PieceReader::PieceReader(const std::filesystem::path& path)
    : file_(open_guarded(path, O_RDONLY | O_CLOEXEC)),
      decoder_(path.extension() == ".zst" ? ZSTD_createDCtx() : nullptr, ZSTD_freeDCtx),
      raw_(kPiece, '\0') {
  if (!file_) throw SystemError();
  if (decoder_) out_.resize(ZSTD_DStreamOutSize());
}

PieceReader::~PieceReader() = default;

std::string_view PieceReader::read_raw() {
  ssize_t count;
  while ((count = ::read(file_.get(), raw_.data(), raw_.size())) < 0 && errno == EINTR) {
  }
  if (count < 0) throw SystemError();
  return std::string_view(raw_).substr(0, static_cast<std::size_t>(count));
}

// `input_` points into `raw_`, which is refilled only when all of it is used up. A step may
// consume input without producing output; the loop then goes on, because an empty piece would mean
// the end. zstd returns 0 when a frame is complete, so a file that stops at any other point is an
// error, while a further frame is simply read on.
std::string_view PieceReader::read() {
  if (!decoder_) return read_raw();
  while (true) {
    if (input_.empty()) input_ = read_raw();
    if (input_.empty() && inside_) throw Error("zstd: the file ends early");
    if (input_.empty()) return {};
    ZSTD_inBuffer in{input_.data(), input_.size(), 0};
    ZSTD_outBuffer out{out_.data(), out_.size(), 0};
    inside_ = check(ZSTD_decompressStream(decoder_.get(), &out, &in)) > 0;
    input_.remove_prefix(in.pos);
    if (out.pos > 0) return std::string_view(out_).substr(0, out.pos);
  }
}

PieceWriter::PieceWriter(int file, bool compressed)
    : file_(file), encoder_(compressed ? ZSTD_createCCtx() : nullptr, ZSTD_freeCCtx) {}

PieceWriter::~PieceWriter() = default;

void PieceWriter::write(std::string_view data) {
  buffer_ += data;
  if (buffer_.size() >= kPiece) flush();
}

void PieceWriter::flush() {
  if (encoder_) {
    std::string out(ZSTD_compressBound(buffer_.size()), '\0');
    ZSTD_inBuffer input{buffer_.data(), buffer_.size(), 0};
    // The encoder may keep data back, so a round can write little or nothing; what counts is that
    // all input is taken before the buffer is cleared.
    while (input.pos < input.size) {
      ZSTD_outBuffer output{out.data(), out.size(), 0};
      check(ZSTD_compressStream2(encoder_.get(), &output, &input, ZSTD_e_continue));
      write_all(file_, std::string_view(out).substr(0, output.pos));
    }
  } else {
    write_all(file_, buffer_);
  }
  buffer_.clear();
}

void PieceWriter::finish() {
  flush();
  std::string out(encoder_ ? ZSTD_CStreamOutSize() : 0, '\0');
  // zstd returns how much is still to be flushed. Starting at 1 forces a first round, so even
  // empty content becomes a valid frame; plain files start at 0 and skip the loop.
  for (std::size_t left = encoder_ ? 1 : 0; left > 0;) {
    ZSTD_inBuffer nothing{};
    ZSTD_outBuffer output{out.data(), out.size(), 0};
    left = check(ZSTD_compressStream2(encoder_.get(), &output, &nothing, ZSTD_e_end));
    write_all(file_, std::string_view(out).substr(0, output.pos));
  }
}

void compress_file(const std::filesystem::path& from, const std::filesystem::path& to, const CreateOptions& options) {
  PieceReader in(from);
  TemporaryFile target(to, options);
  try {
    PieceWriter out(target.fd(), true);
    for (std::string_view piece = in.read(); !piece.empty(); piece = in.read()) out.write(piece);
    out.finish();
  } catch (const Error& error) {
    throw Error("zstd encoding failed for file {} - {}", text::quoted(to.native()), error.message());
  }
  target.write({}, true);  // the source is about to go
  target.replace();
  // Last of all: if a step above throws, the source is still there. If only this fails, both files
  // remain.
  if (unlink(from.c_str()) != 0)
    throw Error("unlink failed for file {} - {}", text::quoted(from.native()), text::named_system_error(errno));
}

}  // namespace sys
