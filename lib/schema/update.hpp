// The update form of a record: what a method takes that changes some members of an entry.
//
//   struct UpdateRemote {
//     std::string id;
//     std::optional<std::string> digest;
//     schema::Update<Remote> changes;
//
//     static constexpr auto fields() {
//       return Fields{field<&UpdateRemote::id>(Remote::kId), field<&UpdateRemote::digest>(kDigest),
//                     update<&UpdateRemote::changes>()};
//     }
//   };
//
// The method then takes the members of Remote too, all optional, and a list `delete` with the names of those that may
// be missing. Members marked .fixed() in Remote's table are left out. A member that the method has itself is its own.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/formats.hpp"
#include "schema/parameter_error.hpp"
#include "schema/record.hpp"

namespace schema {

inline constexpr StringSchema kDigest{
    .description =
        "Prevent changes if current configuration file has different SHA256 digest. This can be used to "
        "prevent concurrent modifications.",
    .format = &sha256_digest_pattern};

constexpr bool is_changeable(const Field& field) { return !field.is_fixed && field.role != Role::others; }

// The names of T's table that may be deleted.
template <Described T>
class DeletableNames {
  static constexpr auto& kFields = describe<T>::record.fields;
  static constexpr bool is_deletable(const Field& field) {
    return is_changeable(field) && field.is_deletable && field.role == Role::member &&
           field.presence != Presence::required;
  }
  static constexpr std::size_t kCount = std::ranges::count_if(kFields, is_deletable);

  static constexpr auto kTexts = [] {
    std::array<std::array<char, 96>, kCount> texts{};
    std::size_t i = 0;
    for (const Field& field : kFields) {
      if (!is_deletable(field)) continue;
      char* out = texts[i++].data();
      for (std::string_view part : {std::string_view("Delete the "), field.name, std::string_view(" property.")})
        out = std::ranges::copy(part, out).out;
    }
    return texts;
  }();

 public:
  static constexpr auto entries = [] {
    std::array<EnumValueEntry, kCount> names{};
    std::size_t i = 0;
    for (const Field& field : kFields) {
      if (!is_deletable(field)) continue;
      names[i] = {field.name, field.deletion.empty() ? std::string_view(kTexts[i].data()) : field.deletion};
      ++i;
    }
    return names;
  }();
};

// The members as they were given, `delete` among them.
template <Described T>
struct Update : OtherMembers {
  bool gives(std::string_view name) const { return contains(std::string(name)); }
  bool deletes(std::string_view name) const {
    auto list = find("delete");
    return list != end() && std::ranges::find(list->second, JsonValue(name)) != list->second.end();
  }

  // What is deleted gets the value that it has in a new record; also in another record with members of these names.
  template <Described R>
  void delete_from(R& record) const {
    const R fresh{};
    for (const Field& field : describe<R>::record.fields)
      if (deletes(field.name)) field.codec->copy(field.member(const_cast<R*>(&fresh)), field.member(&record));
  }

  // Deletes first: a member that is both deleted and given gets the given value.
  void apply(T& record) const {
    delete_from(record);
    ParameterError errors;  // of values that fit their schema, but not their type
    for (const auto& [name, value] : *this) {
      if (name == "delete") continue;
      try {
        read_member(describe<T>::record, name, value, &record);
      } catch (const Error& error) {
        errors.push_error(name, error.message());
      }
    }
    errors.throw_if_any();
  }

  static constexpr Schema name_schema{StringSchema{
      .description = "Deletable property name", .format = std::span<const EnumValueEntry>(DeletableNames<T>::entries)}};
  static constexpr Schema delete_schema{ArraySchema{"List of properties to delete.", &name_schema, {}, {}}};

  static constexpr auto kProperties = [] {
    constexpr auto& record = describe<T>::record;
    constexpr std::size_t count = std::ranges::count_if(record.fields, is_changeable);
    std::array<SchemaPropertyEntry, count + 1> properties{{{"delete", true, &delete_schema}}};
    std::size_t i = 1;
    for (const Field& field : record.fields)
      if (is_changeable(field)) properties[i++] = {field.name, true, field.schema(), field.family_size};
    std::ranges::sort(properties, {}, &SchemaPropertyEntry::name);
    return properties;
  }();
  static constexpr Schema schema{ObjectSchema{
      .description = describe<T>::record.schema.template as<ObjectSchema>()->description, .properties = kProperties}};
};

template <auto Member>
constexpr auto update() {
  return others<Member>(&MemberOf<decltype(Member)>::type::schema);
}

}  // namespace schema
