// What the texts in a guest's configuration consist of: "virtio=BC:24:11:00:00:01,bridge=vmbr0". Answers are read
// without it, since clusters may know more.
#pragma once
#include "schema/schema.hpp"

namespace vxq {

constexpr schema::StringSchema made_of(const schema::Schema& format) {
  return {.format = schema::PropertyStringFormat{&format}};
}

inline constexpr schema::StringSchema kStartOrder{.type_text = "[[order=]\\d+] [,up=\\d+] [,down=\\d+] "};

}  // namespace vxq

namespace vxq::qemu_formats {

extern const schema::Schema agent, amd_sev, audio, boot, cicustom, cpu, efi_disk, hostpci, ide, intel_tdx, ipconfig,
    ivshmem, machine, memory, meta, net, numa, rng, sata, scsi, smbios, spice_enhancements, tpm_state, unused, usb, vga,
    virtio, virtiofs, watchdog;

}  // namespace vxq::qemu_formats

namespace vxq::lxc_formats {

extern const schema::Schema device, features, mount_point, net, root, unused;

}  // namespace vxq::lxc_formats
