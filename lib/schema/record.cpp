/*
 * Fills record structs from JSON and writes them back, steered by the field table each record
 * carries. Reading a whole record starts at read_record, which matches an object's members by name
 * and an array's elements by position; both ways end in the same step, where the field's codec
 * stores the value in the member. The reader's form is shared state that every field overwrites,
 * so read_record restores it at its end. Names without a field go to numbered families, then to
 * the free members, and are otherwise refused or skipped.
 */
#include "schema/record.hpp"

#include <bitset>

#include "schema/family.hpp"
#include "text/quote.hpp"

namespace schema {
namespace {

using json::Reader;
using json::Token;

bool is_lenient(const Reader& in, const Field& field) { return field.lenient_member.value_or(in.origin.foreign); }

// Where the sender's i-th member stands here. Other systems order their members by name, whatever base class the
// records here share.
std::size_t position_of(const Reader& in, const Record& record, std::size_t i) {
  return in.origin.foreign && !record.open_ended ? record.by_name[i] : i;
}

// Form and member name are set before the codec runs, so that it sees this field's leniency and
// not that of the field before.
void read_member(Reader& in, const Field& field, void* object) {
  in.form = {.lenient = is_lenient(in, field), .optional = field.presence == Presence::optional};
  in.member = field.name;
  Token token = in.take();
  field.codec->read(in, token, field.member(object));
}

// One element of a numbered family, if the name is one.
bool read_family_member(Reader& in, const Record& record, std::string_view name, void* object) {
  auto numbered = split_numbered(name);
  if (!numbered) return false;
  for (const Field& field : record.fields) {
    // An index at or past the family's size is no match: with size 4, "net3" is stored under 3,
    // while "net4" goes on as an unknown name.
    if (field.role != Role::family || field.name != numbered->prefix || numbered->index >= field.family_size) continue;
    Token token = in.take();
    if (token.kind != Token::string) in.refuse_type(token, "a string");
    in.use_memory(token.text.size());
    auto& elements = *static_cast<IndexedTexts*>(field.member(object));
    if (!elements.emplace(numbered->index, token.text).second)
      throw in.error(fmt::format("multiple '{}{}' elements", field.name, numbered->index));
    return true;
  }
  return false;
}

void read_unknown_member(Reader& in, const Record& record, std::string_view name, void* object) {
  if (read_family_member(in, record, name, object)) return;
  // Free members are tried before refuse_others is looked at, so a record with such a field takes
  // unknown names whatever that option says.
  for (const Field& field : record.fields)
    if (field.role == Role::others) {
      in.use_memory(json::Memory::kPiece + name.size());
      // The right side of the assignment is evaluated first, so a value that fails to parse leaves
      // no entry in the map. A repeated name replaces the earlier value.
      std::string key(name);
      (*static_cast<OtherMembers*>(field.member(object)))[std::move(key)] = json::read_value(in, in.take());
      return;
    }
  if (record.options.refuse_others) {
    std::vector<std::string_view> names;
    for (const Field& field : record.fields) names.push_back(field.name);
    throw in.quoting_error(fmt::format("unknown field `{}`, expected {}", name, text::one_of(names)));
  }
  in.skip();
}

// Fields are ticked off by their position in the table, so one given by its name and again by its
// alias counts as a duplicate. The bitset suffices because a table holds fewer than 255 fields.
void read_members(Reader& in, const Record& record, void* object, std::span<const Tag> tags) {
  std::bitset<255> seen;
  std::size_t missing = record.required;
  std::string_view name;
  while (in.next_member(name)) {
    const Field* field = record.find(name);
    if (!field) {
      if (std::ranges::find(tags, name, &Tag::name) != tags.end()) {
        in.skip();
      } else {
        read_unknown_member(in, record, name, object);
      }
      continue;
    }
    std::size_t position = static_cast<std::size_t>(field - record.fields.data());
    if (seen[position]) throw in.error(fmt::format("duplicate field `{}`", field->name));
    seen[position] = true;
    missing -= field->presence == Presence::required;
    read_member(in, *field, object);
  }
  for (std::size_t i = 0; missing > 0 && i < record.fields.size(); ++i)
    if (std::size_t position = position_of(in, record, i);
        record.fields[position].presence == Presence::required && !seen[position])
      throw in.error(fmt::format("missing field `{}`", record.fields[position].name));
}

// When the array ends early, the fields left over must be defaulted, or optional and read
// leniently. The error gives the position of the first field that may not be left out: with three
// fields, one element, a defaulted second and a required third, it says length 2.
void read_positions(Reader& in, const Record& record, void* object) {
  auto at = [&](std::size_t i) -> const Field& { return record.fields[position_of(in, record, i)]; };
  std::size_t count = record.fields.size();
  std::size_t taken = 0;
  while (taken < count && in.next_element()) read_member(in, at(taken++), object);
  if (taken == count) return in.leave_array(taken);
  for (std::size_t i = taken; i < count; ++i) {
    Presence presence = at(i).presence;
    if (presence == Presence::defaulted || (presence == Presence::optional && is_lenient(in, at(i)))) continue;
    throw in.error(fmt::format("invalid length {}, expected struct {} with {} element{}", i, record.name, count,
                               count == 1 ? "" : "s"));
  }
}

void write_member(json::Writer& out, const Field& field, void* object) {
  const void* value = field.member(object);
  if (field.role == Role::member) {
    field.codec->write_member(out, field.name, value, field.written_from);
  } else if (field.role == Role::family) {
    for (const auto& [index, text] : *static_cast<const IndexedTexts*>(value)) {
      out.name(fmt::format("{}{}", field.name, index));
      out.value(std::string_view(text));
    }
  } else {
    for (const auto& [name, member] : *static_cast<const OtherMembers*>(value)) {
      out.name(name);
      out.value(member);
    }
  }
}

}  // namespace

// Has to probe in the same way as FieldTable::insert; the mask equals its remainder because the
// number of slots is a power of two. Three fields get 8 slots, of which names and aliases fill at
// most 6, so a free slot is left to end the search for an unknown name.
const Field* Record::find(std::string_view member) const {
  std::size_t mask = slots.size() - 1;
  for (std::size_t slot = hash_name(member) & mask; slots[slot] != kFree; slot = (slot + 1) & mask) {
    const Field& field = fields[slots[slot]];
    if (field.name == member || (!field.alias_name.empty() && field.alias_name == member)) return &field;
  }
  return nullptr;
}

void read_member(const Record& record, std::string_view name, const JsonValue& value, void* object) {
  json::ValueReader in(value);
  if (const Field* field = record.find(name)) return read_member(in, *field, object);
  // An element already there is erased first, because read_family_member refuses an index that is
  // taken, and here the new value replaces the old.
  if (auto numbered = split_numbered(name))
    for (const Field& field : record.fields)
      if (field.role == Role::family && field.name == numbered->prefix)
        static_cast<IndexedTexts*>(field.member(object))->erase(numbered->index);
  read_unknown_member(in, record, name, object);
}

void read_record(Reader& in, const Token& token, const Record& record, void* object, std::span<const Tag> tags) {
  const Reader::Form form = in.form;
  if (token.kind == Token::object) {
    read_members(in, record, object, tags);
  } else if (token.kind == Token::array && record.fields.empty()) {
    in.leave_array(0);
  } else if (token.kind == Token::array && !record.open_ended) {
    read_positions(in, record, object);
  } else {
    in.refuse_type(token, fmt::format("struct {}", record.name));
  }
  in.form = form;  // for the next element of a list
}

void write_record(json::Writer& out, const Record& record, const void* object, std::span<const Tag> tags) {
  void* source = const_cast<void*>(object);  // only read; the accessors serve both directions
  bool sorted = out.order == json::Writer::Order::sorted;
  // by_name cannot place names that are known only at run time, and a family's map yields index 2
  // before 10, which is not the order of the names as text. The inner writer is not sorted, so
  // this branch is not entered again.
  if (sorted && record.open_ended) {
    json::Writer declared(json::Writer::Order::declared);
    write_record(declared, record, object, tags);
    return out.value(json::parse(declared.text()));  // numbered and free names find their places in the tree
  }
  auto tag = tags.begin();
  auto write_tag = [&] {
    out.plain_name(tag->name);
    out.value(tag++->value);
  };
  out.begin_object();
  // When sorted, tags are merged in by name, which needs them to arrive sorted; otherwise they all
  // precede the first field. Fields id and size with a tag kind give id, kind, size when sorted,
  // and kind, id, size as declared.
  for (std::size_t i = 0; i < record.fields.size(); ++i) {
    const Field& field = record.fields[sorted ? record.by_name[i] : i];
    while (tag != tags.end() && (!sorted || tag->name < field.name)) write_tag();
    write_member(out, field, source);
  }
  while (tag != tags.end()) write_tag();
  out.end_object();
}

}  // namespace schema
