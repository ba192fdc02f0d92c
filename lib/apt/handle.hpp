// How standard repositories and the releases of the distribution are named.
#pragma once
#include <optional>
#include <string>

#include "schema/codec.hpp"

namespace apt {

extern const text::Regex handle_pattern;

// A standard repository of a product: "enterprise", "no-subscription", "ceph-squid-test". The text before the last part
// names what the product itself doesn't; it is empty for the product's own repositories.
class APTRepoHandle {
 public:
  static APTRepoHandle parse(std::string_view text);  // in any case

  const std::string& to_string() const { return text_; }
  std::string_view product() const { return std::string_view(text_).substr(0, product_size_); }
  std::string_view component() const {
    return std::string_view(text_).substr(product_size_ == 0 ? 0 : product_size_ + 1);
  }
  bool is_known() const;  // both parts; remotes may be newer than the console
  bool operator==(const APTRepoHandle&) const = default;

  static constexpr auto text_form() {
    return schema::StringSchema{.description = "Handle referencing a standard repository."};
  }

 private:
  std::string text_;
  std::size_t product_size_ = 0;
};

// In the order of their release.
enum class DebianCodename : std::uint8_t {
  lenny,
  squeeze,
  wheezy,
  jessie,
  stretch,
  buster,
  bullseye,
  bookworm,
  trixie,
  forky,
  duke
};
DebianCodename parse_debian_codename(std::string_view text);  // in any case
std::string_view name_of(DebianCodename codename);

}  // namespace apt
