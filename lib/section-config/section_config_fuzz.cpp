/*
 * Feeds arbitrary bytes to the parser and checks that whatever can be written also reads back and
 * is written the same again.
 */
#include "section-config/remote_sample.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  std::string written;
  try {
    auto remotes = parse_section_config(sample::kRemotes, "a.cfg", {data, size});
    written = write_section_config(sample::kRemotes, "a.cfg", remotes);
  } catch (const Error&) {
    return 0;
  }
  // This stands outside the try block: an Error here escapes and ends the run, where one from the
  // raw input just means that it was refused.
  auto again = parse_section_config(sample::kRemotes, "a.cfg", written);
  if (write_section_config(sample::kRemotes, "a.cfg", again) != written) __builtin_trap();
  return 0;
}
