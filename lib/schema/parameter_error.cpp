/*
 * Gathers problems under paths and turns them into one message. Pushing changes only the list; the
 * message is made in throw_if_any, or in the constructor that takes a problem, so an error filled
 * by pushes has to be thrown through throw_if_any to describe them.
 */
#include "schema/parameter_error.hpp"

#include "text/utf8.hpp"

namespace schema {

// More of them help nobody, and half a megabyte of wrong names would fill many times that in answers and logs.
constexpr std::size_t kMostProblems = 1000;

ParameterError::ParameterError(std::string name, std::string message) : ParameterError() {
  push_error(std::move(name), std::move(message));
  describe_problems();
}

void ParameterError::push_error(std::string name, std::string message) {
  if (problems_.size() < kMostProblems) problems_.push_back({std::move(name), std::move(message)});
}

// A nested problem "mac" under the prefix "net0" becomes "net0/mac".
void ParameterError::add_errors_with_prefix(std::string_view prefix, const Error& error) {
  if (const auto* nested = dynamic_cast<const ParameterError*>(&error)) {
    for (const Problem& problem : nested->problems())
      push_error(fmt::format("{}/{}", prefix, problem.name), problem.message);
  } else {
    push_error(std::string(prefix), error.message());
  }
}

void ParameterError::throw_if_any() {
  if (problems_.empty()) return;
  describe_problems();
  throw *this;
}

void ParameterError::describe_problems() {
  std::string text = problems_.size() == 1 ? "parameter verification failed - " : "parameter verification failed:\n- ";
  // Empty for the first problem, because the heading for several already ends with a dash:
  // "…failed:\n- 'a': x\n- 'b': y".
  std::string_view separator;
  for (const Problem& problem : problems_) {
    text += fmt::format("{}'{}': {}", separator, problem.name, problem.message);
    separator = "\n- ";
  }
  set_message(std::string(text::trim(text)));
}

}  // namespace schema
