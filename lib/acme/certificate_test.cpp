#include "acme/certificate.hpp"

#include <gmock/gmock.h>

#include "acme/certificate_info.hpp"

namespace acme {
namespace {

using testing::ElementsAre, testing::EndsWith, testing::StartsWith;

TEST(SelfSigned, IsForEveryNameOfTheHost) {
  const std::string long_domain = "region-west-1.department.internal.an-even-longer-label.example.org";
  struct {
    std::optional<std::string> domain;
    std::string common_name;  // which can't have more than 64 characters
  } cases[] = {{"example.org", "alpha.example.org"}, {long_domain, "alpha"}};
  for (const auto& [domain, common_name] : cases) {
    auto pair = create_self_signed_certificate("Fleet", "alpha", domain);
    auto info = certificate_info_from_pem("label", pair.certificate);
    EXPECT_THAT(info.subject, testing::AllOf(StartsWith("O = Fleet, OU = "), EndsWith(", CN = " + common_name)));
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

}  // namespace
}  // namespace acme
