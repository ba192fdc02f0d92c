/*
 * Describes to the schema library the texts and records of a datastore's configuration and usage.
 * The layouts at the top are grammars for nested property texts, which DataStoreConfig keeps as
 * strings and checks through their formats. The backend text goes further:
 * parse_datastore_backend_config reads it into a struct, then checks which options suit the type,
 * and the configuration's `backend` field uses that same function as its format. The records at
 * the end cover garbage collection and the status list.
 */
#include "dqz-api-types/datastore.hpp"

#include "schema/formats.hpp"
#include "schema/layout.hpp"
#include "schema/parse.hpp"
#include "sys/calendar.hpp"

using namespace schema;
using namespace dqz;

// The structured texts in a datastore's configuration, which are passed on as they are.

static constexpr EnumValueEntry kNotifyWhen[] = {{"never", "Never send notification"},
                                                 {"always", "Send notifications for failed and successful jobs"},
                                                 {"error", "Send notifications for failed jobs only"}};
// One schema serves all four jobs in kNotify, so a change to the accepted words reaches gc, prune,
// sync and verify alike.
static constexpr Schema kWhen{StringSchema{.description = "When do we send notifications", .format = kNotifyWhen}};
static constexpr Layout kNotify("", {{"gc", kWhen}, {"prune", kWhen}, {"sync", kWhen}, {"verify", kWhen}},
                                "Datastore notify settings");

static constexpr Schema kSize{ByteSize::text_form()};
static constexpr Layout kThresholds("",
                                    {{"s3-delete", {IntegerSchema{.description = "Threshold for DELETE requests."}}},
                                     {"s3-download", kSize},
                                     {"s3-get", {IntegerSchema{.description = "Threshold for GET requests."}}},
                                     {"s3-head", {IntegerSchema{.description = "Threshold for HEAD requests."}}},
                                     {"s3-post", {IntegerSchema{.description = "Threshold for POST requests."}}},
                                     {"s3-put", {IntegerSchema{.description = "Threshold for PUT requests."}}},
                                     {"s3-upload", kSize}},
                                    "Request counter thresholds");

static constexpr EnumValueEntry kMaintenanceKinds[] = {
    {"read-only", "Only read operations are allowed on the datastore."},
    {"offline", "Neither read nor write operations are allowed on the datastore."},
    {"delete", "The datastore is being deleted."},
    {"unmount", "The (removable) datastore is being unmounted."},
    {"s3-refresh", "The S3 cache store is being refreshed."}};
// The message has a length limit of 64 and must stay on one line, which is tighter than the 128
// allowed for the datastore's own comment.
static constexpr Layout kMaintenance(
    "type",
    {{"message",
      {StringSchema{.description = "Message describing the reason for the maintenance.",
                    .max_length = 64,
                    .format = &single_line_pattern}}},
     {"type", {StringSchema{.description = "Maintenance type.", .format = kMaintenanceKinds}}, true}},
    "Maintenance mode");

static constexpr EnumValueEntry kChunkOrders[] = {{"none", "Iterate chunks in the index order"},
                                                  {"inode", "Iterate chunks in inode order"}};
// The word `filesystem` is repeated as the default in kTuning, so the two must be changed
// together.
static constexpr EnumValueEntry kSyncLevels[] = {
    {"none",
     "Nothing is synced: the system writes back dirty pages by itself, after about 30 seconds. The fastest level, with "
     "a risk of losing data when the power fails."},
    {"file", "Every chunk is synced after it was written. The safest and slowest level."},
    {"filesystem",
     "The whole filesystem is synced once, when all data of a backup is written and before its task ends. A compromise "
     "between the other two."}};
// The bare numbers of an integer option are its default, minimum and maximum, in that order. For
// gc-atime-cutoff, 24 h 5 min is 24 * 60 + 5 = 1445 minutes, and the maximum of 2880 is 48 hours.
// The cache capacity may be 0, while the thread counts start at 1.
static constexpr Layout kTuning(
    "",
    {{"chunk-order",
      {StringSchema{.description = "The order to sort chunks by", .default_value = "inode", .format = kChunkOrders}}},
     {"default-verification-readers",
      {IntegerSchema{"The number of threads to use for reading chunks in verify job.", 1, 1, 32}}},
     {"default-verification-workers",
      {IntegerSchema{"The number of threads to use for verifying chunks in verify job.", 4, 1, 32}}},
     {"gc-atime-cutoff",
      {IntegerSchema{"Cutoff (in minutes) for chunk cleanup atime check in garbage collection phase 2 (default 24h 5m)",
                     1445, 1, 2880}}},
     {"gc-atime-safety-check",
      {BooleanSchema{"Check filesystem atime updates are honored during store creation and garbage collection", true}}},
     {"gc-cache-capacity", {IntegerSchema{"Garbage collection chunk digest cache capacity", 1048576, 0, 8388608}}},
     {"sync-level",
      {StringSchema{.description = "The level of syncing that is done when writing into a datastore.",
                    .default_value = "filesystem",
                    .format = kSyncLevels}}}},
    "Datastore tuning options");

// The storage behind a datastore.

static constinit const text::Regex kBucketPattern{R"(^[a-z0-9]([a-z0-9\-]*[a-z0-9])?$)"};

// Format check for the `bucket` option, which throws for a bad name and otherwise just returns. It
// leaves the length to the field in kBackendConfig: the pattern alone would let the single
// character `a` through, and the bounds of 3 and 63 are set there.
static void verify_s3_bucket_name(std::string_view name) {
  if (!kBucketPattern.matches(name)) throw Error("Bucket name does not match the regex pattern");
  // These have to be ruled out separately because they can satisfy the pattern: `xn--abc` has only
  // allowed characters and begins and ends with a letter.
  for (std::string_view prefix : {"xn--", "sthree-", "amzn-s3-demo-"})
    if (name.starts_with(prefix)) throw Error("Bucket name cannot start with '{}'", prefix);
  for (std::string_view suffix : {"--ol-s3", "--x-s3"})
    if (name.ends_with(suffix)) throw Error("Bucket name cannot end with '{}'", suffix);
}

// Client and bucket are optional at this level, because whether they are needed depends on the
// type; parse_datastore_backend_config decides that afterwards. The type is defaulted, so a text
// may omit it and keep the member's initial `filesystem`.
static constexpr Fields kBackendConfig{
    field<&DatastoreBackendConfig::type>("Datastore backend type").defaulted(),
    field<&DatastoreBackendConfig::client>(
        "ID to uniquely identify s3 client config.",
        StringSchema{.min_length = 3, .max_length = 32, .format = &identifier_pattern}),
    field<&DatastoreBackendConfig::bucket>(
        "Bucket name for S3 object store.",
        StringSchema{.min_length = 3, .max_length = 63, .format = &verify_s3_bucket_name}),
    field<&DatastoreBackendConfig::max_cache_size>()};
// The default key lets the type stand without its name, so `s3,client=abc,bucket=my-bucket` begins
// with a value for `type`. Being constinit, the record is set up before any dynamic initialisation
// runs and can be used from there.
constinit const RecordOf<DatastoreBackendConfig> DatastoreBackendConfig::record{
    kBackendConfig, {.description = "Datastore backend config", .default_key = "type"}};

// Works in two steps: the record's schema and codec turn the text into a struct, and the checks
// below then relate the options to each other. It throws Error at the first problem, so a caller
// gets a consistent struct or none.
DatastoreBackendConfig dqz::parse_datastore_backend_config(std::string_view text) {
  DatastoreBackendConfig config;
  PropertyReader in(&DatastoreBackendConfig::record.schema, text);
  // Options absent from the text keep their initial state, and the checks below depend on that: an
  // unset optional means that the option was not given.
  ValueCodec<DatastoreBackendConfig>::read(in, in.take(), config);

  // The type is an open enumeration, so reading also accepts words outside its list. `tape` gets
  // this far and is refused by the last branch.
  if (config.type == "s3") {
    // The client is looked at first, so a bare `s3` is reported as lacking `client`, although the
    // bucket is missing too. max_cache_size stays optional for S3 and needs no check.
    if (!config.client) throw Error("missing option client, required for backend type s3");
    if (!config.bucket) throw Error("missing option bucket, required for backend type s3");
  } else if (config.type == "filesystem") {
    // Picks the first forbidden option that was given, or an empty text if there is none. For
    // `max-cache-size=5MiB` the type stays `filesystem`, client and bucket are unset, and so the
    // third option is named in the error.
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
// The minimum is part of the schema but does not stop a JSON configuration from being read: the
// tests pass `keep-last` 0 on unchanged.
static constexpr IntegerSchema kKeep{.minimum = 1};

// The four fields with a PropertyStringFormat point to the layouts above. `backend` and the three
// schedules run a parser instead and drop its result, so only an exception counts as a refusal.
// For `backend` this brings in the rules between options as well, such as S3 needing a bucket.
static constexpr Fields kDataStoreConfig{
    field<&DataStoreConfig::name>("Datastore name.",
                                  StringSchema{.min_length = 3, .max_length = 32, .format = &identifier_pattern}),
    field<&DataStoreConfig::path>("Either the absolute path to the datastore directory, or a relative on-device path "
                                  "for removable datastores.",
                                  StringSchema{.min_length = 1, .max_length = 4096}),
    field<&DataStoreConfig::comment>("Comment.", StringSchema{.max_length = 128, .format = &single_line_pattern}),
    field<&DataStoreConfig::gc_schedule>("Run garbage collection job at specified schedule.", kSchedule),
    field<&DataStoreConfig::gc_on_unmount>("Run garbage collection before unmounting a removable datastore."),
    field<&DataStoreConfig::prune_schedule>("Run prune job at specified schedule.", kSchedule),
    field<&DataStoreConfig::keep_last>("Number of backups to keep.", kKeep),
    field<&DataStoreConfig::keep_hourly>("Number of hourly backups to keep.", kKeep),
    field<&DataStoreConfig::keep_daily>("Number of daily backups to keep.", kKeep),
    field<&DataStoreConfig::keep_weekly>("Number of weekly backups to keep.", kKeep),
    field<&DataStoreConfig::keep_monthly>("Number of monthly backups to keep.", kKeep),
    field<&DataStoreConfig::keep_yearly>("Number of yearly backups to keep.", kKeep),
    field<&DataStoreConfig::verify_new>("If enabled, all new backups will be verified right after completion."),
    field<&DataStoreConfig::notify_user>(),
    field<&DataStoreConfig::notify>("Datastore notification setting, enum can be one of 'always', 'never', or 'error'.",
                                    StringSchema{.format = PropertyStringFormat{&kNotify.schema}}),
    field<&DataStoreConfig::notification_mode>("Configure how notifications for this datastore should be sent.\n"
                                               "`legacy-sendmail` sends email notifications to the user configured\n"
                                               "in `notify-user` via the system's `sendmail` executable.\n"
                                               "`notification-system` emits matchable notification events to the\n"
                                               "notification system."),
    field<&DataStoreConfig::tuning>("Datastore tuning options",
                                    StringSchema{.format = PropertyStringFormat{&kTuning.schema}}),
    field<&DataStoreConfig::maintenance_mode>(
        "Maintenance mode, type is either 'offline' or 'read-only', message should be enclosed in \"",
        StringSchema{.format = PropertyStringFormat{&kMaintenance.schema}}),
    field<&DataStoreConfig::backing_device>("The UUID of the filesystem partition for removable datastores.",
                                            StringSchema{.format = &uuid_pattern}),
    field<&DataStoreConfig::backend>(
        "Datastore backend config",
        StringSchema{.format = +[](std::string_view text) { parse_datastore_backend_config(text); }}),
    field<&DataStoreConfig::notification_thresholds>("Threshold values for notifications",
                                                     StringSchema{.format = PropertyStringFormat{&kThresholds.schema}}),
    field<&DataStoreConfig::counter_reset_schedule>(
        "Reset notification threshold related counters at specified schedule.", kSchedule)};
constinit const RecordOf<DataStoreConfig> DataStoreConfig::record{
    kDataStoreConfig, {.description = "Datastore configuration properties."}};

// Usage.

constinit const RecordOf<GarbageCollectionCacheStats> GarbageCollectionCacheStats::record{
    members<&GarbageCollectionCacheStats::hits, &GarbageCollectionCacheStats::misses>};

constinit const RecordOf<GarbageCollectionStatus> GarbageCollectionStatus::record{
    members<&GarbageCollectionStatus::upid, &GarbageCollectionStatus::index_file_count,
            &GarbageCollectionStatus::index_data_bytes, &GarbageCollectionStatus::disk_bytes,
            &GarbageCollectionStatus::disk_chunks, &GarbageCollectionStatus::removed_bytes,
            &GarbageCollectionStatus::removed_chunks, &GarbageCollectionStatus::pending_bytes,
            &GarbageCollectionStatus::pending_chunks, &GarbageCollectionStatus::removed_bad,
            &GarbageCollectionStatus::still_bad, &GarbageCollectionStatus::cache_stats>};

// The two defaulted fields stand apart from the member lists because they need the extra call. An
// answer with just a store and a history reads as `nonremovable` and `filesystem`, and both are
// written out again, while unset optionals are left out.
static constexpr Fields kStatusListItem{
    members<&DataStoreStatusListItem::store, &DataStoreStatusListItem::total, &DataStoreStatusListItem::used,
            &DataStoreStatusListItem::avail>,
    field<&DataStoreStatusListItem::mount_status>().defaulted(),
    members<&DataStoreStatusListItem::history, &DataStoreStatusListItem::history_start,
            &DataStoreStatusListItem::history_delta, &DataStoreStatusListItem::estimated_full_date,
            &DataStoreStatusListItem::error, &DataStoreStatusListItem::gc_status>,
    field<&DataStoreStatusListItem::backend_type>().defaulted()};
constinit const RecordOf<DataStoreStatusListItem> DataStoreStatusListItem::record{kStatusListItem};
