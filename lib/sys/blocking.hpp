// Finds work that holds up others: where the variable FIND_BLOCKED_LOOPS is set, as in the tests, a loop's thread that
// reads a file, takes a lock or runs a program ends the process, and so does a thread that does another one's duty.
// Elsewhere nothing here does anything.
#pragma once
#include <string_view>

namespace sys {

// What a thread does at the moment. Hashing passwords and asking LDAP servers takes long and outsiders can cause much
// of it, so only so many threads do each at a time. One that was given no such work may do everything.
enum class Duty { kAnything, kFiles, kPasswords, kServers };

namespace detail {
extern const bool find_blocked_loops;
inline thread_local int no_blocking = 0;
inline thread_local Duty duty = Duty::kAnything;
[[noreturn]] void report_blocking(std::string_view what, std::string_view object, std::string_view whom);
}  // namespace detail

// Forbids it to the calling thread as long as this lives.
struct NoBlocking {
  NoBlocking() { ++detail::no_blocking; }
  ~NoBlocking() { --detail::no_blocking; }
  NoBlocking(const NoBlocking&) = delete;
};

// Allows it again: for small files of our own, which the system has in memory, and while a program starts. Never across
// a co_await.
struct MayBlock {
  MayBlock() { --detail::no_blocking; }
  ~MayBlock() { ++detail::no_blocking; }
  MayBlock(const MayBlock&) = delete;
};

// Comes before whatever blocks, with words for the message: "reading", "/etc/hosts".
inline void about_to_block(std::string_view what, std::string_view object) {
  if (detail::find_blocked_loops && detail::no_blocking > 0) detail::report_blocking(what, object, "an event loop");
}

// Comes before work that only the threads with this duty do.
inline void about_to_do(Duty duty, std::string_view what, std::string_view object) {
  about_to_block(what, object);
  if (detail::find_blocked_loops && detail::duty != Duty::kAnything && detail::duty != duty)
    detail::report_blocking(what, object, "the threads for other work");
}

}  // namespace sys
