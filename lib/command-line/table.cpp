/*
 * Turns JSON values into cell texts and columns of cells into a table. A column's width starts
 * with its header in make_column and grows with each add_cell; the Renderer pads everything to it,
 * so all cells have to be there before rendering. Each line, borders included, passes through
 * finish(), which cuts it to the width of the terminal.
 */
#include "command-line/table.hpp"

#include "json/writer.hpp"
#include "text/display_width.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace command_line {

using namespace schema;

namespace {

struct BorderLine {
  std::string_view left, junction, fill, right;
};
struct Border {
  BorderLine top, header, row, bottom;
  std::string_view vertical;
};
constexpr Border kDrawn{{"┌", "┬", "─", "┐"}, {"╞", "╪", "═", "╡"}, {"├", "┼", "─", "┤"}, {"└", "┴", "─", "┘"}, "│"};
constexpr BorderLine kDoubleLine{"+", "+", "=", "+"};
constexpr Border kAscii{kDoubleLine, kDoubleLine, {"+", "+", "-", "+"}, kDoubleLine, "|"};

// The caller measures the text, since its bytes say little about its width. A text of width 2 in a
// column of 5 gets 3 blanks; one wider than the column gets none, where a plain subtraction would
// wrap around.
std::string aligned(std::string_view text, std::size_t text_width, const TableColumn& column) {
  const std::string blanks(column.width - std::min(text_width, column.width), ' ');
  return column.right_align ? blanks + std::string(text) : std::string(text) + blanks;
}

// Keeps references to the columns and options, which must outlive it. render() moves the text out
// and so works once.
class Renderer {
 public:
  Renderer(const std::vector<TableColumn>& columns, const TextTableOptions& options)
      : columns_(columns), options_(options), border_(options.ascii_border ? kAscii : kDrawn) {}

  std::string render() {
    add_border(border_.top);
    if (options_.shows_header()) {
      add_line([](const TableColumn& column) {
        return aligned(column.header, text::count_characters(column.header), column);
      });
      add_border(border_.header);
    }
    // Needs at least one column, and the first one sets the number of rows: the others must have
    // no fewer cells.
    const std::size_t rows = columns_.front().cells.size();
    for (std::size_t row = 0; row < rows; ++row) {
      add_row(row);
      add_border(row + 1 < rows ? border_.row : border_.bottom);
    }
    return std::move(out_);
  }

 private:
  // A row is as high as its tallest cell. Beside a cell of three lines, one of a single line is
  // followed by two blank ones.
  void add_row(std::size_t row) {
    std::size_t height = 0;
    for (const TableColumn& column : columns_) height = std::max(height, column.cells[row].size());
    for (std::size_t i = 0; i < height; ++i)
      add_line([&](const TableColumn& column) {
        const auto& lines = column.cells[row];
        const std::string_view line = i < lines.size() ? std::string_view(lines[i]) : "";
        return aligned(line, text::display_width(line), column);
      });
  }

  // With borders each text has a blank on both sides, as in "| a | b |"; without them a single
  // blank separates the columns.
  void add_line(const auto& text_of) {
    std::string line;
    for (const TableColumn& column : columns_) {
      if (!options_.no_border)
        line.append(border_.vertical).append(" ").append(text_of(column)).append(" ");
      else
        line.append(line.empty() ? "" : " ").append(text_of(column));
    }
    if (!options_.no_border) line += border_.vertical;
    finish(line);
  }

  void add_border(const BorderLine& pieces) {
    if (options_.no_border) return;
    std::string line;
    for (const TableColumn& column : columns_) {
      line += line.empty() ? pieces.left : pieces.junction;
      // The 2 stands for the blanks that add_line puts around each text; the two must change
      // together or the junctions no longer meet the vertical lines.
      for (std::size_t i = 0; i < column.width + 2; ++i) line += pieces.fill;
    }
    finish(line.append(pieces.right));
  }

  // Cuts between characters, never within one: at width 3, "│ ab" keeps "│ a", which is 5 bytes.
  // Without a width the limit is the number of bytes, which no count of characters exceeds, so the
  // line stays whole.
  void finish(std::string_view line) {
    std::string_view rest = line;
    for (std::size_t i = 0; !rest.empty() && i < options_.width.value_or(line.size()); ++i) text::take_character(rest);
    out_.append(line.substr(0, line.size() - rest.size())).append("\n");
  }

  const std::vector<TableColumn>& columns_;
  const TextTableOptions& options_;
  const Border& border_;
  std::string out_;
};

// Takes a function so that the value is converted only after its type has been checked.
std::string expect(bool fits, std::string_view type, const auto& text_of) {
  if (!fits) throw Error("got unexpected data (expected {}).", type);
  return text_of();
}

}  // namespace

void TableColumn::add_cell(std::string_view text) {
  auto& lines = cells.emplace_back();
  for (const std::string_view line : text::split_lines(text)) {
    lines.push_back(text::for_terminal(line));
    // Measured after for_terminal, as that is the text that gets printed.
    width = std::max(width, text::display_width(lines.back()));
  }
}

// A header that isn't shown must not widen its column.
TableColumn make_column(std::string header, bool right_align, const TextTableOptions& options) {
  const std::size_t width = options.shows_header() ? text::display_width(header) : 0;
  return {std::move(header), right_align, width};
}

// Null gives an empty cell whatever the schema says. Types without a case of their own, such as
// arrays and objects, are shown as JSON and not checked.
std::string cell_text(const JsonValue& value, const Schema& schema) {
  if (value.is_null() || schema.as<NullSchema>()) return "";
  if (schema.as<BooleanSchema>())
    return expect(value.is_boolean(), "bool", [&] { return value.get<bool>() ? "1" : "0"; });
  // Unsigned values above INT64_MAX are refused, because they would turn negative in the
  // conversion: 9223372036854775807 passes, one more throws.
  if (schema.as<IntegerSchema>())
    return expect(value.is_number_integer() && (!value.is_number_unsigned() || value.get<std::uint64_t>() <= INT64_MAX),
                  "integer", [&] { return std::to_string(value.get<std::int64_t>()); });
  if (schema.as<NumberSchema>())
    return expect(value.is_number(), "number", [&] { return text::format_number(value.get<double>()); });
  if (schema.as<StringSchema>()) return expect(value.is_string(), "string", [&] { return value.get<std::string>(); });
  return json::to_text(value);
}

std::string render_text_table(const std::vector<TableColumn>& columns, const TextTableOptions& options) {
  return Renderer(columns, options).render();
}

}  // namespace command_line
