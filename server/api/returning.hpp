// What a method returns whose function makes the response itself, or one record after the other:
//   constexpr ApiMethod kLog = returning<std::vector<TaskLogLine>>(api_method<read_task_log>({…}));
#pragma once
#include "router/method.hpp"

namespace api {

constexpr router::ApiMethod returning(const schema::Schema& result, router::ApiMethod method) {
  method.returns = &result;
  return method;
}

template <class Result>
constexpr router::ApiMethod returning(router::ApiMethod method) {
  return returning(*schema::schema_of<Result>(), method);
}

}  // namespace api
