#include "vxq-api-types/guest_actions.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kStartQemuGuest{field<&StartQemuGuest::force_cpu>("force-cpu"),
                                        field<&StartQemuGuest::machine>("machine"),
                                        field<&StartQemuGuest::migratedfrom>("migratedfrom"),
                                        field<&StartQemuGuest::migration_network>("migration_network"),
                                        field<&StartQemuGuest::migration_type>("migration_type"),
                                        field<&StartQemuGuest::nets_host_mtu>("nets-host-mtu"),
                                        field<&StartQemuGuest::skiplock>("skiplock"),
                                        field<&StartQemuGuest::stateuri>("stateuri"),
                                        field<&StartQemuGuest::targetstorage>("targetstorage"),
                                        field<&StartQemuGuest::timeout>("timeout"),
                                        field<&StartQemuGuest::with_conntrack_state>("with-conntrack-state")};
constinit const RecordOf<StartQemuGuest> StartQemuGuest::record{"StartQemuGuest", "", kStartQemuGuest};

static constexpr Fields kStopQemuGuest{
    field<&StopQemuGuest::keep_active>("keepActive"), field<&StopQemuGuest::migratedfrom>("migratedfrom"),
    field<&StopQemuGuest::overrule_shutdown>("overrule-shutdown"), field<&StopQemuGuest::skiplock>("skiplock"),
    field<&StopQemuGuest::timeout>("timeout")};
constinit const RecordOf<StopQemuGuest> StopQemuGuest::record{"StopQemuGuest", "", kStopQemuGuest};

static constexpr Fields kShutdownQemuGuest{
    field<&ShutdownQemuGuest::force_stop>("forceStop"), field<&ShutdownQemuGuest::keep_active>("keepActive"),
    field<&ShutdownQemuGuest::skiplock>("skiplock"), field<&ShutdownQemuGuest::timeout>("timeout")};
constinit const RecordOf<ShutdownQemuGuest> ShutdownQemuGuest::record{"ShutdownQemuGuest", "", kShutdownQemuGuest};

static constexpr Fields kResumeQemuGuest{field<&ResumeQemuGuest::nocheck>("nocheck"),
                                         field<&ResumeQemuGuest::skiplock>("skiplock")};
constinit const RecordOf<ResumeQemuGuest> ResumeQemuGuest::record{"ResumeQemuGuest", "", kResumeQemuGuest};

static constexpr Fields kStartLxcGuest{field<&StartLxcGuest::debug>("debug"),
                                       field<&StartLxcGuest::skiplock>("skiplock")};
constinit const RecordOf<StartLxcGuest> StartLxcGuest::record{"StartLxcGuest", "", kStartLxcGuest};

static constexpr Fields kStopLxcGuest{field<&StopLxcGuest::overrule_shutdown>("overrule-shutdown"),
                                      field<&StopLxcGuest::skiplock>("skiplock")};
constinit const RecordOf<StopLxcGuest> StopLxcGuest::record{"StopLxcGuest", "", kStopLxcGuest};

static constexpr Fields kShutdownLxcGuest{field<&ShutdownLxcGuest::force_stop>("forceStop"),
                                          field<&ShutdownLxcGuest::timeout>("timeout")};
constinit const RecordOf<ShutdownLxcGuest> ShutdownLxcGuest::record{"ShutdownLxcGuest", "", kShutdownLxcGuest};

static constexpr Fields kCreateLxcSnapshot{field<&CreateLxcSnapshot::description>("description"),
                                           field<&CreateLxcSnapshot::snapname>("snapname")};
constinit const RecordOf<CreateLxcSnapshot> CreateLxcSnapshot::record{"CreateLxcSnapshot", "", kCreateLxcSnapshot};

static constexpr Fields kCreateQemuSnapshot{kCreateLxcSnapshot, field<&CreateQemuSnapshot::vmstate>("vmstate")};
constinit const RecordOf<CreateQemuSnapshot> CreateQemuSnapshot::record{"CreateQemuSnapshot", "", kCreateQemuSnapshot};

static constexpr Fields kRollbackGuestSnapshot{field<&RollbackGuestSnapshot::start>("start")};
constinit const RecordOf<RollbackGuestSnapshot> RollbackGuestSnapshot::record{"RollbackGuestSnapshot", "",
                                                                              kRollbackGuestSnapshot};

static constexpr Fields kUpdateGuestSnapshotConfig{field<&UpdateGuestSnapshotConfig::description>("description")};
constinit const RecordOf<UpdateGuestSnapshotConfig> UpdateGuestSnapshotConfig::record{"UpdateGuestSnapshotConfig", "",
                                                                                      kUpdateGuestSnapshotConfig};
