/*
 * Tests the access control list, its paths, user activity and stored secrets, mostly by tables of
 * input and expected result. The list tests parse a tree from text and compare the text, bits or
 * error messages it gives back. The secret tests share a fixture with files in a temporary
 * directory; they check that a change counts at once, that an old hash is replaced at login, and
 * that a login does not overwrite a change made meanwhile.
 */
#include <filesystem>
#include <gmock/gmock.h>
#include <thread>

#include "access-control/secret_store.hpp"
#include "access-control/user_info.hpp"
#include "sys/password.hpp"
#include "sys/testing.hpp"
#include "sys/time.hpp"
#include "text/testing.hpp"

using identity::Authid;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace access_control {
namespace {

TEST(AclTree, ReadsAndWritesOneFormForTheSameRights) {
  // Each pair is a text and its canonical form. In the third, a@dir's two roles stay on two lines
  // because b@dir shares just one of them. In the fourth, nodes come in path order, and within /b
  // the entry with flag 0 precedes the one with flag 1.
  std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},
      {"acl:1:/:root@pam:Administrator\nacl:1:/:root@pam!t1:Auditor\n", "acl:1:/:root@pam!t1:Auditor\n"},
      {" acl:1:/x:b@dir, a@dir :Auditor \r\n\nacl:1:x/:a@dir:Administrator",
       "acl:1:/x:a@dir:Administrator\nacl:1:/x:a@dir,b@dir:Auditor\n"},
      {"acl:1:/b:@ops:Auditor\nacl:0:/a//c:a@dir:Auditor,Administrator\nacl:0:/b:a@dir:Auditor\n",
       "acl:0:/a/c:a@dir:Administrator,Auditor\nacl:0:/b:a@dir:Auditor\nacl:1:/b:@ops:Auditor\n"},
  };
  for (auto [text, written] : cases) {
    EXPECT_EQ(AclTree::parse("acl.cfg", text).to_string(), written);
    EXPECT_EQ(AclTree::parse("acl.cfg", written).to_string(), written);
  }
  std::pair<std::string_view, std::string_view> wrong[] = {
      {"acl:2:/:a@dir:Auditor", "expected '0' or '1' for propagate flag."},
      {"acl:1:/:a@dir", "wrong number of items."},
      {"ac:1:/:a@dir:Auditor", "line does not start with 'acl'."},
      {"acl:1:/:a@dir:Operator", "unknown role 'Operator'"},
      {"acl:1:/:a@dir:", "unknown role ''"},
      {"acl:1:/::Auditor", "not a valid user id"},
  };
  for (auto [line, message] : wrong)
    EXPECT_EQ(outcome([&] { AclTree::parse("a", "\n" + std::string(line)); }),
              "unable to parse acl config \"a\", line 2 - " + std::string(message));
}

TEST(AclTree, RefusesNamesThatWouldSpeakForOthers) {
  AclTree tree;
  // Written to the file, "mallory@corp,x@corp" would be read back as two users and "@x@corp" as
  // the group x@corp. Authid::parse accepts these ids, so the insert itself has to refuse them.
  for (const char* id : {"mallory@corp,x@corp", "mallory@corp,x@corp!t", "@x@corp"})
    EXPECT_THAT(outcome([&] { tree.insert_user_role("/", Authid::parse(id), "Administrator", true); }),
                HasSubstr("cannot have an entry"))
        << id;
  EXPECT_EQ(tree.to_string(), "");
}

TEST(AclTree, TheDeepestRoleDecides) {
  AclTree tree = AclTree::parse("", R"(
acl:1:/:a@dir:Administrator
acl:0:/:b@dir:Administrator
acl:1:/resource/r1:a@dir:Auditor
acl:0:/resource/r2:a@dir:Auditor
acl:1:/:a@dir!t:Administrator
acl:1:/:c@dir:Auditor
acl:1:/:c@dir!t:Administrator
acl:1:/:@ops:Administrator
)");
  // 0x411 is what Auditor combines: System.Audit 0x1, Resource.Audit 0x10 and Access.Audit 0x400.
  constexpr std::uint64_t all = ~std::uint64_t{0}, audit = 0x411;
  // Auditor on /resource/r2 does not propagate: it replaces Administrator there, yet below it the
  // role from / counts again. A token is cut to its owner, so c@dir!t gets 0x411 despite its
  // Administrator role, while root@pam!t has no entry and gets nothing. The role of @ops reaches
  // nobody.
  struct {
    const char *id, *path;
    std::uint64_t held, propagated;
  } cases[] = {
      {"a@dir", "/", all, all},
      {"a@dir", "/resource/r1", audit, audit},
      {"a@dir", "/resource/r1/guest/100", audit, audit},
      {"a@dir", "/resource/r2", audit, 0},
      {"a@dir", "/resource/r2/guest/100", all, all},
      {"a@dir!t", "/resource/r1", audit, audit},
      {"b@dir", "/", all, 0},
      {"b@dir", "/system", 0, 0},
      {"c@dir!t", "/system", audit, audit},
      {"root@pam", "/anywhere", all, all},
      {"root@pam!t", "/", 0, 0},
      {"ops@dir", "/", 0, 0},
  };
  for (auto [id, path, held, propagated] : cases) {
    Privileges found = tree.lookup_privs(Authid::parse(id), split_acl_path(path));
    EXPECT_EQ(found.held, held) << id << path;
    EXPECT_EQ(found.propagated, propagated) << id << path;
  }
  // c@dir holds 0x411 and 0x50 is required; they share 0x10, which fails the full check and
  // satisfies the partial one.
  Authid c = Authid::parse("c@dir");
  EXPECT_EQ(
      outcome([&] { tree.check_privs(c, split_acl_path("/resource/r1"), kResourceAudit | kResourceModify, false); }),
      "missing permissions 'Resource.Audit&Resource.Modify' on '/resource/r1'");
  EXPECT_EQ(outcome([&] { tree.check_privs(c, {}, kResourceAudit | kResourceModify, true); }), "no error");

  Authid a = Authid::parse("a@dir"), d = Authid::parse("d@dir");
  EXPECT_TRUE(tree.any_privs_below(a, split_acl_path("/resource"), kResourceModify));
  EXPECT_FALSE(tree.any_privs_below(a, split_acl_path("/resource/r1"), kResourceModify));
  tree.insert_user_role("/resource/r1/guest/100", d, "Auditor", false);
  EXPECT_TRUE(tree.any_privs_below(d, {}, kResourceAudit));
  EXPECT_TRUE(tree.any_privs_below(d, split_acl_path("/resource/r1"), kResourceAudit));
  EXPECT_FALSE(tree.any_privs_below(d, split_acl_path("/resource/r2"), kResourceAudit));
  tree.delete_authid(d);
  EXPECT_FALSE(tree.any_privs_below(d, {}, kResourceAudit));
}

TEST(AclTree, SeesWhatIsHeldBelowThoughNotHere) {
  const AclTree tree = AclTree::parse("", R"(
acl:1:/resource/r1:owner@dir:Auditor
acl:1:/:owner@dir!t,more@dir,late@dir:Administrator
acl:0:/resource:more@dir,once@dir:Auditor
acl:0:/resource/r1:late@dir:Auditor
acl:1:/resource/r1:late@dir!t:Administrator
)");
  // The owner of owner@dir!t has a role only from r1 on, so the rights they share first appear
  // there. With late@dir!t, Resource.Modify is shared only below r1: on r1 itself the owner is an
  // Auditor, and under it his Administrator role from / returns. The role of once@dir is on
  // /resource itself, which does not count as below.
  struct {
    const char *id, *path;
    std::uint64_t privilege;
    bool below;
  } cases[] = {
      {"owner@dir!t", "/resource", kResourceAudit, true},     {"owner@dir!t", "/resource", kResourceModify, false},
      {"owner@dir!t", "/resource/r2", kResourceAudit, false}, {"more@dir", "/resource", kResourceModify, true},
      {"once@dir", "/resource", kResourceAudit, false},       {"late@dir!t", "/resource", kResourceModify, true},
      {"late@dir!t", "/system", kSystemAudit, false},         {"root@pam", "/resource", kResourceModify, true},
  };
  for (const auto& [id, path, privilege, below] : cases)
    EXPECT_EQ(tree.any_privs_below(Authid::parse(id), split_acl_path(path), privilege), below) << id << path;
}

TEST(AclPaths, FollowTheSystemsOwnPlaces) {
  // A path is valid as a whole place or as the beginning of one; the empty path begins them all.
  for (const char* good : {"/", "", "//access///acl/", "/resource/r1", "/resource/r1/guest/100", "/resource/r1/storage",
                           "/system/network/interfaces/eth0", "/view/main"})
    EXPECT_EQ(outcome([&] { check_acl_path(good); }), "no error") << good;
  for (const char* bad : {"/access/acl/x", "/resource/r1/guest/100/x", "/resource/r1/other", "/system/network/dns/x",
                          "/view/main/x", "/nodes"})
    EXPECT_EQ(outcome([&] { check_acl_path(bad); }), fmt::format("invalid acl path '{}'.", bad));
}

TEST(Users, AreActiveWhileEnabledAndNotExpired) {
  // With the clock held at 1000, an expiry of 1000 has passed and 1001 has not.
  sys::StoppedClock clock(1000);
  UserConfig users = user_config.codec.parse("user.cfg", R"(user: a@dir

user: off@dir
	enable false

user: old@dir
	expire 1000

user: new@dir
	expire 1001

token: a@dir!t

token: off@dir!t

token: a@dir!old
	expire 999
)");
  CachedUserInfo info(std::make_shared<UserConfig>(users), std::make_shared<AclTree>());
  for (const char* id : {"a@dir", "new@dir", "a@dir!t", "root@pam"})
    EXPECT_TRUE(info.is_active(Authid::parse(id))) << id;
  // A token needs an entry of its own and an active owner: off@dir!t has no limit itself but falls
  // with off@dir.
  for (const char* id : {"off@dir", "old@dir", "off@dir!t", "a@dir!old", "a@dir!none", "none@dir", "root@pam!t"})
    EXPECT_FALSE(info.is_active(Authid::parse(id))) << id;
  EXPECT_FALSE(info.is_superuser("root@pam!t"));
  EXPECT_EQ(info.lookup_privs("no id", {}), 0u);
}

struct Secrets : testing::Test {
  sys::TemporaryDirectory directory;
  std::string path = directory / "shadow", lock = directory / ".lock";

  static sys::CreateOptions preset() { return {.mode = 0600}; }
  SecretStore store(SecretKind kind) { return {kind, path.c_str(), lock.c_str(), preset, preset, "no such token"}; }
};

TEST_F(Secrets, AreRightOrWrongAtOnceAfterAChange) {
  // Both kinds use the same file; the removal at the end lets the second round start without an
  // entry for "a".
  for (SecretKind kind : {SecretKind::kRandom, SecretKind::kPassword}) {
    SecretStore secrets = store(kind);
    auto verify = [&](std::string_view secret) { return outcome([&] { secrets.verify("a", secret); }); };
    const auto change = [&](auto member, auto&&... arguments) {
      config::Change one;
      (secrets.*member)(one, "a", arguments...);
      one.commit();
    };
    EXPECT_EQ(verify("1"), "no such token");
    change(&SecretStore::set, sys::hash_password_yescrypt("1"));
    EXPECT_EQ(verify("1"), "no error");
    EXPECT_EQ(verify("2"), "invalid credentials");
    // The first secret was accepted a moment ago; a remembered success must not outlive the
    // change.
    change(&SecretStore::set, sys::hash_password_yescrypt("2"));
    EXPECT_EQ(verify("1"), "invalid credentials");
    EXPECT_EQ(verify("2"), "no error");
    EXPECT_EQ(secrets.remembers("a", "2"), kind == SecretKind::kRandom);
    EXPECT_FALSE(secrets.remembers("a", "1"));
    change(&SecretStore::remove);
    EXPECT_FALSE(secrets.remembers("a", "2"));
    EXPECT_EQ(verify("2"), "no such token");
  }
}

constexpr const char* kOldHash = "$5$salt$Gcm6FsVtF/Qa77ZKD.iwsJlCVPY0XSMgLJL0Hnww/c1";  // of "password"

TEST_F(Secrets, OfAnOldKindAreHashedAnew) {
  // The entry for b is a number, which cannot be verified but must survive the rewriting of the
  // file.
  sys::write_config_file(path, fmt::format(R"({{"a":"{}","b":5}})", kOldHash));
  SecretStore secrets = store(SecretKind::kPassword);
  EXPECT_EQ(outcome([&] { secrets.verify("b", "5"); }), "no such token");
  EXPECT_EQ(outcome([&] { secrets.verify("a", "password"); }), "no error");
  std::string text = config::read_text(path.c_str());
  EXPECT_THAT(text, StartsWith("{\n  \"a\": \"$y$"));
  EXPECT_THAT(text, EndsWith("\",\n  \"b\": 5\n}"));
  EXPECT_EQ(outcome([&] { secrets.verify("a", "password"); }), "no error");
}

TEST_F(Secrets, KeepAChangeThatALoginWithTheOldOneMeets) {
  sys::write_config_file(path, fmt::format(R"({{"a":"{}"}})", kOldHash));
  SecretStore secrets = store(SecretKind::kPassword);
  // Held by the test so that the login can check the old hash but not yet store a new one.
  auto guard = sys::open_file_locked(lock, std::chrono::seconds(1), sys::LockKind::kExclusive, preset());
  std::jthread login([&] { secrets.verify("a", "password"); });  // right when it looks; then it waits for the lock
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  sys::write_config_file(path, fmt::format(R"({{"a":"{}"}})", sys::hash_password_yescrypt("changed")));
  // Released before the join, which would otherwise wait for a login that waits for this lock.
  guard.reset();
  login.join();
  // Had the login stored a new hash of "password" without looking at the file again, this would
  // fail.
  EXPECT_EQ(outcome([&] { secrets.verify("a", "changed"); }), "no error");
}

}  // namespace
}  // namespace access_control
