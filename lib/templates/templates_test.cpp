#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/reader.hpp"
#include "json/writer.hpp"
#include "sys/command.hpp"
#include "sys/file.hpp"
#include "templates/answer_grammar.hpp"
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

// What Jinja makes of each text; "!" where it refuses one.
std::vector<std::string> render_with_jinja(const std::vector<std::string>& texts, const JsonValue& data) {
  constexpr const char* kProgram = R"(
import jinja2, json, sys
texts, data = json.load(sys.stdin)
def render(text):
    try:
        return jinja2.Template(text, finalize=lambda x: str(x).lower() if isinstance(x, bool) else x).render(data)
    except Exception:
        return '!'
json.dump([render(text) for text in texts], sys.stdout))";
  const std::string answer =
      sys::run_command({.arguments = {"/usr/bin/python3", "-c", kProgram}, .input = json::to_text({texts, data})});
  return json::parse(answer).get<std::vector<std::string>>();
}

TEST(Answers, AgreeWithJinja) {
  const JsonValue data = json::parse(R"({
    "node": 7, "flag": true, "iso": {"release": "9.1"}, "word": " Rack-Ä 12 ", "empty": "", "ratio": 2.5,
    "dmi": {"system": {"product-name": "PowerEdge R650", "uuid": "4c4c4544-0051", "serial": "ABC123"}},
    "network_interfaces": [{"link": "eth0", "mac": "AA:BB:CC:DD:EE:0F"}, {"link": "eth1", "mac": "AA:BB:CC:DD:EE:10"}]})");
  const std::vector<std::string> texts = {
      R"({{ dmi.system["product-name"] }}|{{ dmi["system"].serial }}|{{ dmi.system.nosuch }}|{{ nosuch }}|)",
      R"({{ nosuch.deeper }})",
      R"({{ nosuch["deeper"] }})",
      R"({{ dmi.nosuch.deeper }})",
      R"({{ network_interfaces[0].mac | replace(":", "") | lower }}|{{ network_interfaces[-1].link }})",
      R"({{ network_interfaces[5] }}|{{ network_interfaces[5].mac }})",
      R"({{ "%02d" | format(node) }}|{{ "%s-%03d" % ("a", node) }}|{{ "%5.1f|%-4s|%x%%" | format(ratio, "ab", 255) }})",
      R"({{ "%d" | format("x") }})",
      R"({{ dmi.system.uuid[:8] }}|{{ word[1:-2] }}|{{ "abcdef"[::-2] }}|{{ "abc"[1] }}|{{ "abc"[7:] }}|{{ "äöü"[1:] }})",
      R"({{ "a" if node == 7 else "b" }}|{{ "a" if node > 7 }}|{{ nosuch.deeper if nosuch else "z" }})",
      R"({{ 1 / 0 }})",
      R"({{ 0 ** -1 }})",
      R"({{ 10.0 ** 400 }})",
      R"({{ 7 / 2 }}|{{ 8 / 2 }}|{{ 7 // 2 }}|{{ -7 // 2 }}|{{ -7 % 4 }}|{{ 7 % -4 }}|{{ 2 ** 10 }}|{{ 7.5 // 2 }}|{{ 1 // 0.1 }}|{{ -7 % 2.5 }})",
      R"({{ 1 + 2 * 3 - 4 }}|{{ (1 + 2) * 3 }}|{{ 1 ~ 2 + 3 }}|{{ "a" ~ 1 + 2 ~ "b" }}|{{ 2 * 3 ** 2 }}|{{ -node }}|{{ 10 - 2 - 3 }})",
      R"({{ "a" + "b" }}|{{ "ab" * 3 }}|{{ [1, 2] + [3] | join }}|{{ ([1, 2] + [3]) | join("-") }}|{{ 2 * "ab" }})",
      R"({{ "a" + 1 }})",
      R"({{ "a" * "b" }})",
      R"({{ node in [1, 7] }}|{{ "Edge" in dmi.system["product-name"] }}|{{ node not in [7] }}|{{ "system" in dmi }})",
      R"({{ not flag or node == 7 and node != 8 }}|{{ empty or "x" }}|{{ node and "y" }}|{{ 0 or nosuch or "z" }}|{{ not node }})",
      R"({{ 1 < 2 }}|{{ "a" < "b" }}|{{ 1 <= 1.0 }}|{{ 1 == "1" }}|{{ 3 >= 4 }})",
      R"({{ "a" < 1 }})",
      R"({{ nosuch is defined }}|{{ iso.release is defined }}|{{ node is not defined }}|{{ node is odd }}|{{ empty is string }})",
      R"({{ nosuch | default("d") }}|{{ empty | default("d") }}|{{ empty | default("d", true) }}|{{ empty | d("e", boolean=true) }})",
      R"({{ "12" | int + 1 }}|{{ "x" | int }}|{{ "x" | int(5) }}|{{ "3.9" | int }}|{{ "0F" | int(base=16) }})",
      R"({{ nosuch | int }})",
      R"({{ word | trim }}|{{ word.strip() | upper | replace("ACK", "x") }}|{{ word | length }}|{{ "--a-" | trim("-") }})",
      R"({{ "a.b.c".split(".")[1] }}|{{ " a  b ".split() | join(",") }}|{{ "a.b.c".split(".", 1) | last }}|{{ "abc" | first }})",
      R"({{ dmi.system.serial.startswith("ABC") }}|{{ "aaa" | replace("a", "b", 2) }}|{{ [] | first }}|{{ "a,b" | list | join("/") }})",
      R"({% if node > 9 %}a{% elif node == 7 %}b{% else %}c{% endif %}{% if nosuch %}x{% endif %})",
      R"({% set a = 1 %}{% if flag %}{% set a = 2 %}{% endif %}{{ a }}{% for i in [5] %}{% set a = i %}{{ a }}{% endfor %}{{ a }})",
      R"({% for n in network_interfaces %}{{ loop.index }}{{ loop.index0 }}{{ n.link }}{% if not loop.last %},{% endif %}{% endfor %})",
      R"({% for k, v in dmi.system.items() %}{% if k == "serial" %}{{ v }}{% endif %}{% endfor %}{% for k in iso %}{{ k }}{% endfor %})",
      R"({% for x in nosuch %}a{% else %}none{% endfor %}{% for c in "äb" %}{{ c }}.{% endfor %}{{ loop }}{{ x }})",
      R"({% for i in range(3) %}{% for j in range(1, 3) %}{{ i }}{{ j }}{{ loop.first }} {% endfor %}{% endfor %})",
      R"({% for n in network_interfaces %}{% set o = loop %}{% for c in "ab" %}{{ o.length ~ loop.revindex ~ loop.depth }}{{ o.previtem.link }}{% endfor %}{{ loop.nextitem.mac }}{% endfor %})",
      R"({% for i in [3, 4] %}{{ loop.previtem }}<{{ i }}>{{ loop.nextitem }} {{ loop.revindex0 }}{{ loop.depth0 }} {% else %}{{ loop }}{% endfor %})",
      R"({{ "\u0041\x42\103\U000000e4|\t|\\|\d" }}|{{ 'it\'s' }})",
      R"({{ "\u00" }})",
      R"({{ "äßetc"[0] | upper }}|{{ "Ärger" | upper | lower }}|{{ "ñandú éa" | upper }})",
      R"({{ "0x1F" | int(base=16) }}|{{ "1_000" | int }}|{{ "rack_1" | int(7) }}|{{ "-3.9" | int(0, 8) }}|{{ "nan" | int }})",
      R"({{ true == 1 }}|{{ 0 in [false] }}|{{ true is number }}|{{ none | int }})",
      R"({{ node.lower() }})",
      R"({{ 1 in "123" }})",
      R"({{ none < none }})",
      "a  {{- node -}}  b {#- gone -#} c\n{%- if flag %} d {% endif -%}\n e {% raw %}{{ x }}{% endraw %}\n",
      "{{ node }}\n\n",
      R"({{ {"ABC123": "web1", "X": "web2"}[dmi.system.serial] }}|{{ {"a": [1, 2]}["a"][1] }}|{{ {"a": {"b": 1}}.a.b }})",
      R"({{ 'it's' }}|{{ "a	b\" }}|{{ "}}" }}|{{ true }}|{{ -1 }}|{{ 1.50 }}|{{ "{%" }})",
      R"({{ node )",
      R"({{ node | nosuch }})",
      R"({{ 1 2 }})",
      R"({% if flag %})",
      R"({% endif %})",
      R"({% include "/etc/passwd" %})",
  };
  const std::vector<std::string> expected = render_with_jinja(texts, data);
  for (std::size_t i = 0; i < texts.size(); ++i) {
    std::string text;
    try {
      text = parse_answer(texts[i]).render(data);
    } catch (const std::exception&) {
      text = "!";
    }
    EXPECT_EQ(text, expected[i]) << texts[i];
  }
}

std::string repeat(std::string_view text, int count) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

// Whoever writes a template or describes a machine can neither hold up the daemon nor fill its memory or stack.
TEST(Answers, CanNotDoMuch) {
  const std::string endless[] = {
      "{% set a = 'x' %}" + repeat("{% set a = a ~ a %}", 40),
      "{% set a = [1] %}" + repeat("{% set a = [a, a] %}", 40),
      "{% set a = 'x' * 10 ** 9 %}",
      "{% set a = [1] * 10 ** 18 %}",
      "{% set a = '%999999999d' | format(1) %}",
      "{% set a = '%999d' * 9999 % ([1] * 9999) %}",
      "{% set a = range(10 ** 9) %}",
      "{% set a = 'aaaaaaaa' * 9999 | replace('a', 'b' * 9999) %}",
      "{% set a = ('a' * 99999) | list %}",
      "{% set a = ([''] * 9999) | join('x' * 9999) %}",
      "{% for a in range(5000) %}{% for b in range(5000) %}{% endfor %}{% endfor %}",
      "{{ " + repeat("(", 100'000) + "1" + repeat(")", 100'000) + " }}",
      "{{ " + repeat("[", 100'000) + repeat("]", 100'000) + " }}",
      "{{ 1" + repeat("+1", 100'000) + " }}",
      "{{ node" + repeat(".a", 100'000) + " }}",
      "{{ " + repeat("not ", 100'000) + "1 }}",
      "{{ " + repeat("-", 100'000) + "1 }}",
      "{{ 1" + repeat(" if 1 else 1", 100'000) + " }}",
      repeat("{% if 1 %}", 100'000) + repeat("{% endif %}", 100'000),
      "{% if 0 %}" + repeat("{% elif 0 %}", 100'000) + "{% endif %}",
      "{{ 9223372036854775807 + 1 }}",
      "{{ 10 ** 19 }}",
      "{{ '9223372036854775808' | int }}",
      "{{ '1e30' | int }}",
      "{{ 'Straße' | upper }}",
      "{{ [1, 2] }}",
      "{{ ''.__class__.__mro__ }}",
  };
  for (const std::string& text : endless)
    EXPECT_THROW(parse_answer(text).render({{"node", 1}}), Error) << text.substr(0, 60);
  // What looks nearly right everywhere is told apart quickly, too.
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(parse_answer("{% set a = 'a' * 1000 %}{{ a * 300 ~ 'b' in a * 900 }}").render(nullptr), "false");
  EXPECT_EQ(parse_answer("{% set a = 'a' * 1000 %}{{ ('x' * 1000 * 25) | trim(a * 400 ~ 'x') }}").render(nullptr), "");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  const std::string table = "{{ {" + repeat("'serial': 'name', ", 2000) + "}['serial'] }}";
  EXPECT_EQ(parse_answer(table).render(nullptr), "name");
}

TEST(PageTemplates, FollowTheirFiles) {
  fs::path file = fs::path(testing::TempDir()) / "page.hbs";
  auto start = fs::file_time_type::clock::now();
  auto write = [&](const char* page, int minute) {
    sys::replace_file_atomically(file, page, {}, false);
    fs::last_write_time(file, start + std::chrono::minutes(minute));
  };
  PageTemplates pages;
  pages.register_template("index", file);
  EXPECT_THROW(pages.register_template("index", file), Error);
  EXPECT_THROW(pages.render("index", kData), Error);
  write("old {{key}}", 0);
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
