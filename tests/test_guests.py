"""Guests of the hypervisor clusters, their nodes and their tasks, seen and acted on through the console."""

import asyncio
import re
import shutil
from concurrent.futures import ThreadPoolExecutor
from threading import Timer
from urllib.parse import quote

import pytest

from tests.console import CONFIG, wait_for
from tests.simulated import reply, slow

WATCHING = re.compile("GET (version|cluster/(status|ceph/status|metrics/export)|nodes/[^/]+/tasks[/?])")
UPID = "UPID:node1:0000000A:00001000:5F5E1000:qmstart:100:root@pam:"


@pytest.fixture(scope="module")
def east(console, simulation):
    """One of the clusters that the console manages. Beside it there are one that is dead and a backup server."""
    east, west, vault = simulation.cluster("east", nodes=3, guests=9), simulation.cluster("west"), \
        simulation.backup_server("vault")
    for remote in (east, west, vault):
        console.client().post("remotes/remote", **remote.registration())
    west.nodes[0].refuse()
    east.task_seconds = 60  # longer than any test: they end the tasks themselves
    return east


@pytest.fixture
def client(client, east):
    return client


def outcome(client, method: str, path: str, body=None, **query):
    """What succeeded, or why it did not."""
    answer = client.request(method, f"vxq/remotes/{path}", body, **query).json
    return answer["data"] if answer["success"] else (answer["status"], answer["message"])


def assert_requests(east, call, *expected: str) -> None:
    """A call leads to these requests to the cluster, beside those with which the console watches nodes and tasks."""
    east.requests.clear()
    call()
    requests = [f"{request.method} {request.target.removeprefix('/api2/extjs/')} {request.body.decode()}".rstrip()
                for request in east.requests]
    assert sorted(request for request in requests if not WATCHING.match(request)) == sorted(expected)


@pytest.mark.parametrize("vmid, kind, prefix", [(104, "qemu", "qm"), (107, "lxc", "ct")])
def test_a_guest_is_started_and_stopped_and_its_tasks_are_watched(client, east, vmid, kind, prefix):
    guest = east.guests[vmid]
    guest["status"] = "stopped"
    for action, status in ("start", "running"), ("shutdown", "stopped"):
        upid = client.post(f"vxq/remotes/east/{kind}/{vmid}/{action}")
        assert upid.startswith(f"vxq:east!UPID:{guest['node']}:")
        followed = upid in [task["upid"] for task in client.get("remotes/tasks/list", running=1)]
        assert followed == (action == "start" or kind == "lxc")
        task = f"vxq/remotes/east/tasks/{quote(upid, safe='')}"
        assert client.get(f"{task}/status")["status"] == "running"
        Timer(0.1, east.tasks[-1].end).start()
        assert client.get(f"{task}/status", wait=1)["exitstatus"] == "OK"
        assert guest["status"] == status
        lines = [{"n": 1, "t": f"starting {prefix}{action} {vmid}"}, {"n": 2, "t": "TASK OK"}]
        assert client.get(f"{task}/log") == lines
        assert client.get(f"{task}/log", start=1) == lines[1:]
        assert upid.endswith(client.get("vxq/remotes/east/tasks", node=guest["node"])[0]["upid"])


def test_a_task_is_stopped(client, east):
    upid = client.post("vxq/remotes/east/qemu/100/stop")
    task = f"vxq/remotes/east/tasks/{quote(upid, safe='')}"
    assert client.delete(task) is None
    assert client.get(f"{task}/status")["exitstatus"] == "interrupted by signal"
    assert east.guests[100]["status"] == "running"
    east.faults["* GET */log"] = reply(b'{"success":1,"data":[],"total":7}')
    answer = client.request("GET", f"{task}/log").json
    assert (answer["data"], answer["total"]) == ([], 7)
    east.faults.clear()


def test_whoever_has_one_guest_sees_it_and_its_tasks(console, client, east):
    client.post("access/users", userid="ben@zek")
    client.put("access/acl", **{"auth-id": "ben@zek", "path": "/resource/east/guest/104", "role": "Administrator"})
    ben = console.client("ben@zek")
    for vmid in 104, 105:
        east.guests[vmid]["status"] = "stopped"
    own, other = ben.post("vxq/remotes/east/qemu/104/start"), client.post("vxq/remotes/east/qemu/105/start")
    assert [guest["vmid"] for guest in ben.get("vxq/remotes/east/qemu")] == [104]
    assert {task["id"] for task in ben.get("vxq/remotes/east/tasks")} == {"104"}
    assert own in [task["upid"] for task in ben.get("remotes/tasks/list", limit=0)]
    assert other not in [task["upid"] for task in ben.get("remotes/tasks/list", limit=0)]
    for part in "status", "log":
        assert ben.get(f"vxq/remotes/east/tasks/{quote(own, safe='')}/{part}")
        assert ben.refusal("GET", f"vxq/remotes/east/tasks/{quote(other, safe='')}/{part}").startswith("403")
    assert ben.request("DELETE", f"/api2/json/vxq/remotes/east/tasks/{quote(own, safe='')}").status == 403
    assert ben.refusal("GET", "vxq/remotes/west/qemu") == "403 user has no access to resource list"
    client.delete("access/users/ben@zek")


def test_the_cluster_gets_no_more_requests_than_needed(console, client, east):
    console.run_job("remote-tasks")  # after tasks have ended, the console lists them
    start = lambda **body: client.request("POST", "vxq/remotes/east/qemu/105/start", body)
    assert_requests(east, start, "GET cluster/resources?type=vm", "POST nodes/node3/qemu/105/status/start {}")
    for kind, actions in ("qemu", "start resume shutdown stop"), ("lxc", "start shutdown stop"):
        for action in actions.split():
            act = lambda: client.request("POST", f"vxq/remotes/east/{kind}/105/{action}", {"node": "node1"})
            assert_requests(east, act, f"POST nodes/node1/{kind}/105/status/{action} {{}}")
    for kind in "qemu", "lxc", "tasks":
        get = lambda **query: client.get(f"vxq/remotes/east/{kind}", **query)
        assert_requests(east, get, "GET nodes", *(f"GET nodes/node{at}/{kind}" for at in (1, 2, 3)))
        assert_requests(east, lambda: get(node="node2"), f"GET nodes/node2/{kind}")
    storages = lambda: client.get("vxq/remotes/east/nodes/node1/storage", content=["iso", "backup"], enabled=0)
    assert_requests(east, storages, "GET nodes/node1/storage?content=iso%00backup&enabled=0")


def test_a_stop_does_not_wait_for_tasks(console, client, east):
    task = f"vxq/remotes/east/tasks/{quote(client.post('vxq/remotes/east/qemu/100/stop'), safe='')}"
    with ThreadPoolExecutor() as threads:
        east.requests.clear()
        waiting = threads.submit(console.client().get, f"{task}/status", wait=1)
        wait_for(lambda: east.requests)
        client.close()  # the daemon would wait for it
        console.stop()
        assert waiting.result()["status"] == "running"
    console.start()


def test_all_who_ask_at_once_share_one_list(console, east):
    east.faults["* GET cluster/resources"] = slow(0.5)
    east.requests.clear()
    with ThreadPoolExecutor(20) as threads:
        names = list(threads.map(lambda vmid: console.client().get(
            f"vxq/remotes/east/qemu/{vmid}/config", state="active")["name"], [100, 101, 102, 104] * 5))
    assert names == ["east-100", "east-101", "east-102", "east-104"] * 5
    assert len([request for request in east.requests if "type=vm" in request.target]) < 5
    east.faults.clear()


def test_guests_are_listed_node_by_node(console, client, east):
    for kind in "qemu", "lxc":
        listed = client.get(f"vxq/remotes/east/{kind}")
        expected = sorted((guest for guest in east.guests.values() if guest["type"] == kind),
                          key=lambda guest: (guest["node"], guest["vmid"]))
        assert [guest["vmid"] for guest in listed] == [guest["vmid"] for guest in expected]
        assert [guest["status"] for guest in listed] == [guest["status"] for guest in expected]
    east.faults["* GET nodes"] = reply([
        {"node": f"node{at}", "status": status} for at, status in enumerate(("online", "online", "offline"), 1)])
    east.faults["* GET nodes/node2/qemu"] = reply(b'{"success":0,"status":595,"message":"no route to host"}')
    east.requests.clear()
    assert {east.guests[guest["vmid"]]["node"] for guest in client.get("vxq/remotes/east/qemu")} == {"node1"}
    assert not east.requested("* GET nodes/node3/*")
    east.faults["* GET nodes/node2/qemu"] = reply([{"vmid": "one", "status": 7}])
    status, message = outcome(client, "GET", "east/qemu")
    assert status == 400 and message.startswith("node 'node2' of remote 'east': api returned unexpected data")
    east.faults.clear()


def test_a_guest_is_configured_as_the_cluster_says(console, client, east):
    east.configs[100] |= {"net10": "virtio,bridge=vmbr1", "numa": "1", "numa_array0": "cpus=0", "ostype": "win99",
                          "future": {"deep": [1]}, "balloon": "512"}
    east.pending_configs[100] = {"memory": "4096", "numa": None}
    read = lambda path, **query: client.get(f"vxq/remotes/east/{path}", **query)
    running = read("qemu/100/config", state="active")
    assert running == {name: value for name, value in east.configs[100].items() if name != "future"} | \
        {"numa": True, "balloon": 512}
    assert read("qemu/100/config", state="pending") == {name: value for name, value in running.items()
                                                        if name != "numa"} | {"memory": "4096"}
    pending = {entry["key"]: entry for entry in read("qemu/100/pending")}
    assert pending["memory"] == {"key": "memory", "value": "2048", "pending": "4096"}
    assert pending["numa"] == {"key": "numa", "value": "1", "delete": 1}
    assert read("lxc/103/config", state="active")["rootfs"] == east.configs[103]["rootfs"]
    assert read("lxc/103/pending")[0] == {"key": "arch", "value": "amd64"}
    assert read("qemu/100/status")["ha"] == read("lxc/103/status")["ha"] == {"managed": 0}
    assert client.request("GET", "vxq/remotes/east/qemu/100/config").json["errors"].keys() == {"state"}

    east.configs[101]["cipassword"] = [314159265]  # a text everywhere else
    assert outcome(client, "GET", "east/qemu/101/config?state=active")[0] == 400
    assert "near `cipassword`" in console.output and "314159265" not in console.output


@pytest.mark.parametrize("vmid, kind, extra", [(104, "qemu", {"vmstate": False}), (107, "lxc", {})])
def test_a_snapshot_is_made_described_rolled_back_and_deleted(client, east, vmid, kind, extra):
    snapshots = f"vxq/remotes/east/{kind}/{vmid}/snapshot"

    def finish(upid: str) -> None:
        assert upid in [task["upid"] for task in client.get("remotes/tasks/list", running=1)]
        east.tasks[-1].end()

    finish(client.post(snapshots, snapname="before-update", description="a\nb", **extra))
    made, current = client.get(snapshots)
    assert made == {"name": "before-update", "description": "a\nb", "snaptime": made["snaptime"]} | extra
    assert current == {"name": "current", "description": "You are here!"}
    assert client.put(f"{snapshots}/before-update/config", description="") is None
    assert client.get(snapshots)[0]["description"] == ""
    east.configs[vmid]["cores"] = 99
    finish(client.post(f"{snapshots}/before-update/rollback", start=False))
    assert east.configs[vmid]["cores"] != 99
    finish(client.delete(f"{snapshots}/before-update"))
    assert client.get(snapshots) == [current]
    for name, message in ("none", "snapshot 'none' does not exist"), ("-x", "parameter verification failed"):
        assert message in client.request("DELETE", f"{snapshots}/{name}").json["message"]


def test_the_cluster_is_shown_as_it_tells(client, east):
    get = lambda path, **query: client.get(f"vxq/remotes/east/{path}", **query)
    assert [node["node"] for node in get("nodes")] == ["node1", "node2", "node3"]
    assert get("nodes/node1/status")["wait"] == 0.01  # a member that the console has no use for
    assert get("nodes/node1/storage/local/status")["used"] == get("nodes/node1/storage")[0]["used"]
    assert get("options") == east.options
    assert get("cluster-nextid") == 109
    local = lambda **query: next(node["name"] for node in get("cluster-status", **query) if node.get("local"))
    assert local() == "node1"
    assert local(**{"target-endpoint": east.nodes[2].host}) == "node3"
    kinds = [resource["type"] for resource in get("resources")]
    assert {kind: kinds.count(kind) for kind in kinds} == {"node": 3, "qemu": 7, "lxc": 2, "storage": 3}
    assert get("resources", kind="sdn") == []


@pytest.mark.parametrize("method, path, status, message", [
    ("GET", "north/nodes", 404, "no such remote 'north'"),
    ("GET", "vault/nodes", 400, "remote vault is not a vxq remote"),
    ("GET", "west/nodes", 400, "connection failed: "),
    ("GET", "east/cluster-status?target-endpoint=127.0.0.1", 400, "127.0.0.1 not configured for remote"),
    ("POST", "east/qemu/99/start", 404, "no such vmid"),
    ("GET", "east/nodes/node1/network?interface-type=warp", 400, "parameter verification failed"),
    ("POST", "north/qemu/4294967296/start", 400, "invalid value: integer `4294967296`, expected u32"),
    ("GET", f"east/tasks/north!{UPID}/status", 400, "remote 'east' does not match remote in upid ('north')"),
    ("GET", f"north/tasks/dqz:north!{UPID}/status", 400, "upid does not belong to a vxq remote"),
])
def test_what_is_refused(client, method, path, status, message):
    found = outcome(client, method, path)
    assert found[0] == status and found[1].startswith(message)


def test_rights_end_at_a_remote_and_at_a_guest(console, east):
    """Eve may do everything on one cluster, but only look at one of its guests, however its number is written."""
    for name, text in (("user.cfg", "user: eve@pam\n"),
                       ("acl.cfg", "acl:1:/resource/east:eve@pam:Administrator\n"
                                   "acl:1:/resource/east/guest/101:eve@pam:Auditor\n")):
        path = CONFIG / "access" / name
        path.write_text(text)
        shutil.chown(path, "root", "www-data")
    eve = console.client("eve@pam")
    denied = 403, "permission check failed"
    assert outcome(eve, "GET", "west/nodes") == denied
    assert len(outcome(eve, "GET", "east/qemu")) == 7
    assert outcome(eve, "POST", "east/qemu/100/stop").startswith("vxq:east!")
    assert {outcome(eve, "POST", f"east/qemu/{vmid}/stop") for vmid in ("101", "0101", "+101", "%31%30%31")} == {denied}


def test_a_change_finds_its_guest_though_who_only_looks_has_given_up(client, console, simulation):
    busy = simulation.cluster("busy", nodes=2)
    client.post("remotes/remote", **busy.registration())
    busy.faults["* GET *"] = slow(12)
    with ThreadPoolExecutor() as pool:
        look = pool.submit(outcome, console.client(timeout=30), "GET", "busy/qemu/100/status")
        wait_for(lambda: busy.requested("* GET cluster/resources*"))
        stop = pool.submit(outcome, console.client(timeout=30), "POST", "busy/qemu/100/stop", {})
        move = pool.submit(outcome, console.client(timeout=30), "POST", "busy/qemu/100/migrate", {"target": "node2"})
        assert look.result() == (400, "the remote doesn't answer")
        assert "qmstop:100" in stop.result() and "qmmigrate:100" in move.result()
    busy.faults.clear()


def test_a_guest_that_has_moved_is_found_though_others_wait_for_an_older_list(client, console, simulation):
    large = simulation.cluster("large", nodes=2)
    client.post("remotes/remote", **large.registration())

    async def take_long(request, act):
        answer = act()
        await asyncio.sleep(3)
        return answer

    task = client.post("vxq/remotes/large/qemu/100/migrate", target="node2", node="node1")
    large.faults["* GET cluster/resources"] = take_long
    with ThreadPoolExecutor() as pool:
        other = pool.submit(outcome, console.client(), "POST", "large/qemu/101/stop", {})
        wait_for(lambda: large.requested("* GET cluster/resources"))
        assert client.get(f"vxq/remotes/large/tasks/{quote(task, safe='')}/status", wait=1)["exitstatus"] == "OK"
        assert "node2" in outcome(client, "POST", "large/qemu/100/stop", {})
        assert "qmstop:101" in other.result()
    client.delete("remotes/remote/large")
