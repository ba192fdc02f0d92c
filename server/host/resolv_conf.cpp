/*
 * Turns the resolver file into settings and writes changed settings back. Reading sorts the lines
 * into search lines, name servers and the rest; writing puts them back in that order, whatever
 * their order was before. Lines beyond what the settings can show are carried along as raw text,
 * so a change of one server doesn't lose them. The digest ties a change to the text that its
 * editor saw.
 */
#include "server/host/resolv_conf.hpp"

#include <mutex>

#include "config/config_file.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace server {
namespace {

constexpr const char* kFile = "/etc/resolv.conf";
constexpr std::string_view kBlanks = " \t\f\v";

// The file with the lines that the settings don't show whole.
struct Content {
  ResolvConf settings;
  std::string digest;
  std::string search_lines, further_servers;
};

std::string read_text() {
  std::string text = sys::read_named_file(kFile);
  if (!text::is_utf8(text)) throw Error("invalid utf-8 sequence in {}", text::quoted(kFile));
  return text;
}

Content read_content() {
  const std::string text = read_text();
  // Taken over the raw text, so a change in a line that the settings don't show counts too.
  Content content{.digest = sys::sha256_hex(text)};
  ResolvConf& settings = content.settings;
  const std::array<std::optional<std::string>*, 3> servers{&settings.dns1, &settings.dns2, &settings.dns3};
  std::size_t count = 0;
  std::string others;
  for (const std::string_view line : text::split_lines(text)) {
    std::string_view rest = line;
    const std::string_view name = text::take_word(rest, kBlanks), value = text::take_word(rest, kBlanks);
    // A keyword without a value, or a name server whose address doesn't match, falls through to
    // the other lines and so survives a rewrite.
    if ((name == "search" || name == "domain") && !value.empty()) {
      settings.search = value;
      content.search_lines.append(line) += '\n';
    } else if (name == "nameserver" && schema::ip_pattern.matches(value)) {
      // With four servers, the first three fill dns1 to dns3 and the fourth line is kept whole.
      if (count < servers.size()) {
        *servers[count++] = value;
      } else {
        content.further_servers.append(line) += '\n';
      }
    } else {
      others.append(others.empty() ? "" : "\n").append(line);
    }
  }
  if (!others.empty()) settings.other_lines = std::move(others);
  return content;
}

}  // namespace

CurrentResolvConf read_resolv_conf() {
  Content content = read_content();
  return {std::move(content.settings), std::move(content.digest)};
}

void update_dns(const ResolvConf& given, const std::vector<ResolvConfProperty>& deleted,
                const std::optional<std::string>& digest) {
  // Held from reading to writing: otherwise two changes in this process could start from the same
  // text, and the later would undo the earlier.
  static std::mutex turn;
  const std::lock_guard lock(turn);
  Content content = read_content();
  config::check_digest(digest, content.digest);

  constexpr std::array kServers{&ResolvConf::dns1, &ResolvConf::dns2, &ResolvConf::dns3};
  // Comes before the given values are applied, so a server that is both deleted and given ends up
  // with the given address.
  for (const ResolvConfProperty property : deleted)
    (content.settings.*kServers[static_cast<std::size_t>(property)]).reset();
  std::string text = content.search_lines;
  // Only the first of several domains is shown: given back as it was, it stands for all of them.
  if (given.search && given.search != content.settings.search)
    text = given.search->empty() ? "" : fmt::format("search {}\n", *given.search);
  // Gaps close up: if dns1 is deleted and dns2 stays, dns2 is written first and read as dns1 the
  // next time.
  for (const auto server : kServers)
    if (const auto& address = given.*server ? given.*server : content.settings.*server)
      text += fmt::format("nameserver {}\n", *address);
  // The other lines come from the file; those in the given settings are ignored.
  text += content.further_servers + content.settings.other_lines.value_or("");
  sys::replace_file_atomically(kFile, text, {}, true);
}

}  // namespace server
