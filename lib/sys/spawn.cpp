/*
 * Starts a program through posix_spawnp with clean signal settings, the files laid out by the
 * caller, and an environment merged from the caller's variables and the inherited ones. The
 * strings are only pointed to, so arguments and environment must live until the call returns.
 */
#include "sys/spawn.hpp"

#include <algorithm>
#include <csignal>
#include <fmt/ranges.h>

#include "text/quote.hpp"
#include "text/system_error.hpp"

extern char** environ;

namespace sys {
namespace {

// The pointers belong to `texts` and hold only while it is unchanged. The cast is there because
// the spawn call takes char* without const.
std::vector<char*> pointers(const std::vector<std::string>& texts) {
  std::vector<char*> out;
  for (const std::string& text : texts) out.push_back(const_cast<char*>(text.c_str()));
  return out;
}

std::vector<char*> with_inherited(const std::vector<std::string>& environment) {
  std::vector<char*> variables = pointers(environment);
  for (char** inherited = environ; *inherited; ++inherited) {
    // The name keeps its '=', so that an own PATH= doesn't displace an inherited PATHS=.
    std::string_view variable = *inherited, name = variable.substr(0, variable.find('=') + 1);
    if (name == "NOTIFY_SOCKET=") continue;  // what the service manager is told there would count as ours
    if (std::ranges::none_of(environment, [&](const std::string& own) { return own.starts_with(name); }))
      variables.push_back(*inherited);
  }
  return variables;
}

}  // namespace

pid_t spawn(const std::vector<std::string>& arguments, const std::vector<std::string>& environment, FirstFiles& files,
            Leads leads) {
  posix_spawnattr_t attributes;  // a daemon's blocked and ignored signals are not the program's
  posix_spawnattr_init(&attributes);
  sigset_t none, all;
  sigemptyset(&none);
  sigfillset(&all);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);
  // The values of Leads are themselves spawn flags.
  posix_spawnattr_setflags(
      &attributes, static_cast<short>(POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | static_cast<short>(leads)));

  std::vector<char*> words = pointers(arguments), variables = with_inherited(environment);
  // Both arrays must end in a null pointer, which is how the callee finds their ends.
  words.push_back(nullptr);
  variables.push_back(nullptr);
  pid_t process = 0;
  // posix_spawnp returns its error code instead of setting errno, so destroying the attributes in
  // between can't lose it.
  const int error =
      posix_spawnp(&process, words[0], files.and_no_others(), &attributes, words.data(), variables.data());
  posix_spawnattr_destroy(&attributes);
  if (error) throw Error("failed to execute {} - {}", printed(arguments), text::system_error(error));
  return process;
}

std::string printed(const std::vector<std::string>& arguments) {
  std::vector<std::string> words;
  for (const std::string& argument : arguments) words.push_back(text::quoted(argument));
  return fmt::format("{}", fmt::join(words, " "));
}

}  // namespace sys
