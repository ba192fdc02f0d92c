"""A simulated backup server."""

import json

from tests.simulated.remote import Parameters, Refused, Remote, Task, calls
from tests.simulated.server import Answer

GIB = 1 << 30


class BackupServer(Remote):
    """`datastores` holds each datastore's snapshots by namespace; the empty name is the root namespace."""

    port = 8007
    product = "DQZ"
    token_separator = ":"
    token_member = "tokenid"
    main_package = "quorvex-backup-server"
    version = {"release": "3", "repoid": "7a1d22c0", "version": "4.1"}
    realms = [{"realm": "pam", "type": "pam", "comment": "Linux PAM standard authentication"},
              {"realm": "dqz", "type": "dqz", "default": True}]

    def __init__(self, name: str, datastores: int = 2, snapshots: int = 5):
        super().__init__(name)
        start = 1_780_000_000
        self.datastores = {f"store{number}": {"": [self._snapshot(100 + at, start + at) for at in range(snapshots)],
                                              "offsite": []} for number in range(1, datastores + 1)}

    @staticmethod
    def _snapshot(vmid: int, at: int) -> dict:
        return {"backup-type": "vm", "backup-id": str(vmid), "backup-time": at, "protected": False, "size": 4 * GIB,
                "owner": "root@pam", "files": [{"filename": "index.json.blob", "crypt-mode": "none", "size": 500}]}

    def upid(self, task: Task) -> str:
        return (f"UPID:{task.node}:{task.pid:08X}:{task.pstart:08X}:{task.pid:08X}:{task.starttime:08X}"
                f":{task.type}:{task.id}:{task.user}:")

    def task_entry(self, task: Task) -> dict:
        entry = {name: getattr(task, name) for name in ("upid", "node", "pid", "pstart", "starttime", "user")}
        entry |= {"worker_type": task.type, "worker_id": task.id or None}
        return entry | ({"endtime": task.endtime, "status": task.status} if task.endtime else {})

    def update_acl(self, q: Parameters) -> None:
        self.acl.append({name: q[name] for name in ("path", "auth-id", "role", "propagate")})

    def node_status(self, q: Parameters) -> dict:
        return {
            "memory": {"total": 64 * GIB, "used": 16 * GIB, "free": 48 * GIB},
            "swap": {"total": 8 * GIB, "used": 0, "free": 8 * GIB},
            "root": {"total": 100 * GIB, "used": 10 * GIB, "avail": 90 * GIB}, "uptime": 864000,
            "loadavg": [0.5, 0.4, 0.3], "cpu": 0.25, "wait": 0.01, "kversion": "Linux 6.14.8-2",
            "current-kernel": {"sysname": "Linux", "release": "6.14.8-2", "version": "#1 SMP", "machine": "x86_64"},
            "cpuinfo": {"model": "Simulated CPU", "sockets": 1, "cpus": 16},
            "info": {"fingerprint": self.nodes[0].certificate.fingerprint.lower()},
            "boot-info": {"mode": "efi", "secureboot": False},
        }

    def datastore_usage(self, q=None) -> list[dict]:
        return [{"store": store, "total": 1000 * GIB, "used": 250 * GIB, "avail": 750 * GIB,
                 "mount-status": "nonremovable", "history": [0.24, None, 0.25], "history-start": 1_780_000_000,
                 "history-delta": 86400, "backend-type": "filesystem"} for store in self.datastores]

    def datastore(self, q: Parameters) -> dict:
        if q["store"] not in self.datastores:
            raise Refused(400, f"no such datastore '{q['store']}'")
        return self.datastores[q["store"]]

    def namespaces(self, q: Parameters) -> list[dict]:
        parent, depth = q.get("parent", ""), int(q.get("max-depth", 7))
        below = [name for name in self.datastore(q) if not parent or f"{name}/".startswith(f"{parent}/")]
        levels = len(parent.split("/")) if parent else 0
        return [{"ns": name} for name in below if (len(name.split("/")) if name else 0) - levels <= depth]

    def snapshots(self, q: Parameters) -> list[dict] | Answer:
        """A sequence of records for a caller that accepts one, else a list."""
        snapshots = self.datastore(q).get(q.get("ns", ""))
        if snapshots is None:
            raise Refused(404, f"no such namespace '{q['ns']}'")
        if q.request.headers.get("accept") != "application/json-seq":
            return snapshots
        records = "".join(f"\x1e{json.dumps({'data': snapshot})}\n" for snapshot in snapshots)
        return Answer(records.encode(), content_type="application/json-seq")

    def metric_values(self):
        yield "host", {"cpu_current": 0.25, "cpu_max": 16, "cpu_iowait": 0.01, "mem_total": 64 * GIB,
                       "mem_used": 16 * GIB, "net_in": 5000, "net_out": 4000, "uptime": 864000}
        for usage in self.datastore_usage():
            yield f"datastore/{usage['store']}", {"disk_total": usage["total"], "disk_used": usage["used"]}

    calls = calls(Remote.common_calls | {
        "PUT access/acl": update_acl,
        "GET admin/datastore/{store}/namespace": namespaces,
        "GET admin/datastore/{store}/snapshots": snapshots,
        "GET config/datastore": lambda server, q: [{"name": name, "path": f"/{name}"} for name in server.datastores],
        "GET nodes/{node}/config": lambda server, q: {"description": "", "location": "latitude=48.2,longitude=16.4"},
        "GET nodes/{node}/status": node_status,
        "GET status/datastore-usage": datastore_usage,
        "GET status/metrics": Remote.metrics,
    })
