/*
 * Turns a JSON value into text by its schema and writes it to standard output.
 * format_and_print_result picks JSON or text; for text, result_as_text goes by the schema's kind:
 * an object becomes a table of names and values, a list of objects a sorted table with a row for
 * each, and a simple value a line. Both tables get their columns from choose_properties and the
 * cells of known properties from Shown::text. Output passes through print_as_is, which flushes it
 * and throws on failure.
 */
#include "command-line/output.hpp"

#include <clocale>
#include <csignal>
#include <langinfo.h>
#include <list>
#include <sys/ioctl.h>
#include <unistd.h>

#include "json/writer.hpp"
#include "text/complain.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace command_line {

using namespace schema;

namespace {

const JsonValue kMissing;

// An absent property and a record that isn't an object both give kMissing, a null with static
// lifetime, so the returned reference stays valid. Callers can't tell absent from null by it.
const JsonValue& member(const JsonValue& record, std::string_view name) {
  if (!record.is_object()) return kMissing;
  const auto found = record.find(name);
  return found == record.end() ? kMissing : *found;
}

const SchemaPropertyEntry& property_of(const Schema& schema, std::string_view name) {
  const SchemaPropertyEntry* property = lookup_property(schema, name);
  if (!property) throw Error("property {} does not exist in schema.", name);
  return *property;
}

bool is_numeric(const Schema& schema) { return schema.as<IntegerSchema>() || schema.as<NumberSchema>(); }

// The schema of the kind that the value is of.
const Schema& variant_of(const OneOfSchema& schema, const JsonValue& value) {
  const JsonValue& type = member(value, schema.type_property.name);
  if (!type.is_string()) throw Error("missing '{}' property", schema.type_property.name);
  const auto& name = type.get_ref<const std::string&>();
  const Schema* variant = find_one_of_variant(schema, name);
  if (!variant) throw Error("invalid variant '{}'", name);
  return *variant;
}

// What is shown of one property.
struct Shown {
  // Points into the schema, which has to outlive this.
  const SchemaPropertyEntry* property;
  ColumnOptions options;

  std::string header() const { return std::string(options.header.value_or(options.name)); }
  bool right_align() const {
    return options.right_align.value_or(property->schema->as<BooleanSchema>() || is_numeric(*property->schema));
  }
  // A renderer gets the whole record beside the value, which is null where the property is absent.
  // An Error is thrown again with the property's name in front, so that the message tells which
  // cell failed.
  std::string text(const JsonValue& record) const {
    const JsonValue& value = member(record, options.name);
    try {
      return options.renderer ? options.renderer(value, record) : cell_text(value, *property->schema);
    } catch (const Error& error) {
      throw Error("unable to format property {} - {}", options.name, error.message());
    }
  }
};

// The columns that were asked for, else all properties, those first that every record has.
std::vector<Shown> choose_properties(const Schema& schema, const TextTableOptions& options) {
  std::vector<Shown> shown;
  for (const ColumnOptions& column : options.columns) shown.push_back({&property_of(schema, column.name), column});
  if (!shown.empty()) return shown;
  const auto properties = iter_properties(schema);
  // Two passes, required properties first. Where iter_properties gives a, b, c and only a is
  // optional, the result is b, c, a.
  for (const bool optional : {false, true})
    for (const SchemaPropertyEntry* property : properties)
      if (property->optional == optional) shown.push_back({property, {property->name}});
  return shown;
}

std::string object_table(const JsonValue& value, const Schema& schema, const TextTableOptions& options) {
  const auto* one_of = schema.as<OneOfSchema>();
  // Without chosen columns, only the properties of the value's own variant are shown. Chosen
  // columns are looked up in the whole schema instead.
  const auto shown =
      choose_properties(one_of && options.columns.empty() ? variant_of(*one_of, value) : schema, options);
  const bool is_map = shown.empty() && value.is_object();  // whatever its members are called
  if (shown.empty() && !is_map) return "";
  // Values are aligned to the right only if those of all rows would be. all_of is true for an
  // empty list, so a map has to be ruled out separately.
  std::vector<TableColumn> columns{
      make_column("Name", false, options),
      make_column("Value", !is_map && std::ranges::all_of(shown, &Shown::right_align), options)};
  for (const Shown& one : shown) {
    // An absent optional property gets no row, while an absent required one keeps its row, filled
    // with the text for null.
    if (value.is_object() && one.property->optional && !value.contains(one.options.name)) continue;
    columns[0].add_cell(one.header());
    columns[1].add_cell(one.text(value));
  }
  if (is_map)
    for (const auto& [name, member] : value.items()) {
      columns[0].add_cell(name);
      // Strings stand here without quotes; other values are written as JSON.
      columns[1].add_cell(member.is_string() ? member.get_ref<const std::string&>() : json::to_text(member));
    }
  return render_text_table(columns, options);
}

// Records without the property come first, or last where the order is reversed.
class Order {
 public:
  Order(const std::vector<SortKey>& keys, const Schema& schema) {
    for (const SortKey& key : keys) keys_.push_back({key, is_numeric(*property_of(schema, key.name).schema)});
  }

  // A descending key swaps the two records instead of negating the result, so equal values still
  // compare as equal, as a sort requires. A value that is of another type than expected counts as
  // absent. In ascending order a record without a name comes before one named "a".
  bool operator()(const JsonValue* a, const JsonValue* b) const {
    for (const auto& [key, numeric] : keys_) {
      const JsonValue& x = member(*(key.descending ? b : a), key.name);
      const JsonValue& y = member(*(key.descending ? a : b), key.name);
      const bool x_has = numeric ? x.is_number() : x.is_string(), y_has = numeric ? y.is_number() : y.is_string();
      if (numeric && !y_has) return false;
      if (x_has != y_has) return y_has;
      // Equal values leave the decision to the next key.
      if (x_has && x != y) return x < y;
    }
    return false;
  }

 private:
  std::vector<std::pair<SortKey, bool>> keys_;  // and whether its values are numbers
};

std::string list_table(const JsonValue& list, const Schema& schema, const TextTableOptions& options) {
  const auto shown = choose_properties(schema, options);
  if (shown.empty()) return "";
  std::list<const JsonValue*> rows;  // whose sort keeps the order of equal ones
  for (const JsonValue& record : list) rows.push_back(&record);
  // Without sort keys the first shown column decides, while an empty list of keys keeps the order
  // of the input. A key that the schema lacks makes Order throw.
  rows.sort(Order(options.sort_keys.value_or(std::vector<SortKey>{{shown[0].options.name}}), schema));
  std::vector<TableColumn> columns;
  for (const Shown& one : shown) {
    // The reference holds only until the next emplace_back, so each column is filled before
    // another is added.
    TableColumn& column = columns.emplace_back(make_column(one.header(), one.right_align(), options));
    for (const JsonValue* record : rows) column.add_cell(one.text(*record));
  }
  return render_text_table(columns, options);
}

}  // namespace

std::string get_output_format(const OutputParameters& parameters) {
  if (parameters.output_format) return std::string(name_of(*parameters.output_format));
  const char* wanted = std::getenv("QUORVEX_OUTPUT_FORMAT");
  // A name that is no known format is passed on too; format_and_print_result complains about it
  // later.
  return wanted && text::is_utf8(wanted) ? wanted : "text";
}

TextTableOptions default_table_options() {
  TextTableOptions options;
  winsize window{};
  // The width is set only for a terminal that tells its size; otherwise, as in a pipe, the default
  // of TextTableOptions stays.
  if (isatty(STDOUT_FILENO) && ioctl(STDOUT_FILENO, TIOCGWINSZ, &window) == 0 && window.ws_col > 0)
    options.width = window.ws_col;
  // A separate locale object leaves the program's global locale alone. The name of its codeset may
  // belong to it, so it is compared before freelocale.
  const locale_t locale = newlocale(LC_CTYPE_MASK, "", nullptr);
  options.ascii_border = !locale || std::string_view(nl_langinfo_l(CODESET, locale)) != "UTF-8";
  if (locale) freelocale(locale);
  return options;
}

TextTableOptions table_options_from_env() {
  TextTableOptions options = default_table_options();
  // What the variable says doesn't matter: "0" removes the border just as "1" does.
  auto is_set = [](const char* variable) {
    const char* value = std::getenv(variable);
    return value && text::is_utf8(value);
  };
  options.no_border = is_set("QUORVEX_OUTPUT_NO_BORDER");
  options.no_header = is_set("QUORVEX_OUTPUT_NO_HEADER");
  return options;
}

void format_and_print_result(const JsonValue& value, const Schema& schema, std::string_view format,
                             const TextTableOptions& options) {
  // A null prints nothing, unless the schema is null itself: then the JSON formats still print it.
  if (value.is_null() && !schema.as<NullSchema>()) return;
  if (format == "json") {
    print_out(json::to_text(value) + "\n");
  } else if (format == "json-pretty") {
    print_out(json::to_indented_text(value) + "\n");
  } else if (format == "text") {
    try {
      // The whole text is built before any is printed, so a value that can't be shown leaves no
      // partial table.
      print_out(result_as_text(value, schema, options));
    } catch (const Error& error) {
      text::complain("unable to format result: {}", error.message());
    }
  } else {
    text::complain("undefined output format '{}'", format);
  }
}

std::string result_as_text(const JsonValue& value, const Schema& schema, const TextTableOptions& options) {
  if (schema.as<NullSchema>()) {
    if (!value.is_null()) throw Error("got unexpected data (expected null).");
    return "";
  }
  if (schema.is_object_like()) return object_table(value, schema, options);
  const auto* list = schema.as<ArraySchema>();
  if (!list) return cell_text(value, schema) + "\n";
  if (!value.is_array()) throw Error("got unexpected data (expected array).");
  // Tested before the items are looked at, so an empty list of objects prints not even a header.
  if (value.empty()) return "";
  if (list->items->is_object_like()) return list_table(value, *list->items, options);
  std::string lines;
  for (const JsonValue& element : value) lines += cell_text(element, *list->items) + "\n";
  return lines;
}

void print_out(std::string_view text) { print_as_is(text::for_terminal(text)); }

void print_as_is(std::string_view text) {
  // Flushing at once makes errors of buffered text appear here, where they can be thrown.
  if (std::fwrite(text.data(), 1, text.size(), stdout) == text.size() && std::fflush(stdout) == 0) return;
  // Made directly after the failed call, before anything else can change errno.
  const SystemError error;
  if (error.code == EPIPE) {  // its reader has seen enough: the program ends as all tools do
    // A write returns EPIPE only where SIGPIPE didn't end the process, so the default action has
    // to be put back before the signal is raised.
    std::signal(SIGPIPE, SIG_DFL);
    std::raise(SIGPIPE);
  }
  throw error;
}

}  // namespace command_line
