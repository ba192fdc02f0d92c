#include "json/reader.hpp"
#include "json/writer.hpp"

// Whatever can be read is written and reads back the same.
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  try {
    JsonValue value = json::parse({data, size});
    std::string text = json::to_text(value);
    if (json::to_text(json::parse(text)) != text) __builtin_trap();
    json::ValueReader reader(value);
    reader.skip();
  } catch (const Error&) {
  }
  return 0;
}
