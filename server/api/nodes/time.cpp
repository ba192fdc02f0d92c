// The host's clock and time zone.
#include "sys/time.hpp"

#include "access-control/privileges.hpp"
#include "schema/formats.hpp"
#include "server/api/nodes/host.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

// Shared by the answer and the request, so a zone that was read can be sent back under the same
// rules. The format keeps line breaks out.
constexpr StringSchema kZone{
    .description = "Time zone. The file '/usr/share/zoneinfo/zone.tab' contains the list of valid names.",
    .min_length = 2,
    .max_length = 64,
    .format = &single_line_pattern};

// get_time fills this by position, so the order of the members matters: the two numbers have the
// same type, and swapping them would still compile.
struct Time {
  std::string timezone;
  std::int64_t time = 0, localtime = 0;

  static constexpr RecordOptions options{.description = "Server time and timezone."};
  static constexpr auto fields() {
    // One lower bound for both numbers.
    constexpr IntegerSchema kSeconds{.minimum = 1297163644};
    return Fields{field<&Time::timezone>(kZone), field<&Time::time>("Seconds since 1970-01-01 00:00:00 UTC.", kSeconds),
                  field<&Time::localtime>("Seconds since 1970-01-01 00:00:00 UTC. (local time)", kSeconds)};
  }
};

struct SetTimeZone : AtHost {
  std::string timezone;

  static constexpr auto fields() { return Fields{AtHost::fields(), field<&SetTimeZone::timezone>(kZone)}; }
};

Time get_time(AtHost, RpcEnvironment) {
  // Bound by position as well, in the order of the members of what get_server_time returns.
  auto [timezone, time, localtime] = sys::get_server_time();
  return {std::move(timezone), time, localtime};
}

void set_time_zone(SetTimeZone parameters, RpcEnvironment) { sys::set_time_zone(parameters.timezone); }

// Asked for by the setter; reading has the wider access of kGet.
constexpr Permission kMayModifyTime = privilege("system/time", access_control::kSystemModify);

constexpr ApiMethod kGet =
    api_method<get_time>({.description = "Read server time and time zone settings.", .access = &anybody});
// Protected, so the privileged daemon makes the change. The last flag marks that the zone in use
// is no longer the one loaded before.
constexpr ApiMethod kSet = api_method<set_time_zone>(
    {.description = "Set time zone", .access = &kMayModifyTime, .is_protected = true, .reload_timezone = true});

}  // namespace

constinit const Router node_time{.get = &kGet, .put = &kSet};

}  // namespace api
