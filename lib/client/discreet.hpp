// The way to a remote that knows secrets of others, such as the API token of the cluster that a guest moves to.
// Whatever it says, they are not in it: not in its answers, nor in the errors made of them.
#pragma once
#include <functional>

#include "client/requester.hpp"

namespace client {

// Puts *** in place of the secret, also where it is percent-encoded, escaped as in JSON, or cut short.
std::string hide_secret(std::string_view text, std::string_view secret);

class DiscreetRequester final : public ApiRequester {
 public:
  // What may be in a text.
  using Secrets = std::function<std::vector<std::string>(std::string_view text)>;

  DiscreetRequester(std::shared_ptr<ApiRequester> remote, Secrets secrets)
      : remote_(std::move(remote)), secrets_(std::move(secrets)) {}

  Async<CollectedResponse> call(std::string method, std::string path, std::optional<std::string> body) override;

 private:
  std::shared_ptr<ApiRequester> remote_;
  Secrets secrets_;
};

}  // namespace client
