/*
 * Checks how tickets, CSRF tokens and cookies are made, read and refused. Most tests stop the
 * clock at 1'600'000'000, which is 5F5E1000 in hexadecimal, so that timestamps can be written out
 * in the expected texts. A ticket is signed with one keyring, parsed from its text and verified
 * with another that holds just the public key. Failures are compared by their message, which pins
 * down the check that refused the input. The openssl program serves as a second implementation for
 * signatures and MACs.
 */
#include <filesystem>
#include <gmock/gmock.h>

#include "auth-api/request_auth.hpp"
#include "sys/command.hpp"
#include "sys/digest.hpp"
#include "sys/file.hpp"
#include "sys/read.hpp"
#include "sys/testing.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "text/testing.hpp"

using identity::Userid;
using testing::HasSubstr;
using testing::StartsWith;

namespace auth_api {
namespace {

struct Keys {
  // The members below are built from this key, so it has to be declared first. Going through PEM
  // also tests that both halves survive being written and read.
  keys::Key key = keys::Key::generate_ed25519();
  AuthKeyring signer{.signing_key = keys::Key::private_key_from_pem(key.private_key_to_pem())};
  AuthKeyring verifier{.verification_keys = {keys::Key::public_key_from_pem(key.public_key_to_pem())}};
};

TEST(Tickets, ProveWhatWasSigned) {
  Keys keys;
  sys::StoppedClock clock(1'600'000'000);
  AuthTicket ticket("ZEK", "root@pam");
  std::string text = ticket.sign(keys.signer);
  EXPECT_THAT(text, StartsWith("ZEK:root@pam:5F5E1000::"));
  EXPECT_EQ(ticket.info(), "ZEK:root@pam:5F5E1000::ticketinfo");
  EXPECT_EQ(AuthTicket::parse(text).verify(keys.verifier, "ZEK", {}, kLoginAge), "root@pam");
  // The verifier holds no private key, so signing fails before there is a signature.
  EXPECT_EQ(outcome([&] { ticket.sign(keys.verifier); }), "error signing ticket: no private key available for signing");

  auto verify = [&](std::string_view some, std::optional<std::string_view> bound = {},
                    std::string_view prefix = "ZEK") {
    return outcome([&] { AuthTicket::parse(some).verify(keys.verifier, prefix, bound, kLoginAge); });
  };
  // The ticket was signed without bound data, so asking for some changes what the signature has to
  // cover.
  EXPECT_EQ(verify(text, "root@pam"), "ticket with invalid signature");
  EXPECT_EQ(verify(text, {}, "ZEKTERM"), "ticket with invalid prefix");
  std::string lower = text;
  // Index 14 is the F of 5F5E1000: "ZEK:root@pam:" takes up 0 to 12. The number stays the same,
  // but the signature covers the text as it was written.
  lower[14] = 'f';
  EXPECT_EQ(verify(lower), "ticket with invalid signature");
  // Position 12 is the colon after the name, so this puts another user before the old time and
  // signature.
  EXPECT_EQ(verify("ZEK:eve@pam" + text.substr(12)), "ticket with invalid signature");
  // The lowest 64-bit number must count as old and not overflow when the age is worked out. The
  // signature is empty, yet the message is about the time, so the time is checked first.
  EXPECT_EQ(verify("ZEK:root@pam:-8000000000000000::"), "invalid ticket - expired");
  // Both limits are inclusive: a ticket holds for 7200 s, and one from up to 300 s in the future
  // is accepted, which allows for clocks that differ.
  for (auto [now, expected] : {std::pair{7200, "no error"},
                               {7201, "invalid ticket - expired"},
                               {-300, "no error"},
                               {-301, "invalid ticket - timestamp newer than expected"}}) {
    clock.set(1'600'000'000 + now);
    EXPECT_EQ(verify(text), expected);
  }
}

TEST(Tickets, EncodeTheirDataAndBindMore) {
  Keys keys;
  std::string text = AuthTicket("ZEK", "!tfa!{\"a\":\n}").sign(keys.signer, "eve@pam");
  // A colon separates the fields, so one within the data becomes %3A, and the line break %0A.
  // Quotes and braces stay as they are.
  EXPECT_THAT(text, StartsWith("ZEK:!tfa!{\"a\"%3A%0A}:"));
  EXPECT_EQ(AuthTicket::parse(text).verify(keys.verifier, "ZEK", "eve@pam", kSecondFactorAge), "!tfa!{\"a\":\n}");
  // Names that look like escapes themselves must come back unchanged. "%C3%A4" as typed and the
  // letter whose UTF-8 bytes are C3 A4 are different names.
  for (const char* name : {"%61dmin@corp", "100%@corp", "%C3%A4@corp", "\u00E4@corp"}) {
    std::string ticket = AuthTicket("ZEK", name).sign(keys.signer);
    EXPECT_EQ(AuthTicket::parse(ticket).verify(keys.verifier, "ZEK", {}, kLoginAge), name) << ticket;
  }
  // Reading a cookie undoes percent escapes once before the ticket is parsed, so the parser may
  // get another text than the one that was signed.
  auto from_cookie = [&](const char* name) {
    std::string ticket = AuthTicket("ZEK", name).sign(keys.signer);
    std::string cookie = *extract_cookie(fmt::format("{}={}", kCookieName, ticket), kCookieName);
    return outcome([&] { return AuthTicket::parse(cookie).verify(keys.verifier, "ZEK", {}, kLoginAge); });
  };
  EXPECT_EQ(from_cookie("\u00E4@corp"), "\u00E4@corp");
  EXPECT_EQ(from_cookie("%61dmin@corp"), "ticket with invalid signature");
  Userid user = Userid::parse("eve@pam");
  std::string terminal = new_terminal_ticket().sign(keys.signer, terminal_binding(user, "/nodes/a", 5900));
  EXPECT_THAT(terminal, StartsWith("ZEKTERM::"));
  verify_terminal_ticket(terminal, keys.verifier, terminal_binding(user, "/nodes/a", 5900));
  // The port is part of the binding: a ticket for 5900 doesn't open 5901.
  EXPECT_THROW(verify_terminal_ticket(terminal, keys.verifier, terminal_binding(user, "/nodes/a", 5901)), Error);
}

TEST(Tickets, SayWhatIsWrongWithTheirForm) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"ZEK", "ticket without data"},
      {"ZEK:root@pam", "ticket without timestamp"},
      {"ZEK:root@pam:5F5E1000", "ticket without signature"},
      {"ZEK:root@pam:5F5E1000:", "ticket without signature separator"},
      {"ZEK:root@pam:XYZ::AAAA", "ticket with bad timestamp: invalid digit found in string"},
      {"ZEK:root@pam:5F5E1000::AA==", "ticket with bad signature: invalid base64"},
  };
  for (auto [text, message] : cases) EXPECT_EQ(outcome([&] { AuthTicket::parse(text); }), message) << text;
}

TEST(Keyrings, AcceptWhatAnyOfTheirKeysSigned) {
  // An HMAC key both signs and verifies, so `second` can stand among the verification keys and
  // still make signatures for this test.
  keys::Key first = keys::Key::generate_ed25519(), second = keys::Key::hmac("secret"), third = keys::Key::hmac("other");
  AuthKeyring ring{.signing_key = first, .verification_keys = {second}};
  EXPECT_TRUE(ring.verify(ring.sign("data"), "data"));
  EXPECT_TRUE(ring.verify(second.sign("data"), "data"));
  EXPECT_FALSE(ring.verify(third.sign("data"), "data"));
  // A signature that is one byte short, or empty, gives false and no exception.
  EXPECT_FALSE(ring.verify(second.sign("data").substr(1), "data"));
  EXPECT_FALSE(ring.verify("", "data"));
  EXPECT_THROW(keys::Key::hmac(""), Error);
}

// Keys and signatures are those of the openssl program.
struct OpenSsl : testing::Test {
  sys::TemporaryDirectory directory;

  std::string file(const char* name, std::string_view content) {
    sys::replace_file_atomically(directory / name, content, {.mode = 0600}, false);
    return directory / name;
  }
  std::string run(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "openssl");
    return sys::run_command({.arguments = std::move(arguments)});
  }
};

TEST_F(OpenSsl, VerifiesTicketsWithThePublicKeyFile) {
  // Ed25519 does its own hashing and gets no digest, while openssl has to be told the one for RSA
  // and EC.
  std::pair<std::string, std::vector<std::string>> kinds[] = {
      {"ED25519", {}}, {"RSA", {"-digest", "sha256"}}, {"EC", {"-digest", "sha256"}}};
  for (const auto& [kind, digest] : kinds) {
    std::vector<std::string> generate{"genpkey", "-algorithm", kind};
    // An EC key can't be generated without naming a curve.
    if (kind == "EC") generate.insert(generate.end(), {"-pkeyopt", "ec_paramgen_curve:P-256"});
    keys::Key key = keys::Key::private_key_from_pem(run(generate));
    std::string ticket = AuthTicket("ZEK", "root@pam").sign({.signing_key = key});
    // The signed text ends before the first "::", and the signature starts two characters later. A
    // colon in the data would be escaped, so it can't be found too early.
    std::size_t end = ticket.find("::");

    AuthKeyring verifier{.verification_keys = {keys::Key::public_key_from_pem(key.public_key_to_pem())}};
    EXPECT_EQ(AuthTicket::parse(ticket).verify(verifier, "ZEK", {}, kLoginAge), "root@pam") << kind;
    // What isn't a signature at all must give false for each kind of key, not an error from the
    // library.
    EXPECT_FALSE(verifier.verify("no signature", "data")) << kind;

    std::vector<std::string> verify{"pkeyutl", "-verify", "-rawin", "-pubin"};
    verify.insert(verify.end(), {"-inkey", file("public", key.public_key_to_pem())});
    verify.insert(verify.end(), {"-in", file("text", ticket.substr(0, end))});
    // openssl wants the raw bytes, the ticket holds them in base64.
    verify.insert(verify.end(), {"-sigfile", file("signature", *text::from_base64(ticket.substr(end + 2)))});
    verify.insert(verify.end(), digest.begin(), digest.end());
    EXPECT_THAT(run(verify), HasSubstr("Verified Successfully")) << kind;
  }
}

TEST_F(OpenSsl, MakesTheSameCsrfTokens) {
  sys::StoppedClock clock(1'600'000'000);
  std::string token = make_csrf_token(keys::Key::hmac("secret"), Userid::parse("root@pam"));
  std::string mac =
      run({"dgst", "-sha3-256", "-mac", "HMAC", "-macopt", "key:secret", "-r", file("text", "5F5E1000:root@pam:")});
  // With -r the digest comes first: 64 hex digits are 32 bytes, whose base64 has 43 characters
  // before the padding.
  EXPECT_EQ(token, "5F5E1000:" + text::to_base64(*text::from_hex(mac.substr(0, 64))).substr(0, 43));
}

TEST(CsrfTokens, BelongToOneUserForATime) {
  sys::StoppedClock clock(1'600'000'000);
  keys::Key secret = keys::Key::hmac("secret");
  Userid alice = Userid::parse("alice@pam"), bob = Userid::parse("bob@pam");
  std::string token = make_csrf_token(secret, alice);
  auto verify = [&](const Userid& user, std::string_view some) {
    return outcome([&] { verify_csrf_prevention_token(secret, user, some, kLoginAge); });
  };
  EXPECT_EQ(verify(alice, token), "no error");
  // Unlike in a ticket, the case of the time's digits doesn't matter here.
  EXPECT_EQ(verify(alice, "5f5e1000" + token.substr(8)), "no error");
  // A second form is accepted as well: a plain SHA-256 over time, user and secret in place of the
  // HMAC.
  std::string older = text::to_base64(sys::sha256("5F5E1000:alice@pam:secret")).substr(0, 43);
  EXPECT_EQ(verify(alice, "5F5E1000:" + older), "no error");
  EXPECT_EQ(verify(bob, token), "invalid csrf token - invalid signature.");
  EXPECT_EQ(verify(alice, "a:b:c"), "invalid csrf token - format error - wrong number of parts.");
  // This is 7201 s after the token was made, one more than its age allows.
  clock.set(1'600'007'201);
  EXPECT_EQ(verify(alice, token), "invalid csrf token - timestamp too old.");
}

TEST(Cookies, AreFoundByName) {
  // Spaces around name and value are dropped, and %3A is decoded to a colon.
  EXPECT_EQ(extract_cookie("a=b; ZEKAuthCookie = x%3Ay ;c=d", kCookieName), "x:y");
  EXPECT_EQ(extract_cookie("bare; other=\xFF; ZEKAuthCookie=x", kCookieName), "x");  // others may set anything
  // The escape decodes to a byte that isn't valid UTF-8, so the cookie counts as absent.
  EXPECT_EQ(extract_cookie("ZEKAuthCookie=%FF", kCookieName), std::nullopt);
  // The name with the prefix wins, although a later header has the plain one. Among plain ones the
  // last header wins, as the next line shows.
  EXPECT_EQ(find_ticket_cookie({{"Cookie", "__Host-ZEKAuthCookie=h; ZEKAuthCookie=1"}, {"cookie", "ZEKAuthCookie=2"}}),
            "h");
  EXPECT_EQ(find_ticket_cookie({{"Cookie", "ZEKAuthCookie=1"}, {"cookie", "ZEKAuthCookie=2"}}), "2");
  EXPECT_EQ(find_ticket_cookie({{"Cookie", "ZEKAuthCookie=1\x80"}}), std::nullopt);
}

}  // namespace
}  // namespace auth_api
