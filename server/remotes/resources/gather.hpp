// The resources of the whole fleet, as one caller may see them and asks for them.
#pragma once
#include "server/remotes/patience.hpp"
#include "server/remotes/resources/scope.hpp"
#include "server/remotes/resources/search.hpp"

namespace server {

// What was fetched from a remote less than `max_age` seconds ago. This blocks.
std::optional<std::vector<zek::Resource>> get_cached_resources(const std::string& remote, std::int64_t max_age);
// The same, however long ago, and nothing where it can't be read. Once a fetch has failed, all have the status
// "unknown".
std::vector<zek::Resource> last_known_resources(const std::string& remote);

struct RemoteResourcesEntry {
  zek_config::Remote config;
  std::vector<zek::Resource> resources;
  std::optional<std::string> error;  // why there are none, or old ones
};

struct ResourceQuery {
  std::uint64_t max_age = 30;  // of what was fetched before, in seconds
  std::string search = {};
  std::optional<std::string> view = {};
  std::optional<zek::ResourceType> type = {};
};

// What the configuration says about one request: which remotes to ask, and what to show of them.
class ResourcePlan {
 public:
  ResourcePlan(ResourceQuery query, const std::optional<router::RpcEnvironment>& caller);  // reads files

  const std::vector<zek_config::Remote>& remotes() const { return remotes_; }

  std::optional<RemoteResourcesEntry> known(const zek_config::Remote& remote) const;  // reads a file
  Async<RemoteResourcesEntry> fetch(zek_config::Remote remote, Patience patience, Patience::Place place) const;

  // Leaves what the caller may see and looks for; false where the answer doesn't tell of the remote at all.
  bool narrow(RemoteResourcesEntry& entry) const;

 private:
  ResourceQuery query_;
  Scope scope_;
  Search search_;
  bool only_remotes_;
  std::vector<zek_config::Remote> remotes_;
};

// Without a caller, the system itself asks and sees everything.
Async<std::shared_ptr<const ResourcePlan>> plan_resources(ResourceQuery query,
                                                          std::optional<router::RpcEnvironment> caller = {});

namespace detail {

template <class Finish>
Async<std::optional<std::invoke_result_t<Finish, RemoteResourcesEntry>>> answer_for(
    std::shared_ptr<const ResourcePlan> plan, zek_config::Remote remote, Finish finish, Patience patience) {
  auto place = co_await patience.place();
  auto show = [plan, finish](RemoteResourcesEntry entry) {
    return plan->narrow(entry) ? std::optional(finish(std::move(entry))) : std::nullopt;
  };
  // Megabytes that are read, narrowed and written on one thread stay in its processor's cache.
  auto shown = co_await async::blocking([=] {
    auto known = plan->known(remote);
    return known ? std::make_optional(show(std::move(*known))) : std::nullopt;  // a known remote may show nothing
  });
  if (shown) co_return std::move(*shown);
  auto entry = co_await plan->fetch(std::move(remote), patience, std::move(place));
  co_return co_await async::computing([=, entry = std::move(entry)]() mutable { return show(std::move(entry)); });
}

}  // namespace detail

// Asks all remotes at once. Each that belongs into the answer goes through `finish`, on other threads, and then to the
// coroutine `take`: one after the other in the order of the configuration, as soon as those before it are taken.
template <class Finish, class Take>
Async<void> show_resources(std::shared_ptr<const ResourcePlan> plan, Finish finish, Take take) {
  struct Answer {
    async::Latch arrived;
    std::optional<std::invoke_result_t<Finish, RemoteResourcesEntry>> result;
    std::exception_ptr error;
  };
  std::map<std::string, Answer> answers;
  for (const auto& remote : plan->remotes()) answers[remote.id];

  const Patience patience;
  auto ask = [&](const zek_config::Remote& remote, Answer& answer) -> Async<void> {
    try {
      answer.result = co_await detail::answer_for(plan, remote, finish, patience);
    } catch (...) {
      answer.error = std::current_exception();
    }
    answer.arrived.set();
  };
  auto ask_all = [&]() -> Async<void> {
    std::vector<Async<void>> questions;
    for (const auto& remote : plan->remotes()) questions.push_back(ask(remote, answers.at(remote.id)));
    co_await async::all(std::move(questions));
    co_await async::Latch().wait();  // until all answers are taken, which ends this
  };
  auto give_all = [&]() -> Async<void> {
    for (const auto& remote : plan->remotes()) {
      Answer& answer = answers.at(remote.id);
      co_await answer.arrived.wait();
      if (answer.error) std::rethrow_exception(answer.error);
      if (answer.result) co_await take(std::move(*std::exchange(answer.result, {})));
    }
  };
  co_await async::race(give_all(), ask_all());
}

}  // namespace server
