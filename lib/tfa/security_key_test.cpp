// Registrations and logins with a security key made of software, and what becomes of them when one thing is changed.
#include <gmock/gmock.h>

#include "cbor/writer.hpp"
#include "keys/signed_token.hpp"
#include "sys/command.hpp"
#include "sys/read.hpp"
#include "sys/testing.hpp"
#include "text/base64.hpp"
#include "text/testing.hpp"
#include "tfa/entries.hpp"
#include "tfa/login.hpp"

namespace tfa {
namespace {

std::string encoded(std::string_view bytes) { return text::to_base64_url(bytes); }

// What goes into an answer; a test changes one thing.
struct Answer {
  // The defaults fit the fixture's configuration; the type and the challenge come from the test.
  std::string type, challenge, origin = "https://fleet.x.org", site = "x.org", id = "key handle";
  // Bit 1 of the flags says that somebody touched the key, 64 that a new credential is included.
  // The counter is one above the 7 of the registration.
  char flags = 1, counter = 8;
  std::optional<std::size_t> changed_byte;  // of the key's data, after it has signed them

  std::string client_data() const {
    return fmt::format(R"({{"type":"{}","challenge":"{}","origin":"{}"}})", type, challenge, origin);
  }
  // Authenticator data: 32 bytes of the site's hash, the flags at offset 32 and a counter of four
  // bytes, the highest first, at 33 to 36. The braces make a string of these five characters.
  std::string key_data() const { return sys::sha256(site) + std::string{flags, 0, 0, 0, counter}; }

  std::string to_json(const keys::Key& key, TfaType kind) const {
    std::string data = key_data();
    const std::string signature = key.sign(data + sys::sha256(client_data()));
    // After signing, so that the signature is what must give it away. Flags of 1 become 5, where
    // the touch bit is still set, and a counter of 8 becomes 12, which is still high enough.
    if (changed_byte) data[*changed_byte] ^= 4;
    // U2F sends flags, counter and signature in one piece and leaves out the site's hash, though
    // the signature covers it.
    if (kind == TfaType::u2f)
      return fmt::format(R"({{"keyHandle":"{}","clientData":"{}","signatureData":"{}"}})", encoded(id),
                         encoded(client_data()), encoded(data.substr(32) + signature));
    return fmt::format(R"({{"id":"{0}","rawId":"{0}","type":"public-key","challenge":"{1}","response":)"
                       R"({{"authenticatorData":"{2}","clientDataJSON":"{3}","signature":"{4}"}}}})",
                       encoded(id), challenge, encoded(data), encoded(client_data()), encoded(signature));
  }
};

// config_ and pending_ stand for what is stored between calls, so the steps of a test build on
// each other. One software key signs for the whole test.
class SecurityKey : public testing::Test {
 protected:
  // What fails leaves no trace.
  std::string add(TfaType type, std::optional<std::string> challenge = {}, std::optional<std::string> value = {}) {
    // Gives the returned text or the error's message, so that a test can compare either with a
    // string.
    return outcome([&] {
      // Works on a copy that is kept only on success. A refused second step thus leaves its
      // challenge pending, and the same one can be tried again.
      TfaUserChallenges pending = pending_;
      NewTfaEntry entry{.type = type, .description = "mine", .challenge = challenge};
      if (value) entry.value = schema::Secret(*value);
      TfaAddResult result = add_entry(config_, pending, kName, entry);
      pending_ = std::move(pending);
      // A first step returns its challenge, a finished registration has none.
      return result.challenge.value_or("added");
    });
  }

  std::string coordinate(const char* name) const {
    return text::from_base64_url(json::parse(keys::public_jwk(key_))[name].get<std::string>()).value();
  }

  // Whether the user gets in with an answer that `change` was made to.
  bool log_in(TfaType kind, auto change, std::optional<keys::Key> key = {}) {
    // A reference, so that failures, locks and switched-off keys last beyond this call.
    TfaUserData& user = config_.users.at(kName);
    const TfaChallenge challenge = issue_challenge(config_, user, pending_).value();
    Answer answer{.type = "webauthn.get"};
    // U2F has its challenge as text already, WebAuthn as bytes that the client encodes.
    answer.challenge =
        kind == TfaType::u2f ? challenge.u2f->challenge.challenge : encoded(challenge.webauthn->public_key.challenge);
    // Runs after the challenge was issued and before the answer is signed, so a test can also
    // change the configuration here.
    change(answer);
    const std::string json = answer.to_json(key.value_or(key_), kind);
    auto check = [&] { return check_answer(config_, kName, user, pending_, challenge, {kind, json}); };
    const bool is_right = check();
    // A right answer has used up its challenge, so the same one must fail the second time.
    EXPECT_FALSE(check()) << "answered twice";
    return is_right;
  }

  void expect_only_right_answers(TfaType kind) {
    EXPECT_TRUE(log_in(kind, [](Answer&) {}));
    // All data are right here, but another key signed them.
    EXPECT_FALSE(log_in(kind, [](Answer&) {}, keys::Key::generate_p256()));
    // Apart from the two with changed_byte, these are signed as they stand, so the signature is
    // good and the check of the changed part has to refuse them.
    const std::pair<const char*, void (*)(Answer&)> changes[] = {
        {"challenge", [](Answer& answer) { answer.challenge = encoded(std::string(32, 'x')); }},
        {"origin", [](Answer& answer) { answer.origin = "https://fleet.x.org.evil.org"; }},
        {"scheme", [](Answer& answer) { answer.origin = "http://fleet.x.org"; }},
        {"site", [](Answer& answer) { answer.site = "y.org"; }},
        {"nobody there", [](Answer& answer) { answer.flags = 0; }},
        {"id", [](Answer& answer) { answer.id = "other handle"; }},
        {"flags", [](Answer& answer) { answer.changed_byte = 32; }},
        {"counter", [](Answer& answer) { answer.changed_byte = 36; }},
    };
    // The second try in log_in counts as well: 1 failure after the right answer, 2 for the wrong
    // key and 16 here make 19, well below the 100 that would lock the user.
    for (const auto& [name, change] : changes) EXPECT_FALSE(log_in(kind, change)) << name;
  }

  static constexpr const char* kName = "anna@zek";
  const keys::Key key_ = keys::Key::generate_p256();
  // The last WebAuthn setting, whether subdomains are allowed, is left unset at first; a later
  // test sets it to false.
  TfaConfig config_{.u2f = U2fConfig{"x.org", "https://fleet.x.org"},
                    .webauthn = WebauthnConfig{"x", SiteOrigin::parse("https://fleet.x.org"), "x.org", {}}};
  TfaUserChallenges pending_;
};

TEST_F(SecurityKey, ServesByU2f) {
  const sys::TemporaryDirectory directory;
  // A U2F registration is signed by the maker's key and brings its certificate, so a self-signed
  // pair on the curve P-256 is made for it.
  sys::run_command({.arguments = {"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256",
                                  "-nodes", "-subj", "/CN=maker", "-keyout", directory / "key", "-outform", "der",
                                  "-out", directory / "certificate"}});
  const keys::Key maker = keys::Key::private_key_from_pem(sys::read_file(directory / "key"));
  const std::string certificate = sys::read_file(directory / "certificate");
  // An uncompressed point: the byte 4 and two coordinates of 32 bytes, 65 in all.
  const std::string point = "\x04" + coordinate("x") + coordinate("y");

  const std::string request = add(TfaType::u2f);
  const std::string client_data = Answer{.challenge = json::parse(request)["challenge"]}.client_data();
  // The handle that is sent and the one that is signed are given apart, so that a mismatch can be
  // made.
  auto response = [&](std::string handle, const std::string& signed_handle) {
    const std::string signature =
        maker.sign(std::string(1, '\0') + sys::sha256("x.org") + sys::sha256(client_data) + signed_handle + point);
    // The sent handle has its length in front, 10 for "key handle"; the signed one goes without
    // it.
    handle = static_cast<char>(handle.size()) + handle;
    return fmt::format(R"({{"registrationData":"{}","clientData":"{}","version":"U2F_V2"}})",
                       encoded("\x05" + point + handle + certificate + signature), encoded(client_data));
  };
  const std::string good = response("key handle", "key handle");
  // Refused, but the request stays pending thanks to add(), and the good response below can still
  // use it.
  EXPECT_EQ(add(TfaType::u2f, request, response("key handle", "other")), "verification failed");
  // The good response belongs to the first request, so it doesn't fit the fresh one that is made
  // here.
  EXPECT_EQ(add(TfaType::u2f, add(TfaType::u2f), good), "registration challenge did not match");
  EXPECT_EQ(add(TfaType::u2f, "{}", good), "no such challenge");
  EXPECT_EQ(add(TfaType::u2f, request, good), "added");
  expect_only_right_answers(TfaType::u2f);
}

TEST_F(SecurityKey, ServesByWebauthn) {
  auto response = [&](Answer answer, std::string_view format = "none") {
    std::string key;
    cbor::Writer cose(key);
    // Five pairs: the three written by the loop, then x and y. The loop's numbers are label and
    // value in turn: key type 2 (a curve with two coordinates), algorithm -7 (ES256), curve 1
    // (P-256).
    cose.map(5);
    for (int number : {1, 2, 3, -7, -1, 1}) cose.integer(number);
    cose.integer(-2), cose.bytes(coordinate("x"));
    cose.integer(-3), cose.bytes(coordinate("y"));

    std::string attestation;
    cbor::Writer out(attestation);
    out.map(3);
    out.text("fmt"), out.text(format);
    out.text("attStmt"), out.map(0);
    const char size = static_cast<char>(answer.id.size());
    // The 17 zero bytes are the 16 of the authenticator's model id and the high byte of the id's
    // length, which takes two bytes; `size` is the low one.
    out.text("authData"), out.bytes(answer.key_data() + std::string(17, '\0') + size + answer.id + key);
    return fmt::format(R"({{"id":"{0}","rawId":"{0}","type":"public-key","response":)"
                       R"({{"attestationObject":"{1}","clientDataJSON":"{2}"}}}})",
                       encoded(answer.id), encoded(attestation), encoded(answer.client_data()));
  };
  std::string challenge;
  auto start = [&] {
    // Each call begins a new registration and keeps its challenge for the response.
    challenge = json::parse(add(TfaType::webauthn))["publicKey"]["challenge"];
    // Flags of 65 are 64 for the included credential and 1 for the touch.
    return Answer{.type = "webauthn.create", .challenge = challenge, .flags = 65, .counter = 7};
  };

  // Each row breaks one thing and expects the message of the very check that should notice. Flags
  // of 64 lack the touch, flags of 1 the credential.
  const std::pair<void (*)(Answer&), const char*> refused[] = {
      {[](Answer& answer) { answer.type = "webauthn.get"; }, "the answer is of another kind"},
      {[](Answer& answer) { answer.challenge = "x"; }, "the challenge did not match"},
      {[](Answer& answer) { answer.origin = "https://x.org"; }, "the origin did not match: https://x.org"},
      {[](Answer& answer) { answer.site = "y.org"; }, "the answer is for another site"},
      {[](Answer& answer) { answer.flags = 64; }, "nobody touched the security key"},
      {[](Answer& answer) { answer.flags = 1; }, "no credential in authenticator data"},
  };
  for (const auto& [change, message] : refused) {
    Answer answer = start();
    change(answer);
    EXPECT_EQ(add(TfaType::webauthn, challenge, response(answer)), message);
  }
  Answer answer = start();
  EXPECT_EQ(add(TfaType::webauthn, challenge, response(answer, "tpm")),
            "attestation of the kind 'tpm' is not supported");
  answer = start();
  EXPECT_EQ(add(TfaType::webauthn, challenge, response(answer)), "added");
  // The success before has taken the challenge out, so a repeated answer finds none.
  EXPECT_EQ(add(TfaType::webauthn, challenge, response(answer)), "no such challenge");
  answer = start();
  // A fresh challenge this time, so it is the known credential id that gets refused.
  EXPECT_EQ(add(TfaType::webauthn, challenge, response(answer)), "credential id already present");

  expect_only_right_answers(TfaType::webauthn);
  // The counter must go beyond the 7 from the registration; an equal one is refused.
  EXPECT_FALSE(log_in(TfaType::webauthn, [](Answer& a) { a.counter = 7; }));
  // Accepted while the setting is unset, and refused below once it is false.
  EXPECT_TRUE(log_in(TfaType::webauthn, [](Answer& a) { a.origin = "https://sub.fleet.x.org"; }));
  config_.webauthn->allow_subdomains = false;
  EXPECT_FALSE(log_in(TfaType::webauthn, [](Answer& a) { a.origin = "https://sub.fleet.x.org"; }));
  // log_in calls this between issuing the challenge and checking the answer, so the key was
  // offered and is then off.
  auto switch_off = [&](Answer&) { config_.users.at(kName).webauthn[0].enable = false; };
  EXPECT_FALSE(log_in(TfaType::webauthn, switch_off)) << "between the question and the answer";
}

}  // namespace
}  // namespace tfa
