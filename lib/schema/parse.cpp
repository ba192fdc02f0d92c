/*
 * Turns texts into values by their schemas in three ways: at once as a token or JsonValue, as a
 * check that only collects problems, and as a pull reader for the JSON codecs. All three leave
 * scalars to scalar_from_text and differ in the messages they pass to it. TextVerifier records the
 * problems of members and goes on, while PropertyReader stops at the first error. In
 * PropertyReader, take opens an object or list, next_member or next_element selects a part, and
 * the next take reads that part.
 */
#include "schema/parse.hpp"

#include <algorithm>
#include <set>

#include "schema/verify.hpp"
#include "text/number.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace schema {
namespace {

// A scalar read by a schema. What is said of a wrong text differs: `refuse` throws it for one that is no such value,
// and `check` runs the schema's own check.
json::Token scalar_from_text(const Schema& schema, std::string_view text, auto refuse, auto check) {
  // refuse has to throw, since the empty value would be dereferenced right after it.
  const auto found = [&](auto value) {
    if (!value) refuse();
    return *value;
  };
  if (schema.as<BooleanSchema>()) return json::Token::of(found(text::to_flag(text)));
  if (const auto* integer = schema.as<IntegerSchema>()) {
    const std::int64_t value = found(text::to_integer(text));
    check([&] { check_integer_constraints(*integer, value); });
    return json::Token::of(value);
  }
  if (const auto* number = schema.as<NumberSchema>()) {
    const double value = found(text::to_number(text));
    check([&] { check_number_constraints(*number, value); });
    return json::Token::of(value);
  }
  if (const auto* string = schema.as<StringSchema>()) {
    check([&] { check_string_constraints(*string, text); });
    return json::Token::of(text);
  }
  refuse();
  return {};
}

// The value of a property or an element in a structured text.
json::Token property_from_text(const Schema& schema, std::string_view text, bool verified = false) {
  const auto refuse = [&] {
    if (schema.as<BooleanSchema>()) throw Error("not a boolean: {}", text::quoted(text));
    if (schema.as<IntegerSchema>()) throw Error("not an integer: {}", text::quoted(text));
    if (schema.as<NumberSchema>()) throw Error("not a valid number: {}", text::quoted(text));
    throw Error(schema.as<NullSchema>() ? "null" : "unable to parse complex (sub) objects.");
  };
  return scalar_from_text(schema, text, refuse, [&](auto verify) {
    // Verified text skips the constraints but is still converted, so a text that is no number is
    // refused all the same.
    if (verified) return;
    try {
      verify();
    } catch (const ParameterError&) {
      throw;  // the problems of a structured text keep their places
    } catch (const Error& error) {
      throw Error("schema validation failed: {}", error.message());
    }
  });
}

// The problems of one structured text, each under the path of its member.
class TextVerifier {
 public:
  ParameterError errors;

  void verify(const Schema& schema, std::string_view text, const std::string& path) {
    if (const auto* list = schema.as<ArraySchema>()) {
      verify_list(*list, text, path);
    } else if (schema.is_object_like()) {
      verify_members(schema, text, path);
    } else if (const auto* string = schema.as<StringSchema>(); string && holds_structure(*string)) {
      // The first pass checks the whole text against the other constraints, such as its length.
      // Its copy has no format, which leaves the structure to the second pass, where the path is
      // known and each member gets its own problem.
      StringSchema length = *string;
      length.format = {};
      property_from_text(Schema{length}, text);
      verify(*std::get<PropertyStringFormat>(string->format).schema, text, path);
    } else {
      property_from_text(schema, text);
    }
  }

 private:
  static bool holds_structure(const StringSchema& schema) {
    return !schema.skip_format_check && std::holds_alternative<PropertyStringFormat>(schema.format);
  }

  // Keeps one bad member from ending the walk: its error becomes a problem and its siblings are
  // still checked. The outermost text is verified without this, so an error of its own, such as an
  // unclosed quote, leaves verify_text_by_schema as it was thrown.
  void record(const std::string& path, const Schema& schema, std::string_view text) {
    try {
      verify(schema, text, path);
    } catch (const Error& error) {
      errors.push_error(path, error.message());
    }
  }

  void verify_members(const Schema& schema, std::string_view text, const std::string& path) {
    auto below = [&](std::string_view key) {
      return path.empty() ? std::string(key) : fmt::format("{}/{}", path, key);
    };
    // Inserting at the lower bound keeps it in order for the binary_search below. The views
    // outlast the loop because keys, unlike values, are never unescaped into the splitter's
    // buffer.
    std::vector<std::string_view> seen;  // sorted
    seen.reserve(8);
    PropertyEntries entries(schema, text);
    while (entries.next()) {
      if (!entries.property && !additional_properties(*entries.schema())) {
        errors.push_error(below(entries.key), "schema does not allow additional properties");
        continue;
      }
      auto place = std::ranges::lower_bound(seen, entries.key);
      if (place == seen.end() || *place != entries.key) {
        seen.insert(place, entries.key);
      } else {
        errors.push_error(below(entries.key), "duplicate key");
      }
      if (entries.property) record(below(entries.key), *entries.property->schema, entries.value);
    }
    // The set orders the names and holds one that iter_properties yields twice only once.
    std::set<std::string_view> missing;
    for (const SchemaPropertyEntry* property : iter_properties(*entries.schema()))
      if (!property->optional && !std::ranges::binary_search(seen, property->name)) missing.insert(property->name);
    for (std::string_view name : missing) errors.push_error(below(name), "property is missing and it is not optional");
  }

  void verify_list(const ArraySchema& schema, std::string_view text, const std::string& path) {
    std::vector<std::string_view> pieces = split_list(text);
    std::size_t good = 0;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      // Each element past the limit adds a problem and is not looked at: "a;b;c;d" with a maximum
      // of 2 gives two.
      if (schema.max_length && i >= *schema.max_length) {
        errors.push_error(path, "too many elements");
        continue;
      }
      // record returns nothing, so the number of problems before and after tells whether the
      // element passed.
      std::size_t before = errors.problems().size();
      record(path, *schema.items, pieces[i]);
      if (errors.problems().size() == before) ++good;
    }
    if (!text.empty() && schema.min_length && pieces.size() < *schema.min_length)
      errors.push_error(path, "not enough elements");
    if (good == pieces.size()) check_array_length(schema, good);
  }
};

}  // namespace

void verify_text_by_schema(const Schema& schema, std::string_view text) {
  TextVerifier verifier;
  verifier.verify(schema, text, "");
  verifier.errors.throw_if_any();
}

// Unlike property_from_text, this lets an error of the check through without a prefix of its own.
json::Token parse_simple_token(const Schema& schema, std::string_view text) {
  const auto refuse = [&] {
    if (schema.as<BooleanSchema>()) throw Error("Unable to parse boolean option.");
    if (schema.as<IntegerSchema>()) text::parse_integer(text);  // says why it is none
    if (schema.as<NumberSchema>()) text::parse_number(text);
    throw Error(schema.as<NullSchema>() ? "internal error - found Null schema."
                                        : "unable to parse complex (sub) objects.");
  };
  return scalar_from_text(schema, text, refuse, [](auto verify) { verify(); });
}

JsonValue parse_simple_value(const Schema& schema, std::string_view text) {
  return json::scalar_value(parse_simple_token(schema, text));
}

JsonValue parse_query_parameters(const Schema& schema, const TextPairs& pairs, bool test_required) {
  JsonValue result = JsonValue::object();
  ParameterError errors;
  bool others_allowed = additional_properties(schema);
  for (const auto& [key, text] : pairs) {
    const SchemaPropertyEntry* property = lookup_property(schema, key);
    if (!property && !others_allowed) {
      errors.push_error(key, "schema does not allow additional properties.");
      continue;
    }
    if (!property) {
      auto [known, is_new] = result.emplace(key, text);
      if (is_new) continue;
      // The second occurrence turns the plain text into an array and later ones append: x=1, x=2,
      // x=3 ends as ["1","2","3"].
      if (!known->is_array()) *known = JsonValue::array({std::move(*known)});
      known->push_back(text);
      continue;
    }
    try {
      if (const auto* list = property->schema->as<ArraySchema>()) {
        // emplace gives back the array of an earlier occurrence if there is one, so a=1 and a=2
        // fill the same array.
        JsonValue& elements = result.emplace(key, JsonValue::array()).first.value();
        elements.push_back(parse_simple_value(*list->items, text));
      } else if (!result.emplace(key, parse_simple_value(*property->schema, text)).second) {
        errors.push_error(key, "duplicate parameter.");
      }
    } catch (const Error& error) {
      errors.push_error(key, error.message());
    }
  }
  // A parameter with a bad text was not stored, and this test would call it missing as well, so it
  // runs only when nothing else is wrong.
  if (test_required && errors.empty())
    for (const SchemaPropertyEntry* property : iter_properties(schema))
      if (!property->optional && !result.contains(property->name))
        errors.push_error(std::string(property->name), "parameter is missing and it is not optional.");
  errors.throw_if_any();
  return result;
}

JsonValue property_string_to_value(const Schema& schema, std::string_view text) {
  if (const auto* list = schema.as<ArraySchema>()) {
    JsonValue elements = JsonValue::array();
    for (std::string_view piece : split_list(text)) {
      try {
        elements.push_back(parse_simple_value(*list->items, text::trim(piece)));
      } catch (const Error& error) {
        throw Error("unable to parse array element: {}", error.message());
      }
    }
    check_array_length(*list, elements.size());
    return elements;
  }
  if (!schema.as<ObjectSchema>() && !schema.as<AllOfSchema>()) throw Error("Got unexpected schema type.");
  // An all-of schema gets no default key here, so each of its entries has to name its key.
  std::string_view default_name = schema.as<ObjectSchema>() ? default_key(schema) : std::string_view();
  TextPairs pairs;
  for (PropertySplitter entries(text); entries.next();) {
    if (!entries.key && default_name.empty())
      throw Error("Value '{}' without key, but schema does not define a default key.", entries.value);
    // The pairs own copies, since an unescaped value is overwritten by the next step of entries.
    pairs.emplace_back(entries.key.value_or(default_name), entries.value);
  }
  return parse_query_parameters(schema, pairs, true);
}

// Reads text_ by schema_, which next_member and next_element replace. entries_ and list_ tell that
// an object or a list is already open; a second one of the same sort then falls through to
// property_from_text, which refuses it.
json::Token PropertyReader::take() {
  // exchange clears the flag, so it covers this one value and not the parts read after it.
  if (std::exchange(form.optional, false) && text_.empty()) return {};
  if (!schema_) return json::Token::of(text_);
  if (schema_->is_object_like() && !entries_) {
    entries_.emplace(*schema_, text_);
    return json::Token::start(json::Token::object);
  }
  if (const auto* list = schema_->as<ArraySchema>(); list && !list_) {
    list_ = list;
    use_memory(text_.size() / 2 * sizeof(pieces_[0]));  // for as many as there may be
    pieces_ = split_list(text_);
    next_piece_ = 0;
    return json::Token::start(json::Token::array);
  }
  return property_from_text(*schema_, text_, origin.verified);
}

// Needs the object start from take, which creates entries_. An allowed key that the schema does
// not know is read by values, or, where the schema is no ObjectSchema, by none, so that take hands
// out its raw text.
bool PropertyReader::next_member(std::string_view& name) {
  if (!entries_->next()) return false;
  if (entries_->property) {
    schema_ = entries_->property->schema;
  } else if (additional_properties(*entries_->schema())) {
    const auto* object = entries_->schema()->as<ObjectSchema>();
    schema_ = object ? object->values : nullptr;
  } else {
    throw Error("unknown key {}", text::quoted(entries_->key));
  }
  name = entries_->key;
  text_ = entries_->value;
  return true;
}

bool PropertyReader::next_element() {
  if (next_piece_ == pieces_.size()) {
    // Until the first element is taken, text_ is still the whole text, so an empty text is exempt
    // from the minimum.
    if (list_->min_length && next_piece_ < *list_->min_length && !text_.empty()) throw Error("not enough elements");
    // Closes the list, so that a later member can open one of its own.
    list_ = nullptr;
    return false;
  }
  if (list_->max_length && next_piece_ == *list_->max_length) throw Error("too many elements");
  text_ = pieces_[next_piece_++];
  schema_ = list_->items;
  return true;
}

void PropertyReader::leave_array(std::size_t taken) {
  // When next_element returns true it has already moved on by one: with 5 pieces and 2 taken,
  // next_piece_ is 3 and the length comes to 2 + 5 - 3 + 1 = 5. When it returns false, it has
  // closed the list.
  if (next_element())
    throw Error("invalid length {}, expected fewer elements in array", taken + pieces_.size() - next_piece_ + 1);
}

}  // namespace schema
