// Everything about the host that a support request needs, as one text.
#include <fmt/ranges.h>
#include <re2/re2.h>

#include "server/api/nodes/host.hpp"
#include "sys/command.hpp"
#include "sys/read.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

using namespace router;

namespace api {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kCommands[] = {
    "date -R",
    "zek-admin versions --verbose",
    "zek-admin remote list",
    "quorvex-boot-tool status",
    "df -h -T",
    "lsblk --ascii -M -o +HOTPLUG,ROTA,PHY-SEC,FSTYPE,MODEL,TRAN",
    "ls -l /dev/disk/by-id /dev/disk/by-path",
    "zpool status",
    "zfs list",
    "zarcstat",
    "ip -details -statistics address",
    "ip -4 route show",
    "ip -6 route show",
};
constexpr std::string_view kTop = "top -b -c -w512 -n 1 -o TIME";
constexpr std::size_t kLinesOfTop = 30;
constexpr auto kPatience = std::chrono::minutes(1);  // with a command that hangs, such as on a dead file server

struct Section {
  std::string_view title;
  std::initializer_list<const char*> paths;  // of a directory, all files are shown
};
constexpr Section kSections[] = {
    {"General System Info",
     {"/etc/hostname", "/etc/hosts", "/etc/network/interfaces", "/etc/apt/sources.list", "/etc/apt/sources.list.d/",
      "/proc/pressure/"}},
    {"User & Access", {"/etc/quorvex-fleet-console/access/user.cfg", "/etc/quorvex-fleet-console/access/acl.cfg"}},
    {"Others", {"/etc/quorvex-fleet-console/node.cfg", "/etc/quorvex-fleet-console/views.cfg"}},
};

std::string block(std::string_view title, std::string_view text) {
  return fmt::format("`$ {}`\n```\n{}\n```", title, text);
}

// Reports are handed on, so what proves an identity inside an address or to a network must not stand in them. A token
// may be there in place of a name, and a password may have blanks; the proxy's address may go without a scheme.
std::string without_credentials(std::string text) {
  static const re2::RE2 kAddress(R"(://[^/\r\n]*@)"), kProxy(R"((?m)(http-proxy:[ \t]*(?:http://)?).*@)"),
      kNetwork(R"((?m)^([ \t]*wpa[-_](?:psk|pass|private-key-pass|wep-key)\S*[ \t]+).*)");
  re2::RE2::GlobalReplace(&text, kProxy, R"(\1***@)");
  re2::RE2::GlobalReplace(&text, kAddress, "://***@");
  re2::RE2::GlobalReplace(&text, kNetwork, R"(\1***)");
  return text;
}

std::string read_content(const fs::path& path) {
  try {
    const auto content = sys::read_file_if_exists(path);
    return content ? text::to_utf8(*content) : "# file does not exist";
  } catch (const Error& error) {
    return fmt::format("unable to read '{}' - {}", path.string(), error.message());
  }
}

std::string file_block(const fs::path& path) {
  return block(fmt::format("cat '{}'", text::to_utf8(path.string())), read_content(path));
}

std::string directory_content_block(const fs::path& directory) {
  std::error_code error;
  fs::directory_iterator entries(directory, error);
  if (error)
    return block(fmt::format("cat '{}*'", text::to_utf8(directory.string())),
                 "# read dir failed - " + text::system_error(error.value()));
  std::string out;
  bool follows_file = false;
  for (; entries != fs::directory_iterator(); entries.increment(error)) {
    std::error_code ignored;
    if (entries->is_regular_file(ignored)) {
      if (std::exchange(follows_file, true)) out += '\n';
      out += file_block(entries->path()) + '\n';
    } else {
      out += fmt::format("skipping sub-directory `{}`\n", text::to_utf8(entries->path().string()));
    }
  }
  if (error) out += fmt::format("error during read-dir - {}\n", text::system_error(error.value()));
  return out;
}

std::string files() {
  std::vector<std::string> sections;
  for (const auto& [title, paths] : kSections) {
    std::vector<std::string> blocks;
    for (const fs::path path : paths) {
      std::error_code ignored;
      blocks.push_back(fs::is_directory(path, ignored) ? directory_content_block(path) : file_block(path));
    }
    sections.push_back(fmt::format("### {}\n\n{}", title, fmt::join(blocks, "\n\n")));
  }
  return fmt::format("{}", fmt::join(sections, "\n\n"));
}

std::string command_block(std::string_view command, std::string_view text) {
  return fmt::format("$ `{}{}`\n```\n{}\n```", command, command.contains(' ') ? "" : " ", text);
}

sys::CommandOutput run(std::string_view command) {
  const auto words = text::split(command, ' ');
  try {
    return sys::execute({.arguments = {words.begin(), words.end()},
                         .environment = {"QUORVEX_OUTPUT_NO_BORDER=1"},
                         .time_limit = kPatience});
  } catch (const Error& error) {
    return {.output = error.message()};
  }
}

std::string output_of(std::string_view command) {
  const auto [status, output, errors] = run(command);
  std::string text = text::to_utf8(output);
  if (!errors.empty()) text += fmt::format("\n```\nSTDERR:\n```\n{}\n", text::to_utf8(errors));
  return text;
}

std::string load() {
  const std::string text = text::to_utf8(run(kTop).output);
  auto lines = text::split_lines(text);
  lines.resize(std::min(lines.size(), kLinesOfTop));
  return fmt::format("#### System Load & Uptime\n{}\n", command_block(kTop, fmt::format("{}", fmt::join(lines, "\n"))));
}

std::string get_report(AtHost, RpcEnvironment) {
  const std::string file_sections = files();
  std::vector<std::string> blocks;
  for (const std::string_view command : kCommands) blocks.push_back(command_block(command, output_of(command)));
  return without_credentials(fmt::format("## COMMANDS \n\n {}\n\n## FUNCTIONS\n\n{}\n## FILES\n\n{}\n",
                                         fmt::join(blocks, "\n\n"), load(), file_sections));
}

constexpr ApiMethod kGet = api_method<get_report>(
    {.description = "Get the system report for this node.", .access = &kMayAuditStatus, .is_protected = true});

}  // namespace

constinit const Router node_report{.get = &kGet};

}  // namespace api
