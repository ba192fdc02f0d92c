/*
 * Parses namespaces, key fingerprints and the records of a snapshot stream, and describes the
 * snapshot structs to the schema library. The first two parsers bring a text into one normal form
 * or throw Error. parse_snapshot_stream_record takes a single JSON object and returns either a
 * snapshot or the error value sent in its place. The tables after them give each record's fields,
 * ranges and formats.
 */
#include "dqz-api-types/snapshot.hpp"

#include "schema/formats.hpp"
#include "text/base64.hpp"
#include "text/utf8.hpp"

using namespace schema;

namespace dqz {

constinit const text::Regex namespace_pattern{
    R"(^(?:(?:(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)/){0,7}(?:[A-Za-z0-9_][A-Za-z0-9._\-]*))?$)"};

// Empty text gives a path of depth 0. It must skip the loop, as push refuses an empty component.
NamespacePath NamespacePath::parse(std::string_view text) {
  NamespacePath path;
  if (!text.empty())
    for (std::string_view component : text::split(text, '/')) path.push(component);
  return path;
}

// All checks come before the first change, so a refused component leaves the path as it was.
void NamespacePath::push(std::string_view component) {
  if (component.contains('/')) throw Error("namespace component contained a slash");
  if (depth_ >= kMaxDepth) throw Error("namespace too deep, {} >= max {}", depth_, kMaxDepth);
  // The 1 stands for the slash and is counted for the first component too, which limits a lone
  // component to one less than kMaxLength.
  if (text_.size() + component.size() + 1 > kMaxLength) throw Error("namespace length exceeded");
  if (!identifier_pattern.matches(component)) throw Error("not a valid namespace component: {}", component);
  // Compares the depth from before the increment, so the first component gets no slash in front.
  if (depth_++ > 0) text_ += '/';
  text_ += component;
}

KeyFingerprint KeyFingerprint::parse(std::string_view text) {
  constexpr std::size_t kDigits = 64;
  std::string digits(text);
  // Colons are dropped wherever they stand, so digits with and without them read alike, and the
  // positions in errors count digits only.
  std::erase(digits, ':');
  if (digits.size() != kDigits) throw Error("fingerprint too {}", digits.size() < kDigits ? "short" : "long");

  KeyFingerprint out;
  for (std::size_t i = 0; i < kDigits; ++i) {
    // from_hex works on pairs, so the character is doubled to test it alone: `g` becomes `gg` and
    // fails.
    if (!text::from_hex(std::string(2, digits[i])))
      throw Error("Invalid character '{}' at position {}", text::to_utf8(digits.substr(i, 1)), i);
    // Puts a colon before each pair but the first: 64 digits give 32 pairs and 31 colons, 95
    // characters in all.
    if (i > 0 && i % 2 == 0) out.text_ += ':';
    out.text_ += digits[i];
  }
  out.text_ = text::to_lower(out.text_);
  return out;
}

// Expects an object with exactly one member, `data` or `error`; a line end after it is accepted.
// An `error` is returned as a JSON value, and the function throws only if the record itself is
// malformed.
SnapshotStreamRecord parse_snapshot_stream_record(std::string_view json) {
  // Starts out holding the variant's first alternative. The `data` branch relies on that being
  // SnapshotListItem, since std::get would throw otherwise.
  SnapshotStreamRecord out;
  json::TextReader in(json);
  const json::Token start = in.take();
  if (start.kind != json::Token::object) in.refuse_type(start, "a map with `data` or `error`");
  std::string_view name;
  if (!in.next_member(name)) throw in.error("expected `data` or `error`");
  if (name == "data")
    ValueCodec<SnapshotListItem>::read(in, in.take(), std::get<SnapshotListItem>(out));
  else if (name == "error")
    out = json::read_value(in, in.take());
  else
    throw in.error(fmt::format("unknown variant `{}`, expected `data` or `error`", name));
  // Refuses any second member, even a repeated `error`, which would leave it unclear which value
  // counts.
  if (in.next_member(name)) throw in.error("expected only one member");
  in.finish();
  return out;
}

}  // namespace dqz

using namespace dqz;

static constexpr IntegerSchema kBytes{.minimum = 0};

static constexpr Fields kNamespaceListItem{
    field<&NamespaceListItem::ns>(),
    field<&NamespaceListItem::comment>("The first line from the namespace's \"notes\"")};
constinit const RecordOf<NamespaceListItem> NamespaceListItem::record{
    kNamespaceListItem, {.description = "Basic information about a backup namespace."}};

static constexpr Fields kSnapshotVerifyState{field<&SnapshotVerifyState::upid>(),
                                             field<&SnapshotVerifyState::state>("Result of a verify operation.")};
constinit const RecordOf<SnapshotVerifyState> SnapshotVerifyState::record{kSnapshotVerifyState,
                                                                          {.description = "Task properties."}};

static constexpr Fields kBackupContent{field<&BackupContent::filename>("Backup archive name."),
                                       field<&BackupContent::crypt_mode>(), field<&BackupContent::size>(kBytes)};
constinit const RecordOf<BackupContent> BackupContent::record{kBackupContent, {.description = "Archive of a backup."}};

// `protected` is a C++ keyword, so the member is called is_protected and gets its key by hand. It
// is also defaulted, so an answer may leave it out. A backup time starts at 1, which rules out 0
// and negative times in the schema.
static constexpr Fields kSnapshotListItem{
    field<&SnapshotListItem::files>("List of contained archive files."),
    field<&SnapshotListItem::comment>("Comment.", StringSchema{.max_length = 128, .format = &single_line_pattern}),
    members<&SnapshotListItem::verification, &SnapshotListItem::fingerprint>,
    field<&SnapshotListItem::size>("Overall snapshot size (sum of all archive sizes).", kBytes),
    field<&SnapshotListItem::owner>(),
    field<&SnapshotListItem::is_protected>("Protection from prunes").named("protected").defaulted(),
    field<&SnapshotListItem::backup_time>("Backup time (Unix epoch.)", IntegerSchema{.minimum = 1}),
    field<&SnapshotListItem::backup_type>("Backup types."),
    field<&SnapshotListItem::backup_id>("Backup ID.", StringSchema{.format = &identifier_pattern})};
constinit const RecordOf<SnapshotListItem> SnapshotListItem::record{
    kSnapshotListItem, {.description = "Basic information about backup snapshot."}};

static constexpr Fields kSnapshotList{field<&SnapshotList::data>()};
constinit const RecordOf<SnapshotList> SnapshotList::record{kSnapshotList};
