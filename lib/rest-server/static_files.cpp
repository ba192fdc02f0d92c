/*
 * Answers a request path with a file from disk. The path is split into components and mapped to a
 * location below an alias or the base directory, then the file is examined and opened on a
 * blocking thread. Back in the coroutine the response gets its content type and, on request,
 * deflate encoding. Failures of the file system calls leave as HTTP errors.
 */
#include "rest-server/static_files.hpp"

#include <fcntl.h>
#include <sys/stat.h>

#include "http/content_type.hpp"
#include "http/deflate.hpp"
#include "http/file_body.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace rest_server {
namespace {

constexpr std::int64_t kSmallFile = 32768;  // answered from memory
std::string read_content(const sys::Fd& file, std::size_t size) {
  std::string content(size, '\0');
  ssize_t count = ::read(file.get(), content.data(), size);
  if (count < 0) throw Error::http(400, "File read failed: {}", text::system_error(errno));
  // The file may have shrunk since stat; the zero bytes that were not overwritten are cut off.
  content.resize(static_cast<std::size_t>(count));
  return content;
}

std::filesystem::path locate(const ApiConfig& config, std::vector<std::string_view> components) {
  std::filesystem::path file = config.base_directory;
  if (auto alias = config.aliases.find(components[0]); alias != config.aliases.end()) {
    file = alias->second;
    // With an alias "docs" for /srv/doc, "docs/a.html" becomes /srv/doc/a.html, so the alias name
    // itself must go.
    components.erase(components.begin());
  }
  for (std::string_view component : components) file /= component;
  return file;
}

http::Response read_static_file(const std::filesystem::path& location, std::string_view name) {
  struct stat status;
  if (::stat(location.c_str(), &status) != 0) {
    // ENOTDIR comes from a path that goes on below a plain file.
    if (errno == ENOENT || errno == ENOTDIR) throw Error::http(404, "no such file: '{}'", name);
    throw Error::http(400, "File access problem on '{}': {}", name, text::system_error(errno));
  }
  sys::Fd file(::open(location.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw Error::http(400, "File open failed for '{}': {}", name, text::system_error(errno));

  http::Response response;
  // 32767 bytes are still read here; from 32768 on the body takes over the descriptor.
  if (status.st_size < kSmallFile) {
    response.body = read_content(file, static_cast<std::size_t>(status.st_size));
  } else {
    response.body = http::file_body(std::move(file));
  }
  return response;
}

}  // namespace

Async<http::Response> serve_static_file(const ApiConfig& config, std::string path, bool compress) {
  const std::string name = path.substr(1);  // as messages show it
  const std::filesystem::path location = locate(config, text::split(name, '/'));
  // The lambda holds copies, so the work on the other thread doesn't refer to this coroutine's
  // frame.
  http::Response response = co_await async::blocking([=] { return read_static_file(location, name); });
  const http::ContentType type = http::extension_to_content_type(location);
  response.headers.set("Content-Type", std::string(type.name));
  if (compress && !type.compressed) {
    response.headers.set("Content-Encoding", "deflate");
    response.body = http::deflate(std::move(response.body));
  }
  co_return response;
}

}  // namespace rest_server
