#include "dqz-client/snapshots.hpp"

#include "client/call.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

namespace dqz {

constexpr std::size_t kMostListed = 256 << 20;
constexpr std::size_t kMostQuoted = 2000;  // bytes of a broken record in an error text

SnapshotStream::SnapshotStream(http::Response response) {
  const std::string* type = response.headers.text("Content-Type");
  if (type && type->starts_with("application/json-seq"))
    records_.emplace(std::move(response.body));
  else
    list_ = client::AnswerMemory::count(std::move(response.body), memory_);
}

Async<std::optional<SnapshotStreamRecord>> SnapshotStream::next() {
  if (records_) {
    std::optional<std::string> record;
    do {
      record = co_await async::with_time_limit(client::ApiClient::kTimeLimit, records_->next());
      if (!record) co_return std::nullopt;
    } while (text::trim(*record).empty());
    try {
      co_return parse_snapshot_stream_record(*record);
    } catch (const Error&) {
      throw with_context("bad json in record element: " +
                         text::to_utf8(std::string_view(*record).substr(0, kMostQuoted)));
    }
  }
  if (!listed_) co_await read_list();
  if (position_ == listed_->size()) co_return std::nullopt;
  co_return std::move((*listed_)[position_++]);
}

Async<void> SnapshotStream::read_list() {
  std::optional<std::string> body;
  try {
    body = co_await async::with_time_limit(client::ApiClient::kTimeLimit, list_.read_all(kMostListed));
  } catch (const std::exception&) {
    throw with_context("failed to retrieve response body");
  }
  if (!body) throw Error("failed to retrieve response body: it is longer than 256 MiB");
  listed_ = co_await async::computing([body = std::move(*body)] { return schema::read_json<SnapshotList>(body).data; });
}

Async<SnapshotStream> list_dqz_snapshots(std::shared_ptr<client::StreamRequester> server, std::string store,
                                         std::optional<std::string> ns) {
  const std::string path = fmt::format("/api2/json/admin/datastore/{}/snapshots", text::percent_encode(store, ""));
  co_return SnapshotStream(co_await async::with_time_limit(
      client::ApiClient::kTimeLimit,
      server->call_streaming(path + client::query_text({{"ns", schema::to_value(ns)}}))));
}

}  // namespace dqz
