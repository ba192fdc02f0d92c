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

std::string chain(const std::exception_ptr& error) {
  std::string text = message_of(error);
  if (const auto* known = find_error<Error>(error); known && known->cause()) text += ": " + chain(known->cause());
  return text;
}

std::string chain(const Error& error) {
  return error.cause() ? error.message() + ": " + chain(error.cause()) : error.message();
}
