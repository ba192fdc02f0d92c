#include "text/error.hpp"

Error with_context(std::string text, std::exception_ptr cause) {
  Error outer(std::move(text));
  if (const auto* inner = find_error<Error>(cause)) outer.status_ = inner->status();
  outer.cause_ = std::move(cause);
  return outer;
}

std::string message_of(const std::exception_ptr& error) {
  if (!error) return {};
  try {
    std::rethrow_exception(error);
  } catch (const Error& known) {
    return known.message();  // what() would end at a NUL
  } catch (const std::exception& known) {
    return known.what();
  } catch (...) {
    return "unknown error";
  }
}

// Some messages end with that of their cause.
static std::string join(std::string message, const std::exception_ptr& cause) {
  const std::string reason = cause ? chain(cause) : "";
  return message.ends_with(reason) ? message : message + ": " + reason;
}

std::string chain(const std::exception_ptr& error) {
  const auto* known = find_error<Error>(error);
  return join(message_of(error), known ? known->cause() : nullptr);
}

std::string chain(const Error& error) { return join(error.message(), error.cause()); }
