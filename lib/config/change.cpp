#include "config/change.hpp"

#include <unistd.h>

namespace config {

Change::Written Change::write() const {
  Written written;
  for (const File& file : files_)
    if (auto text = file.write(file.before)) written.emplace_back(&file, std::move(*text));
  return written;
}

// A missing file reads as an empty one, but isn't always the same.
void Change::File::restore() const {
  if (before.empty())
    ::unlink(sys::GuardedPath(path).c_str());
  else
    write_text(path, before, options).replace();
}

void Change::commit() {
  Written written = write();
  auto next = written.rbegin();
  try {
    for (; next != written.rend(); ++next) next->second.replace();
  } catch (...) {
    while (next != written.rbegin()) (--next)->first->restore();
    throw;
  }
}

}  // namespace config
