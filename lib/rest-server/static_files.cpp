#include "rest-server/static_files.hpp"

#include <fcntl.h>
#include <sys/stat.h>

#include "http/content_type.hpp"
#include "http/deflate.hpp"
#include "http/records.hpp"
#include "sys/fd.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace rest_server {
namespace {

constexpr std::int64_t kSmallFile = 32768;  // answered from memory
constexpr std::size_t kPieceBytes = 65536;

std::string read_piece(const sys::Fd& file) {  // empty at the end
  std::string piece(kPieceBytes, '\0');
  ssize_t count = ::read(file.get(), piece.data(), piece.size());
  if (count < 0) throw Error::http(400, "File read failed: {}", text::system_error(errno));
  piece.resize(static_cast<std::size_t>(count));
  return piece;
}

// Reads on another thread, since disks block.
Async<void> send_pieces(std::shared_ptr<sys::Fd> file, http::Sink sink) {
  while (true) {
    std::string piece = co_await async::blocking([file] { return read_piece(*file); });
    if (piece.empty()) co_return;
    co_await sink.write(std::move(piece));
  }
}

http::Body stream_file(sys::Fd file) {
  return http::produced([file = std::make_shared<sys::Fd>(std::move(file))](http::Sink sink) {
    return send_pieces(file, std::move(sink));
  });
}

std::filesystem::path locate(const ApiConfig& config, std::vector<std::string_view> components) {
  std::filesystem::path file = config.base_directory;
  if (auto alias = config.aliases.find(components[0]); alias != config.aliases.end()) {
    file = alias->second;
    components.erase(components.begin());
  }
  for (std::string_view component : components) file /= component;
  return file;
}

}  // namespace

Async<http::Response> serve_static_file(const ApiConfig& config, std::string path, bool compress) {
  std::string_view name = std::string_view(path).substr(1);  // as messages show it
  std::filesystem::path location = locate(config, text::split(name, '/'));
  struct stat status;
  if (::stat(location.c_str(), &status) != 0) {
    if (errno == ENOENT || errno == ENOTDIR) throw Error::http(404, "no such file: '{}'", name);
    throw Error::http(400, "File access problem on '{}': {}", name, text::system_error(errno));
  }
  sys::Fd file(::open(location.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw Error::http(400, "File open failed for '{}': {}", name, text::system_error(errno));

  http::ContentType type = http::extension_to_content_type(location);
  http::Response response{.headers = {{"Content-Type", std::string(type.name)}}};
  if (status.st_size < kSmallFile) {
    response.body = read_piece(file);
  } else {
    response.body = stream_file(std::move(file));
  }
  if (compress && !type.compressed) {
    response.headers.set("Content-Encoding", "deflate");
    response.body = http::deflate(std::move(response.body));
  }
  co_return response;
}

}  // namespace rest_server
