// Bodies in the zlib format, which HTTP calls "deflate".
#pragma once
#include "http/message.hpp"

namespace http {

// A small body is compressed at once, a longer or streamed one piece by piece while it is sent. `flushes` is for bodies
// that go on for long: what was compressed then leaves the compressor after every 64 KiB.
Body deflate(Body body, bool flushes = false);

// Reading fails where the data isn't in the zlib format or ends early.
Body inflate(Body body);

}  // namespace http
