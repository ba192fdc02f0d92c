"""A simulated hypervisor cluster."""

import json
import time
from functools import partial

from tests.simulated.ceph import Ceph, ceph_calls
from tests.simulated.firewall import create_firewalls, firewall_calls
from tests.simulated.networks import Networks, network_calls
from tests.simulated.remote import Json, Parameters, Refused, Remote, Task, calls

GIB = 1 << 30


class Cluster(Remote):
    """`guests` holds by number what the resource list shows of each guest, `configs` their configuration.

    `pending_configs` holds what will change there with a guest's next start; None deletes. `peers` are the remotes that
    this cluster can reach.
    """

    port = 8006
    product = "VXQ"
    token_separator = "="
    token_member = "full-tokenid"
    main_package = "vxq-manager"
    default_task_source = "archive"
    version = {"release": "9.1", "repoid": "b5ce91a2", "version": "9.1.4", "console": "html5"}
    realms = [{"realm": "pam", "type": "pam", "comment": "Linux PAM standard authentication", "default": 1}]

    def __init__(self, name: str, nodes: list[str], guests: int = 4):
        super().__init__(name)
        self.node_names = nodes
        self.guests = {100 + at: self._guest(100 + at, nodes[at % len(nodes)]) for at in range(guests)}
        self.configs = {vmid: self._config(guest) for vmid, guest in self.guests.items()}
        self.pending_configs: dict[int, dict] = {}
        self.snapshots: dict[int, list[dict]] = {}
        self.firewalls = create_firewalls()
        self.networks = Networks()
        self.ceph: Ceph | None = None
        self.peers: list[Remote] = []
        self.options = {"allowed-tags": ["prod", "test", "web"], "keyboard": "en-us", "mac_prefix": "BC:24:11"}
        self._resources: Json | None = None

    def _guest(self, vmid: int, node: str) -> dict:
        kind = "lxc" if vmid % 4 == 3 else "qemu"
        running = vmid % 5 != 4
        return {
            "id": f"{kind}/{vmid}", "type": kind, "vmid": vmid, "name": f"{self.name}-{vmid}", "node": node,
            "status": "running" if running else "stopped", "template": 0, "tags": "web;prod" if vmid % 3 else "test",
            "cpu": vmid % 97 / 100 if running else 0, "maxcpu": 1 + vmid % 8, "uptime": 86400 + vmid if running else 0,
            "mem": GIB * running, "maxmem": 2 * GIB, "disk": 0 if kind == "qemu" else 3 * GIB, "maxdisk": 32 * GIB,
            "diskread": vmid * 1000 * running, "diskwrite": vmid * 900 * running,
            "netin": vmid * 800 * running, "netout": vmid * 700 * running,
        }

    @staticmethod
    def _config(guest: dict) -> dict:
        config = {"cores": guest["maxcpu"], "digest": "0" * 40, "tags": guest["tags"]}
        disk = f"local:disk-{guest['vmid']}-0,size=32G"
        if guest["type"] == "qemu":
            return config | {"memory": "2048", "name": guest["name"], "ostype": "l26", "scsi0": disk,
                             "net0": "virtio=BC:24:11:00:00:01,bridge=vmbr0"}
        return config | {"memory": 2048, "hostname": guest["name"], "ostype": "debian", "arch": "amd64",
                         "rootfs": disk}

    def upid(self, task: Task) -> str:
        return (f"UPID:{task.node}:{task.pid:08X}:{task.pstart:08X}:{task.starttime:08X}"
                f":{task.type}:{task.id}:{task.user}:")

    def task_entry(self, task: Task) -> dict:
        entry = {name: getattr(task, name) for name in
                 ("upid", "node", "pid", "pstart", "starttime", "type", "id", "user")}
        return entry | ({"endtime": task.endtime, "status": task.status} if task.endtime else {})

    # Nodes and resources.

    def node_index(self, q=None) -> list[dict]:
        return [{"id": f"node/{node}", "type": "node", "node": node, "status": "online", "level": "", "cpu": 0.25,
                 "maxcpu": 32, "mem": 64 * GIB, "maxmem": 256 * GIB, "disk": 10 * GIB, "maxdisk": 100 * GIB,
                 "uptime": 864000, "ssl_fingerprint": self.nodes[0].certificate.fingerprint if self.nodes else ""}
                for node in self.node_names]

    def storages(self, node: str) -> list[dict]:
        return [{"storage": "local", "type": "dir", "content": "images,rootdir,iso,vztmpl,backup", "active": 1,
                 "enabled": 1, "shared": 0, "total": 500 * GIB, "used": 125 * GIB, "avail": 375 * GIB,
                 "used_fraction": 0.25}]

    def resources(self, q=None) -> list[dict] | Json:
        kind = q.get("type") if q else None
        if self._resources and not kind:
            return self._resources
        resources = self.node_index()
        resources += self.guests.values()
        resources += [{
            "id": f"storage/{node}/{storage['storage']}", "type": "storage", "node": node, "status": "available",
            "storage": storage["storage"], "plugintype": storage["type"], "content": storage["content"],
            "shared": storage["shared"], "disk": storage["used"], "maxdisk": storage["total"],
        } for node in self.node_names for storage in self.storages(node)]
        resources += [{"id": f"sdn/{node}/localnetwork", "type": "sdn", "sdn": "localnetwork", "node": node,
                       "status": "ok"} for node in self.node_names]
        kinds = ("qemu", "lxc") if kind == "vm" else (kind,)
        return [entry for entry in resources if not kind or entry["type"] in kinds]

    def prebuild(self) -> None:
        """Keeps the resource list as text, so that large fleets answer fast; only actions renew it."""
        self._resources = None
        self._resources = Json(json.dumps(self.resources(), separators=(",", ":")).encode())

    def status(self, q: Parameters) -> list[dict]:
        """The node that was asked calls itself local."""
        nodes = [{"id": f"node/{node}", "type": "node", "name": node, "nodeid": at, "online": 1, "level": "",
                  "local": int(node == q.request.node), "ip": self.nodes[at - 1].host if at <= len(self.nodes) else ""}
                 for at, node in enumerate(self.node_names, 1)]
        return [{"id": "cluster", "type": "cluster", "name": self.name, "version": 4, "quorate": 1,
                 "nodes": len(nodes)}] + nodes

    def join_info(self, q: Parameters) -> dict:
        nodes = [{"name": node.name, "nodeid": str(at), "vxq_addr": node.host, "vxq_fp": node.certificate.fingerprint,
                  "quorum_votes": "1", "ring0_addr": node.host} for at, node in enumerate(self.nodes, 1)]
        return {"config_digest": "0" * 40, "nodelist": nodes, "preferred_node": nodes[0]["name"],
                "totem": {"cluster_name": self.name, "version": "2"}}

    def interfaces(self, q: Parameters) -> list[dict]:
        self.check_node(q)
        networks = [{"iface": "eno1", "type": "eth", "method": "manual", "exists": 1, "active": 1, "priority": 2},
                    {"iface": "vmbr0", "type": "bridge", "method": "static", "cidr": "192.0.2.10/24", "active": 1,
                     "address": "192.0.2.10", "netmask": "255.255.255.0", "gateway": "192.0.2.1",
                     "bridge_ports": "eno1 eno2", "autostart": 1, "families": ["inet"], "priority": 3}]
        return [network for network in networks if q.get("type", network["type"]) == network["type"]]

    def node_status(self, q: Parameters) -> dict:
        self.check_node(q)
        return {
            "boot-info": {"mode": "efi", "secureboot": 0}, "cpu": 0.25, "loadavg": ["0.50", "0.40", "0.30"],
            "cpuinfo": {"cores": 16, "cpus": 32, "model": "Simulated CPU", "sockets": 1, "flags": "fpu"},
            "current-kernel": {"machine": "x86_64", "release": "6.14.8-2", "sysname": "Linux", "version": "#1 SMP"},
            "memory": {"total": 256 * GIB, "used": 64 * GIB, "free": 192 * GIB, "available": 190 * GIB},
            "rootfs": {"total": 100 * GIB, "used": 10 * GIB, "free": 90 * GIB, "avail": 85 * GIB},
            "vxqversion": "manager/9.1.4", "uptime": 864000, "wait": 0.01,
        }

    def check_node(self, q: Parameters) -> None:
        if q["node"] not in self.node_names:
            raise Refused(500, f"hostname lookup '{q['node']}' failed")

    def metric_values(self):
        for node in self.node_index():
            yield node["id"], {
                "cpu_current": node["cpu"], "cpu_max": node["maxcpu"], "cpu_iowait": 0.01, "cpu_avg1": 0.5,
                "cpu_avg5": 0.4, "cpu_avg15": 0.3, "mem_total": node["maxmem"], "mem_used": node["mem"],
                "swap_total": 8 * GIB, "swap_used": 0, "disk_total": node["maxdisk"], "disk_used": node["disk"],
                "net_in": 5000, "net_out": 4000, "uptime": node["uptime"]}
            for storage in self.storages(node["node"]):
                yield f"storage/{node['node']}/{storage['storage']}", {
                    "disk_total": storage["total"], "disk_used": storage["used"]}
        for guest in list(self.guests.values()):
            yield guest["id"], {
                "cpu_current": guest["cpu"], "cpu_max": guest["maxcpu"], "mem_total": guest["maxmem"],
                "mem_used": guest["mem"], "disk_total": guest["maxdisk"], "disk_used": guest["disk"],
                "disk_read": guest["diskread"], "disk_write": guest["diskwrite"], "net_in": guest["netin"],
                "net_out": guest["netout"], "uptime": guest["uptime"]}

    # Guests.

    def guest(self, q: Parameters) -> dict:
        guest = self.guests.get(int(q["vmid"]))
        if guest is None or (guest["type"], guest["node"]) != (q["kind"], q["node"]):
            raise Refused(500, f"Configuration file 'nodes/{q['node']}/{q['kind']}/{q['vmid']}.conf' does not exist")
        return guest

    def guest_list(self, q: Parameters, kind: str) -> list[dict]:
        self.check_node(q)
        return [self._guest_entry(guest) for guest in list(self.guests.values())
                if (guest["type"], guest["node"]) == (kind, q["node"])]

    @staticmethod
    def _guest_entry(guest: dict) -> dict:
        entry = {name: value for name, value in guest.items() if name not in ("id", "type", "node", "maxcpu")}
        return entry | {"cpus": guest["maxcpu"]}

    def guest_action(self, q: Parameters) -> str:
        """Starts the task of a power action; the guest changes when the task ends well."""
        guest, action = self.guest(q), q["action"]
        running = action in ("start", "resume")
        if running == (guest["status"] == "running") and action != "resume":
            raise Refused(500, f"{q['kind']} {q['vmid']} {'already' if running else 'not'} running")
        return self.guest_task(q, action, partial(self.change, guest, status="running" if running else "stopped",
                                                  uptime=int(running)))

    def guest_task(self, q: Parameters, action: str, effect=None) -> str:
        self.guest(q)
        return self.start_task(q["node"], ("qm" if q["kind"] == "qemu" else "ct") + action, q["vmid"], q.user, effect)

    def change(self, guest: dict, **members) -> None:
        guest.update(members)
        if self._resources:
            self.prebuild()

    def config(self, q: Parameters) -> dict:
        self.guest(q)
        return self.configs[int(q["vmid"])]

    def read_config(self, q: Parameters) -> dict:
        """As it runs, as it will be after the next start, or as it was when a snapshot was made."""
        if "snapshot" in q:
            return self.snapshot(q | {"snapname": q["snapshot"]})["config"]
        changes = {} if q.get("current") == "1" else self.pending_configs.get(int(q["vmid"]), {})
        return {name: value for name, value in (self.config(q) | changes).items() if value is not None}

    def update_config(self, q: Parameters) -> None:
        config = self.config(q)
        if q.get("digest", config["digest"]) != config["digest"]:
            raise Refused(500, "detected modified configuration - file changed by other user? Try again.")
        deleted = q.get("delete", [])
        for name in deleted.split(",") if isinstance(deleted, str) else deleted:
            config.pop(name, None)
        config.update({name: value for name, value in q.items() if name not in ("node", "kind", "vmid", "delete")})
        config["digest"] = f"{int(config['digest'], 16) + 1:040x}"

    def pending(self, q: Parameters) -> list[dict]:
        config, changes = self.config(q), self.pending_configs.get(int(q["vmid"]), {})
        entries = []
        for key in sorted((config | changes).keys() - {"digest"}):
            entry = {"key": key} | ({"value": config[key]} if key in config else {})
            if key in changes:
                entry |= {"delete": 1} if changes[key] is None else {"pending": changes[key]}
            entries.append(entry)
        return entries

    def snapshot_list(self, q: Parameters) -> list[dict]:
        self.guest(q)
        made = [{name: value for name, value in snapshot.items() if name != "config"}
                for snapshot in self.snapshots.get(int(q["vmid"]), [])]
        return made + [{"name": "current", "description": "You are here!"}]

    def create_snapshot(self, q: Parameters) -> str:
        snapshot = {"name": q["snapname"], "description": q.get("description", ""), "snaptime": int(time.time()),
                    "config": dict(self.config(q))}
        if "vmstate" in q:
            snapshot["vmstate"] = int(q["vmstate"])
        return self.guest_task(q, "snapshot", lambda: self.snapshots.setdefault(int(q["vmid"]), []).append(snapshot))

    def snapshot(self, q: Parameters) -> dict:
        for snapshot in self.snapshots.get(int(q["vmid"]), []):
            if snapshot["name"] == q["snapname"]:
                return snapshot
        raise Refused(500, f"snapshot '{q['snapname']}' does not exist")

    def delete_snapshot(self, q: Parameters) -> str:
        snapshot = self.snapshot(q)
        return self.guest_task(q, "delsnapshot", lambda: self.snapshots[int(q["vmid"])].remove(snapshot))

    def roll_back(self, q: Parameters) -> str:
        vmid, config = int(q["vmid"]), dict(self.snapshot(q)["config"])
        return self.guest_task(q, "rollback", lambda: self.configs.update({vmid: config}))

    def migrate_preconditions(self, q: Parameters) -> dict:
        guest = self.guest(q)
        return {"running": int(guest["status"] == "running"), "local_disks": [], "local_resources": [],
                "mapped-resources": [], "mapped-resource-info": {}, "not_allowed_nodes": {},
                "allowed_nodes": [node for node in self.node_names if node != guest["node"]]}

    def migrate(self, q: Parameters) -> str:
        if q["target"] not in self.node_names:
            raise Refused(400, "Parameter verification failed.", target=f"no such cluster node '{q['target']}'")
        return self.guest_task(q, "migrate", partial(self.change, self.guest(q), node=q["target"]))

    def remote_migrate(self, q: Parameters) -> str:
        """When the task ends well, the guest is at the target; here it is deleted if that was asked for."""
        vmid, endpoint = int(q["vmid"]), dict(part.split("=", 1) for part in q["target-endpoint"].split(","))
        token, _, secret = endpoint["apitoken"].removeprefix("VXQAPIToken=").rpartition("=")
        target = next(peer for peer in self.peers if endpoint["host"] in [node.host for node in peer.nodes])
        if target.tokens.get(token) != secret or endpoint.get("fingerprint") != target.nodes[0].certificate.fingerprint:
            raise Refused(500, "the target refuses the connection")

        def move():
            arrived = int(q.get("target-vmid", vmid))
            guest = self.guests[vmid] | {"id": f"{q['kind']}/{arrived}", "vmid": arrived, "node": target.node_names[0]}
            target.guests[arrived], target.configs[arrived] = guest, dict(self.configs[vmid])
            if q["delete"]:
                self.remove_guest(vmid)
        return self.guest_task(q, "migrate", move)

    def remove_guest(self, vmid: int) -> None:
        del self.guests[vmid], self.configs[vmid]
        if self._resources:
            self.prebuild()

    calls = calls(Remote.common_calls | ceph_calls | firewall_calls | network_calls | {
        "GET cluster/config/join": join_info,
        "GET cluster/metrics/export": Remote.metrics,
        "GET cluster/nextid": lambda cluster, q: str(max(cluster.guests, default=99) + 1),
        "GET cluster/options": lambda cluster, q: cluster.options,
        "GET cluster/resources": resources,
        "GET cluster/status": status,
        "GET nodes": node_index,
        "GET nodes/{node}/config": lambda cluster, q: {"description": "", "digest": "0" * 40},
        "GET nodes/{node}/lxc": lambda cluster, q: cluster.guest_list(q, "lxc"),
        "GET nodes/{node}/network": interfaces,
        "GET nodes/{node}/qemu": lambda cluster, q: cluster.guest_list(q, "qemu"),
        "GET nodes/{node}/status": node_status,
        "GET nodes/{node}/storage": lambda cluster, q: cluster.storages(q["node"]),
        "GET nodes/{node}/storage/{storage}/status": lambda cluster, q: cluster.storages(q["node"])[0],
        "GET nodes/{node}/{kind}/{vmid}/config": read_config,
        "PUT nodes/{node}/{kind}/{vmid}/config": update_config,
        "POST nodes/{node}/{kind}/{vmid}/config": update_config,
        "GET nodes/{node}/{kind}/{vmid}/pending": pending,
        "GET nodes/{node}/{kind}/{vmid}/status/current":
            lambda cluster, q: cluster._guest_entry(cluster.guest(q)) | {"ha": {"managed": 0}},
        "POST nodes/{node}/{kind}/{vmid}/status/{action}": guest_action,
        "GET nodes/{node}/{kind}/{vmid}/snapshot": snapshot_list,
        "POST nodes/{node}/{kind}/{vmid}/snapshot": create_snapshot,
        "DELETE nodes/{node}/{kind}/{vmid}/snapshot/{snapname}": delete_snapshot,
        "POST nodes/{node}/{kind}/{vmid}/snapshot/{snapname}/rollback": roll_back,
        "PUT nodes/{node}/{kind}/{vmid}/snapshot/{snapname}/config":
            lambda cluster, q: cluster.snapshot(q).update(description=q.get("description", "")),
        "GET nodes/{node}/{kind}/{vmid}/migrate": migrate_preconditions,
        "POST nodes/{node}/{kind}/{vmid}/migrate": migrate,
        "POST nodes/{node}/{kind}/{vmid}/remote_migrate": remote_migrate,
    })
