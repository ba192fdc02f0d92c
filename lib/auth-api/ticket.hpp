// Signed statements about a user, which need no table of sessions: whoever shows one that verifies is who it says.
//
//   ZEK:root@pam:5F5E1000::SIGNATURE
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "auth-api/keys.hpp"
#include "identity/userid.hpp"
#include "sys/time.hpp"

namespace auth_api {

// How old a ticket or token may be, in seconds; below 0 it comes from a clock that is ahead.
struct AgeWindow {
  std::int64_t min, max;
};
inline constexpr AgeWindow kLoginAge{-300, 7200};
inline constexpr AgeWindow kSecondFactorAge{-60, 600};

class AuthTicket {
 public:
  AuthTicket(std::string prefix, std::string data, std::int64_t time = sys::epoch_i64());
  static AuthTicket parse(std::string_view text);  // checks nothing but the form

  // `bound` is signed along but not part of the ticket: whoever verifies it must know it.
  std::string sign(const AuthKeyring& keyring, std::optional<std::string_view> bound = {});
  std::string verify(const AuthKeyring& keyring, std::string_view prefix, std::optional<std::string_view> bound,
                     AgeWindow ages) const;  // returns the data

  const std::string& data() const { return data_; }              // as it claims
  std::string info() const { return fields_ + "::ticketinfo"; }  // the same without the signature: proves nothing

 private:
  AuthTicket() = default;

  std::string fields_;  // prefix, data and time as they stand in the text
  std::string prefix_, data_;
  std::int64_t time_ = 0;
  std::optional<std::string> signature_;
};

inline constexpr std::string_view kLoginPrefix = "ZEK", kTerminalPrefix = "ZEKTERM";
inline constexpr std::string_view kSecondFactorMark = "!tfa!";  // begins the data of a login that isn't complete

AuthTicket new_terminal_ticket();
// The terminal of this user at this path and port.
std::string terminal_binding(const identity::Userid& user, std::string_view path, std::uint16_t port);
void verify_terminal_ticket(std::string_view ticket, const AuthKeyring& keyring, std::string_view binding);

// Browsers send it with every request that changes something.
std::string make_csrf_token(const keys::Key& secret, const identity::Userid& user);
void verify_csrf_prevention_token(const keys::Key& secret, const identity::Userid& user, std::string_view token,
                                  AgeWindow ages);

}  // namespace auth_api
