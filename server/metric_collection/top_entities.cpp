/*
 * Ranks guests by CPU and nodes by CPU and memory from stored series. get_top_entities looks up
 * the visible remotes and their last batches, lets rank pick the best of each remote, merges these
 * picks, and reads the series again just for the entities that are left. The scores behind the
 * ranking are shared between callers through scores_of; what a caller may see is decided
 * afterwards, in rank.
 */
#include "server/metric_collection/top_entities.hpp"

#include <cmath>
#include <mutex>

#include "server/metric_collection/collection.hpp"
#include "server/metric_collection/store.hpp"
#include "server/remotes/resources/gather.hpp"
#include "sys/time.hpp"

namespace server::metric_collection {
namespace {

using metrics::RrdSeries;
using zek_config::Remote;

constexpr std::size_t kLimit = 10;

enum class Measure : std::uint8_t { cpu, memory };

struct Rating {
  double score;
  RrdSeries series;
};

// Nothing for a series without anything above zero.
std::optional<Rating> add_up(const std::string& path, RrdTimeframe timeframe) {
  const auto [length, resolution] = span_of(timeframe);
  const auto now = static_cast<std::uint64_t>(sys::epoch_i64());
  std::optional<RrdSeries> series;
  // A series that can't be read leaves its entity out of the ranking and doesn't end the whole
  // request.
  try {
    series = stored_series().read_series(path, metrics::ConsolidationFunction::average, resolution, now - length, now);
  } catch (const Error&) {
    return std::nullopt;
  }
  if (!series) return std::nullopt;
  // A sum can serve as the score because entities are compared over the same timeframe. Gaps,
  // which aren't finite, count as zero.
  double sum = 0;
  for (const double value : series->data)
    if (std::isfinite(value)) sum += value;
  return sum > 0 ? std::optional(Rating{sum, std::move(*series)}) : std::nullopt;
}

// Memory is rated as used by total. With used 2 and 4 and total 8 and 8, the sums give 6 / 16 =
// 0.375, so the score is 38, and the series becomes 0.25 and 0.5.
std::optional<Rating> rate(Measure measure, const std::string& entity, RrdTimeframe timeframe) {
  auto rating = add_up(entity + (measure == Measure::cpu ? "/cpu_current" : "/mem_used"), timeframe);
  if (measure == Measure::memory && rating) {
    const auto total = add_up(entity + "/mem_total", timeframe);
    // The division below goes point by point, so both series need the same number of points.
    if (!total || total->series.data.size() != rating->series.data.size()) return std::nullopt;
    rating->score /= total->score;
    for (std::size_t i = 0; i < total->series.data.size(); ++i) rating->series.data[i] /= total->series.data[i];
  }
  // Rounded to hundredths of the sum, so nearly equal entities tie, and insert decides between
  // them.
  if (rating) rating->score = std::round(rating->score * 100);
  return rating;
}

// The scores of one remote's guests and nodes. All callers share them until the remote's next batch, or the time when
// the series go on by a point: adding them up reads one file for each.
struct Scores {
  // Empty when the remote has no collection status.
  std::optional<std::int64_t> batch;
  // The number of the resolution step in which the scores were made.
  std::uint64_t slot;
  std::mutex mutex = {};  // held by who adds up
  std::map<Measure, std::unordered_map<std::string, std::optional<double>>> known = {};

  // The caller must hold `mutex`, since this fills `known`.
  std::optional<double> get(Measure measure, const std::string& entity, RrdTimeframe timeframe) {
    // The empty entry is there before the series is read and stays if there is no rating, so an
    // entity without data isn't read again for these scores.
    const auto [score, is_new] = known[measure].try_emplace(entity);
    if (is_new)
      if (const auto rating = rate(measure, entity, timeframe)) score->second = rating->score;
    return score->second;
  }
};

// Gives the shared scores, or new ones if the batch has changed. Whoever still holds the old ones
// can finish with them, as the pointer keeps them alive.
std::shared_ptr<Scores> scores_of(const std::string& remote, RrdTimeframe timeframe,
                                  std::optional<std::int64_t> batch) {
  static std::mutex mutex;
  static std::map<std::pair<std::string, RrdTimeframe>, std::shared_ptr<Scores>> all;
  const auto now = static_cast<std::uint64_t>(sys::epoch_i64());
  // With a resolution of 60, the times 60 to 119 are slot 1, and 120 starts slot 2.
  const auto slot = [&](RrdTimeframe of) { return now / span_of(of).resolution; };
  const std::lock_guard lock(mutex);
  // Goes over all remotes and timeframes, so that scores nobody asks for any more don't pile up.
  std::erase_if(all, [&](const auto& each) { return each.second->slot != slot(each.first.second); });
  auto& scores = all[{remote, timeframe}];
  if (!scores || scores->batch != batch) scores.reset(new Scores{batch, slot(timeframe)});
  return scores;
}

struct Entry {
  double score;
  std::string remote, entity;
  zek::Resource resource;
};
using Ranking = std::vector<Entry>;  // ascending
struct Rankings {
  Ranking guest_cpu, node_cpu, node_memory;
};

// Of those with the same score, the last one keeps its place.
void insert(Ranking& ranking, Entry entry) {
  // Finds the place behind equal scores, then steps back by one: 5 put into 3, 5, 5 goes before
  // the last 5. In a full ranking where the lowest is the only 5, a new 5 lands in front and is
  // dropped again at once.
  auto place = std::ranges::upper_bound(ranking, entry.score, {}, &Entry::score);
  if (place != ranking.begin() && std::prev(place)->score == entry.score) --place;
  ranking.insert(place, std::move(entry));
  if (ranking.size() > kLimit) ranking.erase(ranking.begin());
}

Rankings rank(const Scope& scope, const Remote& remote, RrdTimeframe timeframe, std::optional<std::int64_t> batch) {
  Rankings rankings;
  const auto scores = scores_of(remote.id, timeframe, batch);
  // Held for the whole loop: a second caller for the same remote and timeframe waits, then finds
  // the scores made instead of reading the same files.
  const std::lock_guard lock(scores->mutex);
  for (const zek::Resource& resource : last_known_resources(remote.id)) {
    const zek::ResourceFacts known = zek::facts(resource);
    // The scope has to be checked on each call, because the shared scores know nothing of who
    // asks.
    if ((!known.guest && known.type != zek::ResourceType::node) || !scope.includes_resource(remote.id, resource))
      continue;
    // A dqz remote has one series for its host, whatever the resource is called.
    const std::string entity = remote.type == zek::RemoteType::dqz
                                   ? fmt::format("dqz/{}/host", remote.id)
                                   : fmt::format("vxq/{}/{}", remote.id, zek::resource_local_id(resource));
    const auto consider = [&](Ranking& ranking, Measure measure) {
      const auto score = scores->get(measure, entity, timeframe);
      const bool is_full = ranking.size() == kLimit;
      // Lets an equal score through, as insert settles ties; a lower one would be dropped there
      // anyway.
      if (score && !(is_full && *score < ranking.front().score)) insert(ranking, {*score, remote.id, entity, resource});
    };
    consider(known.guest ? rankings.guest_cpu : rankings.node_cpu, Measure::cpu);
    if (!known.guest) consider(rankings.node_memory, Measure::memory);
  }
  return rankings;
}

// The shared scores hold no points, so the series are read again here. An entity whose series
// can't be rated any more drops out, and the others keep their order.
std::vector<zek::TopEntity> with_series(Ranking ranking, Measure measure, RrdTimeframe timeframe) {
  std::vector<zek::TopEntity> entities;
  for (Entry& entry : ranking)
    if (auto rating = rate(measure, entry.entity, timeframe))
      entities.push_back({std::move(entry.remote),
                          std::move(entry.resource),
                          {rating->series.start, rating->series.resolution, std::move(rating->series.data)}});
  return entities;
}

}  // namespace

Async<zek::TopEntities> get_top_entities(Scope scope, RrdTimeframe timeframe) {
  using Batches = std::map<std::string, std::optional<std::int64_t>>;
  auto [remotes, batches] = co_await async::blocking([scope] {
    Batches latest;
    for (const auto& status : read_metric_collection_status()) latest[status.remote] = status.last_collection;
    return std::pair(visible_remotes(scope), std::move(latest));
  });
  auto found = co_await async::on_all(remotes, [&](const Remote& remote) {
    // A remote without a status gets an empty batch here.
    const auto batch = batches[remote.id];
    return async::blocking([scope, timeframe, batch, remote] { return rank(scope, remote, timeframe, batch); });
  });
  co_return co_await async::blocking([timeframe, found = std::move(found)]() mutable {
    Rankings all;
    // The picks of each remote are enough: an entity with ten better ones on its own remote can't
    // be among the ten best of all.
    for (auto& remote : found)
      for (const auto ranking : {&Rankings::guest_cpu, &Rankings::node_cpu, &Rankings::node_memory})
        for (Entry& entry : remote.value().*ranking) insert(all.*ranking, std::move(entry));
    return zek::TopEntities{with_series(std::move(all.guest_cpu), Measure::cpu, timeframe),
                            with_series(std::move(all.node_cpu), Measure::cpu, timeframe),
                            with_series(std::move(all.node_memory), Measure::memory, timeframe)};
  });
}

}  // namespace server::metric_collection
