// Tables on a terminal: cells of several lines, aligned by what a terminal shows.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "json/value.hpp"
#include "schema/schema.hpp"

namespace command_line {

// Gives the text of a cell for the value of a property, which is null where the record lacks it.
using CellRenderer = std::string (*)(const JsonValue& value, const JsonValue& record);

struct ColumnOptions {
  std::string_view name;                        // of the property
  std::optional<std::string_view> header = {};  // in place of the name
  std::optional<bool> right_align = {};         // by default only numbers and flags are
  CellRenderer renderer = nullptr;
};

struct SortKey {
  std::string_view name;
  bool descending = false;
};

struct TextTableOptions {
  std::optional<std::size_t> width = {};               // of the terminal, in characters
  std::vector<ColumnOptions> columns = {};             // all properties of the schema where there is none
  std::optional<std::vector<SortKey>> sort_keys = {};  // the first column where absent; unsorted where empty
  bool no_border = false;                              // neither a header then
  bool no_header = false;
  bool ascii_border = false;

  bool shows_header() const { return !no_border && !no_header; }
};

struct TableColumn {
  std::string header;
  bool right_align = false;
  std::size_t width = 0;
  std::vector<std::vector<std::string>> cells = {};  // the lines of each

  void add_cell(std::string_view text);
};

TableColumn make_column(std::string header, bool right_align, const TextTableOptions& options);

// The text of one value; throws where it isn't what the schema says.
std::string cell_text(const JsonValue& value, const schema::Schema& schema);

// With a line feed behind each line.
std::string render_text_table(const std::vector<TableColumn>& columns, const TextTableOptions& options);

}  // namespace command_line
