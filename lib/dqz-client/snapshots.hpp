// The backups in a datastore, one by one as the server finds them: there may be very many.
#pragma once
#include "client/api_client.hpp"
#include "dqz-api-types/snapshot.hpp"
#include "http/records.hpp"

namespace dqz {

class SnapshotStream {
 public:
  explicit SnapshotStream(http::Response response);

  // The next backup, or what the server says about one that it can't read; nothing at the end. The server is only read
  // as far as it is asked for here. After an exception there is nothing more.
  Async<std::optional<SnapshotStreamRecord>> next();

  // For whoever keeps what he gets here: a server may go on without end.
  client::AnswerMemory& memory() { return *memory_; }

 private:
  Async<void> read_list();

  std::shared_ptr<client::AnswerMemory> memory_ = std::make_shared<client::AnswerMemory>();
  std::optional<http::JsonSeqRecords> records_;
  http::Body list_;  // of a server that doesn't send records
  std::optional<std::vector<SnapshotListItem>> listed_;
  std::size_t position_ = 0;
};

// Without a namespace the server chooses; the root has an empty name.
Async<SnapshotStream> list_dqz_snapshots(std::shared_ptr<client::StreamRequester> server, std::string store,
                                         std::optional<std::string> ns);

}  // namespace dqz
