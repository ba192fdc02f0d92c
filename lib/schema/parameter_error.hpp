// All that is wrong with one value: each problem under the path of the member it concerns.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "text/error.hpp"

namespace schema {

class ParameterError : public Error {
 public:
  struct Problem {
    std::string name;
    std::string message;
  };

  ParameterError() : Error(std::string()) {}
  ParameterError(std::string name, std::string message);  // complete, with one problem

  void push_error(std::string name, std::string message);
  // Problems of a nested value go under "PREFIX/name"; any other error goes under the prefix itself.
  void add_errors_with_prefix(std::string_view prefix, const Error& error);

  bool empty() const { return problems_.empty(); }
  const std::vector<Problem>& problems() const { return problems_; }

  void throw_if_any();

 private:
  void describe_problems();

  std::vector<Problem> problems_;
};

}  // namespace schema
