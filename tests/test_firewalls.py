"""The firewalls of the clusters: their options and rules, and what is on in the whole fleet."""

import time
from concurrent.futures import ThreadPoolExecutor

import pytest

from tests.console import CONFIG, wait_for
from tests.simulated import hang, reply, slow


@pytest.fixture(scope="module")
def fleet(console, simulation):
    """Three clusters and a user who may see the first."""
    clusters = [simulation.cluster(name, nodes=2, guests=4) for name in ("east", "west", "north")]
    client = console.client()
    for remote in (*clusters, simulation.backup_server("vault")):
        client.post("remotes/remote", **remote.registration())
    client.post("access/users", userid="eve@zek", password="long enough")
    client.put("access/acl", **{"auth-id": "eve@zek", "path": "/resource/east", "role": "Auditor"})
    return clusters


@pytest.mark.parametrize("place, firewall, options, changes", [
    ("", "cluster", {"enable": 1, "policy_in": "DROP"}, {"policy_in": "REJECT", "log_ratelimit": "enable=1,burst=9"}),
    ("nodes/node2/", "node2", {"enable": 1, "ndp": 0, "nf_conntrack_helpers": "ftp,new"},
     {"nf_conntrack_helpers": "ftp,tftp", "tcpflags": True}),
    ("qemu/101/", 101, {"enable": 0, "dhcp": 1}, {"macfilter": False, "log_level_in": "info"}),
    ("lxc/103/", 103, {"enable": 0, "dhcp": 1}, {"radv": True}),
])
def test_options_are_read_and_changed(console, client, fleet, place, firewall, options, changes):
    east, path = fleet[0], f"vxq/remotes/east/{place}firewall"
    east.firewalls.clear()
    firewall = east.firewalls[firewall]
    firewall.options = options | {"future": "option"}
    assert client.get(f"{path}/options") == options
    assert [rule["macro"] for rule in client.get(f"{path}/rules")] == ["SSH"]

    deleted = list(options)[1]
    client.put(f"{path}/options", delete=[deleted], digest=firewall.digest, **changes)
    assert firewall.options == {"enable": options["enable"], "future": "option"} | changes
    for refused in ({"digest": "0" * 40, "enable": 1}, {"enable": "perhaps"}, {"log_level_in": "loud"}, {"other": 1},
                    {"nf_conntrack_helpers": "ftp,new"}):
        assert client.request("PUT", f"{path}/options", refused).json["success"] == 0
    assert firewall.options == {"enable": options["enable"], "future": "option"} | changes

    eve = console.client("eve@zek")
    assert eve.get(f"{path}/options")["enable"] == options["enable"]
    assert eve.request("PUT", f"{path}/options", changes).json["status"] == 403


def test_options_go_out_as_clusters_write_them(client, fleet):
    client.put("vxq/remotes/east/nodes/node2/firewall/options", nf_conntrack_helpers="ftp;sip")
    assert fleet[0].firewalls["node2"].options["nf_conntrack_helpers"] == "ftp,sip"


def test_all_who_ask_at_once_share_the_answers(console, fleet):
    clients = [console.client(user) for user in ("root@pam", "eve@zek") * 5]
    for path, clusters in ("vxq/firewall/status", fleet), ("vxq/remotes/east/firewall/status", fleet[:1]):
        for cluster in fleet:
            cluster.faults = {"* GET cluster/resources": slow(1)}
            cluster.requests.clear()
        with ThreadPoolExecutor(len(clients)) as people:
            answers = list(people.map(lambda client: client.get(path), clients))
        assert all(len(cluster.requested("* GET */qemu/101/firewall/rules")) == 1 for cluster in clusters)
        assert answers[::2] == answers[:1] * 5 and answers[1::2] == answers[1:2] * 5

    east, path = fleet[0], "vxq/remotes/east/firewall"
    east.faults = {"* GET nodes/node2/firewall/rules": slow(2)}
    with ThreadPoolExecutor(1) as people:
        people.submit(clients[1].get, f"{path}/status")
        wait_for(lambda: east.requested("* GET nodes/node2/firewall/rules"))
        for is_on in True, False:
            clients[0].put(f"{path}/options", enable=int(is_on))
            assert clients[0].get(f"{path}/status")["status"]["enabled"] == is_on, "his own change"
    east.faults = {}


def statuses(summary: dict) -> dict:
    """The status of each place in a remote's summary, as "on 1/2": one of two rules is active."""
    def text(status):
        return status and f"{'on' if status['enabled'] else 'off'} {status['active']}/{status['all']}"

    return {"cluster": text(summary["status"])} | {
        node["node"]: text(node["status"]) for node in summary["nodes"]} | {
        guest["vmid"]: text(guest["status"]) for node in summary["nodes"] for guest in node["guests"]}


def test_status_of_the_fleet(console, client, fleet):
    east, west, north = fleet
    for cluster in fleet:
        cluster.firewalls.clear()
    east.firewalls["cluster"].options = {"enable": 2}
    east.firewalls["cluster"].rules = [{"type": "in", "action": "DROP", "pos": at} | rule for at, rule in enumerate(
        ({"enable": 1}, {"enable": 0}, {}, {"enable": 2}, {"type": "group", "enable": 1}))]
    east.firewalls["node2"].options = {"enable": 0}
    east.firewalls[101].options = {"enable": "1"}
    healthy = {"cluster": "off 1/1", "node1": "on 1/1", "node2": "on 1/1"} | dict.fromkeys(range(100, 104), "off 1/1")
    east.faults = {"* GET nodes/node1/qemu/100/*": hang}
    of_east = healthy | {"cluster": "on 2/5", "node2": "off 1/1", 100: None, 101: "on 1/1"}

    # What can't be read has no status, and takes nothing from the others.
    west.faults = {"* GET nodes/node1/firewall/options": reply(status=500),
                   "* GET nodes/node2/qemu/101/firewall/rules": reply([{"pos": "first"}]),
                   "* GET cluster/firewall/rules": reply(b"<html>")}
    of_west = healthy | {"cluster": None, "node1": None, 101: None}
    north.faults = {"* GET *": hang}
    start = time.monotonic()
    summaries = client.get("vxq/firewall/status")
    assert time.monotonic() - start < 15
    assert [summary["remote"] for summary in summaries] == ["east", "west", "north"]
    assert [statuses(summary) for summary in summaries] == [of_east, of_west, {"cluster": None}]
    west.faults = {"* GET cluster/resources": reply(status=500)}
    assert statuses(client.get("vxq/remotes/west/firewall/status")) == {
        "cluster": None, "node1": "on 1/1", "node2": "on 1/1"}
    shadow = CONFIG / "remotes.shadow"
    secrets = shadow.read_text()
    shadow.write_text("")
    assert statuses(client.get("vxq/remotes/west/firewall/status")) == {"cluster": None}
    shadow.write_text(secrets)

    node = client.get("vxq/remotes/east/nodes/node2/firewall/status")
    assert node["status"] == {"enabled": False, "all": 1, "active": 1}
    assert node["guests"][0] == {"vmid": 101, "name": "east-101", "kind": "qemu",
                                 "status": {"enabled": True, "all": 1, "active": 1}}
    assert [summary["remote"] for summary in console.client("eve@zek").get("vxq/firewall/status")] == ["east"]
