#include "schema/enumeration.hpp"
#include "schema/formats.hpp"
#include "schema/text_members.hpp"
#include "schema/verify.hpp"
#include "text/utf8.hpp"

using namespace schema;

struct Device {
  std::string model;
  std::optional<std::string> macaddr;
  std::optional<bool> firewall;
  std::optional<std::int64_t> queues;
  std::optional<double> rate;
  std::optional<ListText<std::string>> trunks;

  static constexpr std::array<EnumValueEntry, 2> models{{{"e1000"}, {"virtio"}}};
  static constexpr KeyAliasInfo alias{"model", models, "macaddr"};

  static constexpr RecordOptions options{.default_key = "model", .key_alias_info = &alias};
  static constexpr auto fields() {
    return Fields{field<&Device::model>(), field<&Device::macaddr>(StringSchema{.format = &identifier_pattern}),
                  field<&Device::firewall>(), field<&Device::queues>(IntegerSchema{.minimum = -5}),
                  members<&Device::rate, &Device::trunks>};
  }
};

// Reads the text and writes what was read.
template <class T>
static std::string rewrite(const std::string& text) {
  return to_value(from_value<PropertyString<T>>(JsonValue(text))).template get<std::string>();
}

// What the verification lets through can be read, and what was read is written so that it reads back the same.
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  std::string text(data, size);
  if (!text::is_utf8(text)) return 0;  // checked where texts come in
  const Schema& device = describe<Device>::record.schema;
  try {
    property_string_to_value(device, text);
  } catch (const Error&) {
  }
  using Texts = std::map<std::string, std::string>;
  std::optional<std::string> texts;
  try {
    texts = rewrite<Texts>(text);
  } catch (const Error&) {
  }
  if (texts && rewrite<Texts>(*texts) != *texts) __builtin_trap();
  try {
    verify_text_by_schema(device, text);
  } catch (const Error&) {
    return 0;
  }
  std::string written = rewrite<Device>(rewrite<Device>(text));  // lists that come out empty are gone by then
  if (rewrite<Device>(written) != written) __builtin_trap();
  return 0;
}
