// Fetches and decodes the resource lists of all clusters that stand on standard input, one JSON text a line, until an
// empty line: fetch-fleet ROUNDS SECONDS. No remote may take longer. Prints a JSON text for each round.
#include <fstream>
#include <iostream>

#include "server/remotes/connections.hpp"
#include "server/remotes/patience.hpp"
#include "server/start/startup.hpp"
#include "vxq-client/cluster.hpp"

// The first two numbers in statm are the total and the resident size, both in pages and not in
// bytes. If the file can't be read, this gives 0.
static long resident_pages() {
  long all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident;
}

static Async<void> fetch(std::vector<zek_config::Remote> remotes, int rounds, std::chrono::seconds limit) {
  const auto patience = server::Patience::of_job();
  // May capture by reference, since each round awaits ask_all within this coroutine, whose frame
  // holds `patience` and `limit`.
  auto count_resources = [&](const zek_config::Remote& remote) -> Async<std::size_t> {
    const vxq::VxqClient cluster(patience.connect(remote));
    auto list = co_await async::with_time_limit(limit, cluster(vxq::list_cluster_resources, {}));
    // The exchange moves the list into a temporary, which is destroyed before the lambda returns.
    // So the freeing is done there too, and not later with the closure.
    co_return co_await async::computing([list = std::move(list)]() mutable { return std::exchange(list, {}).size(); });
  };
  for (int round = 0; round < rounds; ++round) {
    const auto start = std::chrono::steady_clock::now();
    const auto results = co_await server::ask_all(remotes, count_resources);
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    std::size_t resources = 0;
    std::map<std::string, std::string> errors;
    for (const auto& [remote, count] : results) {
      // A remote that failed adds nothing to the sum and doesn't end the round. Errors go by id:
      // of two failures with the same id, the later one stays.
      if (count)
        resources += *count;
      else
        errors[remote.id] = chain(count.error());
    }
    // std::endl flushes, so a reader at the other end of a pipe sees each round as it ends.
    std::cout << json::to_text(JsonValue{{"seconds", time.count()},
                                         {"resources", resources},
                                         {"errors", errors},
                                         {"pages", resident_pages()}})
              << std::endl;
  }
}

int main(int, char** arguments) {
  server::prepare_process();
  std::vector<zek_config::Remote> remotes;
  for (std::string line; std::getline(std::cin, line) && !line.empty();)
    remotes.push_back(schema::read_json<zek_config::Remote>(line));
  async::run(fetch(std::move(remotes), std::stoi(arguments[1]), std::chrono::seconds(std::stoi(arguments[2]))));
}
