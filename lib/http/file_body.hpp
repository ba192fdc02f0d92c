// A file as a body, read while it is sent.
#pragma once
#include "http/message.hpp"
#include "sys/fd.hpp"

namespace http {

Body file_body(sys::Fd file);

}  // namespace http
