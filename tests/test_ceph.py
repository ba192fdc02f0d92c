"""Ceph clusters, which the console finds behind the hypervisor clusters that run them."""

from concurrent.futures import ThreadPoolExecutor

import pytest

from tests.console import CONFIG, RUN, wait_for
from tests.simulated import reply
from tests.simulated.ceph import TIB, Ceph

NO_ROUTE = reply(b'{"success":0,"status":595,"message":"no route to host","data":null}')
REGISTRY = CONFIG / "ceph-clusters.cfg"
EAST, WEST, NORTH = (f"{letter * 8}-5d11-4c7b-9a1e-2b6f8d4c3a10" for letter in "ewn")


def nodes(cluster: str) -> list[str]:
    return [f"{cluster}-node{number}" for number in range(1, 4)]


def states(client) -> dict[str, str]:
    return {entry["cluster"]: entry["state"] for entry in client.get("ceph/clusters")}


@pytest.fixture(scope="module")
def fleet(console, simulation):
    """Three Ceph clusters behind seven hypervisor clusters, and one without Ceph."""
    names = ["east1", "east2", "east3", "west1", "west2", "north1", "north2", "plain"]
    remotes = {name: simulation.cluster(name) for name in names}
    client = console.client()
    for remote in remotes.values():
        client.post("remotes/remote", **remote.registration())
    client.close()
    wait_for(lambda: all(remote.requested("* GET cluster/ceph/status") for remote in remotes.values()))
    for fsid, name in (EAST, "east"), (WEST, "west"), (NORTH, "north"):
        ceph = Ceph(fsid, nodes(name))
        for remote in remotes.values():
            if remote.name.startswith(name):
                remote.ceph = ceph
    console.run_job("ceph-detection")
    return remotes


def test_each_is_listed_once(client, fleet):
    clusters = client.get("ceph/clusters")
    assert [entry["cluster"] for entry in clusters] == [EAST, NORTH, WEST]

    def asked() -> int:  # other jobs of the console go on meanwhile
        return sum(len(remote.requested("*ceph*")) for remote in fleet.values())

    before = asked()
    assert client.get("ceph/clusters")[0] == {
        "cluster": EAST, "display-name": f"ceph-{EAST[:8]}", "state": "detected", "member-count": 3,
        "remote": "east1", "node": "east-node1", "health": "HEALTH_OK", "problem-count": 0, "nearfull": False,
        "degraded": False, "recovering": False, "bytes-used": 15 * TIB, "bytes-total": 60 * TIB,
        "bytes-avail": 45 * TIB, "osds-up": 6, "osds-in": 5, "osds-total": 6, "mons-in-quorum": 3, "mons-total": 3}
    assert asked() == before

    status = fleet["east1"].ceph.status()
    for member, shown in ("degraded_ratio", "degraded"), ("misplaced_ratio", "recovering"):
        fleet["east1"].faults["* GET cluster/ceph/status"] = reply(status | {"pgmap": status["pgmap"] | {member: 0.1}})
        client.get(f"ceph/clusters/{EAST}/status", **{"max-age": 0})
        entry = client.get("ceph/clusters")[0]
        assert [name for name in ("degraded", "recovering") if entry[name]] == [shown]
    fleet["east1"].faults.clear()
    client.get(f"ceph/clusters/{EAST}/status", **{"max-age": 0})


def test_one_cluster_is_shown_as_it_is(client, fleet):
    ceph, path = fleet["east1"].ceph, f"ceph/clusters/{EAST}"
    assert [entry["subdir"] for entry in client.get(path)] == [
        "flags", "fs", "mds", "mgr", "mon", "osd-tree", "pools", "status", "summary"]
    ceph.flags.add("noout")
    assert [flag["name"] for flag in client.get(f"{path}/flags") if flag["value"]] == ["noout"]
    assert client.get(f"{path}/fs") == ceph.file_systems()
    assert [mds.get("fs_name") for mds in client.get(f"{path}/mds")] == ["files", None, None]
    assert [mgr["state"] for mgr in client.get(f"{path}/mgr")] == ["active", "standby", "standby"]
    assert all(mon["quorum"] is True for mon in client.get(f"{path}/mon"))
    assert client.get(f"{path}/osd-tree") == ceph.osd_tree()
    assert [pool["pool_name"] for pool in client.get(f"{path}/pools")] == list(ceph.pools)

    ceph.checks["OSD_NEARFULL"] = "1 nearfull osd(s)"
    ceph.versions["east-node3"] = "19.2.10"
    assert client.get(f"{path}/status", **{"max-age": 600})["health"]["checks"] == {}
    assert client.get(f"{path}/status", **{"max-age": 0}) == ceph.status()
    summary = client.get(f"{path}/summary")
    assert summary["checks"] == [
        {"code": "OSD_NEARFULL", "severity": "HEALTH_WARN", "summary": "1 nearfull osd(s)"}]
    assert (summary["fullest-pool"], summary["fullest-pool-used"]) == ("files_data", 50)
    assert (summary["version"], summary["version-mixed"]) == ("19.2.2", True)
    assert [member["node"] for member in summary["members"]] == ceph.nodes

    fleet["east1"].faults["* GET nodes/east-node1/*"] = NO_ROUTE
    assert len(client.get(f"{path}/mon")) == 3 and client.get(f"{path}/summary")["fullest-pool"] == "files_data"
    fleet["east1"].faults["* GET nodes/*"] = reply(b"{}", 500)
    assert "failed to list pools" in client.request("GET", f"{path}/pools").json["message"]
    assert "fullest-pool" not in client.get(f"{path}/summary")
    fleet["east1"].faults.clear()
    ceph.__init__(EAST, nodes("east"))  # healthy again
    client.get(f"{path}/status", **{"max-age": 0})


def test_who_sees_a_remote_sees_its_cluster(console, client, fleet):
    client.post("access/users", userid="ann@zek", password="secret-ann")
    client.put("access/acl", **{"auth-id": "ann@zek", "path": "/resource/west2", "role": "Auditor"})
    client.put("access/acl", **{"auth-id": "ann@zek", "path": "/resource/north1/guest/100", "role": "Auditor"})
    ann = console.client("ann@zek")
    assert list(states(ann)) == [NORTH]  # through west1, whose members came first
    assert ann.get(f"ceph/clusters/{NORTH}/summary")["health"] == "HEALTH_OK"
    for path, refusal in (f"{EAST}/pools", (403, f"no access to ceph cluster {EAST}")), (
            "12345678/status", (404, "no such ceph cluster 12345678")):
        answer = ann.request("GET", f"ceph/clusters/{path}").json
        assert (answer["status"], answer["message"]) == refusal
    ann.close()


def test_faults_of_one_remote_change_only_its_own_cluster(console, client, fleet):
    before = REGISTRY.read_text()
    fleet["east2"].nodes[0].refuse()
    fleet["west1"].faults["* GET cluster/ceph/status"] = reply({"fsid": "../../x\n", "quorum_names": [1, {}]})
    fleet["west2"].ceph = None
    fleet["north1"].ceph, fleet["north2"].ceph = None, None
    console.run_job("ceph-detection")
    assert states(client) == {EAST: "detected", WEST: "unreachable", NORTH: "gone"}

    fleet["east2"].nodes[0].serve()
    fleet["west1"].faults.clear()
    fleet["north1"].ceph = Ceph(NORTH, nodes("north"))
    console.run_job("ceph-detection")
    assert REGISTRY.read_text() == before


def test_who_claims_the_cluster_of_another_gets_nothing(console, client, fleet):
    before, plain = REGISTRY.read_text(), fleet["plain"]
    for fsid in EAST, "12345678":  # from the short one, a member could have the id of a cluster that is yet to come
        plain.ceph = Ceph(fsid, ["liar"])
        plain.ceph.checks["LIE"] = "all is lost"
        console.run_job("ceph-detection")
        assert REGISTRY.read_text() == before
    assert client.get(f"ceph/clusters/{EAST}/status", **{"max-age": 600})["health"]["checks"] == {}
    plain.ceph = None


def test_a_removed_remote_takes_only_its_own_way_along(console, client, fleet):
    client.delete("remotes/remote/east1")
    assert set(states(client)) == {WEST, NORTH}
    assert {path.stem for path in (RUN / "api-cache/global").glob("ceph-*")} == {
        f"ceph-status-{cluster}" for cluster in (WEST, NORTH)}
    with ThreadPoolExecutor() as pool:
        passes = pool.map(console.run_job, ["ceph-detection"] * 3)
        client.post("remotes/remote", **fleet["east1"].registration())
        list(passes)
    assert set(states(client).values()) == {"detected"}
    east = client.get("ceph/clusters")[0]
    assert (east["cluster"], east["member-count"]) == (EAST, 3)
