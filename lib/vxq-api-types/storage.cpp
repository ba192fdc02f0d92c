#include "vxq-api-types/storage.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kStorageInfoFormats{
    field<&StorageInfoFormats::default_format>("default", "The default format of the storage."),
    field<&StorageInfoFormats::supported>("supported", "The list of supported formats")};
constinit const RecordOf<StorageInfoFormats> StorageInfoFormats::record{
    "StorageInfoFormats", "Object.", kStorageInfoFormats, {.lenient = true}};

static constexpr Fields kStorageStatus{
    field<&StorageStatus::active>("active", "Set when storage is accessible."),
    field<&StorageStatus::avail>("avail", "Available storage space in bytes."),
    field<&StorageStatus::content>("content", "Allowed storage content types."),
    field<&StorageStatus::enabled>("enabled", "Set when storage is enabled (not disabled)."),
    field<&StorageStatus::shared>("shared", "Shared flag from storage configuration."),
    field<&StorageStatus::total>("total", "Total storage space in bytes."),
    field<&StorageStatus::type>("type", "Storage type."),
    field<&StorageStatus::used>("used", "Used storage space in bytes.")};
constinit const RecordOf<StorageStatus> StorageStatus::record{
    "StorageStatus", "Object.", kStorageStatus, {.lenient = true}};

static constexpr Fields kStorageInfo{
    kStorageStatus, field<&StorageInfo::formats>("formats"),
    field<&StorageInfo::select_existing>("select_existing",
                                         "Instead of creating new volumes, one must select one that is "
                                         "already\nexisting. Only included if 'format' parameter is set."),
    field<&StorageInfo::storage>("storage", "The storage identifier."),
    field<&StorageInfo::used_fraction>("used_fraction", "Used fraction (used/total).")};
constinit const RecordOf<StorageInfo> StorageInfo::record{"StorageInfo", "Object.", kStorageInfo, {.lenient = true}};
