/*
 * Compresses and decompresses bodies with zlib. Small bodies in memory are compressed in one call;
 * the others, and whatever is decompressed, go through a source that pulls pieces from the
 * underlying body only when its own reader asks for more. The zlib stream keeps its state between
 * the calls of next().
 */
#include "http/deflate.hpp"

#include <zlib.h>

namespace http {
namespace {

constexpr int kLevel = 3;
constexpr std::size_t kOutput = 8192;
constexpr std::size_t kSmall = 32768;
constexpr std::size_t kFlushAfter = 65536;

struct Step {
  int (*run)(z_stream*, int);
  int (*end)(z_stream*);
};
constexpr Step kDeflate = {::deflate, ::deflateEnd};
constexpr Step kInflate = {::inflate, ::inflateEnd};

// Either direction: pieces of any size go in, and full buffers come out until the last.
class Recoded : public Source {
 public:
  Recoded(const Step& step, Body body, bool flushes) : step_(step), body_(std::move(body)), flushes_(flushes) {
    const int failed = &step == &kDeflate ? deflateInit(&stream_, kLevel) : inflateInit(&stream_);
    if (failed) throw Error("can't set up the compression: {}", zError(failed));
  }
  ~Recoded() override { step_.end(&stream_); }

  Async<std::string> next() override {
    std::string output(kOutput, '\0');
    stream_.next_out = reinterpret_cast<Bytef*>(output.data());
    stream_.avail_out = kOutput;
    while (stream_.avail_out > 0 && !finished_) {
      if (stream_.avail_in == 0 && !input_ended_) {
        input_ = co_await body_.next();
        input_ended_ = input_.empty();
        stream_.next_in = reinterpret_cast<Bytef*>(input_.data());
        stream_.avail_in = static_cast<uInt>(input_.size());
      }
      recode();
    }
    // Shorter than kOutput only at the end. If the stream ended just as the buffer was full, the
    // next call skips the loop and returns the empty string that marks the end.
    output.resize(kOutput - stream_.avail_out);
    co_return output;
  }

 private:
  void recode() {
    if (flushes_ && since_flush_ >= kFlushAfter) {
      since_flush_ = 0;
      flushing_ = true;
    }
    const auto before = stream_.avail_in;
    const int outcome = step_.run(&stream_, input_ended_ ? Z_FINISH : flushing_ ? Z_SYNC_FLUSH : Z_NO_FLUSH);
    since_flush_ += before - stream_.avail_in;
    // zlib wants the same flush repeated as long as it fills the buffer completely; space left
    // over shows that the flush is through.
    if (stream_.avail_out > 0) flushing_ = false;
    finished_ = outcome == Z_STREAM_END;
    if (outcome == Z_OK || finished_) return;
    // Z_BUF_ERROR isn't fatal: zlib needs more input or more room. With all input given and room
    // left, though, the stream lacks its end, as when inflate() gets an empty body.
    if (outcome != Z_BUF_ERROR) throw Error("{}", stream_.msg ? stream_.msg : zError(outcome));
    if (input_ended_ && stream_.avail_out > 0) throw Error("the compressed data ends early");
  }

  const Step& step_;
  Body body_;
  z_stream stream_{};
  // stream_.next_in points into this between calls, so it is replaced only once all its bytes are
  // used.
  std::string input_;
  const bool flushes_;
  std::size_t since_flush_ = 0;
  bool flushing_ = false, input_ended_ = false, finished_ = false;
};

std::string deflate_now(std::string bytes) {
  uLongf size = compressBound(bytes.size());
  std::string output(size, '\0');
  const int failed = compress2(reinterpret_cast<Bytef*>(output.data()), &size,
                               reinterpret_cast<const Bytef*>(bytes.data()), bytes.size(), kLevel);
  if (failed) throw Error("can't compress: {}", zError(failed));
  output.resize(size);
  return output;
}

}  // namespace

Body deflate(Body body, bool flushes) {
  if (!body.streamed() && body.bytes().size() < kSmall) return deflate_now(body.bytes());
  return Body(std::make_unique<Recoded>(kDeflate, std::move(body), flushes));
}

Body inflate(Body body) { return Body(std::make_unique<Recoded>(kInflate, std::move(body), false)); }

}  // namespace http
