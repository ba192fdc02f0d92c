/*
 * Feeds arbitrary bytes to the reader of simple config files and checks that whatever it accepts
 * survives a round trip. Text that is rejected with an Error ends the run quietly.
 */
#include "schema/formats.hpp"
#include "schema/record.hpp"
#include "simple-config/simple_config.hpp"

using namespace schema;

struct Settings {
  std::optional<std::string> name, email;
  std::optional<std::int64_t> port;
  std::optional<double> ratio;
  std::optional<bool> enable;

  static constexpr auto fields() {
    return Fields{field<&Settings::name>(),
                  field<&Settings::email>(StringSchema{.min_length = 2, .format = &single_line_pattern}),
                  members<&Settings::port, &Settings::ratio, &Settings::enable>};
  }
};
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  const schema::Schema& schema = schema::describe<Settings>::record.schema;
  auto read = [&](std::string_view text) {
    return schema::from_value<Settings>(simple_config::parse_simple_config(schema, text));
  };
  auto write = [&](const Settings& settings) {
    return simple_config::write_simple_config(schema, schema::to_value(settings));
  };
  std::string written;
  try {
    written = write(read({data, size}));
  } catch (const Error&) {
    return 0;
  }
  // Compares two written texts, as the input itself may differ in blanks, order and comments. It
  // stands outside the try block, so an Error on reading our own output also ends the process.
  if (write(read(written)) != written) __builtin_trap();
  return 0;
}
