// Names of other hosts, and connections to them and to other processes.
#pragma once
#include "async/async.hpp"
#include "sys/address.hpp"
#include "sys/fd.hpp"

namespace async {

// The addresses of a host, as sys::look_up() finds them. Silent name servers hold up only those who ask for names, and
// all who ask for the same one at the same time share one answer. While the name servers fail, or take longer than a
// second, what they said last counts.
Async<std::vector<sys::Address>> look_up(std::string host);
// The same for a thread that may block. Throws TimedOut.
std::vector<sys::Address> look_up_until(std::chrono::steady_clock::time_point end, const std::string& host);

// A non-blocking socket that is connected to this address. Where too many others wait to be accepted, it waits for its
// turn, for a minute at most.
Async<sys::Fd> connect(sys::Address address);

}  // namespace async
