// The one error type of the system: a message, what caused it and, for answers to API clients, an HTTP status.
#pragma once
#include <exception>
#include <fmt/format.h>
#include <string>
#include <string_view>
#include <utility>

class Error : public std::exception {
 public:
  explicit Error(std::string message) : message_(std::move(message)) {}
  template <class First, class... Rest>
  Error(fmt::format_string<First, Rest...> format, First&& first, Rest&&... rest)
      : message_(fmt::format(format, std::forward<First>(first), std::forward<Rest>(rest)...)) {}

  // Error::http(404, "no such remote '{}'", name)
  template <class... Arguments>
  static Error http(int status, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Error error(fmt::format(format, std::forward<Arguments>(arguments)...));
    error.status_ = status;
    return error;
  }

  const char* what() const noexcept override { return message_.c_str(); }
  const std::string& message() const { return message_; }
  int status() const { return status_; }  // 0 where nobody chose one
  std::exception_ptr cause() const { return cause_; }

 protected:
  void set_message(std::string message) { message_ = std::move(message); }

 private:
  friend Error with_context(std::string text, std::exception_ptr cause);

  std::string message_;
  std::exception_ptr cause_;
  int status_ = 0;
};

// Puts an outer message around an error; the outer one keeps the HTTP status of its cause.
//   catch (...) { throw with_context("unable to read 'node.cfg'"); }
Error with_context(std::string text, std::exception_ptr cause = std::current_exception());

// The outermost message of any exception.
std::string message_of(const std::exception_ptr& error);

// All messages from the outermost to the first cause, joined with ": ".
std::string chain(const std::exception_ptr& error);
std::string chain(const Error& error);

// The error itself or the nearest cause that is of the wanted type, or null. Valid as long as `error` is.
template <class Wanted>
const Wanted* find_error(const std::exception_ptr& error) {
  for (std::exception_ptr next = error; next;) {
    try {
      std::rethrow_exception(next);
    } catch (const std::exception& known) {
      if (const auto* found = dynamic_cast<const Wanted*>(&known)) return found;
      const auto* outer = dynamic_cast<const Error*>(&known);
      next = outer ? outer->cause() : nullptr;
    } catch (...) {
      return nullptr;
    }
  }
  return nullptr;
}
