// Free text that administrators keep for each other.
#include <mutex>

#include "access-control/privileges.hpp"
#include "config/config_file.hpp"
#include "schema/update.hpp"
#include "server/api/config/config.hpp"
#include "server/api/nodes/host.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

constexpr const char* kNotesFile = "/etc/quorvex-fleet-console/notes.md";

struct UpdateNotes {
  std::string notes;
  std::optional<std::string> digest;

  static constexpr auto fields() {
    return Fields{field<&UpdateNotes::notes>("New notes text."), field<&UpdateNotes::digest>(kDigest)};
  }
};

std::string get_notes(NoParameters, RpcEnvironment env) {
  std::string text = config::read_text(kNotesFile);
  // Computed from the text that is returned, not from a second read, so that the two belong
  // together even if the notes are replaced meanwhile.
  env.set_result_attribute("digest", sys::sha256_hex(text));
  return text;
}

// Only this daemon writes the file, so that a lock within the process is enough.
void update_notes(UpdateNotes parameters, RpcEnvironment) {
  static std::mutex mutex;
  // Has to cover both the check and the write. Otherwise two updates with the same digest could
  // both pass the check, and the later one would silently overwrite the earlier.
  std::lock_guard lock(mutex);
  // The digest is compared with that of the file's present text, computed as in get_notes. A
  // request without one replaces the notes whatever they contain.
  if (parameters.digest) config::check_digest(parameters.digest, sys::sha256_hex(config::read_text(kNotesFile)));
  sys::write_config_file(kNotesFile, parameters.notes);
}

constexpr Permission kMayModifyNotes = privilege("system/notes", access_control::kSystemModify);

}  // namespace

static constexpr ApiMethod kGet = api_method<get_notes>({.description = "Get notes.", .access = &kMayAuditSystem});
static constexpr ApiMethod kUpdate =
    api_method<update_notes>({.description = "Update Notes", .access = &kMayModifyNotes});

constinit const Router notes{.get = &kGet, .put = &kUpdate};

}  // namespace api
