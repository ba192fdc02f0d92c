#include <gmock/gmock.h>
#include <random>
#include <zlib.h>

#include "http/content_type.hpp"
#include "http/deflate.hpp"
#include "http/records.hpp"
#include "text/testing.hpp"

namespace http {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::Le, testing::SizeIs;

Body pieces(std::vector<std::string> all) {
  return produced([all = std::move(all)](Sink sink) -> Async<void> {
    for (const auto& piece : all) co_await sink.write(piece);
  });
}

Body cut(const std::string& text, std::size_t size) {
  std::vector<std::string> all;
  for (std::size_t at = 0; at < text.size(); at += size) all.push_back(text.substr(at, size));
  return pieces(all);
}

Async<std::vector<std::string>> read_pieces(Body body) {
  std::vector<std::string> all;
  for (std::string piece = co_await body.next(); !piece.empty(); piece = co_await body.next()) all.push_back(piece);
  co_return all;
}

std::string read(Body body) {
  std::string all;
  for (const auto& piece : async::run(read_pieces(std::move(body)))) all += piece;
  return all;
}

std::string failure(Body body) {
  return outcome([&] { read(std::move(body)); });
}

std::string noise(std::size_t size) {
  std::mt19937 random(1);
  std::string text(size, ' ');
  for (char& c : text) c = static_cast<char>('a' + random() % 20);
  return text;
}

TEST(Deflate, ComesBackInAnyCut) {
  for (std::size_t size : {0, 1, 10, 32767, 32768, 500000})
    for (std::size_t cut_size : {7, 16384, 1000000}) {
      if (size > 100000 && cut_size < 10) continue;
      const std::string text = noise(size);
      EXPECT_EQ(read(inflate(deflate(cut(text, cut_size)))), text);
      EXPECT_EQ(read(inflate(cut(read(deflate(Body(text))), cut_size))), text);
    }
  EXPECT_FALSE(deflate(Body(noise(32767))).streamed());
  EXPECT_TRUE(deflate(Body(noise(32768))).streamed());
}

TEST(Deflate, HandsOutFullBuffers) {
  auto all = async::run(read_pieces(deflate(cut(noise(200000), 10000))));
  ASSERT_GT(all.size(), 5);
  all.pop_back();
  EXPECT_THAT(all, testing::Each(SizeIs(8192)));
}

TEST(Deflate, FlushesLongBodies) {
  // A flushed block ends with these bytes on a byte boundary.
  const auto flushes = [](const std::string& text) {
    int count = 0;
    const std::string mark("\0\0\xff\xff", 4);
    for (auto at = text.find(mark); at != std::string::npos; at = text.find(mark, at + 4)) ++count;
    return count;
  };
  const std::string text = noise(140 * 1000);
  EXPECT_EQ(flushes(read(deflate(cut(text, 1000), true))), 2);  // with the 67th and the 133rd piece
  EXPECT_EQ(flushes(read(deflate(cut(text, 1000), false))), 0);
}

TEST(Deflate, RefusesBrokenData) {
  const std::string good = read(deflate(Body(noise(1000))));
  EXPECT_EQ(failure(inflate(Body(good.substr(0, good.size() - 1)))), "the compressed data ends early");
  EXPECT_EQ(failure(inflate(Body(""))), "the compressed data ends early");
  EXPECT_THAT(failure(inflate(Body("not compressed"))), HasSubstr("incorrect header"));
}

Async<std::vector<std::string>> read_records(Body body) {
  JsonSeqRecords records(std::move(body));
  std::vector<std::string> all;
  while (auto record = co_await records.next()) all.push_back(*record);
  co_return all;
}

TEST(JsonSeq, RecordsComeBackInAnyCut) {
  const std::string text = encode_json_seq_record("data", "1") + encode_json_seq_record("error", "\"x\"") +
                           encode_json_seq_record("data", "[true]");
  EXPECT_EQ(text, "\x1e{\"data\":1}\n\x1e{\"error\":\"x\"}\n\x1e{\"data\":[true]}\n");
  for (std::size_t size = 1; size <= text.size(); ++size)
    EXPECT_THAT(async::run(read_records(cut(text, size))),
                ElementsAre("{\"data\":1}\n", "{\"error\":\"x\"}\n", "{\"data\":[true]}"));
  EXPECT_THAT(async::run(read_records(Body("\x1e\x1e\x1e"))), ElementsAre());
  EXPECT_THAT(async::run(read_records(Body("\x1e[1]\n\x1e[2]"))), ElementsAre("[1]\n", "[2]"));
  EXPECT_THAT(async::run(read_records(Body())), ElementsAre());
  EXPECT_THROW(async::run(read_records(Body(std::string(17 << 20, 'x')))), Error);
}

Async<int> read_only_two(std::shared_ptr<int> written, std::shared_ptr<bool> told) {
  {
    Body body = produced([=](Sink sink) -> Async<void> {
      try {
        while (true) {
          co_await sink.write("x");
          ++*written;
        }
      } catch (const Error&) {
        *told = true;
      }
    });
    co_await body.next();
    co_await body.next();
    co_await async::sleep(std::chrono::milliseconds(10));
  }
  co_await async::sleep(std::chrono::milliseconds(10));
  co_return *written;
}

TEST(Produced, StaysOnePieceAheadAndEndsWithItsReader) {
  const auto told = std::make_shared<bool>(false);
  EXPECT_EQ(async::run(read_only_two(std::make_shared<int>(), told)), 3);
  EXPECT_TRUE(*told);
  EXPECT_EQ(failure(produced([](Sink sink) -> Async<void> {
              co_await sink.write("x");
              throw Error("the disk is gone");
            })),
            "the disk is gone");
}

TEST(ContentType, TypeAndCoding) {
  EXPECT_EQ(extension_to_content_type("a/app.js").name, "application/javascript");
  EXPECT_TRUE(extension_to_content_type("logo.png").compressed);
  for (const char* unknown : {"README", ".css", "a.CSS", "a.\xff", "a.css/b"})
    EXPECT_EQ(extension_to_content_type(unknown).name, "application/octet-stream") << unknown;

  for (const char* accepted : {"gzip, deflate", "deflate;q=0.5", "br,deflate"})
    EXPECT_TRUE(extract_compression_method({{"accept-encoding", accepted}})) << accepted;
  for (const char* accepted : {"", "gzip, br", "deflate; q=0.5", "deflate\x80, deflate"})
    EXPECT_FALSE(extract_compression_method({{"Accept-Encoding", accepted}})) << accepted;
  EXPECT_FALSE(extract_compression_method({}));
}

}  // namespace
}  // namespace http
