// Files of sections, each with a type, an id and one line a property:
//
//   vxq: cluster-1
//   	authid root@pam!console
//   	nodes 192.0.2.10:8006
//   	nodes 192.0.2.11:8006
//
// Every section becomes a record. Where the types have records of their own, their variant stands for all:
//   constexpr auto kRemotes = section_config<Remote>({{"vxq", "id", "type"}, {"dqz", "id", "type"}});
//   constexpr auto kUsers = section_config<std::variant<User, ApiToken>>({{"user", "userid"}, {"token", "tokenid"}});
#pragma once
#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "schema/codec.hpp"
#include "section-config/section_reader.hpp"
#include "text/hash.hpp"

namespace section_config {

template <class T, std::size_t Size>
struct SectionConfig {
  using Record = T;
  std::array<SectionConfigPlugin, Size> plugins;
};

template <class T>
struct Kinds {
  static constexpr const schema::Schema* schema(std::size_t) { return schema::schema_of<T>(); }
};
template <class... Records>
struct Kinds<std::variant<Records...>> {
  static constexpr const schema::Schema* schema(std::size_t kind) {
    return std::array{schema::schema_of<Records>()...}.at(kind);
  }
};

template <class T, std::size_t Size>
constexpr SectionConfig<T, Size> section_config(const SectionConfigPlugin (&plugins)[Size]) {
  SectionConfig<T, Size> config{std::to_array(plugins)};
  for (std::size_t i = 0; i < Size; ++i) config.plugins[i].properties = Kinds<T>::schema(i);
  return config;
}

// The sections of one file in their order.
template <class T>
class SectionConfigData {
 public:
  struct Section {
    std::string id;
    T record;
  };

  T* find(std::string_view id) {
    auto found = positions_.find(id);
    return found == positions_.end() ? nullptr : &sections_[found->second].record;
  }
  const T* find(std::string_view id) const { return const_cast<SectionConfigData*>(this)->find(id); }

  // The record of that kind, where the sections are a variant.
  template <class Kind>
  Kind* find(std::string_view id) {
    T* record = find(id);
    return record ? std::get_if<Kind>(record) : nullptr;
  }
  template <class Kind>
  const Kind* find(std::string_view id) const {
    return const_cast<SectionConfigData*>(this)->template find<Kind>(id);
  }

  // A new section comes last; one that replaces another takes its place. Returns what was there before.
  std::optional<T> insert(std::string id, T record) {
    auto [known, is_new] = positions_.emplace(id, sections_.size());
    if (!is_new) return std::exchange(sections_[known->second].record, std::move(record));
    sections_.push_back({std::move(id), std::move(record)});
    return std::nullopt;
  }

  std::optional<T> remove(std::string_view id) {
    auto found = positions_.find(id);
    if (found == positions_.end()) return std::nullopt;
    std::size_t position = found->second;
    positions_.erase(found);
    for (auto& [_, other] : positions_)
      if (other > position) --other;
    std::optional<T> removed(std::move(sections_[position].record));
    sections_.erase(sections_.begin() + static_cast<std::ptrdiff_t>(position));
    return removed;
  }

  auto begin() const { return sections_.begin(); }
  auto end() const { return sections_.end(); }
  std::size_t size() const { return sections_.size(); }
  bool empty() const { return sections_.empty(); }

 private:
  std::vector<Section> sections_;
  std::unordered_map<std::string, std::size_t, text::Hash, std::equal_to<>> positions_;
};

template <class T>
void read_section(SectionReader& in, T& record) {
  schema::ValueCodec<T>::read(in, in.take(), record);
}
template <class... Records>
void read_section(SectionReader& in, std::variant<Records...>& record) {
  std::size_t kind = 0;
  (void)((kind++ == in.kind() ? (read_section(in, record.template emplace<Records>()), true) : false) || ...);
}

// The file name is for messages only. A section given twice keeps its first place and its last content.
template <class T, std::size_t Size>
SectionConfigData<T> parse_section_config(const SectionConfig<T, Size>& config, std::string_view file_name,
                                          std::string_view text) {
  SectionConfigData<T> data;
  SectionReader in(config.plugins, file_name, text);
  while (in.next_section()) {
    T record{};
    read_section(in, record);
    data.insert(std::string(in.id()), std::move(record));
  }
  return data;
}

// Drops blanks around values, and refuses what else would not read back the same.
template <class T, std::size_t Size>
std::string write_section_config(const SectionConfig<T, Size>& config, std::string_view file_name,
                                 const SectionConfigData<T>& data) {
  SectionWriter out(config.plugins, file_name);
  for (const auto& [id, record] : data) {
    if constexpr (schema::Described<T>)
      out.add(0, id, schema::to_value(record));
    else
      std::visit([&](const auto& kind) { out.add(record.index(), id, schema::to_value(kind)); }, record);
  }
  return std::move(out.out);
}

}  // namespace section_config
