/*
 * Answers the read-only requests of the ACME branch: the known directories, an authority's terms
 * of service and the parameter schemas of the DNS plugins. Each handler is a free function wrapped
 * in a constexpr ApiMethod, and the table of children joins these methods with the routers for
 * accounts and plugins. The three methods here are open to anybody, so the handler for the terms
 * makes its own privilege check before the console contacts an address that the caller has chosen.
 */
#include "server/api/config/acme/acme.hpp"

#include "access-control/user_info.hpp"
#include "acme/client.hpp"
#include "acme/config.hpp"
#include "acme/directories.hpp"
#include "config/cached_file.hpp"
#include "json/view.hpp"
#include "sys/read.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct GetTerms {
  std::optional<std::string> directory;

  static constexpr auto fields() { return Fields{field<&GetTerms::directory>("The ACME Directory.")}; }
};

// One of the helper's ways to prove a name over DNS.
struct ChallengeSchema {
  std::string id, name, type;
  JsonValue schema;

  static constexpr RecordOptions options{.description = "Schema for an ACME challenge plugin."};
  static constexpr auto fields() {
    return Fields{field<&ChallengeSchema::id>("Plugin ID."),
                  field<&ChallengeSchema::name>("Human readable name, falls back to id."),
                  field<&ChallengeSchema::type>("Plugin Type."),
                  field<&ChallengeSchema::schema>("The plugin's parameter schema.")};
  }
};

std::vector<acme::KnownDirectory> list_directories(NoParameters, RpcEnvironment) { return acme::known_directories(); }

// Whoever may not register an account can't have the console look at any address he likes.
Async<std::optional<std::string>> get_terms(GetTerms parameters, RpcEnvironment env) {
  // The default goes through the same check as a given address, so it is open to anybody only as
  // long as known_directories lists it.
  const std::string directory = parameters.directory.value_or(acme::kDefaultDirectory);
  const auto known = acme::known_directories();
  // The URL must equal a listed one exactly, so that a further slash at its end already makes it a
  // foreign one. The caller's privileges are looked up only for foreign ones, as && stops at a
  // listed URL.
  if (std::ranges::find(known, directory, &acme::KnownDirectory::url) == known.end() &&
      !access_control::CachedUserInfo::load()->holds(access_control::caller_of(env), "system/certificates",
                                                     access_control::kSystemModify))
    throw Error::http(403, "only those who may register an account can ask for other directories");
  acme::AcmeClient client(directory);
  // Both meta and its termsOfService may be absent. Either case ends in an empty result, not in an
  // error.
  const auto meta = (co_await client.fetch_directory()).meta;
  co_return meta ? meta->termsOfService : std::nullopt;
}

// The file holds one JSON object with the plugin ids as keys, and the map yields them sorted by
// id. Where "name" gives no text, the id takes its place.
std::vector<ChallengeSchema> read_challenge_schemas() {
  std::vector<ChallengeSchema> schemas;
  for (auto& [id, schema] :
       schema::read_json<std::map<std::string, JsonValue>>(sys::read_file(acme::kChallengeSchemaFile))) {
    schemas.push_back({id, json::View(schema)["name"].text().value_or(id), "dns", schema});
  }
  return schemas;
}

// The static cache is shared by all requests. The list is returned by value, so that nothing done
// to the result reaches the cached one.
std::vector<ChallengeSchema> list_challenge_schemas(NoParameters, RpcEnvironment) {
  static config::CachedFile<std::vector<ChallengeSchema>> cache;
  return *cache.get(acme::kChallengeSchemaFile, read_challenge_schemas);
}

}  // namespace

static constexpr ApiMethod kDirectories =
    api_method<list_directories>({.description = "Get named known ACME directory endpoints.", .access = &anybody});
static constexpr ApiMethod kTerms = api_method<get_terms>(
    {.description = "Get the Terms of Service URL for an ACME directory.",
     .access = &anybody,
     .access_description = "For other directories than those listed, the right to register an account."});
static constexpr ApiMethod kSchemas = api_method<list_challenge_schemas>(
    {.description = "Get the schemas of the DNS plugins for ACME challenges.", .access = &anybody});

// This is a template argument of index_of and must therefore be a constant expression. The
// addresses of routers defined elsewhere qualify, even though their contents aren't known here.
static constexpr auto kChildren = branches({{"account", &acme_accounts},
                                            {"challenge-schema", &on_get<kSchemas>},
                                            {"directories", &on_get<kDirectories>},
                                            {"plugins", &acme_plugins},
                                            {"tos", &on_get<kTerms>}});

constinit const Router acme_branch = index_of<kChildren>;

}  // namespace api
