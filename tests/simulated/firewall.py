"""The firewalls of a simulated cluster: its own, those of its nodes and those of its guests."""

from collections import defaultdict

from tests.simulated.remote import Parameters, Refused


class Firewall:
    """One level's options and rules. Tests may change both."""

    def __init__(self):
        self.options = {}
        self.rules = [{"type": "in", "action": "ACCEPT", "enable": 1, "pos": 0, "macro": "SSH", "digest": "0" * 40}]
        self.digest = "0" * 40

    def update(self, q: Parameters) -> None:
        if q.get("digest", self.digest) != self.digest:
            raise Refused(500, "detected modified configuration - file changed by other user? Try again.")
        for name in q.get("delete", []):
            self.options.pop(name, None)
        self.options |= {name: value for name, value in q.items()
                         if name not in ("node", "kind", "vmid", "delete", "digest")}
        self.digest = f"{int(self.digest, 16) + 1:040x}"


def create_firewalls() -> defaultdict[str | int, Firewall]:
    """By "cluster", a node's name or a guest's number."""
    return defaultdict(Firewall)


def _firewall(cluster, q: Parameters) -> Firewall:
    if "vmid" in q:
        return cluster.firewalls[cluster.guest(q)["vmid"]]
    if "node" in q:
        cluster.check_node(q)
    return cluster.firewalls[q.get("node", "cluster")]


firewall_calls = {
    call: function for path in ("cluster", "nodes/{node}", "nodes/{node}/{kind}/{vmid}") for call, function in {
        f"GET {path}/firewall/options": lambda cluster, q: _firewall(cluster, q).options,
        f"PUT {path}/firewall/options": lambda cluster, q: _firewall(cluster, q).update(q),
        f"GET {path}/firewall/rules": lambda cluster, q: _firewall(cluster, q).rules,
    }.items()
}
