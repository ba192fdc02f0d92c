// Takes the answers of remotes apart: {"success":1,"data":…}, or a status and messages in place of the data.
#pragma once
#include "client/requester.hpp"
#include "schema/record.hpp"

namespace client {

template <class T>
struct DecodedApiResponse {
  T data{};
  schema::OtherMembers attributes;  // what the answer held besides
};

namespace detail {

// What to read the data with, and where to.
struct Target {
  const schema::Codec* codec;
  void* value;
  bool lenient;  // numbers may come as texts
};
template <class T>
Target target_of(T& value) {
  return {&schema::codec<T>, &value, std::integral<T> && !std::same_as<T, bool>};
}
schema::OtherMembers decode(const CollectedResponse& response, Target target);

}  // namespace detail

// Both throw a ClientError for anything but success.
template <class T>
DecodedApiResponse<T> decode_api_response(const CollectedResponse& response) {
  DecodedApiResponse<T> decoded;
  decoded.attributes = detail::decode(response, detail::target_of(decoded.data));
  return decoded;
}
void decode_empty_api_response(const CollectedResponse& response);  // for calls without a result

}  // namespace client
