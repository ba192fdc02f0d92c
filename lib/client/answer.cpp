#include "client/answer.hpp"

#include "client/client_error.hpp"
#include "json/view.hpp"
#include "logging/log.hpp"

using namespace schema;

namespace client {
namespace {

struct Data {
  detail::Target target;  // without a codec, the data is ignored
  bool given = false;
};

}  // namespace
}  // namespace client

template <>
struct schema::ValueCodec<client::Data> {
  static constexpr Schema schema(std::string_view description) { return {ObjectSchema{.description = description}}; }
  static void read(json::Reader& in, const json::Token& token, client::Data& data) {
    if (token.kind == json::Token::null) return;
    if (!data.target.codec) return in.skip(token);
    in.form.lenient = data.target.lenient;
    data.target.codec->read(in, token, data.target.value);
    data.given = true;
  }
  static void write(json::Writer& out, const client::Data&) { out.null(); }
};

namespace client {
namespace {

struct RawApiResponse {
  std::optional<std::uint16_t> status;
  std::optional<std::string> message;
  std::optional<bool> success;
  Data data;
  JsonValue errors;  // by parameter

  static constexpr auto fields() {
    return Fields{field<&RawApiResponse::status>(), field<&RawApiResponse::message>(),
                  field<&RawApiResponse::success>(), field<&RawApiResponse::data>().defaulted(),
                  field<&RawApiResponse::errors>().defaulted()};
  }
};

// With what it holds besides, for the few who ask for that.
struct WholeApiResponse : RawApiResponse {
  OtherMembers others;

  static constexpr auto fields() {
    return Fields{RawApiResponse::fields(), schema::others<&WholeApiResponse::others>()};
  }
};

[[noreturn]] void refuse(std::string_view reason) {
  throw ClientError(ClientError::BadApi, fmt::format("api returned unexpected data - {}", reason));
}

template <class Response>
void read_into(Response& response, const CollectedResponse& answer) {
  json::TextReader in(answer.body, {.foreign = true, .memory = answer.memory.get()});
  const json::Token token = in.take();
  if (token.kind != json::Token::object) in.refuse_type(token, "struct RawApiResponse");
  schema::ValueCodec<Response>::read(in, token, response);
  in.finish();
  if (in.left_out.count > 0)
    logging::info("left out {} entries of the answer of {}: {:.500}", in.left_out.count, answer.url,
                  in.left_out.reason);
}

void check_success(const RawApiResponse& response) {
  if (response.success == true) return;
  std::string message = response.message.value_or("no message provided");
  for (const auto& [name, error] : json::View(response.errors).members())
    message += fmt::format("\n{}: {}", name, error.is_string() ? error.get<std::string>() : json::to_text(error));
  const int status = response.status.value_or(0);
  throw ClientError::api(status >= 100 && status <= 999 ? status : 400, message);
}

// Of a success. A refusal is thrown, whatever it holds beside its reason.
RawApiResponse read_envelope(const CollectedResponse& answer, detail::Target target, std::string_view failure) {
  WholeApiResponse response{{.data = {target}}, {}};
  try {
    if (target.attributes) {
      read_into(response, answer);
      *target.attributes = std::move(response.others);
    } else {
      read_into<RawApiResponse>(response, answer);
    }
  } catch (const Error& error) {
    if (target.codec) read_envelope(answer, {}, failure);
    logging::info("unexpected answer of {}: {:.500}", answer.url, error.message());
    throw ClientError::with_cause(ClientError::BadApi, fmt::format("api returned unexpected data - {}", failure));
  }
  check_success(response);
  return std::move(response);
}

void check_content_type(const std::optional<std::string>& type) {
  if (!type) refuse("expected json body, but no Content-Type was sent");
  const std::string media = type->substr(0, type->find(';'));
  if (media != "application/json") refuse(fmt::format("expected json body, got {}", media));
}

}  // namespace

void detail::decode(const CollectedResponse& response, Target target) {
  check_content_type(response.content_type);
  if (!read_envelope(response, target, "failed to parse api response").data.given) {
    const JsonValue null;
    json::ValueReader in(null);
    try {
      target.codec->read(in, in.take(), target.value);
    } catch (const Error&) {
      refuse("api returned no data");
    }
  }
}

void decode_empty_api_response(const CollectedResponse& response) {
  read_envelope(response, {}, "unexpected api response");
}

}  // namespace client
