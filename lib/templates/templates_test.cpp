#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/reader.hpp"
#include "sys/file.hpp"
#include "templates/page_grammar.hpp"
#include "templates/page_templates.hpp"
#include "text/error.hpp"
#include "text/testing.hpp"

namespace templates {
namespace {

namespace fs = std::filesystem;

const JsonValue kData = json::parse(R"({
  "name": "<b a=\"1\">'&`", "none": [], "zero": 0, "yes": true, "nil": null, "key": "x", "list": ["a", "b", "c"],
  "object": {"x": 1, "y": {"z": "deep"}},
  "people": [{"name": "Ann", "pets": ["cat", "dog"]}, {"name": "Bob", "pets": []}]})");

TEST(Pages, Render) {
  struct {
    const char *page, *text;
  } const cases[] = {
      {"{{name}} {{{name}}}", "&lt;b a=&quot;1&quot;&gt;&#x27;&amp;&#x60; <b a=\"1\">'&`"},
      {"{{nil}}|{{missing.x}}|{{zero}}|{{yes}}|{{object.y.z}}|{{object/[x]}}", "||0|true|deep|1"},
      {"{{#if zero}}1{{else if none}}2{{else if object}}3{{else}}4{{/if}}{{#unless nil}}5{{/unless}}", "35"},
      {"{{#each list}}{{@index}}{{this}}{{#unless @last}},{{/unless}}{{/each}}", "0a,1b,2c"},
      {"{{#each none}}x{{else}}nobody{{/each}}", "nobody"},
      {"{{#each people}}{{name}}:{{#each pets}}{{../name}}/{{this}}/{{@../index}} {{else}}-{{/each}}{{/each}}",
       "Ann:Ann/cat/0 Ann/dog/0 Bob:-"},
      {"{{#each people as |p i|}}{{#each p.pets as |t j|}}{{i}}{{j}}{{p.name}}{{t}} {{/each}}{{/each}}",
       "00Anncat 01Anndog "},
      {"{{#with object}}{{x}}{{#with y}}{{z}}{{../x}}{{@root.key}}{{/with}}{{/with}}{{#with nil}}{{else}}no{{/with}}",
       "1deep1xno"},
      {"{{lookup object key}}{{lookup (lookup object \"y\") 'z'}}{{len list}}", "1deep3"},
      {"{{#if (and yes (not zero) (eq key \"x\") (gt 2 -1))}}yes{{/if}}", "yes"},
      {"<ul>\n  {{#each list}}\n  <li>{{this}}\n  {{/each}}\n</ul>", "<ul>\n  <li>a\n  <li>b\n  <li>c\n</ul>"},
      {"a  {{~key~}}  b {{! gone }}\\{{key}} {{{{raw}}}}{{x{{{{/raw}}}}", "axb {{key}} {{x"},
      {"{{#*inline \"row\"}}[{{this}}]{{/inline}}{{#each list}}{{> row}}{{/each}}{{> row key}}", "[a][b][c][x]"},
  };
  for (const auto& [page, text] : cases) EXPECT_EQ(parse_page(page).render(kData), text) << page;
}

TEST(Pages, MalformedOnesAreRefusedWithTheLine) {
  struct {
    const char *page, *error;
  } const cases[] = {
      {"\n{{#if a}}", "line 2: the end of 'if' is missing"},
      {"{{#if a}}{{/each}}", "line 1: the end of 'if' is missing"},
      {"{{/if}}", "line 1: 'if' ends or goes on with no block"},
      {"{{a \"b}}", "line 1: a tag without an end"},
      {"{{(a}}", "line 1: ')' is missing"},
      {"{{> nowhere}}", "line 1: there is no part 'nowhere'"},
      {"{{#*inline \"a\"}}{{> a}}{{/inline}}", "line 1: there is no part 'a'"},
  };
  for (const auto& [page, message] : cases) EXPECT_EQ(outcome([&] { parse_page(page); }), message) << page;
  EXPECT_THROW(parse_page("{{nothing 1}}").render(kData), Error);
}

TEST(PageTemplates, FollowTheirFiles) {
  fs::path file = fs::path(testing::TempDir()) / "page.hbs";
  auto start = fs::file_time_type::clock::now();
  auto write = [&](const char* page, int minute) {
    sys::replace_file_atomically(file, page, {}, false);
    fs::last_write_time(file, start + std::chrono::minutes(minute));
  };
  PageTemplates pages;
  EXPECT_THROW(pages.register_template("index", "/nowhere/page.hbs"), Error);
  write("old {{key}}", 0);
  pages.register_template("index", file);
  EXPECT_THROW(pages.register_template("index", file), Error);
  EXPECT_EQ(pages.render("index", kData), "old x");
  write("{{#if}}", 1);
  EXPECT_THROW(pages.render("index", kData), Error);
  write("new {{key}}", 1);
  EXPECT_EQ(pages.render("index", kData), "new x");
  fs::remove(file);
  EXPECT_THROW(pages.render("index", kData), Error);
  EXPECT_THROW(pages.render("console", kData), Error);
}

}  // namespace
}  // namespace templates
