// The record table: one plain struct, one constant description beside it. Schema, reader and writers follow from it.
//
//   struct NodeUrl { std::string hostname; std::optional<Fingerprint> fingerprint; };
//
//   template <> struct schema::describe<NodeUrl> {
//     static constexpr Fields fields{
//         field<&NodeUrl::hostname>("hostname", "Host name or address, with an optional port.", host_and_port),
//         field<&NodeUrl::fingerprint>("fingerprint", "SHA-256 fingerprint of the certificate.")};
//     static constexpr Record record{"NodeUrl", "A node and its certificate information.", fields,
//                                    {.default_key = "hostname"}};
//   };
//
// A member's presence follows from its type: std::optional members may be missing. A member with .defaulted() keeps the
// struct's own initial value when it is missing.
//
// This form is for records of one source file, and for those whose table the compiler itself looks into: the update
// form of a record does. A record in a header that many include has a member instead, so that its table is compiled
// once:
//   struct NodeUrl { …; static const schema::RecordOf<NodeUrl> record; };
// and in its source file:
//   static constexpr Fields kNodeUrl{…};
//   constinit const RecordOf<NodeUrl> NodeUrl::record{"NodeUrl", "A node and its certificate information.", kNodeUrl};
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "json/scan.hpp"
#include "schema/codec.hpp"

namespace schema {

enum class Presence : std::uint8_t { required, optional, defaulted };
enum class Role : std::uint8_t {
  member,
  family,  // numbered members gathered in a map of index to value
  others,  // takes every member that no other field knows
};

struct Field {
  std::string_view name;
  Schema own_schema;
  const Schema* shared_schema;  // of a record type, which has its schema already
  const Codec* codec;           // of members; families and others hold texts and values
  void* (*member)(void* record);
  Presence presence;
  Role role = Role::member;
  std::uint16_t family_size = 0;
  std::string_view alias_name;
  Filling written_from = Filling::empty;  // what is less filled is left out
  std::optional<bool> lenient_member;     // where it differs from the record
  bool is_fixed = false;                  // no update changes it
  std::string_view deletion;              // describes its deletion; "Delete the NAME property." by default

  template <class T>
  constexpr Field set(T Field::* option, T value) const {
    Field copy = *this;
    copy.*option = value;
    return copy;
  }

  constexpr const Schema* schema() const { return shared_schema ? shared_schema : &own_schema; }

  constexpr Field defaulted() const { return set(&Field::presence, Presence::defaulted); }
  constexpr Field alias(std::string_view other) const { return set(&Field::alias_name, other); }
  constexpr Field unless_empty() const { return set(&Field::written_from, Filling::filled); }
  constexpr Field null_when_unset() const { return set(&Field::written_from, Filling::unset); }
  constexpr Field fixed() const { return set(&Field::is_fixed, true); }
  constexpr Field when_deleted(std::string_view text) const { return set(&Field::deletion, text); }
  constexpr Field lenient(bool on = true) const { return set(&Field::lenient_member, std::optional(on)); }
};

template <class>
struct MemberOf;
template <class R, class T>
struct MemberOf<T R::*> {
  using record = R;
  using type = T;
};

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template <class T>
struct bare {
  using type = T;
};
template <class T>
struct bare<std::optional<T>> {
  using type = T;
};

template <auto Member>
constexpr Field bare_field(std::string_view name, Schema own_schema, const Schema* shared_schema = nullptr,
                           const Codec* member_codec = nullptr) {
  using M = MemberOf<decltype(Member)>;
  return {.name = name,
          .own_schema = own_schema,
          .shared_schema = shared_schema,
          .codec = member_codec,
          .member = [](void* record) -> void* { return &(static_cast<typename M::record*>(record)->*Member); },
          .presence = is_optional<typename M::type> ? Presence::optional : Presence::required};
}

template <auto Member>
constexpr Field field(std::string_view name, std::string_view description = {}) {
  using Type = typename MemberOf<decltype(Member)>::type;
  using Value = typename bare<Type>::type;
  if constexpr (Described<Value>)
    return bare_field<Member>(name, {}, &describe<Value>::record.schema, &codec<Type>);
  else
    return bare_field<Member>(name, ValueCodec<Value>::schema(description), nullptr, &codec<Type>);
}

// With limits or a format: field<&Node::port>("port", "The port.", IntegerSchema{.minimum = 1, .maximum = 65535})
template <auto Member, class Kind>
constexpr Field field(std::string_view name, std::string_view description, Kind limits) {
  if (!description.empty()) limits.description = description;
  return bare_field<Member>(name, Schema{limits}, nullptr, &codec<typename MemberOf<decltype(Member)>::type>);
}

// Numbered members NAME0 to NAME{size-1}, gathered by their index.
using IndexedTexts = std::map<std::uint16_t, std::string>;

template <auto Member>
constexpr Field family(std::string_view name, std::uint16_t size, std::string_view description) {
  static_assert(std::same_as<typename MemberOf<decltype(Member)>::type, IndexedTexts>);
  Field out = bare_field<Member>(name, ValueCodec<std::string>::schema(description));
  out.presence = Presence::optional;
  out.role = Role::family;
  out.family_size = size;
  return out;
}

// Every further member.
using OtherMembers = std::map<std::string, JsonValue>;

template <auto Member>
constexpr Field others() {
  static_assert(std::same_as<typename MemberOf<decltype(Member)>::type, OtherMembers>);
  Field out = bare_field<Member>({}, {});
  out.presence = Presence::optional;
  out.role = Role::others;
  return out;
}

// The fields of one record with everything that finding them by name needs, made by the compiler.
inline constexpr std::uint8_t kFree = 255;

constexpr std::size_t hash_name(std::string_view name) {
  if (name.empty()) return 0;
  auto byte = [&](std::size_t i) { return static_cast<std::size_t>(static_cast<unsigned char>(name[i])); };
  return name.size() + byte(0) * 7 + byte(name.size() / 2) * 31 + byte(name.size() - 1) * 131;
}

template <std::size_t N>
struct Fields {
  static_assert(N < 255);
  static constexpr std::size_t kSlots = std::bit_ceil(2 * N + 2);

  std::array<Field, N> list;
  std::array<SchemaPropertyEntry, N>
      properties{};  // sorted by name; the field for others comes last and is no property
  std::array<std::uint8_t, N> by_name{};
  std::array<std::uint8_t, kSlots> slots{};  // hash table of positions

  // Takes fields, and the fields of a first base class to go before them.
  constexpr Fields(const auto&... parts) : list(join(parts...)) {
    for (std::size_t i = 0; i < N; ++i) by_name[i] = static_cast<std::uint8_t>(i);
    std::ranges::sort(by_name, [&](auto a, auto b) {
      bool a_last = list[a].role == Role::others, b_last = list[b].role == Role::others;
      return a_last != b_last ? b_last : list[a].name < list[b].name;
    });
    slots.fill(kFree);
    for (std::size_t i = 0; i < N; ++i) {
      const Field& field = list[by_name[i]];
      if (i > 0 && field.name == list[by_name[i - 1]].name) throw "a member name is given twice";
      if (std::ranges::any_of(field.name, json::is_special)) throw "a member name that needs escapes";
      properties[i] = {field.name, field.presence != Presence::required, field.schema(), field.family_size};
      if (field.role == Role::member) insert(field.name, by_name[i]);
      if (!field.alias_name.empty()) insert(field.alias_name, by_name[i]);
    }
  }

 private:
  static constexpr std::array<Field, N> join(const auto&... parts) {
    return [&]<std::size_t... I>(std::index_sequence<I...>) {
      std::array<const Field*, N> all{};
      std::size_t count = 0;
      auto add = [&](const Field& field) { all[count++] = &field; };
      auto add_all = [&](const auto& any) {
        if constexpr (requires { any.list; }) {
          for (const Field& field : any.list) add(field);
        } else {
          add(any);
        }
      };
      (add_all(parts), ...);
      return std::array<Field, N>{*all[I]...};
    }(std::make_index_sequence<N>());
  }

  constexpr void insert(std::string_view name, std::uint8_t position) {
    std::size_t slot = hash_name(name) % kSlots;
    while (slots[slot] != kFree) slot = (slot + 1) % kSlots;
    slots[slot] = position;
  }
};

template <class Part>
inline constexpr std::size_t field_count = 1;
template <std::size_t N>
inline constexpr std::size_t field_count<Fields<N>> = N;

template <class... Parts>
Fields(const Parts&...) -> Fields<(field_count<Parts> + ... + 0)>;

struct RecordOptions {
  bool lenient = false;        // numbers and flags may also come as texts; trailing optional members may be cut off
  bool refuse_others = false;  // unknown names are an error when reading; otherwise they are passed over
  bool additional = false;     // the schema lets further properties through
  std::string_view default_key = {};
  const KeyAliasInfo* key_alias_info = nullptr;
};

struct Record {
  std::string_view name;
  std::span<const Field> fields;
  std::span<const std::uint8_t> by_name, slots;
  std::size_t required;  // how many fields are
  bool open_ended;       // has members whose names are not known before
  RecordOptions options;
  Schema schema;

  template <std::size_t N>
  constexpr Record(std::string_view record_name, std::string_view description, const Fields<N>& table,
                   RecordOptions with = {})
      : name(record_name),
        fields(table.list),
        by_name(table.by_name),
        slots(table.slots),
        required(std::ranges::count(table.list, Presence::required, &Field::presence)),
        open_ended(std::ranges::any_of(table.list, [](const Field& field) { return field.role != Role::member; })),
        options(with),
        schema{ObjectSchema{description, std::span(table.properties).first(N - (others_of(table) ? 1 : 0)),
                            with.additional || (others_of(table) && !others_of(table)->shared_schema), with.default_key,
                            with.key_alias_info, others_of(table) ? others_of(table)->shared_schema : nullptr}} {}

  const Field* find(std::string_view member) const;

 private:
  template <std::size_t N>
  static constexpr const Field* others_of(const Fields<N>& table) {
    auto found = std::ranges::find(table.list, Role::others, &Field::role);
    return found == table.list.end() ? nullptr : &*found;
  }
};

template <class T>
struct RecordOf : Record {
  using Record::Record;
};

}  // namespace schema
