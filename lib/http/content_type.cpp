/*
 * Finds the media type for a file from its extension, and the coding for an answer from the
 * request's Accept-Encoding header. Both compare plain text, keep no state and meet unknown input
 * with a default or an empty result instead of an error.
 */
#include "http/content_type.hpp"

#include <algorithm>
#include <array>
#include <utility>

namespace http {

constexpr auto kContentTypes = std::to_array<std::pair<std::string_view, ContentType>>({
    {".css", {"text/css", false}},
    {".html", {"text/html", false}},
    {".js", {"application/javascript", false}},
    {".json", {"application/json", false}},
    {".map", {"application/json", false}},
    {".svg", {"image/svg+xml", false}},
    {".png", {"image/png", true}},
    {".ico", {"image/x-icon", true}},
    {".gif", {"image/gif", true}},
    {".jar", {"application/java-archive", true}},
    {".woff", {"application/font-woff", true}},
    {".woff2", {"application/font-woff2", true}},
    {".ttf", {"application/font-snft", true}},
    {".pdf", {"application/pdf", true}},
    {".epub", {"application/epub+zip", true}},
    {".mp3", {"audio/mpeg", true}},
    {".oga", {"audio/ogg", true}},
    {".tgz", {"application/x-compressed-tar", true}},
    {".wasm", {"application/wasm", true}},
});

ContentType extension_to_content_type(const std::filesystem::path& file) {
  // Includes the dot and keeps its case: "a.tgz" gives ".tgz" and is found, while "A.PNG" gives
  // ".PNG" and falls through to the default.
  const std::string extension = file.extension();
  for (const auto& [known, type] : kContentTypes)
    if (known == extension) return type;
  return {"application/octet-stream", false};
}

std::optional<CompressionMethod> extract_compression_method(const Headers& request) {
  const std::string* accepted = request.text("Accept-Encoding");
  if (!accepted) return {};
  for (std::string_view rest = *accepted; !rest.empty();) {
    const auto end = std::min(rest.find_first_of(", "), rest.size());
    const std::string_view coding = rest.substr(0, end);
    if (coding == "deflate" || coding.starts_with("deflate;q=")) return CompressionMethod::kDeflate;
    // Drops one separator at a time: "gzip, deflate" gives "gzip", then an empty coding that
    // matches nothing, then "deflate". The min() is for the last coding, which no separator
    // follows.
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return {};
}

}  // namespace http
