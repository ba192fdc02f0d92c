#include <gmock/gmock.h>

#include "json/reader.hpp"
#include "keys/certificate.hpp"
#include "keys/certificate_info.hpp"
#include "keys/signed_token.hpp"
#include "sys/command.hpp"
#include "text/base64.hpp"
#include "text/testing.hpp"

namespace keys {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::StartsWith;

TEST(SelfSigned, IsForEveryNameOfTheHost) {
  const std::string long_domain = "region-west-1.department.internal.an-even-longer-label.example.org";
  struct {
    std::optional<std::string> domain;
    std::string common_name;  // which can't have more than 64 characters
  } cases[] = {{"example.org", "alpha.example.org"}, {long_domain, "alpha"}};
  for (const auto& [domain, common_name] : cases) {
    auto pair = create_self_signed_certificate("Fleet", "alpha", domain);
    auto info = certificate_info_from_pem("label", pair.certificate);
    EXPECT_THAT(info.subject, testing::MatchesRegex("O = Fleet, OU = [0-9A-F-]{36}, CN = " + common_name));
    EXPECT_EQ(info.issuer, info.subject);
    EXPECT_THAT(info.san, ElementsAre("IP: [127, 0, 0, 1]", "IP: [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1]",
                                      "DNS: localhost", "DNS: alpha", "DNS: alpha." + *domain));
    EXPECT_EQ(info.public_key_type, "rsaEncryption");
    EXPECT_EQ(info.public_key_bits, 4096u);
    EXPECT_EQ(info.fingerprint.value().size(), 95u);
    EXPECT_EQ(*info.notafter - *info.notbefore, 365'000LL * 86400);
    EXPECT_THAT(pair.private_key, StartsWith("-----BEGIN PRIVATE KEY-----\n"));
  }
}

TEST(CertificateRequest, NamesAreTakenAsTheyAre) {
  const auto described = [](const std::vector<std::string>& names) {
    return sys::run_command(
        {.arguments = {"openssl", "req", "-inform", "der", "-noout", "-verify", "-text", "-nameopt", "oneline"},
         .input = create_certificate_request(names).der});
  };
  const std::string text = described({"a.example", "b.example,DNS:c.example"});
  EXPECT_THAT(text, HasSubstr("Subject: CN = a.example\n"));
  EXPECT_THAT(text, HasSubstr("DNS:a.example, DNS:b.example,DNS:c.example\n"));
  EXPECT_THAT(text, HasSubstr("Digital Signature, Key Encipherment\n"));
  EXPECT_THAT(described({std::string(70, 'a') + ".example"}), HasSubstr("Subject: \n"));  // too long for a common name
}

TEST(Pairs, AreCheckedBeforeTheyAreUsed) {
  const auto make = [](const char* name) {
    const std::string both = sys::run_command(
        {.arguments = {"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                       "-days", "2", "-subj", std::string("/CN=") + name, "-keyout", "-"}});
    const std::size_t certificate = both.find("-----BEGIN CERT");
    return CertificatePair{both.substr(certificate), both.substr(0, certificate)};
  };
  const CertificatePair own = make("own"), other = make("other");
  const CertificatePair checked = checked_pair("a comment\n" + own.certificate + other.certificate, own.private_key);
  EXPECT_EQ(checked.certificate, own.certificate + "\n" + other.certificate);
  EXPECT_TRUE(belong_together(checked));

  const std::pair<CertificatePair, const char*> refused[] = {
      {{own.certificate, other.private_key}, "the private key does not belong to the certificate"},
      {{other.certificate + own.certificate, own.private_key}, "the private key does not belong to the certificate"},
      {{"", own.private_key}, "failed to decode certificate chain: there is no certificate"},
      {{own.certificate + "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n", own.private_key},
       "failed to decode certificate chain: "},
      {{own.certificate, "nothing"}, "failed to parse private key: "}};
  for (const auto& [pair, message] : refused) {
    EXPECT_THAT(outcome([&] { checked_pair(pair.certificate, pair.private_key); }), StartsWith(message));
    EXPECT_FALSE(belong_together(pair) && pair.certificate == own.certificate) << message;
  }
}

// The examples of RFC 7515 (A.1 to A.3) and RFC 7638.
TEST(SignedTokens, AreThoseOfTheStandard) {
  const std::string rsa_key =
      R"({"kty":"RSA","n":"ofgWCuLjybRlzo0tZWJjNiuSfb4p4fAkd_wWJcyQoTbji9k0l8W26mPddxHmfHQp-Vaw-4qPCJrcS2mJPMEzP1Pt0Bm4d4QlL-yRT-SFd2lZS-pCgNMsD1W_YpRPEwOWvG6b32690r2jZ47soMZo9wGzjb_7OMg0LOL-bSf63kpaSHSXndS5z5rexMdbBYUsLA9e-KXBdQOS-UTo7WTBEMa2R2CapHg665xsmtdVMTBQY4uDZlxvb3qCo5ZwKh9kG4LT6_I5IhlJH7aGhyxXFvUK-DWNmoudF8NAco9_h9iaGNj8q2ethFkMLs91kzk2PAcDTW9gb54h4FRWyuXpoQ","e":"AQAB"})";
  const std::string payload =
      "eyJpc3MiOiJqb2UiLA0KICJleHAiOjEzMDA4MTkzODAsDQogImh0dHA6Ly9leGFtcGxlLmNvbS9pc19yb290Ijp0cnVlfQ";
  const Key rsa = key_from_jwk(json::parse(rsa_key));
  const Key ec = key_from_jwk(json::parse(
      R"({"kty":"EC","crv":"P-256","x":"f83OJ3D2xF1Bg8vub9tLe1gHMzV76e8Tus9uPHvRVEU","y":"x_FEzRu9m36HLN_tue659LNpXW6pCyStikYjKIWI5a0"})"));
  const Key hmac = Key::hmac(
      *text::from_base64_url("AyM1SysPpbyDfgZld3umj1qzKObwVMkoqQ-EstJQLr_T-1qS0gZH75aKtMN3Yj0iPS4hcgUuTwjAzZr1Z9CAow"));
  const std::pair<const Key&, std::string> tokens[] = {
      {rsa, "eyJhbGciOiJSUzI1NiJ9." + payload +
                ".cC4hiUPoj9Eetdgtv3hF80EGrhuB__dzERat0XF9g2VtQgr9PJbu3XOiZj5RZmh7AAuHIm4Bh-0Qc_lF5YKt_"
                "O8W2Fp5jujGbds9uJdbF9CUAr7t1dnZcAcQjbKBYNX4BAynRFdiuB--f_nZLgrnbyTyWzO75vRK5h6xBArLIARNPvkSjtQBMHlb1L"
                "07Qe7K0GarZRmB_eSN9383LcOLn6_dO--xi12jzDwusC-eOkHWEsqtFZESc6BfI7noOPqvhJ1phCnvWh6IeYI2w9QOYEUipUTI8np6"
                "LbgGY9Fs98rqVt5AXLIhWkWywlVmtVrBp0igcN_IoypGlUPQGe77Rw"},
      {ec, "eyJhbGciOiJFUzI1NiJ9." + payload +
               ".DtEhU3ljbEg8L38VWAfUAqOyKAM6-Xx-F4GawxaepmXFCgfTjDxw5djxLa8ISlSApmWQxfKTUJqPP3-Kg6NU1Q"},
      {hmac, "eyJ0eXAiOiJKV1QiLA0KICJhbGciOiJIUzI1NiJ9." + payload + ".dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"}};
  for (const auto& [owner, text] : tokens) {
    const SignedToken token = SignedToken::parse(text);
    for (const Key& key : {rsa, ec, hmac}) EXPECT_EQ(token.verify({&key, 1}), key.get() == owner.get()) << text;
    SignedToken changed = token;
    changed.payload[0] = 'f';
    EXPECT_FALSE(changed.verify({&owner, 1}));
    for (const char* header : {R"({"alg":"none"})", R"({"alg":"HS256"})", R"({"alg":"RS256","crit":["b64"]})"}) {
      changed = sign_token(Key::hmac(owner.is("HMAC") ? "x" : owner.public_key_to_pem()), header, "{}");
      EXPECT_FALSE(changed.verify({&owner, 1})) << header;
    }
  }
  EXPECT_EQ(
      jwk_thumbprint(key_from_jwk(json::parse(
          R"({"kty":"RSA","n":"0vx7agoebGcQSuuPiLJXZptN9nndrQmbXEps2aiAFbWhM78LhWx4cbbfAAtVT86zwu1RK7aPFFxuhDR1L6tSoc_BJECPebWKRXjBZCiFV4n3oknjhMstn64tZ_2W-5JsGY4Hc5n9yBXArwl93lqt7_RN5w6Cf0h4QyQ5v-65YGjQR0_FDW2QvzqY368QQMicAtaSqzs8KJZgnYb9c7d0zgdAZHzu6qMQvRL5hajrn1n91CbOpbISD08qNLyrdkt-bFTWhAI4vMQFh6WeZu0fM4lFd2NcRwr3XPksINHaQ-G_xBniIqbw0Ls1jF44-csFCur-kEgU8awapJzKnqDKgw","e":"AQAB"})"))),
      "NzbLsXh8uDCcd-6MNwXF4W_7noWXFZAfHkxZsRGC9Xs");
}

TEST(SignedTokens, HaveNumbersOfFullLength) {
  for (const Key& key : {Key::generate_p256(), Key::generate_rsa(2048), Key::hmac("secret")})
    for (int i = 0; i < 300; ++i) {  // one number in 256 begins with a zero
      const std::string header = fmt::format(R"({{"alg":"{}"}})", token_algorithm(key));
      const SignedToken token = sign_token(key, header, "");
      ASSERT_TRUE(token.verify({&key, 1}));
      if (!key.is("EC")) break;
      ASSERT_EQ(token.signature.size(), 86u);
      ASSERT_EQ(public_jwk(Key::generate_p256()).size(), public_jwk(key).size());
    }
  EXPECT_EQ(outcome([] { public_jwk(Key::generate_ed25519()); }), "unsupported key type");
  EXPECT_EQ(outcome([] { token_algorithm(Key::generate_ed25519()); }), "unsupported key type");
}

}  // namespace
}  // namespace keys
