/*
 * Keeps the last run of each scheduled job in a small JSON file, with a lock file beside it.
 * is_job_due reads the state without the lock and asks the calendar for the first event after that
 * run. A JobRun holds the lock from its construction until `finish`. In between `start` has to
 * come first, because `finish` writes the UPID that `start` has kept.
 */
#include "server/jobs/scheduled_job.hpp"

#include "identity/upid.hpp"
#include "json/reader.hpp"
#include "json/writer.hpp"
#include "sys/calendar.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"
#include "text/complain.hpp"
#include "text/quote.hpp"

namespace server {
namespace {

std::string state_file(const std::string& type, const std::string& id, const char* extension) {
  return fmt::format("/var/lib/quorvex-fleet-console/jobstates/{}-{}.{}", type, id, extension);
}

// {"started":{"upid":…}} or {"finished":{"upid":…,"state":…,"updated":…}}; {"created":…} means that there was no run.
std::optional<std::int64_t> last_run_time(const std::string& type, const std::string& id) {
  std::string path = state_file(type, id, "json");
  std::optional<std::string> text;
  try {
    // A missing file means that the job has never run, while one that can't be read is an error.
    text = sys::read_file_if_exists(path);
  } catch (const Error& error) {
    throw Error("unable to read '{}' - {}", text::quoted(path), error.message());
  }
  if (!text) return {};
  JsonValue content = json::parse(*text);
  if (!content.is_object() || content.size() != 1) throw Error("a job state has one member");
  const std::string& kind = content.begin().key();
  const JsonValue& state = content.front();
  if (kind == "created") return {};
  if (kind != "started" && kind != "finished") throw Error("unknown job state '{}'", kind);
  // A time in "updated" wins. JobRun writes null there, so for its runs the start time in the UPID
  // counts, not the end.
  if (kind == "finished" && state.contains("updated") && !state["updated"].is_null())
    return state["updated"].get<std::int64_t>();
  try {
    return identity::Upid::parse(state.at("upid").get_ref<const std::string&>()).starttime;
  } catch (const std::exception& error) {
    throw Error("could not parse upid from state: {}", error.what());
  }
}

// An end time of 1700 gives {"OK":{"endtime":1700}}. The message is free text and has to be quoted
// as JSON; the other values are numbers.
std::string to_json(const daemons::TaskState& state) {
  switch (state.kind) {
    case daemons::TaskState::kOk:
      return fmt::format(R"({{"OK":{{"endtime":{}}}}})", state.endtime);
    case daemons::TaskState::kWarning:
      return fmt::format(R"({{"Warning":{{"count":{},"endtime":{}}}}})", state.warnings, state.endtime);
    case daemons::TaskState::kError:
      return fmt::format(R"({{"Error":{{"message":{},"endtime":{}}}}})", json::quoted(state.message), state.endtime);
    case daemons::TaskState::kUnknown:
      break;
  }
  return fmt::format(R"({{"Unknown":{{"endtime":{}}}}})", state.endtime);
}

}  // namespace

bool is_job_due(const std::string& type, const std::string& id, const char* schedule) {
  try {
    std::optional<std::int64_t> last = last_run_time(type, id);
    // A last run in the future, as after the clock was set back, would put the next event too far
    // off, so the job is due at once.
    if (!last || !sys::is_past(*last)) return true;
    // With "00:00" and a last run on Tuesday at 00:01, the next event is Wednesday at 00:00, and
    // the job is due once that has passed. A schedule with no further event is never due.
    std::optional<std::int64_t> next = sys::next_calendar_event(sys::parse_calendar_event(schedule), *last);
    return next && sys::is_past(*next);
  } catch (const std::exception& error) {
    // A state that can't be understood makes the job due. The run then replaces it, whereas
    // waiting would leave it broken for good.
    text::complain("could not get last run time of {} {}, so it runs now: {}", type, id, error.what());
    return true;
  }
}

// The path of the lock is built from type_ and id_, so both must stay declared ahead of lock_.
JobRun::JobRun(std::string type, std::string id)
    : type_(std::move(type)),
      id_(std::move(id)),
      lock_(sys::open_file_locked(state_file(type_, id_, "lck"), std::chrono::seconds(10), sys::LockKind::kExclusive,
                                  sys::get_api_rw_create_options())) {}

void JobRun::start(std::string upid) {
  upid_ = std::move(upid);
  write(fmt::format(R"({{"started":{{"upid":{}}}}})", json::quoted(upid_)));
}

// A failed write is only complained about, so that the lock is released in that case too. It goes
// after the write, or the next run's state could be overwritten by this one.
void JobRun::finish(const daemons::TaskState& state) {
  try {
    write(
        fmt::format(R"({{"finished":{{"upid":{},"state":{},"updated":null}}}})", json::quoted(upid_), to_json(state)));
  } catch (const std::exception& error) {
    text::complain("could not finish job state for {}: {}", type_, error.what());
  }
  lock_.reset();
}

void JobRun::write(const std::string& state) const {
  // A file that a power failure has emptied would keep the job from ever running again.
  sys::replace_file_atomically(state_file(type_, id_, "json"), state, sys::get_api_create_options(), true);
}

}  // namespace server
