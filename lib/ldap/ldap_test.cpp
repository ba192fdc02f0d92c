/*
 * Checks what a synchronisation makes of given users and permissions, which filter a search sends,
 * and that a silent server ends in a timeout. The synchronisation tests feed fixed entries to
 * run_user_sync() and mostly compare the configuration before and after, so they need no server.
 * Only the last test opens a socket, a listener of its own on the loopback interface.
 */
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "ldap/sync.hpp"
#include "text/testing.hpp"

using access_control::AclTree;
using access_control::user_config;
using access_control::UserConfig;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using zek::RemoveVanished;

namespace ldap_client {
namespace {

// Not part of kBefore, yet in every result that is written. It stands ahead of new@corp, so it is
// there before the synchronisation adds anybody.
constexpr std::string_view kRoot = "user: root@pam\n\tcomment Superuser\n\n";
// ann@corp is still at the server, gone@corp is not. gone@other has the same name in another realm
// and must survive, while the token shares the fate of its owner.
constexpr std::string_view kBefore = R"(user: ann@corp
	comment for years
	lastname Old

user: gone@corp
	enable false

user: gone@other

token: gone@corp!script

)";
constexpr std::string_view kAcl = "acl:1:/:ann@corp,gone@corp,gone@corp!script:Auditor\n";

// As servers answer: with names in their own spelling, and with more than people.
const std::vector<LdapEntry> kEntries{
    {.dn = "cn=room", .attributes = {{"mail", {"room@example.com"}}}},
    {.dn = "uid=Ann", .attributes = {{"uid", {"Ann", "second"}}, {"mail", {"ann@example.com"}}, {"sn", {}}}},
    {.dn = "uid=new", .attributes = {{"uid", {"new"}}, {"mail", {"x\u0092y"}}, {"sn", {"New"}}}}};

// "UID" and "Mail" are spelt differently from the entries' "uid" and "mail", so each test that
// goes through here also needs attribute names to match in any case.
UserSyncJob job_with(std::optional<std::string> defaults, const SyncRequestOptions& options = {}) {
  zek::LdapRealmConfig realm;
  realm.realm = "corp";
  realm.user_attr = "UID";
  realm.sync_attributes = "email=Mail,lastname=sn";
  realm.sync_defaults_options = std::move(defaults);
  return build_sync_job(realm, connection_settings(realm), options);
}

TEST(UserSync, FollowsItsOptions) {
  struct Case {
    std::optional<std::string> defaults;
    SyncRequestOptions options;
    std::string users, acl;
  };
  const std::string gone = "user: gone@corp\n\tenable false\n\n";
  const std::string others = "user: gone@other\n\ntoken: gone@corp!script\n\n";
  // The server's "Ann" must end up in the stored ann@corp, with its comment kept and the address
  // added. Enable and expire were unset before and are written out by the synchronisation.
  const auto ann = [](std::string_view rest) {
    return fmt::format("user: ann@corp\n\tcomment for years\n\temail ann@example.com\n\tenable true\n\texpire 0\n{}\n",
                       rest);
  };
  const auto fresh = [](bool enabled) {
    return fmt::format("user: new@corp\n\tenable {}\n\texpire 0\n\tlastname New\n", enabled);
  };
  const std::string old_name = "\tlastname Old\n", all(kAcl), without_gone = "acl:1:/:ann@corp:Auditor\n";
  // First, without options nobody goes and the old last name stays, although the server's list for
  // it is empty. Second, "properties" clears that name, but "acl" does nothing without "entry", as
  // permissions go only with a removed user. Third, gone@corp, its token and their permissions
  // vanish, and the new user is disabled. Fourth, the request's list replaces the default one, so
  // the last name and the permissions stay, and its enable-new wins over 0.
  const Case cases[] = {
      {{}, {}, ann(old_name) + gone + others + std::string(kRoot) + fresh(true), all},
      {"remove-vanished=properties;acl", {}, ann("") + gone + others + std::string(kRoot) + fresh(true), all},
      {"enable-new=0,remove-vanished=acl;entry",
       {},
       ann(old_name) + "user: gone@other\n\n" + std::string(kRoot) + fresh(false),
       without_gone},
      {"enable-new=0,remove-vanished=acl;entry;properties",
       {zek::RemoveVanishedList{{RemoveVanished::entry}}, true},
       ann(old_name) + "user: gone@other\n\n" + std::string(kRoot) + fresh(true),
       all},
  };
  for (const Case& c : cases) {
    // Parsed anew for each case, since the run changes both in place.
    UserConfig users = user_config.codec.parse("user.cfg", kBefore);
    AclTree acl = AclTree::parse("acl.cfg", kAcl);
    run_user_sync(job_with(c.defaults, c.options), kEntries, users, acl);
    EXPECT_EQ(user_config.codec.write("user.cfg", users), c.users) << c.defaults.value_or("");
    EXPECT_EQ(acl.to_string(), c.acl) << c.defaults.value_or("");
  }
}

TEST(UserSync, RemovesNobodyWhoseNameCanNotBeRead) {
  UserConfig users = user_config.codec.parse("user.cfg", kBefore);
  AclTree acl;
  // No uid can be read here, but the distinguished name holds it with an escaped "o": "G\6Fne" is
  // "Gone", which is gone@corp in another case. Nothing speaks for ann@corp, so that account goes.
  const std::vector<LdapEntry> entries{
      {.dn = "cn=1+UID=G\\6Fne,ou=hidden", .attributes = {{"mail", {"x@example.com"}}}}};
  run_user_sync(job_with("remove-vanished=entry"), entries, users, acl);
  EXPECT_TRUE(users.find("gone@corp") && !users.find("ann@corp"));
}

// None of the odd entries yields a user: the name is missing, empty, malformed or too long. That
// must count like an empty answer, or "entry" would delete the whole realm.
TEST(UserSync, RefusesAnswersWithNobodyOrFarTooMany) {
  const std::vector<LdapEntry> odd{
      {.dn = "cn=room", .attributes = {{"mail", {"room@example.com"}}}},
      {.attributes = {{"uid", {}}}},
      {.attributes = {{"uid", {"two words"}}}},
      {.attributes = {{"uid", {"a/b"}}}},
      {.attributes = {{"uid", {"\u00A0ann"}}}},
      {.attributes = {{"uid", {std::string(60, 'x')}}}},
  };
  UserConfig users = user_config.codec.parse("user.cfg", kBefore);
  AclTree acl;
  for (const auto& entries : {odd, {}})
    EXPECT_THAT(outcome([&] { run_user_sync(job_with("remove-vanished=entry"), entries, users, acl); }),
                HasSubstr("nothing is changed"));
  // One more than the limit, with names from u0 to u50000.
  std::vector<LdapEntry> invented(50'001);
  for (std::size_t i = 0; i < invented.size(); ++i) invented[i].attributes = {{"uid", {fmt::format("u{}", i)}}};
  EXPECT_THAT(outcome([&] { run_user_sync(job_with({}), invented, users, acl); }), HasSubstr("more than 50000 users"));
}

// A filter without outer parentheses gets them, and one that has them isn't wrapped again. The
// last parenthesis of `rest` closes the "(&".
TEST(UserSearch, AsksForAnyAttributeOfAnyClass) {
  UserSearch search{.attributes = {"uid", "mail"}, .user_classes = {"person", "user"}};
  const std::string rest = "(|(uid=*)(mail=*))(|(objectclass=person)(objectclass=user)))";
  EXPECT_EQ(build_entry_search_filter(search), "(&" + rest);
  search.filter = "memberOf=cn=admins";
  EXPECT_EQ(build_entry_search_filter(search), "(&(memberOf=cn=admins)" + rest);
  search.filter = "(!(uid=a*))";
  EXPECT_EQ(build_entry_search_filter(search), "(&(!(uid=a*))" + rest);
}

// Nobody accepts the connection, but the kernel completes it from the backlog. Connecting thus
// succeeds, and it is the wait for an answer that must end, here after 100 ms.
TEST(Connection, GivesUpASilentServer) {
  const sys::Fd listener(::socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  // The port is still 0, so the system picks a free one, which getsockname() then tells.
  ASSERT_EQ(::bind(listener.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(::listen(listener.get(), 5), 0);
  ::getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
  const LdapConnectionSettings settings{.servers = {"127.0.0.1"},
                                        .port = ntohs(address.sin_port),
                                        .user_attr = "uid",
                                        .time_limit = std::chrono::milliseconds(100)};
  EXPECT_THAT(outcome([&] { authenticate_user(settings, "ann", Secret("secret")); }), StartsWith("timeout"));
}

}  // namespace
}  // namespace ldap_client
