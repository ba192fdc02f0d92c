// The control socket of a running process: other processes, which know only its id, send it commands. An abstract unix
// socket, one JSON object a line in, one "OK: …" or "ERROR: …" a line out.
#pragma once
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <sys/types.h>

#include "async/async.hpp"
#include "json/value.hpp"
#include "text/error.hpp"

namespace daemons {

class CommandSocket {
 public:
  // May block. `args` is null where the request had none, which differs from a JSON null.
  using Handler = std::function<JsonValue(const JsonValue* args)>;

  // The same for what waits; given up when the socket ends.
  using WaitingHandler = std::function<Async<JsonValue>(std::optional<JsonValue> args)>;

  // Serves root and peers of this process's group or of `allowed_group`.
  explicit CommandSocket(gid_t allowed_group) : allowed_group_(allowed_group) {}

  void register_command(std::string name, Handler handler);
  void register_waiting_command(std::string name, WaitingHandler handler);

  // Serves the commands until `end`.
  void spawn(async::Latch end) &&;

 private:
  std::map<std::string, WaitingHandler> commands_;
  gid_t allowed_group_;
};

// Nobody answered: the process has only just begun, or its last worker task has ended.
struct Unanswered : Error {
  using Error::Error;
};

// Its answer within 30 s, or the error that it answered with.
Async<JsonValue> send_control_command(pid_t process, std::string command, std::optional<JsonValue> args = {});

// The same for plain functions: blocks for 10 s at most.
JsonValue ask_control_socket(pid_t process, const std::string& command, JsonValue args);

}  // namespace daemons
