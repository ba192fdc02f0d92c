// What a certificate says about itself, for people who must decide whether to trust it.
#pragma once
#include "schema/record.hpp"

namespace keys {

struct CertificateInfo {
  std::string filename;
  std::optional<std::string> fingerprint;
  std::string issuer;
  std::optional<std::int64_t> notafter, notbefore;
  std::optional<std::string> pem;
  std::optional<std::uint32_t> public_key_bits;
  std::string public_key_type;
  std::vector<std::string> san;
  std::string subject;

  static const schema::RecordOf<CertificateInfo> record;
};

// Describes the first certificate of the PEM text. The file name is a label.
CertificateInfo certificate_info_from_pem(std::string filename, std::string pem);

}  // namespace keys
