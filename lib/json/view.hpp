// A look into a document that may hold anything: what isn't there, or is of another type, is missing.
//
//   json::View(status)["pgmap"]["bytes_total"].integer().value_or(0)
#pragma once
#include <optional>
#include <string>

#include "json/value.hpp"

namespace json {

class View {
 public:
  explicit View(const JsonValue& value) : value_(&value) {}

  View operator[](std::string_view member) const {
    static const JsonValue kMissing;
    if (!value_->is_object()) return View(kMissing);
    const auto found = value_->find(member);
    return View(found == value_->end() ? kMissing : *found);
  }

  explicit operator bool() const { return !value_->is_null(); }

  std::optional<std::string> text() const { return as<std::string>(value_->is_string()); }
  std::optional<std::int64_t> integer() const { return as<std::int64_t>(value_->is_number_integer()); }
  std::optional<double> number() const { return as<double>(value_->is_number()); }

  // The elements of a list, or the members of an object by name.
  const JsonValue::array_t& elements() const {
    static const JsonValue::array_t kNone;
    return value_->is_array() ? value_->get_ref<const JsonValue::array_t&>() : kNone;
  }
  const JsonValue::object_t& members() const {
    static const JsonValue::object_t kNone;
    return value_->is_object() ? value_->get_ref<const JsonValue::object_t&>() : kNone;
  }

 private:
  template <class T>
  std::optional<T> as(bool is_one) const {
    return is_one ? std::optional(value_->get<T>()) : std::nullopt;
  }

  const JsonValue* value_;
};

}  // namespace json
