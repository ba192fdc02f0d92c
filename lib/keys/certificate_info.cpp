/*
 * Turns the first certificate of a PEM text into a record of plain values for display. The text is
 * parsed once, and the helpers then read names, times and alternative names out of the parsed
 * certificate. What can't be shown is treated by its weight: an unreadable certificate, key or
 * name fails the whole call, while an unreadable time stays empty and an alternative name of
 * another kind is left out. The field table ties each member of the struct to its description.
 */
#include "keys/certificate_info.hpp"

#include <array>
#include <fmt/ranges.h>
#include <openssl/pem.h>

#include "keys/certificate.hpp"
#include "keys/openssl.hpp"
#include "text/utf8.hpp"

using namespace schema;

namespace keys {

static constexpr Fields kFields{field<&CertificateInfo::filename>("Certificate file name."),
                                field<&CertificateInfo::fingerprint>("The SSL Fingerprint."),
                                field<&CertificateInfo::issuer>("Certificate issuer name."),
                                field<&CertificateInfo::notafter>("Certificate's notAfter timestamp (UNIX epoch)."),
                                field<&CertificateInfo::notbefore>("Certificate's notBefore timestamp (UNIX epoch)."),
                                field<&CertificateInfo::pem>("Certificate in PEM format."),
                                field<&CertificateInfo::public_key_bits>("Certificate's public key size if available."),
                                field<&CertificateInfo::public_key_type>("Certificate's public key algorithm."),
                                field<&CertificateInfo::san>("List of certificate's SubjectAlternativeName entries."),
                                field<&CertificateInfo::subject>("Certificate subject name.")};
// constinit makes the compiler build the record, so it is ready before any code runs at startup.
// The field table has to be a constant for that.
constinit const RecordOf<CertificateInfo> CertificateInfo::record{kFields, {.description = "Certificate information."}};

namespace {

void require(bool good) { keys::require(good, "unable to read certificate"); }

// "CN", or "1.2.3.4" for what OpenSSL has no name for.
std::string attribute_name(const ASN1_OBJECT* attribute) {
  if (const int known = OBJ_obj2nid(attribute); known != NID_undef) return OBJ_nid2sn(known);
  // The 1 asks for the dotted numbers even where a name exists. OpenSSL cuts what doesn't fit and
  // ends it with a zero; the cleared array reads as empty if nothing is written.
  std::array<char, 128> numbers{};
  OBJ_obj2txt(numbers.data(), numbers.size(), attribute, 1);
  return numbers.data();
}

// Gives, say, `O = Example, CN = node1`, in the certificate's order. Meant for reading, not for
// splitting again: a comma inside a value stands as it is.
std::string name_text(const X509_NAME* name) {
  std::string text;
  for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
    const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
    unsigned char* value = nullptr;
    const int size = ASN1_STRING_to_UTF8(&value, X509_NAME_ENTRY_get_data(entry));
    // OpenSSL allocates the text, so it gets an owner before the check that may leave the
    // function. On failure the size is negative and the pointer still null.
    const Owned<unsigned char> owned(value);
    require(size >= 0);
    text += fmt::format("{}{} = {}", i ? ", " : "", attribute_name(X509_NAME_ENTRY_get_object(entry)),
                        std::string_view(reinterpret_cast<char*>(value), static_cast<std::size_t>(size)));
  }
  return text;
}

// Nothing for kinds that nobody reads.
std::optional<std::string> alternative_name_text(const GENERAL_NAME& name) {
  // These strings carry a length and may hold zero bytes, so they are never read as C strings.
  const auto bytes = [](const ASN1_STRING* text) {
    return std::span(ASN1_STRING_get0_data(text), static_cast<std::size_t>(ASN1_STRING_length(text)));
  };
  const auto labelled = [&](std::string_view label, const ASN1_STRING* value) -> std::optional<std::string> {
    const std::string text(bytes(value).begin(), bytes(value).end());
    // Certificates can hold any bytes here, but the record holds text, so such an entry is dropped
    // rather than failing the rest.
    if (!text::is_utf8(text)) return std::nullopt;
    return fmt::format("{}: {}", label, text);
  };
  switch (name.type) {
    case GEN_DNS:
      return labelled("DNS", name.d.dNSName);
    case GEN_IPADD:
      return fmt::format("IP: [{}]", fmt::join(bytes(name.d.iPAddress), ", "));
    case GEN_EMAIL:
      return labelled("EMAIL", name.d.rfc822Name);
    case GEN_URI:
      return labelled("URI", name.d.uniformResourceIdentifier);
    default:
      return std::nullopt;
  }
}

std::vector<std::string> alternative_names(const X509* certificate) {
  const Owned<GENERAL_NAMES> names(
      static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)));
  std::vector<std::string> texts;
  // The list is null where the certificate has no such extension, which gives an empty result.
  for (int i = 0; names && i < sk_GENERAL_NAME_num(names.get()); ++i)
    if (auto text = alternative_name_text(*sk_GENERAL_NAME_value(names.get(), i))) texts.push_back(std::move(*text));
  return texts;
}

// Certificate times are in UTC, hence timegm: mktime would shift them by the local time zone. One
// minute past midnight on 1 January 1970 gives 60.
std::optional<std::int64_t> epoch(const ASN1_TIME* time) {
  std::tm parts{};
  if (ASN1_TIME_to_tm(time, &parts) != 1) return std::nullopt;
  parts.tm_isdst = 0;
  return timegm(&parts);
}

}  // namespace

CertificateInfo certificate_info_from_pem(std::string filename, std::string pem) {
  // Checked first, because the text itself becomes part of the record.
  if (!text::is_utf8(pem)) throw Error("certificate in {} is not a valid PEM file", filename);
  const Owned<X509> certificate(PEM_read_bio_X509(read_from(pem).get(), nullptr, nullptr, nullptr));
  require(certificate != nullptr);
  // Borrowed from the certificate, which must outlive it.
  const EVP_PKEY* key = X509_get0_pubkey(certificate.get());
  require(key != nullptr);
  const std::string digest = certificate_digest(certificate.get());
  const char* type = OBJ_nid2ln(EVP_PKEY_get_base_id(key));
  // The members are filled in this order. The file name and PEM text can be moved since nothing
  // reads them any more. The fingerprint joins two hex digits for each byte, as in 0a:ff, which
  // makes 95 characters for 32 bytes.
  return {.filename = std::move(filename),
          .fingerprint = fmt::format("{:02x}", fmt::join(std::span(bytes(digest), digest.size()), ":")),
          .issuer = name_text(X509_get_issuer_name(certificate.get())),
          .notafter = epoch(X509_get0_notAfter(certificate.get())),
          .notbefore = epoch(X509_get0_notBefore(certificate.get())),
          .pem = std::move(pem),
          .public_key_bits = EVP_PKEY_get_bits(key),
          .public_key_type = type ? type : "<unsupported key type>",
          .san = alternative_names(certificate.get()),
          .subject = name_text(X509_get_subject_name(certificate.get()))};
}

}  // namespace keys
