// The record table: one plain struct that holds its own description. Schema, reader and writers follow from it.
//
//   struct NodeUrl {
//     std::string hostname;
//     std::optional<std::string> node_name;
//
//     static constexpr schema::RecordOptions options{.description = "A node.", .default_key = "hostname"};
//     static constexpr auto fields() {
//       return Fields{field<&NodeUrl::hostname>("Host name or address, with an optional port.", host_and_port),
//                     field<&NodeUrl::node_name>("The node's own name.")};
//     }
//   };
//
// Outside, node_name is called "node-name", unless its struct says `static constexpr bool keeps_underscores = true`, or
// its row .named("…"). A member may be missing if its type is std::optional. One with .defaulted() keeps the struct's
// own initial value when it is missing. Members that need no description stand together:
// members<&NodeUrl::hostname, &NodeUrl::port>. A base class comes first: Fields{NodeUrl::fields(), field<…>()}.
//
// Where many files include a header, the table stays in the source file, so that it is compiled once:
//   struct NodeUrl { …; static const schema::RecordOf<NodeUrl> record; };
// and in the source file:
//   constinit const RecordOf<NodeUrl> NodeUrl::record{members<&NodeUrl::hostname, &NodeUrl::port>};
//   static constexpr Fields kNodeUrl{field<…>("…"), …};  // where more is to be said of them
//
// A table that lacks a member of its struct, or has another struct's, does not compile.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <tuple>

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
  std::optional<bool> lenient_member;     // by default, what other systems write is read leniently
  bool is_fixed = false;                  // no update changes it
  bool is_deletable = true;               // unless it is required
  std::string_view deletion;              // describes its deletion; "Delete the NAME property." by default

  constexpr const Schema* schema() const { return shared_schema ? shared_schema : &own_schema; }

  template <class T>
  constexpr auto set(this auto copy, T Field::* option, T value) {
    copy.*option = value;
    return copy;
  }
  constexpr auto named(this auto self, std::string_view other) { return self.set(&Field::name, other); }
  constexpr auto defaulted(this auto self) { return self.set(&Field::presence, Presence::defaulted); }
  constexpr auto alias(this auto self, std::string_view other) { return self.set(&Field::alias_name, other); }
  constexpr auto unless_empty(this auto self) { return self.set(&Field::written_from, Filling::filled); }
  constexpr auto null_when_unset(this auto self) { return self.set(&Field::written_from, Filling::unset); }
  constexpr auto fixed(this auto self) { return self.set(&Field::is_fixed, true); }
  constexpr auto undeletable(this auto self) { return self.set(&Field::is_deletable, false); }
  constexpr auto when_deleted(this auto self, std::string_view text) { return self.set(&Field::deletion, text); }
  constexpr auto secret(this auto self) {  // of texts; a member of type Secret is one anyway
    std::get<StringSchema>(self.own_schema.kind).is_secret = true;
    return self;
  }
  constexpr auto lenient(this auto self, bool on = true) { return self.set(&Field::lenient_member, std::optional(on)); }
};

// A field that knows in which struct its member is.
template <class R>
struct FieldOf : Field {
  using Owner = R;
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

// What the compiler calls a type, without its namespace.
consteval std::string_view last_name(std::string_view pretty_function) {
  pretty_function.remove_suffix(1);
  if (std::size_t list = pretty_function.find('<', pretty_function.find('=')); list != pretty_function.npos)
    pretty_function = pretty_function.substr(0, list);
  return pretty_function.substr(pretty_function.find_last_of(":& ") + 1);
}
// The text ends with the name of a member, which gets its hyphens.
template <std::size_t N>
consteval std::array<char, N> with_hyphens(std::array<char, N> text) {
  for (std::size_t i = N; text[--i] != ':';)
    if (text[i] == '_') text[i] = '-';
  return text;
}
template <auto Member>
constexpr std::string_view name_of_member() {
  constexpr auto as_here = std::to_array(__PRETTY_FUNCTION__);
  constexpr bool keeps_underscores = requires { requires MemberOf<decltype(Member)>::record::keeps_underscores; };
  static constexpr auto kText = keeps_underscores ? as_here : with_hyphens(as_here);
  constexpr std::string_view text(kText.data(), kText.size() - 2);
  return text.substr(text.rfind(':') + 1);
}
template <class T>
consteval std::string_view name_of_type() {
  return last_name(__PRETTY_FUNCTION__);
}

template <auto Member>
constexpr auto bare_field(Schema own_schema, const Schema* shared_schema = nullptr,
                          const Codec* member_codec = nullptr) {
  using M = MemberOf<decltype(Member)>;
  return FieldOf<typename M::record>{
      {.name = name_of_member<Member>(),
       .own_schema = own_schema,
       .shared_schema = shared_schema,
       .codec = member_codec,
       .member = [](void* record) -> void* { return &(static_cast<typename M::record*>(record)->*Member); },
       .presence = is_optional<typename M::type> ? Presence::optional : Presence::required}};
}

template <auto Member>
constexpr auto field(std::string_view description = {}) {
  using Type = typename MemberOf<decltype(Member)>::type;
  using Value = typename bare<Type>::type;
  if constexpr (Described<Value>)
    return bare_field<Member>({}, &describe<Value>::record.schema, &codec<Type>);
  else
    return bare_field<Member>(ValueCodec<Value>::schema(description), nullptr, &codec<Type>);
}

// With limits or a format: field<&Node::port>("The port.", IntegerSchema{.minimum = 1, .maximum = 65535}). A schema
// that many share says its own description.
template <auto Member, class Kind>
  requires std::constructible_from<Schema, Kind>
constexpr auto field(std::string_view description, Kind limits) {
  using Type = typename MemberOf<decltype(Member)>::type;
  if (!description.empty()) limits.description = description;
  if constexpr (requires { bare<Type>::type::is_secret; }) limits.is_secret = true;
  return bare_field<Member>(Schema{limits}, nullptr, &codec<Type>);
}
template <auto Member, class Kind>
  requires(!std::convertible_to<Kind, std::string_view>)
constexpr auto field(Kind schema) {
  return field<Member>({}, schema);
}

// Numbered members NAME0 to NAME{size-1}, gathered by their index.
using IndexedTexts = std::map<std::uint16_t, std::string>;

template <auto Member>
constexpr auto family(std::uint16_t size, std::string_view description = {}, StringSchema element = {}) {
  static_assert(std::same_as<typename MemberOf<decltype(Member)>::type, IndexedTexts>);
  element.description = description;
  auto out = bare_field<Member>(Schema{element});
  out.presence = Presence::optional;
  out.role = Role::family;
  out.family_size = size;
  return out;
}

// Every further member. They are checked against a shape, if there is one: the schema of a record that has them.
using OtherMembers = std::map<std::string, JsonValue>;

template <auto Member>
constexpr auto others(const Schema* shape = nullptr) {
  static_assert(std::derived_from<typename MemberOf<decltype(Member)>::type, OtherMembers>);
  auto out = bare_field<Member>({}, shape);
  out.member = [](void* record) -> void* {
    return static_cast<OtherMembers*>(&(static_cast<typename MemberOf<decltype(Member)>::record*>(record)->*Member));
  };
  out.name = {};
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
struct FieldTable {
  static_assert(N < 255);
  static constexpr std::size_t kSlots = std::bit_ceil(2 * N + 2);

  std::array<Field, N> list;
  std::array<SchemaPropertyEntry, N>
      properties{};  // sorted by name; the field for others comes last and is no property
  std::array<std::uint8_t, N> by_name{};
  std::array<std::uint8_t, kSlots> slots{};  // hash table of positions

  // Takes fields, and the fields of a first base class to go before them.
  constexpr FieldTable(const auto&... parts) : list(join(parts...)) {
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

// The struct whose members stand in one table. What its bases have comes first, so the last member is its own.
template <class... Parts>
struct OwnerOfAll {
  using Type = decltype((std::type_identity<typename Parts::Owner>(), ...))::type;
  static_assert((std::derived_from<Type, typename Parts::Owner> && ...), "a table with members of unrelated structs");
};

template <std::size_t N = 0, class R = void, std::size_t Own = 0>
struct Fields : FieldTable<N> {
  using Owner = R;
  static constexpr std::size_t kOwn = Own;  // how many members are R's, and not of its bases
  using FieldTable<N>::FieldTable;
};

template <class Part>
inline constexpr std::size_t field_count = 1;
template <std::size_t N, class R, std::size_t Own>
inline constexpr std::size_t field_count<Fields<N, R, Own>> = N;

template <class... Parts>
using OwnerOf = OwnerOfAll<Parts...>::Type;
template <class Part, class R>
inline constexpr std::size_t own_count = std::same_as<typename Part::Owner, R>;
template <std::size_t N, class R, std::size_t Own>
inline constexpr std::size_t own_count<Fields<N, R, Own>, R> = Own;

template <class First, class... Parts>
Fields(const First&, const Parts&...)
    -> Fields<(field_count<First> + ... + field_count<Parts>), OwnerOf<First, Parts...>,
              (own_count<First, OwnerOf<First, Parts...>> + ... + own_count<Parts, OwnerOf<First, Parts...>>)>;

template <auto... Members>
inline constexpr Fields members{field<Members>()...};

// Whether a struct has that many members and bases, or more: whatever it is initialised with counts.
struct AnyValue {
  template <class U>
  operator U() const;
};
template <class T, std::size_t N>
inline constexpr bool takes_values = []<std::size_t... I>(std::index_sequence<I...>) {
  return requires { T{(void(I), AnyValue{})...}; };
}(std::make_index_sequence<N>());

template <class T, class Table>
constexpr bool has_all_members() {
  if constexpr (std::is_empty_v<T> || !std::is_aggregate_v<T>) return true;
  constexpr std::size_t own = std::same_as<T, typename Table::Owner> ? Table::kOwn : 0;
  constexpr bool has_inherited = field_count<Table> > own;
  return !takes_values<T, own + has_inherited + 1>;
}

struct RecordOptions {
  std::string_view description = {};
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
  constexpr Record(std::string_view record_name, const FieldTable<N>& table, const RecordOptions& with)
      : name(record_name),
        fields(table.list),
        by_name(table.by_name),
        slots(table.slots),
        required(std::ranges::count(table.list, Presence::required, &Field::presence)),
        open_ended(std::ranges::any_of(table.list, [](const Field& field) { return field.role != Role::member; })),
        options(with),
        schema{ObjectSchema{with.description, std::span(table.properties).first(N - (others_of(table) ? 1 : 0)),
                            with.additional || (others_of(table) && !others_of(table)->shared_schema), with.default_key,
                            with.key_alias_info, others_of(table) ? others_of(table)->shared_schema : nullptr}} {}

  const Field* find(std::string_view member) const;

 private:
  template <std::size_t N>
  static constexpr const Field* others_of(const FieldTable<N>& table) {
    auto found = std::ranges::find(table.list, Role::others, &Field::role);
    return found == table.list.end() ? nullptr : &*found;
  }
};

template <class T>
struct RecordOf : Record {
  template <std::size_t N, class R, std::size_t Own>
  constexpr RecordOf(const Fields<N, R, Own>& table, const RecordOptions& with = {})
      : Record(name_of_type<T>(), table, with) {
    static_assert(N == 0 || std::derived_from<T, R>, "this table has members of another struct");
    static_assert(has_all_members<T, Fields<N, R, Own>>(), "a member of the struct is missing in its table");
  }
};

// Gives one member another value; a name that the record does not know is passed over, or kept among the others.
void read_member(const Record& record, std::string_view name, const JsonValue& value, void* object);

template <class T>
concept HasFields = requires { T::fields(); };

template <HasFields T>
struct describe<T> {
  static constexpr RecordOptions options = [] {
    if constexpr (requires { T::options; }) return T::options;
    return RecordOptions{};
  }();
  static constexpr auto fields = T::fields();
  static constexpr RecordOf<T> record{fields, options};
};

// A record without members.
struct Nothing {
  static constexpr auto fields() { return Fields<>(); }
};

}  // namespace schema
