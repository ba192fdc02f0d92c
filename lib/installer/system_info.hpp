// What an installer says about itself and the machine that it runs on. Newer ones may say more, which is passed over.
#pragma once
#include "installer/addresses.hpp"
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace installer {

enum class Product : std::uint8_t { vxq, dqz, kzr, zek };
// Words and enumerators match by position alone: dqz, the second word, belongs to the value 1. A
// new product has to go at the same place in both lists.
constexpr auto words(Product) {
  return schema::enumeration({{"vxq", "Quorvex VXQ Platform"},
                              {"dqz", "Quorvex DQZ"},
                              {"kzr", "Quorvex KZR"},
                              {"zek", "Quorvex Fleet Console"}});
}

using Texts = std::map<std::string, std::string>;

struct ProductConfig {
  std::string fullname;
  // Holds vxq, the enumerator with the value 0, until something is read.
  Product product = {};
  bool enable_btrfs = false;

  // Matters for enable_btrfs, the one name here with an underscore. SystemInfo sets it as well,
  // while IsoInfo and SystemDMI have no such names and do without.
  static constexpr bool keeps_underscores = true;
  static constexpr schema::RecordOptions options{.description = "The per-product configuration of the installer.",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&ProductConfig::fullname>("Full name of the product."),
                  field<&ProductConfig::product>("The name of the product."),
                  field<&ProductConfig::enable_btrfs>("Whether to enable installations on Btrfs.")};
  }
};

struct IsoInfo {
  std::string release, isorelease;

  static constexpr schema::RecordOptions options{.description = "Information about the ISO itself.",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&IsoInfo::release>("Version of the product."),
                  field<&IsoInfo::isorelease>("Version of the ISO itself, e.g. the spin.")};
  }
};

struct SystemDMI {
  // The names inside are free, so an identifier that one machine reports and another lacks needs
  // no change here.
  Texts baseboard, chassis, system;

  static constexpr schema::RecordOptions options{.description = "Collection of various DMI information categories.",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&SystemDMI::baseboard>("Information about the system baseboard."),
                  field<&SystemDMI::chassis>("Information about the system chassis."),
                  field<&SystemDMI::system>("Information about the hardware itself, mostly identifiers.")};
  }
};

struct NetworkInterface {
  std::string link;
  MacAddress mac;

  static constexpr schema::RecordOptions options{.description = "A unique network interface.", .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&NetworkInterface::link>("The network link name"), field<&NetworkInterface::mac>()};
  }
};

// Filters of prepared configurations look into it, and their templates are filled from it.
struct SystemInfo {
  ProductConfig product;
  IsoInfo iso;
  SystemDMI dmi;
  std::vector<NetworkInterface> network_interfaces;

  // Matters for network_interfaces. AnswerFetchData inherits it along with the members.
  static constexpr bool keeps_underscores = true;
  static constexpr schema::RecordOptions options{.description = "Information about the hardware and installer in use."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&SystemInfo::product>(), field<&SystemInfo::iso>(), field<&SystemInfo::dmi>(),
                  field<&SystemInfo::network_interfaces>("Network devices present on the system.")};
  }
};

// Installers say in which version of their format they write.
struct DocumentFormat {
  // Text and not a number, since 1.10 and 1.1 would be the same number.
  std::string version;

  static constexpr schema::RecordOptions options{
      .description = "Metadata of the document, such as the version of its schema.", .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&DocumentFormat::version>(
        "Version of the document's schema as major.minor: the major one changes when older readers can't follow.")};
  }
};

// What an installer posts to get its answer.
struct AnswerFetchData : SystemInfo {
  // Belongs to the request only: a SystemInfo by itself, which is what filters look into, doesn't
  // have it.
  DocumentFormat format;

  // Hides the options of SystemInfo, so nothing is taken over from there: additional has to be set
  // here for the request as a whole.
  static constexpr schema::RecordOptions options{
      .description = "Data sent in the body of POST request when retrieving the answer file via HTTP(S).",
      .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    // The fields of the base work on this type too, since a pointer to a member of SystemInfo
    // applies to what derives from it. Its members thus stand beside $schema, and a field added to
    // SystemInfo appears here by itself.
    return Fields{SystemInfo::fields(), field<&AnswerFetchData::format>().named("$schema")};
  }
};

}  // namespace installer
