/*
 * Checks the second factor from a single one-time code up to a whole login. The first tests run
 * tables of input through the TOTP key, the stored configuration and the pending challenges, and
 * compare the text or error message that comes out. The Login fixture then plays one user: its
 * helpers share a configuration, the pending challenges and a stopped clock, which tests move to
 * make codes current or let locks run out. Answers within a test build on each other, as they
 * leave failure counts, used codes and locks behind.
 */
#include <gmock/gmock.h>

#include "sys/time.hpp"
#include "text/testing.hpp"
#include "tfa/entries.hpp"
#include "tfa/login.hpp"

namespace tfa {
namespace {

using schema::Secret;
using testing::ElementsAre, testing::IsEmpty;

// Lies 20 seconds into time step 56,666,666, as 56,666,666 * 30 = 1,699,999,980.
constexpr std::int64_t kNow = 1'700'000'000;

std::string declared(const auto& value) { return schema::write_json(value, json::Writer::Order::declared); }

TEST(Totp, MakesTheCodesOfTheStandard) {
  const std::string digits = "1234567890123456789012345678901234567890123456789012345678901234";
  struct {
    std::string algorithm;
    std::size_t size;
    std::string first, last;  // at 59 and at 20,000,000,000 seconds
  } cases[] = {{"SHA1", 20, "94287082", "65353130"},
               {"SHA256", 32, "46119246", "77737706"},
               {"SHA512", 64, "90693936", "47863826"}};
  for (const auto& [algorithm, size, first, last] : cases) {
    const TotpKey key{.secret = digits.substr(0, size), .digits = 8, .algorithm = algorithm};
    EXPECT_EQ(key.step_of(first, 59), 1u) << algorithm;
    EXPECT_EQ(key.step_of(last, 20'000'000'000), 666'666'666u) << algorithm;
    EXPECT_EQ(key.step_of(first, 89), 1u);  // the step before is good, too
    // At 90 seconds the current step is 3, so steps 2, 3 and 4 are tried and the code of step 1 is
    // too old.
    EXPECT_EQ(key.step_of(first, 90), std::nullopt);
    for (const char* wrong : {"", "9428708", "094287082", "-4287082", "9428708x"}) EXPECT_FALSE(key.step_of(wrong, 59));
  }
  // A period of 0 can't divide the time, and with 0 digits the empty code would have the right
  // length. step_of returns nothing for both before it computes a step.
  for (const TotpKey& odd : {TotpKey{.secret = "x", .period = 0}, TotpKey{.secret = "x", .digits = 0}})
    EXPECT_FALSE(odd.step_of("", 59));
}

TEST(Totp, KeysAreUris) {
  // On the right is the URI as written back, or the error. The issuer is written twice, before the
  // account and as a parameter. An escaped colon stays in the account, because the label is split
  // before it is decoded. The empty piece after a last '?' or '&' has no '=' and is refused.
  // digits=256 is reported although the secret is missing as well, since that is checked after all
  // parameters.
  std::pair<std::string, std::string> cases[] = {
      {"otpauth://totp/My%20Fleet:anna?secret=mzxw6ytb=",
       "otpauth://totp/My%20Fleet:anna?secret=MZXW6YTB&digits=6&algorithm=SHA1&period=30&issuer=My%20Fleet"},
      {"otpauth://totp/a%3Ab?digits=+8&algorithm=Sha256&period=60&secret=MZXW6YTB",
       "otpauth://totp/a%3Ab?secret=MZXW6YTB&digits=8&algorithm=SHA256&period=60"},
      {"otpauth://hotp/a?secret=MZXW6YTB", "not an otpauth uri"},
      {"otpauth://totp/a", "missing '?' in otp uri"},
      {"otpauth://totp/a?", "bad value in otpauth uri"},
      {"otpauth://totp/a?secret=MZXW6YTB&", "bad value in otpauth uri"},
      {"otpauth://totp/a?digits=6", "missing secret in otpauth url"},
      {"otpauth://totp/a?secret=0189", "failed to decode otp secret in otpauth url"},
      {"otpauth://totp/a?image=x&secret=MZXW6YTB", "unknown otpauth uri parameter: 'image'"},
      {"otpauth://totp/a?digits=256", "failed to parse value 'digits'"},
      {"otpauth://totp/a?algorithm=MD5", "failed to parse value 'algorithm'"},
  };
  for (const auto& [uri, expected] : cases)
    EXPECT_EQ(outcome([&] { return TotpKey::parse(uri).to_string(); }), expected) << uri;
}

TEST(TfaConfig, KeepsItsStoredForm) {
  // Decides which locks survive: one until 1,699,999,999 is dropped, one until 1,700,000,000, this
  // very second, is kept.
  const sys::StoppedClock clock(kNow);
  const std::string uri = "otpauth://totp/a?secret=MZXW6YTB&digits=6&algorithm=SHA1&period=30";
  const std::string key = R"("cred":{"type_":"ES256","key":{"EC_EC2":{"curve":"SECP256R1","x":"-_8","y":"AA"}}})";
  // Members come out in a fixed order, without nulls and empty descriptions. The bytes 251 and 255
  // become "-_8" in base64url without padding, while the U2F public key is plain base64 and gains
  // its '='. An unknown member of a webauthn credential is dropped, but one at the top or in a
  // user is an error.
  std::pair<std::string, std::string> cases[] = {
      {"{}", "{}"},
      {R"({"webauthn":{"id":"x.org","origin":"HTTPS://X.org:443","rp":"x"},"u2f":{"appid":"a"}})",
       R"({"u2f":{"appid":"a"},"webauthn":{"rp":"x","origin":"https://x.org/","id":"x.org"}})"},
      {R"({"users":{"a@zek":{"tfa-locked-until":1699999999,"recovery":null},"b@zek":{"tfa-locked-until":1700000000}}})",
       R"({"users":{"a@zek":{},"b@zek":{"tfa-locked-until":1700000000}}})"},
      {R"({"users":{"a@zek":{"totp":[{"entry":")" + uri + R"(","created":5,"id":"i","description":""},)" +
           R"({"id":"j","created":5,"entry":{"totp":")" + uri + R"(","last-count":7}}]}}})",
       R"({"users":{"a@zek":{"totp":[{"id":"i","created":5,"entry":")" + uri + R"("},)" +
           R"({"id":"j","created":5,"entry":{"totp":")" + uri + R"(","last-count":7}}]}}})"},
      {R"({"users":{"a@zek":{"webauthn":[{"id":"i","created":5,"entry":{"cred_id":[251,255],"counter":0,"x":1,)" + key +
           R"(}}]}}})",
       R"({"users":{"a@zek":{"webauthn":[{"id":"i","created":5,"entry":{"cred_id":"-_8",)" + key +
           R"(,"counter":0,"backup_eligible":false,"backup_state":false}}]}}})"},
      {R"({"users":{"a@zek":{"u2f":[{"id":"i","created":5,"entry":{"key":{"keyHandle":"-_8=","version":"U2F_V2"},)"
       R"("public-key":"+/8"}}]}}})",
       R"({"users":{"a@zek":{"u2f":[{"id":"i","created":5,"entry":{"key":{"keyHandle":"-_8","version":"U2F_V2"},)"
       R"("public-key":"+/8="}}]}}})"},
      {R"({"user":{"a@zek":{}}})", "unable to parse 'tfa.json' at line 1 column 8"},
      {"{\n\"users\":{\"a@zek\":{\"locked\":true}}}", "unable to parse 'tfa.json' near `users` at line 2 column 27"},
      {R"({"users":{"a@zek":{"yubico":[{"id":"i","created":5,"entry":"k","type":"yubico"}]}}})",
       "unable to parse 'tfa.json' near `entry` at line 1 column 70"},
      {R"({"users":{"a@zek":{"totp":[{"id":"i","created":5,"entry":"otpauth://totp/a"}]}}})",
       "unable to parse 'tfa.json' near `entry` at line 1 column 75"},
  };
  const auto& [parse, write] = tfa_config.codec;
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(outcome([&] { return write("tfa.json", parse("tfa.json", text)); }), expected) << text;
  // For empty text the path matters: with no file there, the configuration is empty.
  EXPECT_EQ(parse("/nowhere", "").users.size(), 0u);
  EXPECT_ANY_THROW(parse("/dev/null", ""));  // what is there must say something
}

TEST(Challenges, AreForgottenAfterTwoMinutes) {
  const sys::StoppedClock clock(kNow);
  auto entry = [](std::int64_t created) {
    return fmt::format(R"({{"challenge":"c","description":"","created":{}}})", created);
  };
  EXPECT_EQ(TfaUserChallenges::parse("{}").to_text(), "{}");
  // Of the three entries the one 121 seconds old is dropped; exactly 120 seconds is still good,
  // and so is a time 5 seconds ahead of the clock.
  EXPECT_EQ(TfaUserChallenges::parse(fmt::format(R"({{"tfa_failures":2,"x":0,"u2f_registrations":[{},{},{}]}})",
                                                 entry(kNow - 121), entry(kNow - 120), entry(kNow + 5)))
                .to_text(),
            fmt::format(R"({{"u2f_registrations":[{},{}],"tfa_failures":2}})", entry(kNow - 120), entry(kNow + 5)));
  EXPECT_ANY_THROW(TfaUserChallenges::parse(R"({"u2f_auths":[{"created":1}]})"));

  TfaUserChallenges pending;
  pending.webauthn_auths.push_back({{RelyingParty::start_authentication({{.cred_id = {"c"}}})}, "c", kNow});
  // The challenge is random, so it is replaced to make the text below predictable. The single byte
  // "c" is "Yw" in base64url.
  pending.webauthn_auths[0].state.ast.challenge = {"c"};
  pending.webauthn_registrations.push_back({{RelyingParty::start_registration({}), {}}, "c", "d", kNow});
  pending.webauthn_registrations[0].state.rs.challenge = {"c"};
  const std::string text = pending.to_text();
  EXPECT_EQ(text,
            R"({"webauthn_registrations":[{"state":{"rs":{"policy":"discouraged","exclude_credentials":[],)"
            R"("challenge":"Yw","credential_algorithms":["ES256","EDDSA","RS256"],"require_resident_key":false,)"
            R"("authenticator_attachment":null,"extensions":{},"allow_synchronised_authenticators":true},)"
            R"("ca_list":null},"challenge":"c","description":"d","created":1700000000}],"webauthn_auths":[{"state":)"
            R"({"ast":{"credentials":[{"cred_id":"Yw","cred":{"type_":"ES256","key":{"EC_EC2":{"curve":"SECP256R1",)"
            R"("x":"","y":""}}},"counter":0,"transports":null,"user_verified":false,"backup_eligible":false,)"
            R"("backup_state":false,"registration_policy":"discouraged","extensions":{"cred_protect":"NotRequested",)"
            R"("hmac_create_secret":"NotRequested","appid":"NotRequested","cred_props":"NotRequested"},"attestation":)"
            R"({"data":"None","metadata":"None"},"attestation_format":"none"}],"policy":"discouraged",)"
            R"("challenge":"Yw","appid":null,"allow_backup_eligible_upgrade":true}},"challenge":"c",)"
            R"("created":1700000000}]})");
  EXPECT_EQ(TfaUserChallenges::parse(text).to_text(), text);
}

// A user's answers, one after the other, with the clock at a time of our choice.
class Login : public testing::Test {
 protected:
  // Adding a TOTP entry takes a code that is right at the clock's time, hence code(0). The members
  // below are initialised before this body runs.
  Login() { add({.type = TfaType::totp, .description = "phone", .totp = Secret(kUri), .value = Secret(code(0))}); }

  TfaAddResult add(const NewTfaEntry& entry) { return add_entry(config_, pending_, kName, entry); }
  TfaUserData& user() { return config_.users.at(kName); }

  // The code of the time step so many steps from now.
  static std::string code(int steps) {
    const TotpKey key = TotpKey::parse(kUri);
    // Asks at a time one step later than the wanted one, which makes the wanted step the first of
    // the three that step_of tries: for steps = 0, kNow + 30 lies in step 56,666,667 and the
    // search begins at 56,666,666. Two-digit codes of neighbouring steps can be equal, and step_of
    // returns the earliest match.
    for (int guess = 0; guess < 100; ++guess) {
      std::string text = fmt::format("{:02}", guess);
      if (key.step_of(text, kNow + steps * 30 + 30) == static_cast<std::uint64_t>(kNow / 30 + steps)) return text;
    }
    throw Error("no code");
  }

  // Each answer gets a challenge of its own. value() throws if none is issued, so the user must
  // have something that can be asked for.
  bool answer(const std::string& response) {
    const auto challenge = issue_challenge(config_, user(), pending_);
    return check_answer(config_, kName, user(), pending_, challenge.value(), TfaAnswer::parse(response));
  }

  static constexpr const char* kName = "anna@zek";
  static constexpr const char* kUri = "otpauth://totp/a?secret=MZXW6YTBOI&digits=2";
  sys::StoppedClock clock_{kNow};
  TfaConfig config_;
  TfaUserChallenges pending_;
};

TEST_F(Login, CodesServeOnceAndOnlyForward) {
  clock_.set(kNow + 3000);
  const std::string now = "totp:" + code(100), next = "totp:" + code(101), later = "totp:" + code(102);
  // Two-digit codes may coincide, and then the refusal of `now` further down would prove nothing.
  ASSERT_NE(now, next);
  EXPECT_FALSE(answer("totp:"));
  EXPECT_FALSE(answer(later));
  // A phone one step ahead is served, while two steps ahead was refused above. Step 101 is
  // remembered, so afterwards neither its code nor that of step 100 is good.
  EXPECT_TRUE(answer(next));
  EXPECT_EQ(pending_.totp_failures, std::nullopt);
  EXPECT_FALSE(answer(next));
  EXPECT_FALSE(answer(now));
  EXPECT_EQ(pending_.totp_failures, 2u);
  // These already fail in parsing: no colon, a kind in capitals, a kind without answers, and JSON
  // that is empty or cut off.
  for (const char* response : {"totp", "TOTP:1", "yubico:1", "u2f:", "webauthn:{"})
    EXPECT_ANY_THROW(TfaAnswer::parse(response)) << response;
}

TEST_F(Login, TooManyFailuresLockTheFactorAndThenTheUser) {
  const auto keys = add({.type = TfaType::recovery}).recovery;
  ASSERT_EQ(keys.size(), 10u);
  clock_.set(kNow + 3000);
  for (int i = 0; i < 8; ++i) EXPECT_FALSE(answer("totp:x"));
  EXPECT_EQ(user().totp_locked, true);
  EXPECT_FALSE(answer("totp:" + code(100)));
  EXPECT_EQ(pending_.tfa_failures, 8u);  // what is refused unseen doesn't count

  // A recovery key is accepted despite the TOTP lock and also lifts it, as the accepted code below
  // shows. It serves once: index 2 is gone from the unused ones.
  EXPECT_TRUE(answer("recovery:" + keys[2]));
  EXPECT_FALSE(answer("recovery:" + keys[2]));
  EXPECT_EQ(user().recovery->unused(), (std::vector<std::uint64_t>{0, 1, 3, 4, 5, 6, 7, 8, 9}));
  EXPECT_TRUE(answer("totp:" + code(100)));

  for (int i = 0; i < 100; ++i) EXPECT_FALSE(answer("recovery:x"));
  // The clock stands at kNow + 3000, so the lock lasts 3600 seconds and holds for unused recovery
  // keys, too.
  EXPECT_EQ(user().tfa_locked_until, kNow + 6600);
  EXPECT_FALSE(answer("recovery:" + keys[3]));
  clock_.set(kNow + 6600);
  EXPECT_TRUE(answer("recovery:" + keys[3]));
  EXPECT_EQ(user().tfa_locked_until, std::nullopt);
}

TEST_F(Login, AsksForWhatTheUserHas) {
  auto challenge = [&] {
    const auto issued = issue_challenge(config_, user(), pending_);
    return issued ? declared(*issued) : "none";
  };
  EXPECT_EQ(challenge(), R"({"totp":true})");
  add({.type = TfaType::recovery});
  user().recovery->entries.resize(1);
  EXPECT_EQ(challenge(), R"({"totp":true,"recovery":[0]})");
  // With the recovery key used, the TOTP entry switched off and a Yubico key that isn't asked for,
  // no challenge is left to issue.
  user().recovery->entries[0].reset();
  user().totp[0].enable = false;
  user().yubico.push_back({{"y", "", kNow, {}}, "cccccc"});
  EXPECT_EQ(challenge(), "none") << "nobody could answer";
  // Who has a key that can't be asked for now doesn't get in with his password alone.
  user().webauthn.push_back({{"i", "", kNow, {}}, {}});
  // Without a webauthn configuration the key can't be asked for, but its presence alone brings
  // about a challenge, here one with no recovery keys left.
  EXPECT_EQ(challenge(), R"({"recovery":[]})");
  user().recovery.reset();
  user().u2f.push_back({{"j", "", kNow, {}}, {}});
  // The id y.org is not the domain of x.org, so this configuration is of no use either, and the
  // challenge stays empty but present.
  config_.webauthn = {.rp = "x", .origin = SiteOrigin::parse("https://x.org"), .id = "y.org"};
  EXPECT_EQ(challenge(), "{}");
}

TEST_F(Login, EntriesAreListedChangedAndDeleted) {
  user().yubico.push_back({{"y", "old", kNow, {}}, "cccccc"});
  add({.type = TfaType::recovery});
  const auto list = list_entries(user());
  ASSERT_EQ(list.size(), 3u);
  EXPECT_EQ(schema::write_json(list[0]), R"({"created":1700000000,"id":"recovery","type":"recovery"})");
  EXPECT_EQ(list[1].type, TfaType::totp);
  // The recovery keys are one entry in the list and for delete_entry, but find_entry doesn't
  // return them.
  EXPECT_EQ(find_entry(user(), "recovery"), nullptr);
  EXPECT_EQ(find_entry(user(), list[2].id)->description, "old");
  EXPECT_FALSE(delete_entry(config_, kName, "x"));
  // A lock that is still set must not keep the user in the configuration once the last entry is
  // gone.
  user().totp_locked = true;
  for (const auto& entry : list) EXPECT_TRUE(delete_entry(config_, kName, entry.id));
  EXPECT_THAT(config_.users, IsEmpty());

  // The messages show the order of the checks, too: the first entry also lacks a description, but
  // its challenge is refused first. An empty description is enough, a missing one is not.
  std::pair<NewTfaEntry, std::string> refused[] = {
      {{.type = TfaType::totp, .challenge = "c"}, "'challenge' parameter is invalid for 'totp' entries"},
      {{.type = TfaType::totp}, "'description' is required for new entries"},
      {{.type = TfaType::totp, .description = "", .totp = Secret(kUri)},
       "'totp' type requires both 'totp' and 'value' parameters"},
      {{.type = TfaType::totp, .description = "", .totp = Secret(kUri), .value = Secret("x")},
       "failed to verify TOTP challenge"},
      {{.type = TfaType::u2f, .description = ""}, "no u2f configuration available"},
      {{.type = TfaType::webauthn, .description = ""}, "no webauthn configuration available"},
      {{.type = TfaType::recovery, .value = Secret("x")},
       "generating recovery tokens does not allow additional parameters"},
      {{.type = TfaType::yubico, .description = "", .value = Secret("cccccc")},
       "Yubico keys are not supported: their codes can't be checked here"},
  };
  for (const auto& [entry, message] : refused) EXPECT_EQ(outcome([&] { add(entry); }), message);
}

}  // namespace
}  // namespace tfa
