// A call to a remote is one row:
//
//   inline constexpr Call<VxqUpid(std::string, Vmid, StartQemuGuest)> start_qemu_guest{
//       "POST nodes/{node}/qemu/{vmid}/status/start"};
//
//   co_await cluster(vxq::start_qemu_guest, node, vmid, {.timeout = 60});
//
// The arguments stand for the names in braces, in their order. Each is encoded, so that none can reach another place. A
// record at the end is the body, or the query of a GET or DELETE, and a null there is a body that is null. What isn't
// set is left out of a query: "GET nodes/{node}/network?type={interface-type}".
//
// A call without a result has the type void; one that is asked for a DecodedApiResponse also gets what the answer held
// besides its data.
#pragma once
#include "client/answer.hpp"

namespace client {

template <class T>
inline constexpr bool is_body = schema::Described<T> || std::same_as<T, std::nullptr_t>;

// `Remote` is the kind that knows the call; no other can be asked.
template <class Remote, class Signature>
struct Call;
template <class Remote, class R, class... A>
struct Call<Remote, R(A...)> {
  std::string_view text;

  consteval Call(const char* verb_and_path) : text(verb_and_path) {
    if (std::ranges::count(text, '{') != ((is_body<A> ? 0 : 1) + ... + 0))
      throw "a path needs as many arguments as it has names in braces";
  }
};

// Whether a record has a member for each name in braces of a call's path. In a query any of them may be missing.
template <schema::Described Places>
consteval bool has_places_of(std::string_view call) {
  const std::string_view path = call.substr(0, call.find('?'));
  for (std::size_t start = path.find('{'); start != path.npos; start = path.find('{', start + 1)) {
    const std::string_view name = path.substr(start + 1, path.find('}', start) - start - 1);
    if (!std::ranges::count(schema::describe<Places>::record.fields, name, &schema::Field::name)) return false;
  }
  return true;
}

// A call with its arguments.
struct Request {
  std::string method, path;
  std::optional<std::string> body;  // JSON

  // `places` holds what stands for the names in braces: a list in their order, or an object with these names. Throws
  // where nothing stands for one in the path: the rest would name something else.
  Request(std::string_view call, const JsonValue& places, const std::optional<JsonValue>& record);
};

namespace detail {

// Decodes the answer into `value`, or expects none where that is null.
Async<void> perform(std::shared_ptr<ApiRequester> requester, Request request, std::shared_ptr<void> value,
                    Target target);

template <class R>
Async<R> perform(std::shared_ptr<ApiRequester> requester, Request request) {
  if constexpr (std::is_void_v<R>) {
    co_await perform(std::move(requester), std::move(request), nullptr, {});
  } else {
    auto value = std::make_shared<R>();
    co_await perform(std::move(requester), std::move(request), value, target_of(*value));
    co_return std::move(*value);
  }
}

}  // namespace detail

template <class Remote>
class Client {
 public:
  explicit Client(std::shared_ptr<ApiRequester> requester) : requester_(std::move(requester)) {}

  // The same remote for what must be read to make a change, or to learn its end.
  Client unhurried() const { return Client(std::make_shared<UnhurriedRequester>(requester_)); }

  template <class R, class... A>
  Async<R> operator()(const Call<Remote, R(A...)>& call, const std::type_identity_t<A>&... arguments) const {
    JsonValue places = JsonValue::array();
    std::optional<JsonValue> record;
    auto take = [&]<class T>(const T& argument) {
      if constexpr (std::same_as<T, std::nullptr_t>)
        record.emplace();
      else if constexpr (is_body<T>)
        record = schema::to_value(argument);
      else
        places.push_back(schema::to_value(argument));
    };
    (take(arguments), ...);
    return detail::perform<R>(requester_, {call.text, places, record});
  }

  // The same call with arguments that are JSON already: an object with the names in braces, and the record if there is
  // one.
  template <class R, class... A>
  Async<R> hand_on(const Call<Remote, R(A...)>& call, const JsonValue& places,
                   const std::optional<JsonValue>& record) const {
    return detail::perform<R>(requester_, {call.text, places, record});
  }

 private:
  std::shared_ptr<ApiRequester> requester_;
};

// The parameters of a query that isn't a call's: "?limit=5&since=7", or nothing. Null ones are left out.
std::string query_text(std::initializer_list<std::pair<std::string_view, JsonValue>> parameters);

}  // namespace client
