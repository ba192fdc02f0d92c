"""The resources of the whole fleet, as administrators and users with fewer rights see them."""

import json
import re
import time

import pytest

from tests.console import RUN, wait_for
from tests.simulated import hang, reply

GIB = 1 << 30
# What east has beside its nodes, guests and local storages.
MORE = [
    {"id": "qemu/900", "type": "qemu", "vmid": 900, "name": "base", "node": "node1", "status": "running", "maxcpu": 64,
     "template": 1, "pool": "gold", "tags": "web, old"},
    {"id": "node/node3", "type": "node", "node": "node3", "status": "offline"},
    {"id": "storage/node3/nfs", "type": "storage", "storage": "nfs", "node": "node3", "status": "unknown", "shared": 1},
    {"id": "storage/node1/nfs", "type": "storage", "storage": "nfs", "node": "node1", "status": "available",
     "shared": 1, "disk": 30 * GIB, "maxdisk": 100 * GIB},
    {"id": "storage/node2/nfs", "type": "storage", "storage": "nfs", "node": "node2", "status": "available",
     "shared": 1, "disk": 30 * GIB, "maxdisk": 100 * GIB},
    {"id": "network/node1/zone/z1", "type": "network", "network-type": "zone", "network": "z1", "node": "node1",
     "status": "error"},
    {"id": "network/node1/fabric/f1", "type": "network", "network-type": "fabric", "network": "f1", "node": "node1"},
]
EAST = ("node/node1 node/node2 guest/100 guest/101 guest/102 guest/103 guest/104 guest/105 storage/node1/local "
        "storage/node2/local sdn/sdn/node1/localnetwork sdn/sdn/node2/localnetwork guest/900 node/node3 "
        "storage/node3/nfs storage/node1/nfs storage/node2/nfs network/node1/zone/z1 network/node1/fabric/f1")
WEST = "node/node1 guest/100 guest/101 storage/node1/local sdn/sdn/node1/localnetwork"
VAULT = "node/localhost datastore/store1 datastore/store2"


@pytest.fixture(scope="module")
def fleet(console, simulation):
    """Two clusters and a backup server, all of them known to the console."""
    fleet = {"east": simulation.cluster("east", 2, guests=6), "west": simulation.cluster("west", guests=2),
             "vault": simulation.backup_server("vault")}
    fleet["east"].faults["* GET cluster/resources"] = reply(fleet["east"].resources() + MORE)
    stores = fleet["vault"].datastore_usage()
    stores[0] |= {"used": 900 * GIB, "avail": 100 * GIB}
    stores[1] = {name: stores[1][name] for name in ("store", "mount-status", "backend-type")} | {"error": "I/O error"}
    fleet["vault"].faults["* GET status/datastore-usage"] = reply(stores)
    for remote in fleet.values():
        console.client().post("remotes/remote", **remote.registration())
    return fleet


def shown(client, **query) -> dict[str, str]:
    """What the list shows of each remote: its error, or the ids of its resources."""
    return {entry["remote"]: entry.get("error") or " ".join(one["id"].removeprefix(f"remote/{entry['remote']}/")
                                                            for one in entry.get("resources", []))
            for entry in client.get("resources/list", **query)}


def asked(fleet) -> set[str]:
    """The remotes that were asked for their resources since the last call."""
    names = {name for name, remote in fleet.items()
             if remote.requested("* GET cluster/resources") or remote.requested("* GET status/datastore-usage")}
    for remote in fleet.values():
        remote.requests.clear()
    return names


def test_lists_come_from_the_remotes_or_from_the_cache(client, fleet):
    asked(fleet)
    everything = client.get("resources/list", **{"max-age": 0})
    assert asked(fleet) == {"east", "west", "vault"}
    assert list(shown(client).items()) == [("east", EAST), ("west", WEST), ("vault", VAULT)]
    assert client.get("resources/list") == everything
    assert client.get("resources/list", **{"max-age": 2**63 - 1}) == everything
    assert not asked(fleet)
    for entry in everything:
        stored = json.loads((RUN / f"api-cache/remote-{entry['remote']}/resources.json").read_text())
        assert stored["value"] == {"resources": entry["resources"], "timestamp": stored["timestamp"]}
    (RUN / "api-cache/remote-west/resources.json").write_text('{"timestamp":')
    assert client.get("resources/list") == everything
    assert asked(fleet) == {"west"}


def test_searches(client, fleet):
    shown(client)
    asked(fleet)
    for search, answer in {
        "type:remote": {"east": "", "west": "", "vault": ""},
        "type:remote ST": {"east": "", "west": ""},
        "remote:west": {"west": WEST},
        "+name:EAST-104 +name:store1 +id:node/node1": {
            "east": "node/node1 guest/104", "west": "node/node1", "vault": "datastore/store1"},
        "status:stop type:qemu": {"east": "guest/104"},
        "status:offline": {"east": "node/node3"},
        "template:yes": {"east": "guest/900"},
        "network-type:fab": {"east": "network/node1/fabric/f1"},
        "remote-type:dqz": {"vault": VAULT},
        "remote-type:dqz +name:store2 +property:removable": {"vault": "datastore/store2"},
        "\u2003west-100\t": {"west": "guest/100"},
        "vault": {"vault": ""},
        "colour:red": {},
        "colour:red +type:node": {},
    }.items():
        assert shown(client, search=search) == answer, search
    assert shown(client, **{"resource-type": "lxc"}) == {"east": "guest/103", "west": "", "vault": ""}
    assert shown(client, **{"resource-type": "lxc"}, search="east") == {"east": "guest/103"}
    assert not asked(fleet)


def test_views(client, fleet):
    asked(fleet)
    for number, (rules, answer, contacted) in enumerate([
        ({"include-all": True}, {"east": EAST, "west": WEST, "vault": VAULT}, {"east", "west", "vault"}),
        ({}, {}, set()),
        ({"include": ["remote=west"]}, {"west": WEST}, {"west"}),
        ({"include": ["remote=west", "tag=old"], "exclude": ["exact:remote=vault", "resource-type=storage"]},
         {"east": "guest/900", "west": WEST.replace("storage/node1/local ", "")}, {"east", "west"}),
        ({"include": ["resource-pool=gold", "resource-id=remote/vault/datastore/store2"]},
         {"east": "guest/900", "vault": "datastore/store2"}, {"east", "west", "vault"}),
        ({"include-all": True, "exclude": ["remote=vault", "resource-id=remote/west/guest/100"]},
         {"east": EAST, "west": WEST.replace("guest/100 ", "")}, {"east", "west"}),
    ]):
        client.post("config/views", id=f"view{number}", **rules)
        assert shown(client, view=f"view{number}", **{"max-age": 0}) == answer, rules
        assert asked(fleet) == contacted, rules
    assert shown(client, search="view:view3 type:qemu") == {"east": "guest/900", "west": "guest/100 guest/101"}
    assert shown(client, view="view4", search="view:view3") == {"east": "guest/900", "vault": "datastore/store2"}
    assert client.request("GET", "resources/list", view="view4", search="view:none").json["message"] == (
        "unknown view: none")
    assert shown(client, view="view2", search="type:remote") == {"west": ""}


def test_users_see_what_they_may(console, client, fleet):
    client.post("config/views", id="vault-only", include=["remote=vault"])
    everything = {"east", "west", "vault"}
    for name, path, more, remotes in (
        ("all", "/resource", {}, everything),
        ("one", "/resource/west", {}, {"west"}),
        ("here", "/resource", {"propagate": False}, None),
        ("view", "/view/vault-only", {}, None),
        ("none", "/system", {}, None),
    ):
        client.post("access/users", userid=f"{name}@zek")
        client.put("access/acl", **{"auth-id": f"{name}@zek", "path": path, "role": "Auditor"}, **more)
        user = console.client(f"{name}@zek")
        answer = user.request("GET", "/api2/json/resources/list")
        if remotes is None:
            assert (answer.status, answer.body) == (403, b"user has no access to resources"), name
            assert user.request("GET", "/api2/json/resources/status").status == 403
        else:
            assert {entry["remote"] for entry in answer.json["data"]} == remotes, name
            assert user.get("resources/status")["remotes"] == len(remotes)
        told = everything if name == "here" else remotes or set()
        assert {remote["id"] for remote in user.get("remotes/remote")} == told, name
        assert set(user.get("resources/location-info")) == told & {"vault"}, name
        assert {entry["remote"] for entry in user.get("resources/subscription")} == told, name
        may_view = name == "view"
        assert [view["id"] for view in user.get("config/views")] == ["vault-only"] * may_view
        for method in ("list", "status", "location-info"):
            answer = user.request("GET", f"/api2/json/resources/{method}", view="vault-only")
            assert answer.status == (200 if may_view else 400), (name, method)
            assert may_view or answer.body == b"missing permissions 'Resource.Audit' on '/view/vault-only'"
        answer = user.request("GET", "/api2/json/resources/list", search="view:vault-only")
        assert answer.status == (400 if remotes else 403), name


def test_status(client, fleet):
    status = client.get("resources/status")
    assert status == {
        "remotes": 3, "failed_remotes": 0,
        "vxq_nodes": {"online": 3, "offline": 1, "unknown": 0}, "dqz_nodes": {"online": 1, "offline": 0, "unknown": 0},
        "qemu": {"running": 6, "stopped": 1, "template": 1, "unknown": 0},
        "lxc": {"running": 1, "stopped": 0, "template": 0, "unknown": 0},
        "storages": {"available": 5, "unknown": 1},
        "sdn_zones": {"available": 3, "pending": 0, "error": 1, "unknown": 0},
        "dqz_datastores": {"online": 1, "under_maintenance": None, "high_usage": 1},
        "vxq_cpu_stats": {"used": 24, "max": 96, "allocated": 39},
        "dqz_cpu_stats": {"used": 4, "max": 16, "allocated": None},
        "vxq_memory_stats": {"total": 768 * GIB, "used": 192 * GIB, "avail": 576 * GIB},
        "dqz_memory_stats": {"total": 64 * GIB, "used": 16 * GIB, "avail": 48 * GIB},
        "vxq_storage_stats": {"total": 1600 * GIB, "used": 405 * GIB, "avail": 1195 * GIB},
        "dqz_storage_stats": {"total": 1000 * GIB, "used": 900 * GIB, "avail": 100 * GIB},
        "remote-list": [
            {"name": "east", "ty": "vxq", "status": "Warning",
             "messages": ["Node 'node3' is offline", "SDN zone 'z1' has an error"]},
            {"name": "west", "ty": "vxq", "status": "Good"},
            {"name": "vault", "ty": "dqz", "status": "Warning", "messages": ["Datastore 'store2': I/O error"]}],
    }


def test_dead_hanging_and_lying_remotes_harm_only_themselves(console, client, fleet, simulation):
    everything = shown(client)
    status = client.get("resources/status")
    lies = {
        "text": b"<html>welcome</html>",
        "no-list": {"id": "qemu/1", "type": "qemu"},
        "word": [{"id": "qemu/1", "type": "qemu", "vmid": "many"}],
        "nan": [{"id": "node/n", "type": "node", "cpu": float("nan")}],
        "infinite": b'{"success":1,"data":[{"id":"node/n","type":"node","cpu":1e999}]}',
    }
    strange = [{"id": "quark/1", "type": "quark"}, {"id": "\n", "type": "lxc", "vmid": 1, "status": "tired"},
               {"id": "node/n", "type": "node", "node": "n", "cpu": 1e308, "maxcpu": 1e308, "maxmem": -1},
               {"id": "storage/n/s", "type": "storage", "maxdisk": 2**64}]
    liars = [simulation.cluster(name) for name in [*lies, "strange"]]
    dead, silent = simulation.cluster("dead"), simulation.cluster("silent")
    hanging = simulation.backup_server("hanging")
    for remote in [*liars, dead, silent, hanging]:
        client.post("remotes/remote", **remote.registration())
    for liar in liars:
        liar.faults["* GET cluster/resources"] = reply((lies | {"strange": strange})[liar.name])
    dead.nodes[0].refuse()
    silent.nodes[0].freeze()
    hanging.faults["* GET status/datastore-usage"] = hang

    everything |= dict.fromkeys(lies, "api returned unexpected data - failed to parse api response")
    everything["strange"] = "guest/1 node/n storage/n/s"
    for most_seconds in (15, 5, 15):  # who asks first, or a minute after the others, waits for the silent ones
        start = time.monotonic()
        found = shown(client, **{"max-age": 0})
        assert time.monotonic() - start < most_seconds
        assert found.pop("dead").startswith("connection failed: error connecting to ")
        for name in "silent", "hanging":  # the last error, once there is one
            assert re.match("the remote doesn't answer|connection failed: |failed to perform API request: timed out",
                            found.pop(name)), name
        assert found == everything
        if most_seconds == 5:  # the next one asks the silent remote anew
            wait_for(lambda: f"{silent.nodes[0].host} of remote 'silent' can't be reached" in console.output, 90)
    now = client.get("resources/status")
    assert (now["remotes"], now["failed_remotes"]) == (4, len(lies) + 3)
    assert {entry["name"] for entry in now["failed_remotes_list"]} == {*lies, "dead", "silent", "hanging"}
    assert now["vxq_cpu_stats"]["used"] == status["vxq_cpu_stats"]["used"]
    assert now["remote-list"][:3] == status["remote-list"]

    def west(max_age: int) -> dict:
        return next(entry for entry in client.get("resources/list", **{"max-age": max_age}) if entry["remote"] == "west")
    fleet["west"].nodes[0].refuse()
    wait_for(lambda: "error" in west(1))
    assert len(west(1)["resources"]) == 5 and not west(0).get("resources")  # old ones, with the error
    assert {one["status"] for one in west(1)["resources"]} == {"unknown"}
    running = shown(client, search="status:run type:qemu")
    assert running["east"] == "guest/100 guest/101 guest/102 guest/105 guest/900" and "vault" not in running
    assert running["west"].startswith("connection failed") and "west" not in shown(client, search="remote:east type:qemu")
    assert client.get("resources/status", **{"max-age": 1})["vxq_nodes"]["online"] == 2
    fleet["west"].nodes[0].serve()
    for remote in [*liars, dead, silent, hanging]:
        client.delete(f"remotes/remote/{remote.name}")
    console.run_job("node-mapping")
