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
  schema::OtherMembers* attributes = nullptr;
};
template <class T>
Target target_of(T& value) {
  return {&schema::codec<T>, &value, std::integral<T> && !std::same_as<T, bool>};
}
template <class T>
Target target_of(DecodedApiResponse<T>& response) {
  Target target = target_of(response.data);
  target.attributes = &response.attributes;
  return target;
}
void decode(const CollectedResponse& response, Target target);

}  // namespace detail

// Both throw a ClientError for anything but success.
template <class T>
DecodedApiResponse<T> decode_api_response(const CollectedResponse& response) {
  DecodedApiResponse<T> decoded;
  detail::decode(response, detail::target_of(decoded));
  return decoded;
}
void decode_empty_api_response(const CollectedResponse& response);  // for calls without a result; data is ignored

}  // namespace client
