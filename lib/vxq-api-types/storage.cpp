#include "vxq-api-types/storage.hpp"

#include "vxq-api-types/formats.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kStorageInfoFormats{
    field<&StorageInfoFormats::default_format>("The default format of the storage.").named("default"),
    field<&StorageInfoFormats::supported>("The list of supported formats")};
constinit const RecordOf<StorageInfoFormats> StorageInfoFormats::record{
    kStorageInfoFormats,
    {.description = "Lists the supported and default format. Use 'formats' instead. Only "
                    "included\nif 'format' parameter is set."}};

static constexpr Fields kStorageStatus{field<&StorageStatus::active>("Set when storage is accessible."),
                                       field<&StorageStatus::avail>("Available storage space in bytes."),
                                       field<&StorageStatus::content>("Allowed storage content types."),
                                       field<&StorageStatus::enabled>("Set when storage is enabled (not disabled)."),
                                       field<&StorageStatus::shared>("Shared flag from storage configuration."),
                                       field<&StorageStatus::total>("Total storage space in bytes."),
                                       field<&StorageStatus::type>("Storage type."),
                                       field<&StorageStatus::used>("Used storage space in bytes.")};
constinit const RecordOf<StorageStatus> StorageStatus::record{kStorageStatus};

static constexpr Fields kStorageInfo{
    kStorageStatus, field<&StorageInfo::formats>(),
    field<&StorageInfo::select_existing>("Instead of creating new volumes, one must select one that is "
                                         "already\nexisting. Only included if 'format' parameter is set."),
    field<&StorageInfo::storage>("The storage identifier.", StringSchema{.format = &storage_id_pattern}),
    field<&StorageInfo::used_fraction>("Used fraction (used/total).")};
constinit const RecordOf<StorageInfo> StorageInfo::record{kStorageInfo};
