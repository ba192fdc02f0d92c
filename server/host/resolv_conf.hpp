// The name servers of this host.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/formats.hpp"
#include "schema/record.hpp"

namespace server {

// Serves in both directions. As read, an absent member means that the file has no such line; as
// given to update_dns, it means that the present value stays. A search given as an empty string
// removes the search lines.
struct ResolvConf {
  std::optional<std::string> search, dns1, dns2, dns3;
  std::optional<std::string> other_lines;  // changes leave them alone

  static constexpr schema::RecordOptions options{.description = "DNS configuration from '/etc/resolv.conf'"};
  static constexpr auto fields() {
    using namespace schema;
    // The same pattern decides on reading whether a line counts as a name server, so an address
    // accepted here is recognised again.
    constexpr StringSchema kAddress{.format = &ip_pattern};
    return Fields{
        field<&ResolvConf::search>("Search domain for host-name lookup.", StringSchema{.format = &single_line_pattern}),
        field<&ResolvConf::dns1>("First name server IP address.", kAddress),
        field<&ResolvConf::dns2>("Second name server IP address.", kAddress),
        field<&ResolvConf::dns3>("Third name server IP address.", kAddress),
        field<&ResolvConf::other_lines>("Other data found in the configuration file (resolv.conf).").named("options")};
  }
};

// The values index the list of servers in update_dns, so their order must stay dns1, dns2, dns3.
enum class ResolvConfProperty { dns1, dns2, dns3 };
constexpr auto words(ResolvConfProperty) {
  // The pairs don't name their enumerators, so keep them in the same order.
  return schema::enumeration({{"dns1", "Delete first nameserver entry"},
                              {"dns2", "Delete second nameserver entry"},
                              {"dns3", "Delete third nameserver entry"}});
}

struct CurrentResolvConf {
  ResolvConf settings;
  std::string digest;
};
CurrentResolvConf read_resolv_conf();

// Refuses to change a file with another digest than its editor saw.
void update_dns(const ResolvConf& given, const std::vector<ResolvConfProperty>& deleted,
                const std::optional<std::string>& digest);

}  // namespace server
