#include "zek-api-types/enumerations.hpp"

namespace zek {

ResourceType parse_resource_type(std::string_view word) {
  if (auto type = schema::from_name<ResourceType>(word)) return *type;
  throw Error("invalid resource type");
}

TaskStateType task_state_type_from_status(std::string_view status) {
  if (status.empty() || status == "unknown") return TaskStateType::unknown;
  if (status == "OK") return TaskStateType::ok;
  return status.starts_with("WARNINGS: ") ? TaskStateType::warning : TaskStateType::error;
}

}  // namespace zek
