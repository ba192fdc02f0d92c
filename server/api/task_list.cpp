/*
 * Decides, task by task, which ones belong on the requested page. Tasks that pass the filters
 * count first towards `start` and then towards `limit`, so they must be offered once each and in
 * the order of the list.
 */
#include "server/api/task_list.hpp"

namespace api {

static bool contains(const std::string& text, const std::optional<std::string>& part) {
  return !part || text.find(*part) != text.npos;
}

static bool passes(const TaskFilters& filters, const TaskListItem& task) {
  if (filters.running && task.endtime) return false;
  if (filters.until && task.starttime > *filters.until) return false;
  if (filters.since && task.starttime < *filters.since) return false;
  if (!contains(task.user, filters.userfilter) || !contains(task.worker_type, filters.typefilter)) return false;
  // Without a status there is no state to compare, so `errors` doesn't exclude such a task, but a
  // statusfilter does.
  if (!task.status) return !filters.statusfilter;
  const auto state = zek::task_state_type_from_status(*task.status);
  if (filters.errors && state == zek::TaskStateType::ok) return false;
  return !filters.statusfilter || std::ranges::find(*filters.statusfilter, state) != filters.statusfilter->end();
}

bool TaskPage::takes(const TaskListItem& task) {
  if (!passes(filters_, task)) return false;
  const bool is_before = skipped_ < filters_.start;
  ++(is_before ? skipped_ : taken_);
  return !is_before;
}

}  // namespace api
