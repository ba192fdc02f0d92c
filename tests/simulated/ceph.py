"""A simulated Ceph cluster. Several hypervisor clusters may run it together: each has it as its `ceph`."""

from tests.simulated.remote import Parameters, Refused

TIB = 1 << 40
FLAGS = ["nobackfill", "nodeep-scrub", "nodown", "noin", "noout", "norebalance", "norecover", "noscrub",
         "notieragent", "noup", "pause"]


class Ceph:
    """`checks` holds the messages of its active health checks by code, `pools` how full each pool is."""

    def __init__(self, fsid: str, nodes: list[str]):
        self.fsid, self.nodes = fsid, nodes
        self.checks: dict[str, str] = {}
        self.flags: set[str] = set()
        self.pools = {"guests": 0.25, "files_data": 0.5, "files_metadata": 0.01}
        self.versions = {node: "19.2.2" for node in nodes}

    def status(self) -> dict:
        checks = {code: {"severity": "HEALTH_WARN", "summary": {"message": message, "count": 1}, "muted": False}
                  for code, message in self.checks.items()}
        return {
            "fsid": self.fsid, "quorum_names": self.nodes, "quorum": list(range(len(self.nodes))),
            "health": {"status": "HEALTH_WARN" if checks else "HEALTH_OK", "checks": checks, "mutes": []},
            "monmap": {"epoch": 3, "num_mons": len(self.nodes), "mons": self._daemons()},
            "mgrmap": {"available": True, "active_name": self.nodes[0],
                       "standbys": [{"name": node} for node in self.nodes[1:]]},
            "osdmap": {"num_osds": 6, "num_up_osds": 6, "num_in_osds": 5},
            "pgmap": {"bytes_total": 60 * TIB, "bytes_used": 15 * TIB, "bytes_avail": 45 * TIB,
                      "num_pools": len(self.pools), "num_pgs": 129, "read_bytes_sec": 4096,
                      "pgs_by_state": [{"state_name": "active+clean", "count": 129}]},
        }

    def _daemons(self) -> list[dict]:
        return [{"name": node, "host": node, "addr": f"192.0.2.{at}:6789/0", "ceph_version_short": self.versions[node],
                 "ceph_version": f"ceph version {self.versions[node]} (stable)", "direxists": 1, "service": 1}
                for at, node in enumerate(self.nodes, 1)]

    def mons(self) -> list[dict]:
        return [daemon | {"quorum": 1, "rank": rank, "state": "running"} for rank, daemon in enumerate(self._daemons())]

    def mgrs(self) -> list[dict]:
        return [daemon | {"state": "standby" if at else "active"} for at, daemon in enumerate(self._daemons())]

    def mds(self) -> list[dict]:
        return [daemon | {"state": "up:standby" if at else "up:active", "rank": -1 if at else 0,
                          "fs_name": None if at else "files"} for at, daemon in enumerate(self._daemons())]

    def file_systems(self) -> list[dict]:
        return [{"name": "files", "data_pool": "files_data", "data_pools": ["files_data"], "data_pool_ids": [2],
                 "metadata_pool": "files_metadata", "metadata_pool_id": 3}]

    def pool_list(self) -> list[dict]:
        return [{"pool": number, "pool_name": name, "type": "replicated", "size": 3, "min_size": 2, "pg_num": 32,
                 "crush_rule": 0, "crush_rule_name": "replicated_rule", "percent_used": used,
                 "bytes_used": int(used * TIB), "pg_autoscale_mode": "on"}
                for number, (name, used) in enumerate(self.pools.items(), 1)]

    def osd_tree(self) -> dict:
        hosts = [{"id": str(-2 - at), "name": node, "type": "host", "leaf": 0, "children": [
                    {"id": str(osd), "name": f"osd.{osd}", "type": "osd", "leaf": 1, "status": "up"}
                    for osd in (2 * at, 2 * at + 1)]} for at, node in enumerate(self.nodes)]
        return {"root": {"leaf": 0, "children": [{"id": "-1", "name": "default", "type": "root", "children": hosts}]},
                "flags": ",".join(sorted(self.flags))}

    def flag_list(self) -> list[dict]:
        return [{"name": flag, "description": f"Sets {flag}.", "value": int(flag in self.flags)} for flag in FLAGS]


def _of_cluster(question):
    def answer(cluster, q: Parameters):
        if not cluster.ceph:
            raise Refused(500, "binary not installed: /usr/bin/ceph-mon")
        return question(cluster.ceph)
    return answer


def _of_node(question):
    def answer(cluster, q: Parameters):
        if cluster.ceph and q["node"] not in cluster.ceph.nodes:
            raise Refused(500, f"hostname lookup '{q['node']}' failed")
        return _of_cluster(question)(cluster, q)
    return answer


ceph_calls = {
    "GET cluster/ceph/flags": _of_cluster(Ceph.flag_list),
    "GET cluster/ceph/status": _of_cluster(Ceph.status),
    "GET nodes/{node}/ceph/fs": _of_node(Ceph.file_systems),
    "GET nodes/{node}/ceph/mds": _of_node(Ceph.mds),
    "GET nodes/{node}/ceph/mgr": _of_node(Ceph.mgrs),
    "GET nodes/{node}/ceph/mon": _of_node(Ceph.mons),
    "GET nodes/{node}/ceph/osd": _of_node(Ceph.osd_tree),
    "GET nodes/{node}/ceph/pool": _of_node(Ceph.pool_list),
}
