// What the client and an authority for certificates tell each other (RFC 8555).
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace acme {

enum class AccountStatus { unknown, valid, deactivated, revoked };
constexpr auto words(AccountStatus) {
  return schema::enumeration(
      {{"<invalid>",
        "This is not part of the ACME API, but a temporary marker for us until the ACME provider\n"
        "tells us the account's real status."},
       {"valid", "Means the account is valid and can be used."},
       {"deactivated", "The account has been deactivated by its user and cannot be used anymore."},
       {"revoked", "The account has been revoked by the server and cannot be used anymore."}});
}

enum class OrderStatus { fresh, invalid, pending, processing, ready, valid };
constexpr auto words(OrderStatus) {
  return schema::enumeration({{"new"}, {"invalid"}, {"pending"}, {"processing"}, {"ready"}, {"valid"}});
}

enum class AuthorizationStatus { deactivated, expired, invalid, pending, revoked, valid };
constexpr auto words(AuthorizationStatus) {
  return schema::enumeration({{"deactivated"}, {"expired"}, {"invalid"}, {"pending"}, {"revoked"}, {"valid"}});
}

enum class ChallengeStatus { pending, processing, valid, invalid };
constexpr auto words(ChallengeStatus) {
  return schema::enumeration({{"pending"}, {"processing"}, {"valid"}, {"invalid"}});
}

struct Meta {
  std::optional<std::string> termsOfService;
  std::optional<bool> externalAccountRequired;
  std::optional<std::string> website;
  std::vector<std::string> caaIdentities;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{members<&Meta::termsOfService, &Meta::externalAccountRequired, &Meta::website>,
                  field<&Meta::caaIdentities>().defaulted()};
  }
};

// Where the authority takes which request.
struct DirectoryData {
  std::optional<std::string> newAccount;
  std::string newNonce;
  std::optional<std::string> newOrder, revokeCert, keyChange;
  std::optional<Meta> meta;

  static constexpr auto fields() {
    return schema::members<&DirectoryData::newAccount, &DirectoryData::newNonce, &DirectoryData::newOrder,
                           &DirectoryData::revokeCert, &DirectoryData::keyChange, &DirectoryData::meta>;
  }
};

// Shows the authority that its customer agrees to the new account: signed with a key that the authority gave him.
struct ExternalAccountBinding {
  std::string protected_header, payload, signature;

  static constexpr schema::RecordOptions options{.description = "External Account Bindings"};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&ExternalAccountBinding::protected_header>("JOSE Header (see RFC 7515)").named("protected"),
                  field<&ExternalAccountBinding::payload>("Payload"),
                  field<&ExternalAccountBinding::signature>("HMAC signature")};
  }
};

struct AccountData {
  std::optional<AccountStatus> status;
  std::optional<std::string> orders;
  std::vector<std::string> contact;
  std::optional<bool> termsOfServiceAgreed;
  std::optional<ExternalAccountBinding> externalAccountBinding;
  std::optional<bool> onlyReturnExisting;
  schema::OtherMembers extra;

  static constexpr schema::RecordOptions options{
      .description =
          "ACME Account data. This is the part of the account returned from and possibly sent to the ACME\n"
          "provider. Some fields may be uptdated by the user via a request to the account location, others\n"
          "may not be changed."};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&AccountData::status>("Status of an ACME account."),
        field<&AccountData::orders>("URLs to currently pending orders."),
        field<&AccountData::contact>(
            "The account's contact info.\n\nThis usually contains a `\"mailto:<email address>\"` entry but may also "
            "contain some other\ndata if the server accepts it.")
            .defaulted()
            .unless_empty(),
        field<&AccountData::termsOfServiceAgreed>(
            "Indicated whether the user agreed to the ACME provider's terms of service."),
        field<&AccountData::externalAccountBinding>(),
        field<&AccountData::onlyReturnExisting>("This is only used by the client when querying an account."),
        others<&AccountData::extra>()};
  }
};

enum class IdentifierType { dns };
constexpr auto words(IdentifierType) { return schema::enumeration({{"dns"}}); }

struct Identifier {
  IdentifierType type = IdentifierType::dns;
  std::string value;

  static constexpr auto fields() { return schema::members<&Identifier::type, &Identifier::value>; }
};

struct ErrorResponse {
  std::string type;  // may be left out
  std::optional<std::string> detail;
  std::optional<JsonValue> subproblems;

  std::string text() const { return detail ? type + (type.empty() ? "" : ": ") + *detail : type; }

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&ErrorResponse::type>().defaulted(),
                  members<&ErrorResponse::detail, &ErrorResponse::subproblems>};
  }
};

struct OrderData {
  std::optional<OrderStatus> status;
  std::optional<std::string> expires;
  std::vector<Identifier> identifiers;
  std::optional<std::string> notBefore, notAfter;
  std::optional<JsonValue> error;  // an ErrorResponse, or what the authority takes for one
  std::vector<std::string> authorizations;
  std::optional<std::string> finalize, certificate;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{members<&OrderData::status, &OrderData::expires, &OrderData::identifiers, &OrderData::notBefore,
                          &OrderData::notAfter, &OrderData::error>,
                  field<&OrderData::authorizations>().unless_empty(),
                  members<&OrderData::finalize, &OrderData::certificate>};
  }
};

struct Challenge {
  std::string type;
  ChallengeStatus status = {};
  std::string url;
  std::optional<JsonValue> error;
  schema::OtherMembers extra;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{members<&Challenge::type, &Challenge::status, &Challenge::url, &Challenge::error>,
                  others<&Challenge::extra>()};
  }
};

// The authority's question whether a name belongs to the account; one of the challenges answers it.
struct Authorization {
  Identifier identifier;
  AuthorizationStatus status = {};
  std::optional<std::string> expires;
  std::vector<Challenge> challenges;
  bool wildcard = false;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{members<&Authorization::identifier, &Authorization::status, &Authorization::expires,
                          &Authorization::challenges>,
                  field<&Authorization::wildcard>().defaulted()};
  }
};

}  // namespace acme
