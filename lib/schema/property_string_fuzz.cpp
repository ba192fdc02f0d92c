#include "schema/enumeration.hpp"
#include "schema/formats.hpp"
#include "schema/text_members.hpp"
#include "schema/verify.hpp"
#include "text/utf8.hpp"

struct Device {
  std::string model;
  std::optional<std::string> macaddr;
  std::optional<bool> firewall;
  std::optional<std::int64_t> queues;
  std::optional<double> rate;
  std::optional<schema::ListText<std::string>> trunks;
};
template <>
struct schema::describe<Device> {
  static constexpr std::array<std::string_view, 2> models{"e1000", "virtio"};
  static constexpr KeyAliasInfo alias{"model", models, "macaddr"};
  static constexpr Fields fields{field<&Device::model>("model", ""),
                                 field<&Device::macaddr>("macaddr", "", StringSchema{.format = &identifier_pattern}),
                                 field<&Device::firewall>("firewall", ""),
                                 field<&Device::queues>("queues", "", IntegerSchema{.minimum = -5}),
                                 field<&Device::rate>("rate", ""),
                                 field<&Device::trunks>("trunks", "")};
  static constexpr Record record{"Device", "", fields, {.default_key = "model", .key_alias_info = &alias}};
};

// What the verification lets through can be read, and what was read is written so that it reads back the same.
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  using namespace schema;
  std::string_view text(data, size);
  if (!text::is_utf8(text)) return 0;  // checked where texts come in
  const Schema& device = describe<Device>::record.schema;
  auto read = [&](std::string_view from) {
    PropertyReader in(&device, from);
    PropertyString<Device> value;
    ValueCodec<Device>::read(in, in.take(), value);
    return write_property_string(describe<Device>::record, static_cast<Device*>(&value));
  };
  try {
    property_string_to_value(device, text);
  } catch (const Error&) {
  }
  try {
    verify_text_by_schema(device, text);
  } catch (const Error&) {
    return 0;
  }
  std::string written = read(read(text));  // lists that come out empty are gone after the second time
  if (read(written) != written) __builtin_trap();
  return 0;
}
