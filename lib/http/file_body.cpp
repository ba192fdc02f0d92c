/*
 * Turns an open file into a body that yields pieces of up to 64 KiB. Reading starts at the
 * descriptor's current position and stops at the first read that returns nothing.
 */
#include "http/file_body.hpp"

#include "async/async.hpp"
#include "http/records.hpp"
#include "text/system_error.hpp"

namespace http {
namespace {

constexpr std::size_t kPieceBytes = 65536;

std::string read_piece(const sys::Fd& file) {
  std::string piece(kPieceBytes, '\0');
  ssize_t count = ::read(file.get(), piece.data(), piece.size());
  if (count < 0) throw SystemError();
  piece.resize(static_cast<std::size_t>(count));
  return piece;
}

// On other threads, since disks block.
Async<void> send_pieces(std::shared_ptr<sys::Fd> file, Sink sink) {
  while (true) {
    // The copied pointer keeps the descriptor open while the other thread reads, even if this
    // coroutine is dropped meanwhile.
    std::string piece = co_await async::blocking([file] { return read_piece(*file); });
    if (piece.empty()) co_return;
    co_await sink.write(std::move(piece));
  }
}

}  // namespace

Body file_body(sys::Fd file) {
  auto shared = std::make_shared<sys::Fd>(std::move(file));
  return produced([shared](Sink sink) { return send_pieces(shared, std::move(sink)); });
}

}  // namespace http
