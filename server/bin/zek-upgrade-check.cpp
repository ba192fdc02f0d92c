// Run by administrators before they upgrade the host to the next release of Debian.
#include "server/host/upgrade_check/checklist.hpp"
#include "server/start/startup.hpp"
#include "text/complain.hpp"

int main() {
  server::prepare_process("ZEK_LOG", logging::Output::kConsole);
  try {
    upgrade_check::Checklist list;
    const bool is_upgraded = upgrade_check::check_package_versions(list);
    upgrade_check::check_miscellaneous(list, is_upgraded);
    list.print_summary();
    return 0;
  } catch (const std::exception&) {
    text::complain("Error: {}", chain(std::current_exception()));
    return 1;
  }
}
