/*
 * Describes the settings of containers: what they mean, their defaults and limits, and which check
 * their text has to pass. One list of shared settings starts both the list for a configuration
 * that is read and the list for a change, and each then adds the members whose types differ
 * between the two. From these lists the records are made that reading and writing go through. The
 * record for pending values is also defined here, although it is not tied to containers. The
 * shared list has to stay above its two users, since they take it in at compile time.
 */
#include "vxq-api-types/device_formats.hpp"
#include "vxq-api-types/formats.hpp"
#include "vxq-api-types/guest_config.hpp"

using namespace schema;
using namespace vxq;

// A family covers numbered settings, and its first argument bounds them: 32 for net, 256 for dev,
// mp and unused. So mp[12] travels as "mp12". made_of describes a text that has properties of its
// own. A format can be a function: "-host" fails as hostname because verify_dns_name throws.
// Defaults are not written for unset members, so an empty change stays {}. Raising a maximum may
// need a wider member: cores has 16 bits for at most 8192, and tty 8 bits for at most 6. env has
// no check, as its NUL characters must pass.
static constexpr Fields kSettings{
    field<&LxcSettings::arch>("OS architecture type.", by_default<LxcConfigArch>("amd64")),
    field<&LxcSettings::cmode>("What a console shows: a tty, /dev/console, or a shell without login.",
                               by_default<LxcConfigCmode>("tty")),
    field<&LxcSettings::console>("Attach a console device (/dev/console) to the container.",
                                 BooleanSchema{.default_value = true}),
    field<&LxcSettings::cores>("Cores that the container may use; all unless it is given.",
                               IntegerSchema{.minimum = 1, .maximum = 8192}),
    field<&LxcSettings::cpulimit>("Most processor time, in processors; 0 is no limit.",
                                  NumberSchema{.default_value = 0, .minimum = 0, .maximum = 8192}),
    field<&LxcSettings::cpuunits>("CPU weight for a container, will be clamped to [1, 10000] in cgroup v2.",
                                  IntegerSchema{.default_value = 1024, .minimum = 0, .maximum = 500000}),
    field<&LxcSettings::debug>("Whether the start is logged in detail.", BooleanSchema{.default_value = false}),
    field<&LxcSettings::description>("What the container's summary shows.", StringSchema{.max_length = 8192}),
    family<&LxcSettings::dev>(256, "Device to pass through to the container", made_of(lxc_formats::device)),
    field<&LxcSettings::entrypoint>("The first program to run.", StringSchema{.default_value = "/sbin/init"}),
    field<&LxcSettings::env>("The environment of the first program, separated by NUL characters."),
    field<&LxcSettings::features>("Allow containers access to advanced features.", made_of(lxc_formats::features)),
    field<&LxcSettings::hookscript>("A script that is run at steps of the container's life.",
                                    StringSchema{.format = verify_volume_id}),
    field<&LxcSettings::hostname>("Set a host name for the container.",
                                  StringSchema{.max_length = 255, .format = verify_dns_name}),
    field<&LxcSettings::lock>("Lock/unlock the container."),
    field<&LxcSettings::memory>("Amount of RAM for the container in MB.",
                                IntegerSchema{.default_value = 512, .minimum = 16}),
    family<&LxcSettings::mp>(
        256,
        "Use volume as container mount point. Use the special syntax STORAGE_ID:SIZE_IN_GiB to allocate a new volume.",
        made_of(lxc_formats::mount_point)),
    family<&LxcSettings::net>(32, "Specifies network interfaces for the container.", made_of(lxc_formats::net)),
    field<&LxcSettings::onboot>("Specifies whether a container will be started during system bootup.",
                                BooleanSchema{.default_value = false}),
    field<&LxcSettings::ostype>(
        "The operating system, whose settings are made from outside; with \"unmanaged\" they aren't."),
    field<&LxcSettings::protection>("Whether the container and its disks can't be removed or changed.",
                                    BooleanSchema{.default_value = false}),
    field<&LxcSettings::rootfs>("Use volume as container root.", made_of(lxc_formats::root)),
    field<&LxcSettings::startup>("When the container is started and stopped among others.", kStartOrder),
    field<&LxcSettings::swap>("Amount of SWAP for the container in MB.",
                              IntegerSchema{.default_value = 512, .minimum = 0}),
    field<&LxcSettings::is_template>("Enable/disable Template.", BooleanSchema{.default_value = false})
        .named("template"),
    field<&LxcSettings::timezone>("The time zone; \"host\" takes that of the host."),
    field<&LxcSettings::tty>("Specify the number of tty available to the container",
                             IntegerSchema{.default_value = 2, .minimum = 0, .maximum = 6}),
    field<&LxcSettings::unprivileged>("Whether the container runs as an unprivileged user.",
                                      BooleanSchema{.default_value = false}),
    family<&LxcSettings::unused>(
        256, "Reference to unused volumes. This is used internally, and should not be modified manually.",
        made_of(lxc_formats::unused))};

// Adds what is only read or has another form when read: nameserver, searchdomain and tags are
// single texts here and lists in a change.
static constexpr Fields kLxcConfig{
    kSettings,
    field<&LxcConfig::digest>("SHA-1 digest of the configuration file, to prevent concurrent modifications."),
    field<&LxcConfig::lxc>("Settings of the container runtime: pairs of key and value."),
    field<&LxcConfig::nameserver>("DNS servers of the container; those of the host unless they are given."),
    field<&LxcConfig::searchdomain>("DNS search domains of the container; those of the host unless they are given."),
    field<&LxcConfig::tags>("Tags of the Container. This is only meta information.")};
// Of the members in this record digest is the one that isn't optional, so it is there in each
// configuration that was read.
constinit const RecordOf<LxcConfig> LxcConfig::record{kLxcConfig};

// remove travels as "delete", so remove = {"mp0"} is written as "delete":["mp0"]. The other
// members keep their names and have no explanation here.
static constexpr Fields kUpdateLxcConfig{
    kSettings, field<&UpdateLxcConfig::remove>().named("delete"),
    members<&UpdateLxcConfig::digest, &UpdateLxcConfig::nameserver, &UpdateLxcConfig::revert,
            &UpdateLxcConfig::searchdomain, &UpdateLxcConfig::tags>};
// Members left unset don't appear in what is written, so the shared settings can all be listed
// without a change resetting them.
constinit const RecordOf<UpdateLxcConfig> UpdateLxcConfig::record{kUpdateLxcConfig};

// The members described by this are JSON values and not texts. The schema only makes the type read
// "<any>" instead of naming one.
static constexpr StringSchema kAnyValue{.type_text = "<any>"};
// null_when_unset makes value appear even when there is none yet. A setting that is to be added
// has "value":null and its new content in pending; one without a planned change has no pending at
// all. Dropping null_when_unset would leave value out in the first case.
static constexpr Fields kPendingConfigValue{
    field<&PendingConfigValue::key>("The setting's name."),
    field<&PendingConfigValue::remove>("Whether it will be deleted.").named("delete"),
    field<&PendingConfigValue::value>("What it is now.", kAnyValue).null_when_unset(),
    field<&PendingConfigValue::pending>("What it will be.", kAnyValue)};
// Serves virtual machines as well as containers, since a key and two JSON values hold nothing
// particular to either.
constinit const RecordOf<PendingConfigValue> PendingConfigValue::record{kPendingConfigValue};
