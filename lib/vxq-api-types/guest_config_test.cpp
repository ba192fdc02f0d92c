/*
 * Checks how guest configurations travel between JSON and their structs, and how the text of a
 * network device is split up. Reading has to ignore unknown names and still refuse broken input,
 * and writing has to leave out what is unset. The cases use the records and device formats as they
 * are, without any substitute.
 */
#include "vxq-api-types/guest_config.hpp"

#include <gtest/gtest.h>

#include "schema/property_string.hpp"
#include "vxq-api-types/device_formats.hpp"

namespace vxq {
namespace {

// Mixes valid names with near misses in one answer. Whatever survives is then written back and
// compared as a whole, so a name kept by mistake shows up as well.
TEST(QemuConfig, KeepsNumberedDevicesAndDropsWhatItDoesNotKnow) {
  const auto config = schema::read_json<QemuConfig>(
      R"({"net10":"c","net2":"b","net0":"a","net32":"x","net05":"x","Net1":"x","usb13":"last","usb14":"x","numa":1,)"
      R"("numa_array7":"n","numa0":"x","scsi30":"s","unused255":"u","cores":"4","ostype":"win99","balloon":null,)"
      R"("future":{"deep":[1]},"digest":"d"})",
      true);
  EXPECT_EQ(config.net, (schema::IndexedTexts{{0, "a"}, {2, "b"}, {10, "c"}}));
  EXPECT_EQ(schema::to_value(config),
            JsonValue::parse(R"({"cores":4,"digest":"d","net0":"a","net10":"c","net2":"b","numa":true,)"
                             R"("numa_array7":"n","ostype":"win99","scsi30":"s","unused255":"u",)"
                             R"("usb13":"last"})"));
  // Unknown names are tolerated, but a missing or null digest, an array, a null device, a repeated
  // name and a number where text belongs all throw.
  for (const char* refused : {R"({})", R"({"digest":null})", R"([])", R"({"digest":"d","net0":null})",
                              R"({"digest":"d","net0":"a","net0":"b"})", R"({"digest":"d","hugepages":2})"})
    EXPECT_THROW(schema::read_json<QemuConfig>(refused, true), Error) << refused;
}

TEST(UpdateLxcConfig, SendsOnlyWhatIsSet) {
  UpdateLxcConfig changes;
  EXPECT_EQ(schema::write_json(changes), "{}");
  changes.remove = {"mp0"};
  changes.tags.emplace();
  changes.cpulimit = 2;
  changes.mp = {{12, "local:8,mp=/srv"}};
  // The length has to be given: without it the text would end at the NUL. "A=1", the NUL and "B=2"
  // make 3 + 1 + 3 = 7 characters.
  changes.env = std::string("A=1\0B=2", 7);
  EXPECT_EQ(
      schema::to_value(changes),
      JsonValue::parse(R"({"cpulimit":2.0,"delete":["mp0"],"env":"A=1\u0000B=2","mp12":"local:8,mp=/srv","tags":[]})"));
}

// The first part, "virtio=BC:24:11:00:00:01", holds two properties at once: the key is the model
// and the value the address. Two parts of text thus give three entries.
TEST(DeviceFormats, ReadACardsModelAsAKey) {
  std::map<std::string, std::string> card;
  schema::PropertyEntries entries(qemu_formats::net, "virtio=BC:24:11:00:00:01,bridge=vmbr0");
  // next() has to be called before each entry is looked at, the first one included.
  while (entries.next()) {
    EXPECT_NE(entries.property, nullptr);
    card.emplace(entries.key, entries.value);
  }
  EXPECT_EQ(card, (std::map<std::string, std::string>{
                      {"bridge", "vmbr0"}, {"macaddr", "BC:24:11:00:00:01"}, {"model", "virtio"}}));
}

}  // namespace
}  // namespace vxq
