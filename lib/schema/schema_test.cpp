// The record mechanism over small sample records that cover every kind of member, policy and refusal.
#include <gmock/gmock.h>

#include "schema/enumeration.hpp"
#include "schema/record.hpp"
#include "schema/text_members.hpp"
#include "schema/update.hpp"
#include "schema/verify.hpp"
#include "text/testing.hpp"

using namespace schema;

using testing::ElementsAre;
using testing::StartsWith;

// One or more lower-case letters, digits or dots, then perhaps a colon and a number: "n1" and
// "n2:1" fit, "bad host" fails at its blank and an empty text fails too. `constinit` keeps the
// object out of run-time initialization; the constant schemas below hold its address.
constinit text::Regex host_name{"^[a-z0-9.]+(:[0-9]+)?$"};

// The default key lets a bare word fill the host name, so "n1,fingerprint=a" reads as
// hostname=n1,fingerprint=a. The second member is optional and the first is not, which the tests
// on missing parameters rely on.
struct NodeUrl {
  std::string hostname;
  std::optional<std::string> fingerprint;

  static constexpr RecordOptions options{.description = "A node and its certificate information.",
                                         .default_key = "hostname"};
  static constexpr auto fields() {
    return Fields{field<&NodeUrl::hostname>("Host name or address.", StringSchema{.format = &host_name}),
                  field<&NodeUrl::fingerprint>("Fingerprint of the certificate.")};
  }
};
enum class RemoteType { vxq, dqz };
// The third value of an entry marks another spelling of the word before it: "cluster" reads as
// `vxq` and is written back as "vxq". Error texts still list it among the expected words, so it
// cannot move or go without changing them.
constexpr auto words(RemoteType) {
  return enumeration({{"vxq", "A hypervisor cluster."}, {"cluster", "", true}, {"dqz", "A backup server."}});
}
// Each member tries another way to treat a gap. Empty tags are left out of the output, an unset
// note is written as null, and a port that is not given keeps 8006. The order of the fields
// matters as well: it sets the positions in the array form and the order of names in the error
// texts.
struct Remote {
  RemoteType type;
  std::string id;
  std::vector<PropertyString<NodeUrl>> nodes;
  std::vector<std::string> tags;
  std::optional<std::string> note;
  std::uint16_t port = 8006;

  static constexpr RecordOptions options{.description = "A remote.", .refuse_others = true};
  static constexpr auto fields() {
    return Fields{field<&Remote::type>("Kind of remote."),
                  field<&Remote::id>("Name of the remote."),
                  field<&Remote::nodes>("Its nodes."),
                  field<&Remote::tags>("Free words.").defaulted().unless_empty(),
                  field<&Remote::note>("A note.").null_when_unset(),
                  field<&Remote::port>("The port.", IntegerSchema{.minimum = 1, .maximum = 65535}).defaulted()};
  }
};
using Status = schema::OpenEnum<"Status", "running", "stopped">;

// Numbers and the flag also accept texts, as in "100" or "OFF". The family covers net0 to net31; a
// name that misses it, such as net32 or net01 with its leading zero, lands in `others` with its
// value unchanged.
struct Guest {
  std::int64_t vmid = 0;
  std::optional<double> cpu;
  std::optional<bool> is_template;
  Status status;
  schema::IndexedTexts net;
  OtherMembers others;

  static constexpr RecordOptions options{.description = "A guest."};
  static constexpr auto fields() {
    return Fields{field<&Guest::vmid>("Number of the guest.").lenient(),
                  field<&Guest::cpu>("Load.").lenient(),
                  field<&Guest::is_template>("Whether it is a template.").named("template").lenient(),
                  field<&Guest::status>("State."),
                  family<&Guest::net>(32, "Network device."),
                  schema::others<&Guest::others>()};
  }
};
struct Device {
  std::string model;
  std::optional<std::string> macaddr;
  std::optional<bool> firewall;
  std::optional<double> speed;

  // Kept sorted by value, as `KeyAliasInfo` demands of its list.
  static constexpr std::array<EnumValueEntry, 2> models{{{"e1000"}, {"virtio"}}};
  // "virtio=AA" has a key found in `models`, so it stands for model=virtio and macaddr=AA. The
  // record has no default key, so a bare "AA" is refused.
  static constexpr KeyAliasInfo alias{"model", models, "macaddr"};

  static constexpr RecordOptions options{.description = "A network device.", .key_alias_info = &alias};
  static constexpr auto fields() {
    return Fields{field<&Device::model>("Card."), field<&Device::macaddr>("Address."),
                  field<&Device::firewall>("Whether it is filtered."), field<&Device::speed>("Limit.")};
  }
};
struct Ext4 {
  std::optional<std::int64_t> maxroot;

  static constexpr auto fields() { return Fields{field<&Ext4::maxroot>("Size of the root volume.")}; }
};
// `disks` is a list held in one text: "sda;sdb" is read as two entries and written as "sda,sdb".
// Unlike `Ext4`, this record refuses unknown members while it is being read.
struct Zfs {
  std::string raid;
  ListText<std::string> disks;

  static constexpr RecordOptions options{.refuse_others = true};
  static constexpr auto fields() {
    return Fields{field<&Zfs::raid>("Level."), field<&Zfs::disks>("Disks.").defaulted()};
  }
};
using Filesystem = std::variant<Ext4, Zfs>;
// The words stand in the same order as the alternatives of the variant, "ext4" for `Ext4` and
// "zfs" for `Zfs`. The tag is no member of either struct; it comes from this description.
template <>
struct schema::describe<Filesystem> {
  static constexpr Union tagged{"Filesystem", "kind",
                                std::array{EnumValueEntry{"ext4", ""}, EnumValueEntry{"zfs", ""}}};
};

// `id` is fixed, so an update neither changes nor deletes it. Tags and port have defaults and the
// note is optional, which makes these three deletable; `host` has nothing to fall back on.
struct Server {
  std::string id;
  std::string host;
  std::vector<std::string> tags;
  std::optional<std::string> note;
  std::uint16_t port = 8006;

  static constexpr RecordOptions options{.description = "A server."};
  static constexpr auto fields() {
    return Fields{field<&Server::id>("Name.").fixed(), field<&Server::host>("Address."),
                  field<&Server::tags>("Free words.").defaulted(),
                  field<&Server::note>("A note.").when_deleted("Clear the note."),
                  field<&Server::port>("The port.", IntegerSchema{.minimum = 1}).defaulted()};
  }
};
// The changes share one flat set of parameters with `id` and `digest`. The fixed `id` of `Server`
// is not among the changes, so the name here means just the server that is addressed.
struct UpdateServer {
  std::string id;
  std::optional<std::string> digest;
  Update<Server> changes;

  static constexpr auto fields() {
    return Fields{field<&UpdateServer::id>("Name."), field<&UpdateServer::digest>(kDigest),
                  update<&UpdateServer::changes>()};
  }
};
namespace schema {
namespace {

// Reads from the text and from the parsed value; both must agree but for the position.
template <class T>
std::string rewrite(std::string_view text) {
  std::string direct = outcome([&] { return write_json(read_json<T>(text)); });
  std::string by_value = outcome([&] { return write_json(from_value<T>(json::parse(text))); });
  // A parsed value no longer knows lines and columns, so the position is cut from the direct
  // message before comparing. Where there is none, `find` gives npos and `substr` keeps the whole
  // text.
  EXPECT_EQ(direct.substr(0, direct.find(" at line ")), by_value) << text;
  return by_value;
}

// Strict members take no near misses: for the port, "1", 1.0 and 65536 all fail. Reading stops at
// the first problem, so a wrong `id` is reported although `nodes` is missing too. In the array
// form the port may be left off for its default, but the note needs its place, if only as null.
TEST(Records, ReadStrictMembers) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"id":"a","type":"vxq","nodes":["n1","n2:1,fingerprint=A"]})",
       R"({"id":"a","nodes":["n1","n2:1,fingerprint=A"],"note":null,"port":8006,"type":"vxq"})"},
      {R"({"id":"a","type":{"cluster":null},"nodes":[],"tags":["x"],"port":1,"note":"n"})",
       R"({"id":"a","nodes":[],"note":"n","port":1,"tags":["x"],"type":"vxq"})"},
      {R"({"nodes":[]})", "missing field `type`"},
      {R"({"type":"vxq","id":5})", "invalid type: integer `5`, expected a string"},
      {R"({"id":null})", "invalid type: null, expected a string"},
      {R"({"port":"1"})", "invalid type: string \"1\", expected u16"},
      {R"({"port":65536})", "invalid value: integer `65536`, expected u16"},
      {R"({"port":1.0})", "invalid type: floating point `1.0`, expected u16"},
      {R"({"type":"x"})", "unknown variant `x`, expected one of `vxq`, `cluster`, `dqz`"},
      {R"({"nodes":{}})", "invalid type: map, expected a sequence"},
      {R"({"nodes":["bad host"]})", "schema validation failed: value does not match the regex pattern"},
      {R"({"nodes":["n,port=1"]})", "unknown key \"port\""},
      {R"({"id":"","type":"vxq","nodes":["n1,fingerprint="]})",
       R"({"id":"","nodes":["n1"],"note":null,"port":8006,"type":"vxq"})"},
      {R"({"nope":1})", "unknown field `nope`, expected one of `type`, `id`, `nodes`, `tags`, `note`, `port`"},
      {R"("x")", "invalid type: string \"x\", expected struct Remote"},
      {R"(["dqz","a",[],[],null])", R"({"id":"a","nodes":[],"note":null,"port":8006,"type":"dqz"})"},
      {R"(["dqz","a",[],[]])", "invalid length 4, expected struct Remote with 6 elements"},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(rewrite<Remote>(text), expected) << text;
  // Read from the text directly, because `rewrite` returns the message without a position. Column
  // 5 of the second line is the colon after the repeated key.
  EXPECT_EQ(outcome([] { return write_json(read_json<Remote>("{\"id\":\"a\",\n\"id\":\"b\"}")); }),
            "duplicate field `id` at line 2 column 5");
  // A word may also come as a map with one key, as {"cluster":null} above. Maps with no key or two
  // are refused, but the two ways of reading word it differently, so `rewrite` cannot compare
  // them.
  for (std::string_view wrong : {"{}", R"({"vxq":null,"dqz":null})"}) {
    EXPECT_THAT(outcome([&] { return write_json(read_json<RemoteType>(wrong)); }),
                StartsWith("expected value at line 1"));
    EXPECT_EQ(outcome([&] { return write_json(from_value<RemoteType>(json::parse(wrong))); }),
              "invalid value: map, expected map with a single key");
  }
  // The record has six fields, so two elements are left over; the message gives the length of the
  // whole array, 8.
  EXPECT_EQ(outcome([] { return write_json(from_value<Remote>(json::parse(R"(["vxq","a",[],[],null,1,2,3])"))); }),
            "invalid length 8, expected fewer elements in array");
}

// Lenient is not boundless: "+7" passes, " 7" does not. An integer must survive the change to a
// double, so 9007199254740992 (2^53) is taken and the next one, which no double can hold, is
// refused. The open enumeration accepts unheard words, but not a text of 32 characters. A record
// with a family and other members has no array form.
TEST(Records, ReadLenientMembersFamiliesAndOthers) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"vmid":"100","cpu":"1.5","template":1,"status":"new-word","net10":"b","net2":"a","net32":"x","net01":5})",
       R"({"cpu":1.5,"net01":5,"net10":"b","net2":"a","net32":"x","status":"new-word","template":true,"vmid":100})"},
      {R"({"vmid":"+7","template":"OFF","status":{"running":null}})",
       R"({"status":"running","template":false,"vmid":7})"},
      {R"({"vmid":null})", "invalid type: null, expected a i64-ish..."},
      {R"({"vmid":" 7"})", "invalid value: string \" 7\", expected a i64-ish..."},
      {R"({"cpu":9007199254740993})", "invalid value: integer `9007199254740993`, expected a f64-ish..."},
      {R"({"cpu":9007199254740992,"status":"x","vmid":1})", R"({"cpu":9007199254740992.0,"status":"x","vmid":1})"},
      {R"({"template":"maybe"})", "invalid value: string \"maybe\", expected a boolean-like value"},
      {R"({"template":1.0})", "invalid type: floating point `1.0`, expected a boolean-ish..."},
      {R"({"status":"01234567890123456789012345678901"})", "data did not match any variant of untagged enum Status"},
      {R"({"status":null})", "data did not match any variant of untagged enum Status"},
      {R"({"net0":null})", "invalid type: null, expected a string"},
      {R"([100,0.5])", "invalid type: sequence, expected struct Guest"},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(rewrite<Guest>(text), expected) << text;
  // A repeated member of a family is an error, whereas the two checks further down show that free
  // members and maps let the last one win.
  EXPECT_THAT(outcome([] { return write_json(read_json<Guest>(R"({"net0":"a","net0":"b"})")); }),
              StartsWith("multiple 'net0' elements at line 1"));
  EXPECT_TRUE(read_json<Guest>(R"({"vmid":1,"status":"running"})").status == "running");
  EXPECT_EQ(rewrite<OtherMembers>(R"({"a":1,"a":null})"), R"({"a":null})");
  // The second "a" replaces the first as a whole; were they merged, maxroot would still be 1.
  EXPECT_EQ(write_json(read_json<std::map<std::string, Ext4>>(R"({"a":{"maxroot":1},"a":{}})")), R"({"a":{}})");
}

TEST(Records, ReadWhatOthersWriteLeniently) {
  // In a list, what follows a record of strict members is read as leniently as before.
  EXPECT_EQ(write_json(read_json<std::vector<Server>>(
                R"([{"id":"a","host":"b","port":"80"},{"id":"a","host":"b","port":1.0}])", true)),
            R"([{"host":"b","id":"a","port":80,"tags":[]},{"host":"b","id":"a","port":1,"tags":[]}])");
  // In this mode the elements follow the names in alphabetical order (host, id, note, port, tags),
  // not the order of the fields as in the strict array form of `Remote`.
  EXPECT_EQ(write_json(read_json<Server>(R"(["b","a",null,"80",["x"]])", true)),
            R"({"host":"b","id":"a","port":80,"tags":["x"]})");
  const std::string_view good = R"({"id":"a","host":"b","port":5})",
                         written = R"({"host":"b","id":"a","port":5,"tags":[]})";
  // A list drops elements that cannot be read and keeps the rest: of the four in the second case
  // one is left. Skipping must heed nesting and quotes, or the "]" inside a text would end the
  // element too soon. If nothing is left, the error of the first element is reported, and a list
  // that never closes fails in any case.
  const std::pair<std::string, std::string> cases[] = {
      {R"([{"id":123,"host":-0.5,"port":5}])", R"([{"host":"-0.5","id":"123","port":5,"tags":[]}])"},
      {fmt::format(R"([{{"id":"x"}},{},7,{{"id":"a","host":"b","port":[[1,{{"x":"]"}}]]}}])", good),
       fmt::format("[{}]", written)},
      {R"([{"id":"x"},7])", "missing field `host` near `id` at line 1 column 11"},
      {R"([{"id":"x"},7)", "EOF while parsing a list near `id`"},
  };
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(outcome([&] { return write_json(read_json<std::vector<Server>>(text, true)); }), expected) << text;
  // The flag `true` loosens even lenient members: 9007199254740993 is now rounded to the nearest
  // double instead of refused, an empty text leaves `cpu` unset, and 0.0 and 1.0 count as
  // booleans.
  for (const auto& [text, expected] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
           {R"({"vmid":1,"status":"x","cpu":9007199254740993,"template":0.0})",
            R"({"cpu":9007199254740992.0,"status":"x","template":false,"vmid":1})"},
           {R"({"vmid":1,"status":"x","cpu":"","template":1.0})", R"({"status":"x","template":true,"vmid":1})"}})
    EXPECT_EQ(write_json(read_json<Guest>(text, true)), expected) << text;
  // What stands in the wrong place may be a secret, so no error quotes it.
  const auto read = [](auto value, std::string_view text) {
    // The argument `value` serves to name the type to read; its content is overwritten or, after
    // an error, dropped with the lambda.
    return outcome([&] { value = read_json<decltype(value)>(text, true); });
  };
  EXPECT_EQ(read(Server(), R"({"port":"se"})"), "invalid value, expected a u16-ish... near `port` at line 1 column 12");
  EXPECT_EQ(read(Remote(), R"({"type":"se"})"), "invalid value near `type` at line 1 column 12");
  EXPECT_EQ(read(Remote(), R"({"nodes":["se cret"]})"), "invalid value near `nodes` at line 1 column 19");
}

// Members may come before the tag that decides how to read them, so they have to be kept until it
// is found. In the array form the tag stands first and the fields of the chosen record follow,
// with the defaulted `disks` left off here. Blanks part the entries of a list too, so `a"b c=1`
// becomes two.
TEST(Records, ReadUnionsWhereverTheTagStands) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"raid":"RAID1","disks":"sda;sdb","kind":"zfs"})", R"({"disks":"sda,sdb","kind":"zfs","raid":"RAID1"})"},
      {R"(["zfs","RAID0"])", R"({"disks":"","kind":"zfs","raid":"RAID0"})"},
      {R"({"kind":"zfs","raid":"x","disks":"a\"b c=1"})", R"({"disks":"a\"b,c=1","kind":"zfs","raid":"x"})"},
      {R"({"raid":"RAID1"})", "missing field `kind`"},
      {R"({"kind":"fat"})", "unknown variant `fat`, expected `ext4` or `zfs`"},
      {R"({"kind":"zfs","size":1})", "unknown field `size`, expected `raid` or `disks`"},
      {R"(5)", "invalid type: integer `5`, expected internally tagged enum Filesystem"},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(rewrite<Filesystem>(text), expected) << text;
}

std::string read_device(std::string_view text) {
  // The text is wrapped as a JSON string first, so the positions in the errors count its quotes.
  return outcome([&] { return write_json(read_json<PropertyString<Device>>(json::quoted(text))); });
}

TEST(PropertyStrings, ApplyDefaultKeysAndAliases) {
  EXPECT_EQ(read_device("virtio=AA,firewall=on"), R"("model=virtio,macaddr=AA,firewall=true")");
  EXPECT_EQ(read_device("model=e1000"), R"("model=e1000")");
  // The position is the end of the whole JSON string, not the faulty part: `"AA"` is four
  // characters long, hence column 4.
  EXPECT_EQ(read_device("AA"), "value without key, but schema does not define a default key at line 1 column 4");
  // 1e999 is beyond the range of a double and would become infinity, for which JSON has no number.
  EXPECT_EQ(read_device("model=a,speed=1e999"), "schema validation failed: number must be finite at line 1 column 21");
  EXPECT_EQ(read_device("model=a,firewall=2"), "not a boolean: \"2\" at line 1 column 20");
}

TEST(PropertyStrings, HoldMapsUnionsAndLists) {
  // T appears in no parameter and cannot be deduced, which is why the callers below spell out
  // `template operator()`.
  auto keep = []<class T>(std::string_view text) {
    return outcome([&] { return write_json(from_value<PropertyString<T>>(JsonValue(text))); });
  };
  auto numbers = [&](std::string_view text) {
    return keep.template operator()<std::map<std::string, std::int32_t>>(text);
  };
  // The last "b" wins, and the entries come out in the order of the map's keys.
  EXPECT_EQ(numbers("b=+2,a=1,b=3"), R"("a=1,b=3")");
  EXPECT_EQ(numbers("a=x"), "not an integer: \"x\"");
  // One more than the largest 32-bit integer. It is read as a wider number first, so the message
  // is about the range and not the spelling.
  EXPECT_EQ(numbers("a=2147483648"), "invalid value: integer `2147483648`, expected i32");
  EXPECT_EQ(numbers("1"), "value without key, but schema does not define a default key");
  // The first "=" ends the key; the value may contain more of them. An empty value stays an empty
  // text here, while for an optional member it means unset.
  EXPECT_EQ((keep.template operator()<std::map<std::string, std::string>>("b=1=2,a=")), R"("a=,b=1=2")");

  auto filesystem = [&](std::string_view text) { return keep.template operator()<Filesystem>(text); };
  // The tag may come last but is written first, and the fields follow in their declared order.
  // `disks` needs its quotes because the comma would otherwise start a new entry.
  EXPECT_EQ(filesystem(R"(disks="a,b",raid=x,kind=zfs)"), R"("kind=zfs,raid=x,disks=\"a,b\"")");
  EXPECT_EQ(filesystem("maxroot=1"), "missing field `kind`");
  EXPECT_EQ(filesystem("kind=zfs,raid=x,maxroot=1"), "unknown key \"maxroot\"");

  // Checks the text against the schema alone, without building a `Filesystem`. This is stricter
  // than the record's options: `Ext4` does not set `refuse_others`, yet "raid" is turned away
  // because its schema allows no additional properties.
  auto check = [](std::string_view text) {
    return outcome([&] {
      verify_text_by_schema(*schema_of<Filesystem>(), text);
      return "";
    });
  };
  EXPECT_EQ(check("maxroot=5,kind=ext4"), "");  // what other kinds require is not missed
  EXPECT_EQ(check("kind=ext4,raid=x"),
            "parameter verification failed - 'raid': schema does not allow additional properties");
  EXPECT_EQ(check("kind=zfs"), "parameter verification failed - 'raid': property is missing and it is not optional");
}

// Here a schema known at run time turns the text into a JSON value, with no record type involved.
// Objects and arrays are accepted; a plain integer schema is refused even for a fitting text. The
// work stops at the first bad element, so "1,0,x" complains about the 0 and never about the x.
TEST(PropertyStrings, BecomeValues) {
  static constexpr Schema number{IntegerSchema{.minimum = 1}}, list{ArraySchema{"", &number, 1, 2}};
  auto value = [](const Schema& schema, std::string_view text) {
    return outcome([&] { return json::to_text(property_string_to_value(schema, text)); });
  };
  const Schema &node = describe<NodeUrl>::record.schema, &device = describe<Device>::record.schema;
  EXPECT_EQ(value(node, "n1,fingerprint=a"), R"({"fingerprint":"a","hostname":"n1"})");
  EXPECT_EQ(value(node, "fingerprint=a"),
            "parameter verification failed - 'hostname': parameter is missing and it is not optional.");
  EXPECT_EQ(value(device, "x"), "Value 'x' without key, but schema does not define a default key.");
  EXPECT_EQ(value(device, "virtio=x"),  // the alias is not known here
            "parameter verification failed - 'virtio': schema does not allow additional properties.");
  EXPECT_EQ(value(list, "1; 2"), "[1,2]");
  EXPECT_EQ(value(list, "1,0,x"), "unable to parse array element: value must have a minimum value of 1 (got 0)");
  EXPECT_EQ(value(list, ""), "array must contain at least 1 elements");
  EXPECT_EQ(value(number, "1"), "Got unexpected schema type.");
}

// Missing padding is accepted and stray padding in the URL form too, but writing settles on one
// form: "+/8" gains its "=", "-_8=" loses it. The two alphabets do not mix.
TEST(Records, HoldBytesAsBase64) {
  EXPECT_EQ(write_json(read_json<Base64>(R"("+/8")")), R"("+/8=")");
  EXPECT_EQ(write_json(read_json<Base64Url>(R"("-_8=")")), R"("-_8")");
  EXPECT_EQ(read_json<Base64>(R"("Zm8=")").bytes, "fo");
  EXPECT_THROW(read_json<Base64>(R"("-_8=")"), Error);
}

// Each text holds something that has a meaning in a property string or in JSON, so it survives
// only if both layers quote and undo it in step. The same text goes into a required and an
// optional member, as the two treat an empty one differently.
TEST(PropertyStrings, KeepEveryText) {
  for (std::string text : {"a,b=c", "\"", "back\\slash", "two\nlines", "a=b", " blank ", "\u00FC;", ""}) {
    PropertyString<Device> device{{.model = text, .macaddr = text, .firewall = {}, .speed = {}}};
    auto back = read_json<PropertyString<Device>>(write_json(device));
    EXPECT_EQ(back.model, text);
    EXPECT_EQ(back.macaddr.value_or(""), text);  // an empty text is no value
  }
  // The value is written without its key, being under the default key. Without the inner quotes
  // "a=b" would read back as a key `a`.
  EXPECT_EQ(write_json(PropertyString<NodeUrl>{{.hostname = "a=b", .fingerprint = {}}}), R"("\"a=b\"")");
  // An empty host name needs the pair of quotes: an empty property string has no entries at all,
  // so the required member would be missing when read back.
  EXPECT_EQ(write_json(PropertyString<NodeUrl>{}), R"("\"\"")");
}

TEST(PropertyStrings, SplitAsTheyStand) {
  auto split = [](std::string_view text) {
    return outcome([&] {
      std::string out;
      // `next` advances and reports whether there is an entry, so `key` and `value` are looked at
      // after it returned true. An entry without a key prints as "-", which sets it apart from the
      // empty key of "=v".
      for (PropertySplitter entries(text); entries.next();)
        out += fmt::format("[{}|{}]", entries.key.value_or("-"), entries.value);
      return out;
    });
  };
  // A comma at the end adds no empty entry: ",," gives two, not three. Blanks are kept, even in
  // keys. A quote counts just at the start of a value; further in, as in `b"c`, it is an ordinary
  // character.
  std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},
      {"a=1,", "[a|1]"},
      {",,", "[-|][-|]"},
      {"a=1, b=2", "[a|1][ b|2]"},
      {"key=", "[key|]"},
      {"=v", "[|v]"},
      {"a=b=c,d,e=f", "[a|b=c][-|d][e|f]"},
      {R"("x,y",a="q\"\\\nz",b)", "[-|x,y][a|q\"\\\nz][-|b]"},
      {R"(a=b"c)", "[a|b\"c]"},
      {R"(a="x"y)", "garbage after quoted string"},
      {R"(a="x\ty")", "unsupported escape sequence"},
      {R"(")", "unexpected end of string"},
      {R"(a="x\)", "unexpected end of string"},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(split(text), expected) << text;
  EXPECT_THAT(split_list(" a, b;;c "), ElementsAre("a", "b", "c"));
  // With a NUL in the text, that alone separates and the comma becomes part of an entry. The
  // length is given because a plain literal would end at the NUL.
  EXPECT_THAT(split_list(std::string_view("a,b\0c", 5)), ElementsAre("a,b", "c"));
}

template <class T>
std::string verify(std::string_view text) {
  return outcome([&] {
    verify_json_value(describe<T>::record.schema, json::parse(text));
    return "";
  });
}

// Unlike reading, verification goes on after a problem. Problems follow the members by name, with
// missing ones at the end; a null `id` counts as both wrong and missing. A faulty property string
// brings its own report, whose names are relative to that string, under the path of its place in
// the list.
TEST(Verification, CollectsEveryProblemUnderItsPath) {
  EXPECT_EQ(verify<Remote>(R"({"id":"a","type":"vxq","nodes":["n1"]})"), "");
  EXPECT_EQ(verify<Remote>(R"({"id":"a","type":"vxq","nodes":[],"port":0})"),
            "parameter verification failed - 'port': value must have a minimum value of 1 (got 0)");
  EXPECT_EQ(verify<Remote>(R"({"id":null,"type":"x","nodes":["ok","bad host,x=1,fingerprint=a,fingerprint=b"],"y":1})"),
            "parameter verification failed:\n"
            "- 'id': Expected string value.\n"
            "- 'nodes/[1]': parameter verification failed:\n"
            "- 'hostname': schema validation failed: value does not match the regex pattern\n"
            "- 'x': schema does not allow additional properties\n"
            "- 'fingerprint': duplicate key\n"
            "- 'type': value 'x' is not defined in the enumeration. Expected one of `vxq`, `cluster`, `dqz`.\n"
            "- 'y': schema does not allow additional properties\n"
            "- 'id': property is missing and it is not optional");
  EXPECT_EQ(verify<Guest>(R"({"vmid":1,"status":"unheard","net3":"x","free":1})"), "");

  // The function returns nothing, for which `outcome` gives "no error"; the other helpers return
  // "" to get an empty text instead.
  auto filesystem = [](std::string_view text) {
    return outcome([&] { verify_json_value(*schema_of<Filesystem>(), json::parse(text)); });
  };
  EXPECT_EQ(filesystem(R"({"kind":"zfs","raid":"x","disks":""})"), "no error");
  EXPECT_EQ(filesystem(R"({"kind":"ext4","raid":"x"})"),
            "parameter verification failed - 'raid': schema does not allow additional properties");
}

// Too few elements give one plain message, but each surplus one is reported: with a limit of 3,
// five numbers yield two lines. The elements of a list text have no names, so their path is empty.
// The closing comma in "1;2 3," adds no element.
TEST(Verification, LimitsLists) {
  static constexpr Schema number{IntegerSchema{.minimum = 1}}, list{ArraySchema{"", &number, 2, 3}};
  auto check = [](std::string_view text) {
    return outcome([&] {
      verify_text_by_schema(list, text);
      return "";
    });
  };
  EXPECT_EQ(check("1;2 3,"), "");
  EXPECT_EQ(check("1"), "array must contain at least 2 elements");
  EXPECT_EQ(
      check("1,0"),
      "parameter verification failed - '': schema validation failed: value must have a minimum value of 1 (got 0)");
  EXPECT_EQ(check("1,2,3,4,5"), "parameter verification failed:\n- '': too many elements\n- '': too many elements");
}

// The members of an all-of schema add up; a one-of schema has the members of all its variants.
TEST(Schemas, AnswerForTheirMembers) {
  static constexpr Schema text{StringSchema{}}, number{IntegerSchema{}};
  // The two objects disagree on purpose: `a` is a text here and a number in `second`, and `kind`
  // is optional here but required as the tag of `one_of`. The checks below show whose entry wins.
  static constexpr std::array<SchemaPropertyEntry, 2> first{{{"a", false, &text}, {"kind", true, &text}}};
  static constexpr std::array<SchemaPropertyEntry, 2> second{{{"a", true, &number}, {"b", true, &number}}};
  static constexpr Schema one{ObjectSchema{.properties = first}};
  static constexpr Schema two{ObjectSchema{.properties = second, .additional_properties = true, .default_key = "b"}};
  static constexpr std::array members{&one, &two};
  static constexpr std::array<OneOfVariant, 3> variants{{{"one", &one}, {"plain", &text}, {"two", &two}}};
  static constexpr Schema all_of{AllOfSchema{"", members}}, one_of{OneOfSchema{"", {"kind", false, &text}, variants}};

  auto names = [](const Schema& schema) {
    std::string out;
    for (const SchemaPropertyEntry* property : iter_properties(schema)) out += fmt::format("{} ", property->name);
    return out;
  };
  // Members that share a name are listed once for each schema in an all-of, but once in total in a
  // one-of, where the tag comes first.
  EXPECT_EQ(names(all_of), "a kind a b ");
  EXPECT_EQ(names(one_of), "kind a b ");
  // The first member that knows the name answers, so `a` is the text of `one` and not the number
  // of `two`.
  EXPECT_EQ(lookup_property(all_of, "a")->schema, &text);
  EXPECT_EQ(lookup_property(one_of, "b")->schema, &number);
  EXPECT_FALSE(lookup_property(one_of, "kind")->optional);
  // One member that allows further properties is enough for the whole.
  EXPECT_TRUE(additional_properties(all_of) && additional_properties(one_of));
  EXPECT_EQ(default_key(all_of), "b");
  // `two` has the default key "b", but a one-of does not pass on the key of a variant.
  EXPECT_EQ(default_key(one_of), "");

  auto check = [](std::string_view value) {
    return outcome([&] {
      verify_json_value(one_of, json::parse(value));
      return "";
    });
  };
  // The variant "plain" has a string schema, so a bare text is valid without any tag.
  EXPECT_EQ(check(R"("x")"), "");
  EXPECT_EQ(check(R"({"kind":"one","a":"x"})"), "");
  EXPECT_EQ(check(R"({"kind":"two","a":"x"})"), "parameter verification failed - 'a': Expected integer value.");
  EXPECT_EQ(check(R"({"kind":"three"})"), "invalid 'kind': three");
  EXPECT_EQ(check(R"({"kind":1})"), "Expected string in 'kind'");
  EXPECT_EQ(check("{}"), "Missing 'kind' property");
  EXPECT_EQ(check("[]"), "Expected object - got array.");
}

// A parameter given twice adds up for an array and is an error for other types. Missing ones are
// reported if the given ones hold: with the bad node, `id` and `type` are absent as well but go
// unmentioned.
TEST(Parameters, BecomeValuesBySchema) {
  auto parse = [](const TextPairs& pairs) {
    return outcome([&] { return json::to_text(parse_query_parameters(describe<Remote>::record.schema, pairs, true)); });
  };
  EXPECT_EQ(parse({{"id", "a"}, {"type", "dqz"}, {"nodes", "n1"}, {"nodes", "n2"}, {"port", "+007"}}),
            R"({"id":"a","nodes":["n1","n2"],"port":7,"type":"dqz"})");
  EXPECT_EQ(parse({{"id", "a"}}),
            "parameter verification failed:\n- 'nodes': parameter is missing and it is not optional.\n"
            "- 'type': parameter is missing and it is not optional.");
  EXPECT_EQ(parse({{"nodes", "n1,x=1"}}),
            "parameter verification failed - 'nodes': parameter verification failed - 'x': schema does not allow "
            "additional properties");
  // The refused "x" does not count as the first value, so "5" takes the place and "6" alone is the
  // duplicate.
  EXPECT_EQ(parse({{"port", "x"}, {"port", "5"}, {"port", "6"}, {"z", "1"}}),
            "parameter verification failed:\n- 'port': invalid digit found in string\n- 'port': duplicate parameter.\n"
            "- 'z': schema does not allow additional properties.");
  // The report is bounded: 200,000 unknown parameters yield 1000 line breaks, not one for each.
  EXPECT_EQ(std::ranges::count(parse(TextPairs(200'000, {"z", ""})), '\n'), 1000);
}

TEST(Updates, ChangeWhatIsGivenAndDeleteWhatIsNamed) {
  auto update = [](const TextPairs& parameters) {
    return outcome([&] {
      JsonValue value = parse_query_parameters(describe<UpdateServer>::record.schema, parameters, true);
      // Tags, note and port all differ from their defaults, so that a deletion shows in the
      // result.
      Server server{.id = "a", .host = "h", .tags = {"x"}, .note = "n", .port = 1};
      from_value<UpdateServer>(value).changes.apply(server);
      return write_json(server);
    });
  };
  // The `id` "b" leaves the server's own at "a". In the third case the note is both deleted and
  // given, and the new value wins; the port falls back to 8006 and the tags to an empty list.
  std::pair<TextPairs, std::string_view> cases[] = {
      {{{"id", "a"}}, R"({"host":"h","id":"a","note":"n","port":1,"tags":["x"]})"},
      {{{"id", "b"}, {"host", "g"}, {"tags", "y"}, {"tags", "z"}},
       R"({"host":"g","id":"a","note":"n","port":1,"tags":["y","z"]})"},
      {{{"id", "a"}, {"delete", "note"}, {"delete", "port"}, {"delete", "tags"}, {"note", "new"}},
       R"({"host":"h","id":"a","note":"new","port":8006,"tags":[]})"},
      {{{"id", "a"}, {"delete", "host"}},
       "parameter verification failed - 'delete': value 'host' is not defined in the enumeration. Expected one of"
       " `tags`, `note`, `port`."},
      {{{"id", "a"}, {"port", "0"}},
       "parameter verification failed - 'port': value must have a minimum value of 1 (got 0)"},
      {{{"id", "a"}, {"others", "0"}},
       "parameter verification failed - 'others': schema does not allow additional properties."},
      {{{"host", "a"}}, "parameter verification failed - 'id': parameter is missing and it is not optional."},
  };
  for (const auto& [parameters, expected] : cases) EXPECT_EQ(update(parameters), expected);

  // The words allowed in `delete` are derived from the fields of `Server`, in their order. A field
  // without a text from `when_deleted` gets a sentence made from its name.
  const auto* names = lookup_property(describe<UpdateServer>::record.schema, "delete")->schema->as<ArraySchema>();
  std::string texts;
  for (const auto& name : std::get<std::span<const EnumValueEntry>>(names->items->as<StringSchema>()->format))
    texts += fmt::format("{}: {} ", name.value, name.description);
  EXPECT_EQ(texts, "tags: Delete the tags property. note: Clear the note. port: Delete the port property. ");
}

}  // namespace
}  // namespace schema
