// Reads and writes the text of section files by the schemas of their sections.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "json/reader.hpp"
#include "schema/schema.hpp"

namespace section_config {

// One type of section. The header's id and, where the record has a member for it, the header's type become members of
// the record and get no line of their own.
struct SectionConfigPlugin {
  std::string_view type_name;
  std::string_view id_property;
  std::string_view type_key = {};
  const schema::Schema* properties = nullptr;
};

// Reads one section after the other, each as an object. Every value is checked by its schema before the section is
// handed out. The text must outlive the reader.
class SectionReader final : public json::Reader {
 public:
  SectionReader(std::span<const SectionConfigPlugin> plugins, std::string_view file_name, std::string_view text)
      : Reader({.verified = true}), plugins_(plugins), file_name_(file_name), rest_(text) {}

  bool next_section();
  std::string_view id() const { return id_; }
  std::size_t kind() const { return static_cast<std::size_t>(plugin_ - plugins_.data()); }

  json::Token take() override;
  bool next_member(std::string_view& name) override;
  bool next_element() override;
  void leave_array(std::size_t taken) override;
  std::unique_ptr<json::Reader> clone() const override { return std::make_unique<SectionReader>(*this); }

 private:
  struct Property {
    std::string_view name;
    std::size_t line;
    bool is_list;
    json::Token value;
  };

  bool take_line(std::string_view& line);
  void begin_section(std::string_view header);
  void add_property(std::string_view line);
  void end_section();

  std::span<const SectionConfigPlugin> plugins_;
  std::string_view file_name_, rest_;
  std::size_t line_ = 0;

  const SectionConfigPlugin* plugin_ = nullptr;
  std::string_view id_;
  std::vector<Property> properties_;  // sorted by name, the elements of a list in their order
  std::size_t next_ = 0;
  bool entered_ = false;
  std::string_view list_;  // name of the property whose elements are being read
};

class SectionWriter {
 public:
  SectionWriter(std::span<const SectionConfigPlugin> plugins, std::string_view file_name)
      : plugins_(plugins), file_name_(file_name) {}

  // Verifies the whole section first. A value with a type key names its plugin itself.
  void add(std::size_t kind, std::string_view id, const JsonValue& properties);

  std::string out;

 private:
  std::span<const SectionConfigPlugin> plugins_;
  std::string_view file_name_;
};

}  // namespace section_config
