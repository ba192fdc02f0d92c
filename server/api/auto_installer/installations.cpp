// What became of the machines that asked for an answer.
#include "server/api/auto_installer/auto_installer.hpp"
#include "sys/digest.hpp"
#include "sys/password.hpp"
#include "zek-config/auto_install.hpp"

using namespace router;
using namespace schema;
using zek_config::Installation;
using zek_config::InstallationStatus;

namespace api {
namespace {

struct InstallationId {
  zek_config::Uuid uuid;

  static constexpr auto fields() { return Fields{field<&InstallationId::uuid>()}; }
};
struct PostedReport : installer::PostHookInfo {
  zek_config::Uuid uuid;
  std::string token;

  static constexpr RecordOptions options{.additional = true};
  static constexpr auto fields() {
    return Fields{PostHookInfo::fields(), field<&PostedReport::uuid>(),
                  field<&PostedReport::token>("Per-installation token issued together with the answer.").secret()};
  }
};

std::vector<Installation> list_installations(NoParameters, RpcEnvironment env) {
  std::vector<Installation> list = zek_config::read_installations();
  env.set_result_attribute("digest", sys::sha256_hex(write_json(list, json::Writer::Order::declared)));
  for (Installation& installation : list) installation.post_hook_token.reset();
  return list;
}

void delete_installation(InstallationId at, RpcEnvironment) {
  const auto guard = zek_config::lock_installations();
  if (!zek_config::remove_installation(at.uuid)) throw Error::http(404, "no such entry {}", at.uuid.text);
}

// Whoever has no right to report learns nothing about the installation.
void take_report(PostedReport report, RpcEnvironment) {
  const auto guard = zek_config::lock_installations();
  std::optional<Installation> installation = zek_config::read_installation(report.uuid);
  const bool is_expected = installation && installation->status == InstallationStatus::in_progress &&
                           !installation->post_hook_data && !installation->post_hook_token.value_or("").empty() &&
                           sys::equal_secrets(*installation->post_hook_token, report.token);
  if (!is_expected) throw Error::http(404, "installation {} not found", report.uuid.text);
  installation->status = InstallationStatus::finished;
  installation->post_hook_data = std::move(report);
  installation->post_hook_token.reset();
  zek_config::save_installation(*installation);
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_installations>(
    {.description = "Get all automated installations.", .access = &kMayReadInstallations});
static constexpr ApiMethod kDelete = api_method<delete_installation>(
    {.description = "Remove an installation entry.", .access = &kMayChangeInstallations});
static constexpr ApiMethod kReport = api_method<take_report>(
    {.description = "Handles the post-installation hook for all installations.",
     .access = &world,
     .access_description = "Authenticated through the per-installation token issued together with the answer.",
     .most_bytes = 4 << 20});

static constexpr auto kReports = branches({{"post-hook", &on_post<kReport>}});
static constexpr Router kInstallation{.del = &kDelete, .branches = kReports};
constinit const Router installations{.get = &kList, .match_all = {"uuid", &kInstallation}};

}  // namespace api
