#include "acme/order.hpp"

#include "logging/log.hpp"
#include "text/utf8.hpp"

namespace acme {
namespace {

using namespace std::chrono_literals;
using daemons::until_aborted;

constexpr auto kPatience = 1h;
constexpr int kLostFinalizations = 5;

std::string shown(auto status) {
  std::string name(schema::name_of(status));
  name[0] = static_cast<char>(std::toupper(name[0]));
  return name;
}

// What the authority tells beside a status that ends all.
std::string reason(const std::optional<JsonValue>& error) {
  if (!error) return "";
  try {
    return " - " + schema::from_value<ErrorResponse>(*error).text();
  } catch (const Error&) {
    return " - " + json::to_text(*error);
  }
}

std::string reason(const Authorization& authorization) {
  const auto failed =
      std::ranges::find_if(authorization.challenges, [](const auto& one) { return one.error.has_value(); });
  return failed == authorization.challenges.end() ? "" : reason(failed->error);
}

class Order {
 public:
  Order(std::shared_ptr<const daemons::WorkerTask> task, CertificateOrder wanted)
      : task_(std::move(task)), wanted_(std::move(wanted)), client_(wanted_.account) {}

  Async<keys::CertificatePair> run() {
    co_await until_aborted(task_, place());
    for (const std::string& url : order_.data.authorizations) co_await authorize(url);
    logging::info("All domains validated");
    co_await until_aborted(task_, finish());
    co_return std::move(issued_);
  }

 private:
  Async<void> place() {
    logging::info("Placing ACME order");
    std::vector<std::string> names;
    for (const AcmeDomain& entry : wanted_.domains) names.push_back(text::to_lower(entry.domain));
    order_ = co_await client_.place_order(std::move(names));
    logging::info("Order URL: {}", order_.url);
    if (order_.data.authorizations.size() > wanted_.domains.size())
      throw Error("the authority wants {} proofs for {} names", order_.data.authorizations.size(),
                  wanted_.domains.size());
  }

  Async<void> authorize(std::string url) {
    logging::info("Getting authorization details from '{}'", url);
    const Authorization authorization = co_await until_aborted(task_, client_.fetch_authorization(url));
    const std::string name = text::to_lower(authorization.identifier.value);
    if (authorization.status == AuthorizationStatus::valid) {
      logging::info("{} is already validated!", name);
      co_return;
    }
    logging::info("The validation for {} is pending", name);

    const auto domain = std::ranges::find_if(
        wanted_.domains, [&](const AcmeDomain& entry) { return text::equals_ignoring_case(entry.domain, name); });
    if (domain == wanted_.domains.end()) throw Error("no config for domain '{}'", name);
    const std::string id = domain->plugin.value_or("standalone");
    const auto plugin = wanted_.plugin(id);
    if (!plugin) throw Error("plugin '{}' for domain '{}' not found!", id, name);

    const Proof proof{task_, client_, *domain, authorization, wanted_.clock};
    std::exception_ptr failure;
    try {
      logging::info("Setting up validation plugin");
      const std::string challenge = co_await plugin->setup(proof);
      co_await until_aborted(task_, validate(url, challenge));
    } catch (...) {
      failure = std::current_exception();
    }
    try {
      co_await plugin->teardown(proof);
    } catch (const std::exception& error) {
      logging::warn("Failed to teardown plugin '{}' for domain '{}' - {}", id, name, error.what());
    }
    task_->check_goes_on();
    if (failure) std::rethrow_exception(failure);
  }

  Async<void> validate(std::string url, std::string challenge) {
    logging::info("Triggering validation");
    co_await client_.trigger_challenge(challenge);
    logging::info("Sleeping for 5 seconds");
    const auto end = now() + kPatience;
    co_await sleep(5s);
    while (true) {
      const Authorization authorization = co_await client_.fetch_authorization(url);
      if (authorization.status == AuthorizationStatus::valid) co_return;
      if (authorization.status != AuthorizationStatus::pending)
        throw Error("validating challenge '{}' failed - status: {}{}", challenge, shown(authorization.status),
                    reason(authorization));
      if (now() >= end) throw Error("validating challenge '{}' failed - still pending after an hour", challenge);
      logging::info("Status is still 'pending', trying again in 10 seconds");
      co_await sleep(10s);
    }
  }

  Async<void> finish() {
    logging::info("Creating CSR");
    std::vector<std::string> names;  // as the authority has them
    for (const Identifier& identifier : order_.data.identifiers) names.push_back(identifier.value);
    const auto request = co_await async::computing([names] { return keys::create_certificate_request(names); });
    co_await finalize(request.der);
    logging::info("Downloading certificate");
    if (!order_.data.certificate) throw Error("missing certificate url in finalized order");
    issued_ = {co_await client_.download_certificate(*order_.data.certificate), request.private_key};
  }

  // Until the order is valid.
  Async<void> finalize(std::string request) {
    int lost = 0;
    const auto end = now() + kPatience;
    while (true) {
      order_.data = co_await client_.fetch_order(order_.url);
      const OrderStatus status = order_.data.status.value_or(OrderStatus::fresh);
      if (now() >= end) throw Error("order status: still {} after an hour", shown(status));
      auto pause = 5s;
      switch (status) {
        case OrderStatus::pending:
          logging::info("still pending, trying to finalize anyway");
          try {
            co_await client_.finalize_order(finalize_url(), request);
          } catch (const Error&) {
            if (!order_.data.finalize || lost++ == kLostFinalizations) throw;
          }
          break;
        case OrderStatus::ready:
          logging::info("order is ready, finalizing");
          co_await client_.finalize_order(finalize_url(), request);
          break;
        case OrderStatus::processing:
          logging::info("still processing, trying again in 30 seconds");
          pause = 30s;
          break;
        case OrderStatus::valid:
          logging::info("valid");
          co_return;
        default:
          throw Error("order status: {}{}", shown(status), reason(order_.data.error));
      }
      co_await sleep(pause);
    }
  }

  std::string finalize_url() const {
    if (!order_.data.finalize) throw Error("missing 'finalize' URL in order");
    return *order_.data.finalize;
  }

  Async<void> sleep(std::chrono::seconds time) const { return wanted_.clock.sleep(time); }
  Clock::Steady::time_point now() const { return wanted_.clock.now(); }

  std::shared_ptr<const daemons::WorkerTask> task_;
  CertificateOrder wanted_;
  AcmeClient client_;
  AcmeOrder order_;
  keys::CertificatePair issued_;
};

}  // namespace

Async<keys::CertificatePair> order_certificate(std::shared_ptr<const daemons::WorkerTask> task,
                                               CertificateOrder wanted) {
  Order order(std::move(task), std::move(wanted));
  co_return co_await order.run();
}

}  // namespace acme
