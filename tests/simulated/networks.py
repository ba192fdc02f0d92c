"""The software-defined networks of a simulated cluster."""

import copy
import secrets

from tests.simulated.remote import Parameters, Refused

NAMES = {"zones": "zone", "vnets": "vnet", "controllers": "controller"}


class Networks:
    """Changes wait in `changed` until they are applied.

    Whoever holds the lock is named by its token; nobody else can change, apply or throw away anything meanwhile.
    """

    def __init__(self):
        self.running = {"zones": {}, "vnets": {}, "controllers": {
            "evpn1": {"controller": "evpn1", "type": "evpn", "asn": 65000, "peers": "192.0.2.10,192.0.2.11"}}}
        self.changed = copy.deepcopy(self.running)
        self.token: str | None = None

    @property
    def is_pending(self) -> bool:
        return self.changed != self.running

    def lock(self, q: Parameters) -> str:
        if self.token:
            raise Refused(500, "sdn configuration is locked by another client")
        if self.is_pending and not _flag(q, "allow-pending"):
            raise Refused(500, "sdn configuration has pending changes")
        self.token = secrets.token_hex(16)
        return self.token

    def check(self, q: Parameters) -> None:
        if q.get("lock-token") != self.token:
            raise Refused(500, "invalid lock token" if self.token else "sdn configuration is not locked")

    def unlock(self, q: Parameters) -> None:
        if not _flag(q, "force"):
            self.check(q)
        self.token = None

    def release(self, q: Parameters) -> None:
        if _flag(q, "release-lock", True):
            self.token = None

    def rollback(self, q: Parameters) -> None:
        self.check(q)
        self.changed = copy.deepcopy(self.running)
        self.release(q)

    def apply(self, q: Parameters) -> None:
        self.check(q)
        self.running = copy.deepcopy(self.changed)
        self.release(q)

    def create(self, q: Parameters, kind: str) -> None:
        self.check(q)
        name = q[NAMES[kind]]
        if name in self.changed[kind]:
            raise Refused(500, f"create sdn {NAMES[kind]} object failed: {name} already defined")
        if kind == "vnets" and q["zone"] not in self.changed["zones"]:
            raise Refused(500, f"create sdn vnet object failed: zone '{q['zone']}' does not exist")
        self.changed[kind][name] = {member: value for member, value in q.items() if member != "lock-token"}

    def list(self, q: Parameters, kind: str) -> list[dict]:
        if _flag(q, "running"):
            entries = list(self.running[kind].values())
        else:
            entries = [self._entry(kind, name, _flag(q, "pending")) for name in self.changed[kind]]
        return [entry for entry in entries if q.get("type", entry.get("type")) == entry.get("type")]

    def _entry(self, kind: str, name: str, with_pending: bool) -> dict:
        entry, running = self.changed[kind][name], self.running[kind].get(name)
        if not with_pending or entry == running:
            return entry
        own = (NAMES[kind], "type")
        return (running or {member: entry[member] for member in own if member in entry}) | {
            "state": "changed" if running else "new",
            "pending": {member: value for member, value in entry.items() if member not in own}}


def _flag(q: Parameters, name: str, default: bool = False) -> bool:
    return q.get(name, default) in (True, 1, "1")


def _apply(cluster, q: Parameters) -> str:
    cluster.networks.apply(q)
    return cluster.start_task(cluster.node_names[0], "reloadnetworkall", "", q.user)


def _node_table(*entries: dict):
    def answer(cluster, q: Parameters) -> list[dict]:
        cluster.check_node(q)
        return list(entries)
    return answer


network_calls = {
    "POST cluster/sdn/lock": lambda cluster, q: cluster.networks.lock(q),
    "DELETE cluster/sdn/lock": lambda cluster, q: cluster.networks.unlock(q),
    "POST cluster/sdn/rollback": lambda cluster, q: cluster.networks.rollback(q),
    "PUT cluster/sdn": _apply,
    "GET nodes/{node}/sdn/zones/{zone}/ip-vrf": _node_table(
        {"ip": "10.1.0.0/24", "metric": 20, "nexthops": ["vrfbr_evpn"], "protocol": "bgp"}),
    "GET nodes/{node}/sdn/vnets/{vnet}/mac-vrf": _node_table(
        {"ip": "10.1.0.5", "mac": "bc:24:11:00:00:02", "nexthop": "192.0.2.11"}),
}
for _kind in NAMES:
    network_calls |= {
        f"GET cluster/sdn/{_kind}": lambda cluster, q, kind=_kind: cluster.networks.list(q, kind),
        f"POST cluster/sdn/{_kind}": lambda cluster, q, kind=_kind: cluster.networks.create(q, kind),
    }
