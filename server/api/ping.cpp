/*
 * Answers two small queries, a ping and the version of the program. Neither takes parameters or
 * touches shared state; the version comes from the default members of its record.
 */
#include "server/api/root.hpp"

using namespace router;
using namespace schema;

namespace api {

const char *const kVersionNumber = VERSION_NUMBER, *const kRelease = RELEASE;

struct VersionInfo {
  std::string release = kRelease, version = kVersionNumber;
  // The included file supplies the initialiser, so it must hold an expression that a string can be
  // made from. The semicolon stands on a line of its own because a directive takes up its whole
  // line.
  std::string repoid =
#include "revision.inc"
      ;

  static constexpr RecordOptions options{.description = "Version information."};
  static constexpr auto fields() {
    return Fields{field<&VersionInfo::release>("The package release."), field<&VersionInfo::repoid>("The repoid."),
                  field<&VersionInfo::version>("The version string.")};
  }
};

// A coroutine, since a plain function would cost a change of threads and back.
static Async<std::string> answer_ping(NoParameters, RpcEnvironment) { co_return "pong"; }
// The empty braces keep the default members, which are the answer.
static VersionInfo get_version_info(NoParameters, RpcEnvironment) { return {}; }

static constexpr ApiMethod kPing =
    api_method<answer_ping>({.description = "A simple ping method. returns \"pong\"", .access = &world});
static constexpr ApiMethod kVersion =
    api_method<get_version_info>({.description = "Return the program's version/release info", .access = &anybody});

constinit const Router ping{.get = &kPing};
constinit const Router version{.get = &kVersion};

}  // namespace api
