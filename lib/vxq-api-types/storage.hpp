// Storages of a hypervisor cluster's nodes.
#pragma once
#include "schema/text_members.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

struct StorageInfoFormats {
  StorageInfoFormatsDefault default_format;
  std::vector<StorageInfoFormatsDefault> supported;

  static const schema::RecordOf<StorageInfoFormats> record;
};

struct StorageStatus {
  std::optional<bool> active;
  std::optional<std::int64_t> avail;
  schema::ListText<StorageContent> content;
  std::optional<bool> enabled, shared;
  std::optional<std::int64_t> total;
  std::string type;
  std::optional<std::int64_t> used;

  static const schema::RecordOf<StorageStatus> record;
};

struct StorageInfo : StorageStatus {
  std::optional<StorageInfoFormats> formats;
  std::optional<bool> select_existing;
  std::string storage;
  std::optional<double> used_fraction;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<StorageInfo> record;
};

}  // namespace vxq
