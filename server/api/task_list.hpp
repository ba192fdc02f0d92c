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

  static constexpr schema::RecordOptions options{.description = "Task filter settings"};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&TaskFilters::start>("List tasks beginning from this offset.", IntegerSchema{.default_value = 0})
            .defaulted(),
        field<&TaskFilters::limit>("Only list this amount of tasks. (0 means no limit)",
                                   IntegerSchema{.default_value = 50})
            .defaulted(),
        field<&TaskFilters::errors>("Only list erroneous tasks.", BooleanSchema{.default_value = false}).defaulted(),
        field<&TaskFilters::running>("Only list running tasks.", BooleanSchema{.default_value = false}).defaulted(),
        field<&TaskFilters::userfilter>("Only list tasks from this user."),
        field<&TaskFilters::since>("Only list tasks since this UNIX epoch."),
        field<&TaskFilters::until>("Only list tasks until this UNIX epoch."),
        field<&TaskFilters::typefilter>("Only list tasks whose type contains this."),
        field<&TaskFilters::statusfilter>("Only list tasks which have any one of the listed status.")};
  }
};

using dqz::TaskListItem;  // remotes and this host list their tasks alike

// The page that was asked for, of the tasks that pass the filters.
class TaskPage {
 public:
  explicit TaskPage(TaskFilters filters) : filters_(std::move(filters)) {}

  bool takes(const TaskListItem& task);  // is asked about one after the other
  bool full() const { return filters_.limit > 0 && taken_ >= filters_.limit; }

 private:
  const TaskFilters filters_;
  std::uint64_t skipped_ = 0, taken_ = 0;
};

}  // namespace api
