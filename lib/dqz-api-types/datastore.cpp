#include "dqz-api-types/datastore.hpp"

#include "schema/formats.hpp"
#include "schema/parse.hpp"
#include "sys/calendar.hpp"

using namespace schema;
using namespace dqz;

// The structured texts in a datastore's configuration. They are passed on as they are: only the schema knows their
// keys.

template <std::size_t N>
static constexpr Schema structured(std::string_view description, const SchemaPropertyEntry (&properties)[N],
                                   std::string_view default_key = {}) {
  return {ObjectSchema{.description = description, .properties = properties, .default_key = default_key}};
}

static constexpr EnumValueEntry kNotifyWhen[] = {{"never", "Never send notification"},
                                                 {"always", "Send notifications for failed and successful jobs"},
                                                 {"error", "Send notifications for failed jobs only"}};
static constexpr Schema kWhen{StringSchema{.description = "When do we send notifications", .format = kNotifyWhen}};
static constexpr SchemaPropertyEntry kNotifyKeys[] = {
    {"gc", true, &kWhen}, {"prune", true, &kWhen}, {"sync", true, &kWhen}, {"verify", true, &kWhen}};
static constexpr Schema kNotify = structured("Datastore notify settings", kNotifyKeys);

static constexpr Schema kDelete{IntegerSchema{.description = "Threshold for DELETE requests."}};
static constexpr Schema kGet{IntegerSchema{.description = "Threshold for GET requests."}};
static constexpr Schema kHead{IntegerSchema{.description = "Threshold for HEAD requests."}};
static constexpr Schema kPost{IntegerSchema{.description = "Threshold for POST requests."}};
static constexpr Schema kPut{IntegerSchema{.description = "Threshold for PUT requests."}};
static constexpr Schema kSize{describe<ByteSize>::text};
static constexpr SchemaPropertyEntry kThresholdKeys[] = {
    {"s3-delete", true, &kDelete}, {"s3-download", true, &kSize}, {"s3-get", true, &kGet},    {"s3-head", true, &kHead},
    {"s3-post", true, &kPost},     {"s3-put", true, &kPut},       {"s3-upload", true, &kSize}};
static constexpr Schema kThresholds = structured("Request counter thresholds", kThresholdKeys);

static constexpr EnumValueEntry kMaintenanceKinds[] = {
    {"read-only", "Only read operations are allowed on the datastore."},
    {"offline", "Neither read nor write operations are allowed on the datastore."},
    {"delete", "The datastore is being deleted."},
    {"unmount", "The (removable) datastore is being unmounted."},
    {"s3-refresh", "The S3 cache store is being refreshed."}};
static constexpr Schema kMaintenanceType{StringSchema{.description = "Maintenance type.", .format = kMaintenanceKinds}};
static constexpr Schema kMaintenanceMessage{
    StringSchema{.description = "Message describing the reason for the maintenance.",
                 .max_length = 64,
                 .format = &single_line_pattern}};
static constexpr SchemaPropertyEntry kMaintenanceKeys[] = {{"message", true, &kMaintenanceMessage},
                                                           {"type", false, &kMaintenanceType}};
static constexpr Schema kMaintenance = structured("Maintenance mode", kMaintenanceKeys, "type");

static constexpr EnumValueEntry kChunkOrders[] = {{"none", "Iterate chunks in the index order"},
                                                  {"inode", "Iterate chunks in inode order"}};
static constexpr EnumValueEntry kSyncLevels[] = {
    {"none",
     "Nothing is synced: the system writes back dirty pages by itself, after about 30 seconds. The fastest level, with "
     "a risk of losing data when the power fails."},
    {"file", "Every chunk is synced after it was written. The safest and slowest level."},
    {"filesystem",
     "The whole filesystem is synced once, when all data of a backup is written and before its task ends. A compromise "
     "between the other two."}};
static constexpr Schema kChunkOrder{
    StringSchema{.description = "The order to sort chunks by", .default_value = "inode", .format = kChunkOrders}};
static constexpr Schema kReaders{
    IntegerSchema{"The number of threads to use for reading chunks in verify job.", 1, 1, 32}};
static constexpr Schema kWorkers{
    IntegerSchema{"The number of threads to use for verifying chunks in verify job.", 4, 1, 32}};
static constexpr Schema kCutoff{IntegerSchema{
    "Cutoff (in minutes) for chunk cleanup atime check in garbage collection phase 2 (default 24h 5m)", 1445, 1, 2880}};
static constexpr Schema kSafetyCheck{
    BooleanSchema{"Check filesystem atime updates are honored during store creation and garbage collection", true}};
static constexpr Schema kCacheCapacity{
    IntegerSchema{"Garbage collection chunk digest cache capacity", 1048576, 0, 8388608}};
static constexpr Schema kSyncLevel{
    StringSchema{.description = "The level of syncing that is done when writing into a datastore.",
                 .default_value = "filesystem",
                 .format = kSyncLevels}};
static constexpr SchemaPropertyEntry kTuningKeys[] = {{"chunk-order", true, &kChunkOrder},
                                                      {"default-verification-readers", true, &kReaders},
                                                      {"default-verification-workers", true, &kWorkers},
                                                      {"gc-atime-cutoff", true, &kCutoff},
                                                      {"gc-atime-safety-check", true, &kSafetyCheck},
                                                      {"gc-cache-capacity", true, &kCacheCapacity},
                                                      {"sync-level", true, &kSyncLevel}};
static constexpr Schema kTuning = structured("Datastore tuning options", kTuningKeys);

// The storage behind a datastore.

static constinit const text::Regex kBucketPattern{R"(^[a-z0-9]([a-z0-9\-]*[a-z0-9])?$)"};

static void verify_s3_bucket_name(std::string_view name) {
  if (!kBucketPattern.matches(name)) throw Error("Bucket name does not match the regex pattern");
  for (std::string_view prefix : {"xn--", "sthree-", "amzn-s3-demo-"})
    if (name.starts_with(prefix)) throw Error("Bucket name cannot start with '{}'", prefix);
  for (std::string_view suffix : {"--ol-s3", "--x-s3"})
    if (name.ends_with(suffix)) throw Error("Bucket name cannot end with '{}'", suffix);
}

static constexpr Fields kBackendConfig{
    field<&DatastoreBackendConfig::type>("type", "Datastore backend type").defaulted(),
    field<&DatastoreBackendConfig::client>(
        "client", "ID to uniquely identify s3 client config.",
        StringSchema{.min_length = 3, .max_length = 32, .format = &identifier_pattern}),
    field<&DatastoreBackendConfig::bucket>(
        "bucket", "Bucket name for S3 object store.",
        StringSchema{.min_length = 3, .max_length = 63, .format = &verify_s3_bucket_name}),
    field<&DatastoreBackendConfig::max_cache_size>("max-cache-size")};
constinit const RecordOf<DatastoreBackendConfig> DatastoreBackendConfig::record{
    "DatastoreBackendConfig", "Datastore backend config", kBackendConfig, {.default_key = "type"}};

DatastoreBackendConfig dqz::parse_datastore_backend_config(std::string_view text) {
  DatastoreBackendConfig config;
  PropertyReader in(&DatastoreBackendConfig::record.schema, text);
  ValueCodec<DatastoreBackendConfig>::read(in, in.take(), config);

  if (config.type == "s3") {
    if (!config.client) throw Error("missing option client, required for backend type s3");
    if (!config.bucket) throw Error("missing option bucket, required for backend type s3");
  } else if (config.type == "filesystem") {
    const std::string_view extra = config.client           ? "client"
                                   : config.bucket         ? "bucket"
                                   : config.max_cache_size ? "max-cache-size"
                                                           : "";
    if (!extra.empty()) throw Error("additional option {}, not allowed for backend type filesystem", extra);
  } else {
    throw Error("unknown backend type: {}", config.type.view());
  }
  return config;
}

// Configuration.

static constexpr StringSchema kSchedule{.format = +[](std::string_view text) { sys::parse_calendar_event(text); }};
static constexpr IntegerSchema kKeep{.minimum = 1};

static constexpr Fields kDataStoreConfig{
    field<&DataStoreConfig::name>("name", "Datastore name.",
                                  StringSchema{.min_length = 3, .max_length = 32, .format = &identifier_pattern}),
    field<&DataStoreConfig::path>("path",
                                  "Either the absolute path to the datastore directory, or a relative on-device path "
                                  "for removable datastores.",
                                  StringSchema{.min_length = 1, .max_length = 4096}),
    field<&DataStoreConfig::comment>("comment", "Comment.",
                                     StringSchema{.max_length = 128, .format = &single_line_pattern}),
    field<&DataStoreConfig::gc_schedule>("gc-schedule", "Run garbage collection job at specified schedule.", kSchedule),
    field<&DataStoreConfig::gc_on_unmount>("gc-on-unmount",
                                           "Run garbage collection before unmounting a removable datastore."),
    field<&DataStoreConfig::prune_schedule>("prune-schedule", "Run prune job at specified schedule.", kSchedule),
    field<&DataStoreConfig::keep_last>("keep-last", "Number of backups to keep.", kKeep),
    field<&DataStoreConfig::keep_hourly>("keep-hourly", "Number of hourly backups to keep.", kKeep),
    field<&DataStoreConfig::keep_daily>("keep-daily", "Number of daily backups to keep.", kKeep),
    field<&DataStoreConfig::keep_weekly>("keep-weekly", "Number of weekly backups to keep.", kKeep),
    field<&DataStoreConfig::keep_monthly>("keep-monthly", "Number of monthly backups to keep.", kKeep),
    field<&DataStoreConfig::keep_yearly>("keep-yearly", "Number of yearly backups to keep.", kKeep),
    field<&DataStoreConfig::verify_new>("verify-new",
                                        "If enabled, all new backups will be verified right after completion."),
    field<&DataStoreConfig::notify_user>("notify-user"),
    field<&DataStoreConfig::notify>("notify",
                                    "Datastore notification setting, enum can be one of 'always', 'never', or 'error'.",
                                    StringSchema{.format = PropertyStringFormat{&kNotify}}),
    field<&DataStoreConfig::notification_mode>("notification-mode",
                                               "Configure how notifications for this datastore should be sent.\n"
                                               "`legacy-sendmail` sends email notifications to the user configured\n"
                                               "in `notify-user` via the system's `sendmail` executable.\n"
                                               "`notification-system` emits matchable notification events to the\n"
                                               "notification system."),
    field<&DataStoreConfig::tuning>("tuning", "Datastore tuning options",
                                    StringSchema{.format = PropertyStringFormat{&kTuning}}),
    field<&DataStoreConfig::maintenance_mode>(
        "maintenance-mode",
        "Maintenance mode, type is either 'offline' or 'read-only', message should be enclosed in \"",
        StringSchema{.format = PropertyStringFormat{&kMaintenance}}),
    field<&DataStoreConfig::backing_device>("backing-device",
                                            "The UUID of the filesystem partition for removable datastores.",
                                            StringSchema{.format = &uuid_pattern}),
    field<&DataStoreConfig::backend>(
        "backend", "Datastore backend config",
        StringSchema{.format = +[](std::string_view text) { parse_datastore_backend_config(text); }}),
    field<&DataStoreConfig::notification_thresholds>("notification-thresholds", "Threshold values for notifications",
                                                     StringSchema{.format = PropertyStringFormat{&kThresholds}}),
    field<&DataStoreConfig::counter_reset_schedule>(
        "counter-reset-schedule", "Reset notification threshold related counters at specified schedule.", kSchedule)};
constinit const RecordOf<DataStoreConfig> DataStoreConfig::record{
    "DataStoreConfig", "Datastore configuration properties.", kDataStoreConfig};

// Usage.

static constexpr Fields kCacheStats{field<&GarbageCollectionCacheStats::hits>("hits"),
                                    field<&GarbageCollectionCacheStats::misses>("misses")};
constinit const RecordOf<GarbageCollectionCacheStats> GarbageCollectionCacheStats::record{"GarbageCollectionCacheStats",
                                                                                          "", kCacheStats};

static constexpr Fields kGcStatus{field<&GarbageCollectionStatus::upid>("upid"),
                                  field<&GarbageCollectionStatus::index_file_count>("index-file-count"),
                                  field<&GarbageCollectionStatus::index_data_bytes>("index-data-bytes"),
                                  field<&GarbageCollectionStatus::disk_bytes>("disk-bytes"),
                                  field<&GarbageCollectionStatus::disk_chunks>("disk-chunks"),
                                  field<&GarbageCollectionStatus::removed_bytes>("removed-bytes"),
                                  field<&GarbageCollectionStatus::removed_chunks>("removed-chunks"),
                                  field<&GarbageCollectionStatus::pending_bytes>("pending-bytes"),
                                  field<&GarbageCollectionStatus::pending_chunks>("pending-chunks"),
                                  field<&GarbageCollectionStatus::removed_bad>("removed-bad"),
                                  field<&GarbageCollectionStatus::still_bad>("still-bad"),
                                  field<&GarbageCollectionStatus::cache_stats>("cache-stats")};
constinit const RecordOf<GarbageCollectionStatus> GarbageCollectionStatus::record{"GarbageCollectionStatus", "",
                                                                                  kGcStatus};

static constexpr Fields kStatusListItem{field<&DataStoreStatusListItem::store>("store"),
                                        field<&DataStoreStatusListItem::total>("total"),
                                        field<&DataStoreStatusListItem::used>("used"),
                                        field<&DataStoreStatusListItem::avail>("avail"),
                                        field<&DataStoreStatusListItem::mount_status>("mount-status").defaulted(),
                                        field<&DataStoreStatusListItem::history>("history"),
                                        field<&DataStoreStatusListItem::history_start>("history-start"),
                                        field<&DataStoreStatusListItem::history_delta>("history-delta"),
                                        field<&DataStoreStatusListItem::estimated_full_date>("estimated-full-date"),
                                        field<&DataStoreStatusListItem::error>("error"),
                                        field<&DataStoreStatusListItem::gc_status>("gc-status"),
                                        field<&DataStoreStatusListItem::backend_type>("backend-type").defaulted()};
constinit const RecordOf<DataStoreStatusListItem> DataStoreStatusListItem::record{"DataStoreStatusListItem", "",
                                                                                  kStatusListItem};
