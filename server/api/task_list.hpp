// Lists of tasks, of this host and of the remotes.
#pragma once
#include "dqz-api-types/tasks.hpp"
#include "zek-api-types/enumerations.hpp"

namespace api {

struct TaskFilters {
  std::uint64_t start = 0;
  std::uint64_t limit = 50;  // 0 is no limit
  bool errors = false;
  bool running = false;
  std::optional<std::string> userfilter;
  std::optional<std::int64_t> since, until;
  std::optional<std::string> typefilter;
  std::optional<std::vector<zek::TaskStateType>> statusfilter;
};

using dqz::TaskListItem;  // remotes and this host list their tasks alike

// The page that was asked for, of the tasks that pass the filters.
class TaskPage {
 public:
  explicit TaskPage(TaskFilters filters) : filters_(std::move(filters)) {}

  void add(TaskListItem task);
  bool full() const { return filters_.limit > 0 && items.size() >= filters_.limit; }

  std::vector<TaskListItem> items;

 private:
  const TaskFilters filters_;
  std::uint64_t skipped_ = 0;
};

}  // namespace api

template <>
struct schema::describe<api::TaskFilters> {
  using T = api::TaskFilters;
  static constexpr Fields fields{
      field<&T::start>("start", "List tasks beginning from this offset.", IntegerSchema{.default_value = 0})
          .defaulted(),
      field<&T::limit>("limit", "Only list this amount of tasks. (0 means no limit)",
                       IntegerSchema{.default_value = 50})
          .defaulted(),
      field<&T::errors>("errors", "Only list erroneous tasks.", BooleanSchema{.default_value = false}).defaulted(),
      field<&T::running>("running", "Only list running tasks.", BooleanSchema{.default_value = false}).defaulted(),
      field<&T::userfilter>("userfilter", "Only list tasks from this user."),
      field<&T::since>("since", "Only list tasks since this UNIX epoch."),
      field<&T::until>("until", "Only list tasks until this UNIX epoch."),
      field<&T::typefilter>("typefilter", "Only list tasks whose type contains this."),
      field<&T::statusfilter>("statusfilter", "Only list tasks which have any one of the listed status.")};
  static constexpr Record record{"TaskFilters", "Task filter settings", fields};
};
