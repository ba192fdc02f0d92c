// What a file's name says about its content, and how an answer may be encoded.
#pragma once
#include <filesystem>

#include "http/message.hpp"

namespace http {

struct ContentType {
  std::string_view name;
  bool compressed;  // already, so that compressing it again gains nothing
};
ContentType extension_to_content_type(const std::filesystem::path& file);

enum class CompressionMethod { kDeflate };  // "deflate" in a Content-Encoding header

// What the client accepts of the codings that answers can have.
std::optional<CompressionMethod> extract_compression_method(const Headers& request);

}  // namespace http
