/*
 * Reads and prepares the text of configuration files, with errors that name the path.
 */
#include "config/config_file.hpp"

#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace config {

// Without an expected digest any content is accepted.
void check_digest(const std::optional<std::string>& expected, const std::string& found) {
  if (expected && *expected != found)
    throw Error("detected modified configuration - file changed by other user? Try again.");
}

std::string read_text(const char* path, sys::Writer writer) {
  try {
    // A missing file counts as an empty one.
    std::string text = sys::read_file_if_exists(path, writer).value_or("");
    if (!text::is_utf8(text)) throw Error("stream did not contain valid UTF-8");
    return text;
  } catch (const SystemError& error) {  // a lack of descriptors, perhaps
    // Only failures of the system get status 503; invalid UTF-8 ends in the handler below.
    throw Error::http(503, "unable to read '{}' - {}", path, error.message());
  } catch (const Error& error) {
    throw Error("unable to read '{}' - {}", path, error.message());
  }
}

// The file at `path` stays untouched until the caller calls replace() on the result.
sys::TemporaryFile write_text(const char* path, std::string_view text, const sys::CreateOptions& options) {
  sys::TemporaryFile file(path, options);
  file.write(text, true);
  return file;
}

}  // namespace config
