#include <apt-pkg/strutl.h>
#include <gmock/gmock.h>

#include "apt/notes.hpp"
#include "apt/product.hpp"
#include "apt/standard.hpp"
#include "text/testing.hpp"

using namespace apt;
using testing::ElementsAre;
using enum APTRepositoryFileType;

namespace {

const std::string kKey =
    " -----BEGIN PGP PUBLIC KEY BLOCK-----\n .\n mDMEYCQjIxYJ\n =abcd\n -----END PGP PUBLIC KEY BLOCK-----\n";

std::string first_entry(APTRepositoryFileType type, std::string_view text) {
  return schema::write_json<APTRepository>(parse_repositories(type, text).entries.at(0), json::Writer::Order::declared);
}

}  // namespace

TEST(RepositoryText, ListLinesAreRead) {
  const auto parse = [](std::string_view line) { return outcome([&] { return first_entry(list, line); }); };
  EXPECT_EQ(parse("# Debian mirror\r\n#\r\ndeb [ arch=amd64,arm64 \"Signed-By=/opt/my keys/k.gpg\" ] "
                  "file:/srv/dépôt bookworm main contrib # first \r\n"),
            R"({"Types":["deb"],"URIs":["file:/srv/dépôt"],"Suites":["bookworm"],"Components":["main","contrib"],)"
            R"("Options":[{"Key":"arch","Values":["amd64","arm64"]},)"
            R"({"Key":"Signed-By","Values":["/opt/my keys/k.gpg"]}],)"
            R"("Comment":" Debian mirror\n\n first\n","FileType":"list","Enabled":true})");
  for (const char* line : {"# deb file:/srv/a x/", "#deb file:/srv/a x/", "## # deb file:/srv/a x/"})
    EXPECT_EQ(parse(line),
              R"({"Types":["deb"],"URIs":["file:/srv/a"],"Suites":["x/"],"FileType":"list","Enabled":false})");
  const std::pair<const char*, const char*> wrong[]{
      {"\n\ndeb file:/srv/a", "malformed entry on line 3 - missing suite"},
      {"deb # note", "malformed entry on line 1 - missing URI"},
      {"DEB file:/srv/a x y", "malformed entry on line 1 - unknown variant `DEB`, expected `deb` or `deb-src`"},
      {"deb [arch=amd64", "malformed entry on line 1 - options not closed by ']'"},
      {"deb [arch=amd64 file:/a x", "malformed entry on line 1 - got invalid option - 'file:/a'"},
      {"deb [=a] file:/a x", "malformed entry on line 1 - option has no key: '=a'"},
      {"deb [a=] file:/a x", "malformed entry on line 1 - option has no value: 'a='"},
      {"deb \"file:/a x y", "malformed entry on line 1 - missing terminating '\"'"},
      {"deb file:/a[ x y", "malformed entry on line 1 - missing terminating ']'"},
      {"deb file:/a x", "check for repository 1 - missing component(s)"},
      {"deb file:/a x/ y", "check for repository 1 - absolute suite 'x/' does not allow component(s)"},
      {"deb /srv/a x y", "check for repository 1 - invalid URI: '/srv/a'"},
      {"deb file:/\xff x y", "input error - stream did not contain valid UTF-8"},
  };
  for (const auto& [line, message] : wrong) EXPECT_EQ(parse(line), message) << line;
}

TEST(RepositoryText, RemarksAreNoEntries) {
  const char* remarks = "# deb uri suite [component1]\n# deb packages of the vendor\n#deb file:/srv/a x\n";
  const RepositoryText text = parse_repositories(list, std::string(remarks) + "deb file:/srv/a x/\n");
  ASSERT_EQ(text.entries.size(), 1u);
  EXPECT_EQ(write_repositories(text), std::string(remarks) + "deb file:/srv/a x/ \n");
}

TEST(RepositoryText, SourcesStanzasAreRead) {
  const auto parse = [](std::string_view text) { return outcome([&] { return first_entry(sources, text); }); };
  EXPECT_EQ(parse("# both\n \nTYPES: deb deb-src\nURIs: file:/a#b\n# in between\n  file:/c\nSuites: old\nSuites: x/\n"
                  "Enabled: Without\nBad Key: 1\nEmpty: \nPin:a\tb\n"),
            R"({"Types":["deb","deb-src"],"URIs":["file:/a#b","file:/c"],"Suites":["x/"],)"
            R"("Options":[{"Key":"Enabled","Values":["false"]},{"Key":"Pin","Values":["a","b"]}],)"
            R"("Comment":" both\n in between\n","FileType":"sources","Enabled":false})");
  const std::string good = "Types: deb\nURIs: file:/a\nSuites: x/\n\n";
  const std::pair<const char*, const char*> wrong[]{
      {"Types deb", "malformed entry in stanza 2 - got invalid line - 'Types deb'"},
      {": deb", "malformed entry in stanza 2 - option has no key: ': deb'"},
      {"Types: rpm", "malformed entry in stanza 2 - unknown variant `rpm`, expected `deb` or `deb-src`"},
      {"Enabled: no", "check for repository 2 - missing package type(s)"},
  };
  for (const auto& [stanza, message] : wrong) EXPECT_EQ(parse(good + "# nothing\n\n" + stanza), message) << stanza;
}

TEST(RepositoryText, WhatIsReadIsWrittenAgain) {
  const std::pair<APTRepositoryFileType, std::string> files[]{
      {list, "# one\n#two\ndeb file:/a x/\n\n# deb-src [ a=b ] file:/a x main # why\n# the end"},
      {list, "deb [a=[b]] \"[x:y\" y z\n# deb \"[a]:b\" \"x y\" \"\" z\ndeb [a=b] \"[file:/a b\" x y"},
      {list, "deb file:/a[b c]d x y # deb file:/b x y\ndeb [ \"a=b c]\"] file:/a x/ # see page #3\n# see page #3"},
      {sources,
       "# c\nTypes: deb\nURIs: file:/a\nSuites: x/\nSigned-By:\n" + kKey + "Enabled: no\nTrusted: yes\n\n# end"},
      {sources, "Types: deb\nSigned-By: /a\n\t/b\nURIs: file:/a\n# inside\n file:/b\nSuites:\n x\n y\nComponents: z\n"},
  };
  for (const auto& [type, text] : files) {
    const std::string once = outcome([&] {
      const RepositoryText read = parse_repositories(type, text);
      const std::string written = write_repositories(read);
      EXPECT_EQ(parse_repositories(type, written), read) << written;
      return written;
    });
    EXPECT_EQ(write_repositories(parse_repositories(type, once)), once);
  }

  RepositoryText changed = parse_repositories(sources, files[3].second);
  set_entry_enabled(changed.entries[0], true);
  EXPECT_EQ(write_repositories(changed), "# c\nTypes: deb\nURIs: file:/a\nSuites: x/\nSigned-By:\n" + kKey +
                                             "Enabled: true\nTrusted: yes\n\n# end\n");
  changed = parse_repositories(list, "# a\ndeb [a=b,c] file:/a x main contrib # d\ndeb file:/a ./\n# end\n");
  set_entry_enabled(changed.entries[0], false);
  EXPECT_EQ(write_repositories(changed),
            "# a\n# d\n# deb [ a=b,c ] file:/a x main contrib\n\ndeb file:/a ./ \n\n# end\n");
}

TEST(RepositoryFiles, NamesTellWhichFilesCount) {
  const std::pair<const char*, const char*> cases[]{
      {"a.list", "list"},
      {"b-1_c.d.sources", "sources"},
      {"a.list.save", "skipped"},
      {"a.list.dpkg-old", "skipped"},
      {"a.ucf-dist", "skipped"},
      {".a.list", "skipped"},
      {"a.list~", "skipped"},
      {"a", "invalid extension"},
      {"a.", "invalid extension"},
      {"a.LIST", "invalid extension"},
      {"a b.txt", "invalid extension"},
      {"a b.list", "invalid characters in file name"},
  };
  for (const auto& [name, expected] : cases)
    EXPECT_EQ(outcome([&] {
                const auto type = repository_file_type(fmt::format("/none/{}", name));
                return type ? schema::name_of(*type) : "skipped";
              }),
              expected)
        << name;
}

TEST(Handles, HaveAProductAndAComponent) {
  const std::tuple<const char*, const char*, const char*, bool> cases[]{
      {"enterprise", "", "enterprise", true},
      {"Ceph-Squid-No-Subscription", "ceph-squid", "no-subscription", true},
      {"debian-security-main", "debian-security", "main", true},
      {"vxq-enterprise", "vxq", "enterprise", false},
      {"xno-subscription", "", "xno-subscription", false},
  };
  for (const auto& [text, product, component, is_known] : cases) {
    const auto handle = APTRepoHandle::parse(text);
    EXPECT_EQ(std::tuple(handle.product(), handle.component(), handle.is_known()),
              std::tuple(std::string_view(product), std::string_view(component), is_known));
  }
  EXPECT_EQ(outcome([] { return APTRepoHandle::parse("a--b").to_string(); }),
            "quorvex-apt error - invalid APT repository handle: 'a--b'");
}

TEST(Notes, TellSuitesThatDoNotFit) {
  using enum DebianCodename;
  const std::string security = "https://security." DISTRIBUTION_DOMAIN "/debian-security/";
  const std::tuple<DebianCodename, std::string, const char*, const char*> cases[]{
      {bookworm, "file:/a", "bookworm-updates", ""},
      {bookworm, "file:/a", "Bullseye-x", "warning: old suite 'Bullseye' configured!"},
      {bookworm, "file:/a", "trixie", "ignore-pre-upgrade-warning: suite 'trixie' should not be used in production!"},
      {bookworm, "file:/a", "forky", "warning: suite 'forky' should not be used in production!"},
      {bookworm, "file:/a", "testing", "warning: suite 'testing' should not be used in production!"},
      {bookworm, "file:/a", "stable", "warning: use the name of the stable distribution instead of 'stable'!"},
      {bookworm, "file:/a", "Stable", ""},
      {bookworm, security, "bookworm-security", ""},
      {bookworm, security, "bookworm/updates", "warning: expected suite 'bookworm-security'"},
      {buster, security, "buster/updates", ""},
  };
  for (const auto& [current, uri, suite, expected] : cases) {
    const auto text = parse_repositories(list, fmt::format("deb {} {} main", uri, suite));
    std::string found;
    for (const auto& info : collect_repository_infos({{text, "a.list", list}}, current, "/none"))
      if (info.kind != "origin") found += fmt::format("{}: {}", info.kind, info.message);
    EXPECT_EQ(found, expected) << suite;
  }
}

TEST(Notes, ReleaseFilesHaveTheirNamesFromApt) {
  for (std::string uri :
       {"http://a.example/debian", "https://user:word@a.example:8080/x_y/~z", "http://a.example/d é%"})
    EXPECT_EQ(apt_lists_release_path("/lists", uri + "/", "b/updates", "InRelease"),
              "/lists/" + URItoFileName(uri + "/dists/b/updates/InRelease"));
  const std::pair<const char*, const char*> flat[]{
      {"./", "_srv_a_._Release"}, {"/", "_srv_a_Release"}, {"b/c/", "_srv_a_b_c_Release"}};
  for (const auto& [suite, name] : flat)
    EXPECT_EQ(apt_lists_release_path("/lists", "file:/srv/a", suite, "Release"), fmt::format("/lists/{}", name));
}

TEST(StandardRepositories, AreFoundInTheFiles) {
  using enum DebianCodename;
  const std::string uri = "http://download." PRODUCT_DOMAIN "/debian";
  const auto status = [&](HostProduct product, DebianCodename codename, const std::string& text) {
    std::string found;
    for (const auto& [handle, is_on, name, description] :
         list_standard_repositories({{parse_repositories(list, text), "a.list", list}}, product, codename))
      if (is_on) found += fmt::format("{}={} ", handle.to_string(), *is_on);
    return found;
  };
  EXPECT_EQ(status(HostProduct::zek, bookworm, "#deb " + uri + "/zek// bookworm zek-no-subscription"),
            "no-subscription=false ");
  EXPECT_EQ(status(HostProduct::zek, bookworm,
                   "#deb " + uri + "/zek bookworm zektest\ndeb " + uri + "/zek bookworm zek-test\n#deb " + uri +
                       "/zek bookworm zek-test"),
            "test=true ");
  EXPECT_EQ(status(HostProduct::zek, bookworm, "deb " + uri + "/zek bookworm-updates zek-test"), "");
  EXPECT_EQ(status(HostProduct::vxq, trixie, "deb " + uri + " trixie vxq-test\ndeb " + uri + "/ceph-squid trixie test"),
            "test=true ceph-squid-test=true ");
  EXPECT_EQ(standard_repositories(HostProduct::vxq, bookworm).size(), 3u);
}

TEST(ProductVersions, NamesWhatIsMissingAndSortsKernels) {
  std::vector<APTUpdateInfo> installed;
  for (const char* version : {"6.8.12-1", "6.14.8-2", "6.8.12-10"})
    installed.push_back({.Package = "vxq-kernel-6", .OldVersion = version});
  installed.push_back({.Package = "ifupdown2", .OldVersion = "3.1"});
  std::vector<std::string> found;
  for (const auto& package : product_versions(installed))
    found.push_back(package.Package + " " + package.OldVersion.value_or(package.Version));
  EXPECT_THAT(found, ElementsAre("quorvex-fleet-console-meta unknown", "quorvex-fleet-console unknown",
                                 "vxq-kernel-6 6.14.8-2", "vxq-kernel-6 6.8.12-10", "vxq-kernel-6 6.8.12-1",
                                 "ifupdown2 3.1", "quorvex-mail-forward unknown", "quorvex-mini-journalreader unknown",
                                 "quorvex-jwo-helper unknown", "vxq-xtermjs unknown", "zfsutils-linux unknown"));
}
