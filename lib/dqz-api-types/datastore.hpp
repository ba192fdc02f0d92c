// Datastores of a backup server: how they are set up and how full they are.
#pragma once
#include "identity/userid.hpp"
#include "schema/byte_size.hpp"
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace dqz {

using NotificationMode = schema::OpenEnum<"NotificationMode", "legacy-sendmail", "notification-system">;

// Only the name and the path are plain members. The rest are optional, so that a setting nobody
// made stays distinct from one set to false or 0.
struct DataStoreConfig {
  std::string name, path;
  std::optional<std::string> comment, gc_schedule;
  std::optional<bool> gc_on_unmount;
  std::optional<std::string> prune_schedule;
  std::optional<std::uint64_t> keep_last, keep_hourly, keep_daily, keep_weekly, keep_monthly, keep_yearly;
  std::optional<bool> verify_new;
  std::optional<identity::Userid> notify_user;
  std::optional<std::string> notify;
  // Open enumeration: an unlisted word such as `pigeon` is kept and written back unchanged.
  std::optional<NotificationMode> notification_mode;
  // These hold nested texts in their original form, not parsed values. To use `backend`, pass it
  // to parse_datastore_backend_config.
  std::optional<std::string> tuning, maintenance_mode, backing_device, backend, notification_thresholds;
  std::optional<std::string> counter_reset_schedule;

  static const schema::RecordOf<DataStoreConfig> record;
};

using DatastoreBackendType = schema::OpenEnum<"DatastoreBackendType", "filesystem", "s3">;

// What the text `backend` of a datastore's configuration holds.
struct DatastoreBackendConfig {
  // This initial value is what a text without a type ends up with.
  DatastoreBackendType type{"filesystem"};
  // Both are required for `s3` and forbidden for `filesystem`. The struct cannot enforce this; the
  // parser does.
  std::optional<std::string> client, bucket;
  std::optional<schema::ByteSize> max_cache_size;

  static const schema::RecordOf<DatastoreBackendConfig> record;
};
// Throws Error if the text is malformed, the type is unknown or the options do not suit it.
DatastoreBackendConfig parse_datastore_backend_config(std::string_view text);

struct GarbageCollectionCacheStats {
  std::uint64_t hits, misses;

  static const schema::RecordOf<GarbageCollectionCacheStats> record;
};

struct GarbageCollectionStatus {
  std::optional<std::string> upid;
  std::uint64_t index_file_count, index_data_bytes, disk_bytes, disk_chunks;
  std::uint64_t removed_bytes, removed_chunks, pending_bytes, pending_chunks, removed_bad, still_bad;
  std::optional<GarbageCollectionCacheStats> cache_stats;

  static const schema::RecordOf<GarbageCollectionStatus> record;
};

using DataStoreMountStatus = schema::OpenEnum<"DataStoreMountStatus", "mounted", "notmounted", "nonremovable">;

struct DataStoreStatusListItem {
  std::string store;
  std::optional<std::uint64_t> total, used, avail;
  DataStoreMountStatus mount_status{"nonremovable"};
  // The outer optional says whether there is a history at all, the inner one whether an entry has
  // a value: `[1,null,2.5]` keeps its gap and its length of three.
  std::optional<std::vector<std::optional<double>>> history;
  std::optional<std::uint64_t> history_start, history_delta;
  std::optional<std::int64_t> estimated_full_date;
  std::optional<std::string> error;
  std::optional<GarbageCollectionStatus> gc_status;
  DatastoreBackendType backend_type{"filesystem"};

  static const schema::RecordOf<DataStoreStatusListItem> record;
};

}  // namespace dqz
