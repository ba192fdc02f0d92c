// Typed calls to a remote, one line each:
//
//   Async<VxqUpid> VxqClient::start_qemu_guest(std::string node, Vmid id, StartQemuGuest body) {
//     return post<VxqUpid>(path("nodes/{}/qemu/{}/status/start", node, id), body);
//   }
#pragma once
#include "client/answer.hpp"

namespace client {

namespace detail {

std::string encode(const JsonValue& value);

// Decodes the answer into `value`, or expects none where that is null.
Async<void> perform(std::shared_ptr<ApiRequester> requester, std::string method, std::string path,
                    std::optional<std::string> body, std::shared_ptr<void> value, Target target);

template <class T>
Async<T> perform(std::shared_ptr<ApiRequester> requester, std::string method, std::string path,
                 std::optional<std::string> body) {
  auto value = std::make_shared<T>();
  co_await perform(std::move(requester), std::move(method), std::move(path), std::move(body), value, target_of(*value));
  co_return std::move(*value);
}

}  // namespace detail

// A path below the API's root. The arguments are encoded, so that none can reach another place.
template <class... Arguments>
std::string path(fmt::format_string<std::conditional_t<true, std::string, Arguments>...> format,
                 const Arguments&... arguments) {
  return "/api2/extjs/" + fmt::format(format, detail::encode(schema::to_value(arguments))...);
}

// The parameters of a call that reads or deletes, in their order: a record, or {{"limit", limit}, {"since", since}}.
// Unset ones are left out.
class Query {
 public:
  struct Member {
    template <class T>
    Member(std::string member_name, const T& member_value)
        : name(std::move(member_name)), value(schema::to_value(member_value)) {}
    std::string name;
    JsonValue value;
  };

  Query() = default;
  Query(std::initializer_list<Member> members) : members_(members) {}
  template <schema::Described T>
  Query(const T& record) {
    for (const auto& [name, value] : schema::to_value(record).items()) members_.emplace_back(name, value);
  }

  std::string text() const;  // "?limit=5&since=7", or nothing

 private:
  std::vector<Member> members_;
};

// The base of the clients of both kinds of remote. Calls without a result have the type void; those that are asked for
// a DecodedApiResponse also get what the answer held besides its data.
class Calls {
 public:
  explicit Calls(std::shared_ptr<ApiRequester> requester) : requester_(std::move(requester)) {}

 protected:
  template <class T>
  Async<T> get(std::string path, const Query& query = {}) const {
    return send<T>("GET", path + query.text(), std::nullopt);
  }
  template <class T = void>
  Async<T> remove(std::string path, const Query& query = {}) const {
    return send<T>("DELETE", path + query.text(), std::nullopt);
  }
  template <class T = void, class Body = JsonValue>
  Async<T> post(std::string path, const Body& body = {}) const {
    return send<T>("POST", std::move(path), schema::write_json(body));
  }
  template <class T = void>
  Async<T> post(std::string path, std::nullopt_t) const {  // without even an empty body
    return send<T>("POST", std::move(path), std::nullopt);
  }
  template <class T = void, class Body = JsonValue>
  Async<T> put(std::string path, const Body& body = {}) const {
    return send<T>("PUT", std::move(path), schema::write_json(body));
  }

 private:
  template <class T>
  Async<T> send(std::string method, std::string path, std::optional<std::string> body) const {
    if constexpr (std::is_void_v<T>)
      return detail::perform(requester_, std::move(method), std::move(path), std::move(body), nullptr, {});
    else
      return detail::perform<T>(requester_, std::move(method), std::move(path), std::move(body));
  }

  std::shared_ptr<ApiRequester> requester_;
};

}  // namespace client
