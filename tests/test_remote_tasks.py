"""The tasks of all remotes in one list: followed, fetched, and remembered when the remotes are gone."""

import re
import shutil
import time
from pathlib import Path

import pytest

from tests.console import CACHE, CONFIG, SANITIZED, wait_for
from tests.simulated import reply
from tests.simulated.remote import Task


@pytest.fixture(scope="module")
def east(console, simulation):
    east = simulation.cluster("east", nodes=3, guests=9)
    console.client().post("remotes/remote", **east.registration())
    return east


@pytest.fixture(scope="module")
def vault(console, simulation):
    vault = simulation.backup_server("vault")
    console.client().post("remotes/remote", **vault.registration())
    return vault


def refresh(client, **parameters) -> str:
    """Brings in what has ended, and returns how that went."""
    return client.end_of(client.post("remotes/tasks/refresh", **parameters))


def listed(client, **filters) -> dict[str, str | None]:
    """How the tasks ended, by their identifiers; None while they run. Each may be there only once."""
    tasks = client.get("remotes/tasks/list", limit=0, **filters)
    found = {task["upid"]: task.get("status") for task in tasks}
    assert len(found) == len(tasks)
    return found


def run_task(remote, node: str, kind: str, later: int = 0) -> Task:
    """A task that others have started on the remote, and that runs until the test ends it."""
    task = Task(remote, node, kind, "100", "root@pam")
    task.starttime = int(time.time()) + later
    task.upid = remote.upid(task)
    remote.tasks.append(task)
    return task


def test_a_started_task_is_listed_until_long_after_its_end(console, east):
    client = console.client()
    east.guests[100]["status"] = "stopped"
    upid = client.post("vxq/remotes/east/qemu/100/start")
    assert listed(client, running=1) == {upid: None}
    wait_for(lambda: listed(client)[upid] == "OK", 25)  # without being asked to
    assert listed(client, running=1) == {}
    entry = next(task for task in client.get("remotes/tasks/list", typefilter="qmstart") if task["upid"] == upid)
    assert (entry["node"], entry["worker_type"], entry["worker_id"]) == (east.guests[100]["node"], "qmstart", None)


def test_tasks_are_followed_though_their_archives_cannot_be_kept(console, east):
    stuck = CACHE / "remote-tasks/archive.1"  # the oldest of too many, and no file
    (stuck / "kept").mkdir(parents=True)
    console.stop()
    console.start()
    client = console.client()
    east.guests[102]["status"] = "stopped"
    upid = client.post("vxq/remotes/east/qemu/102/start")
    wait_for(lambda: listed(client)[upid] == "OK", 25)
    with pytest.raises(AssertionError, match="remote-tasks/archive.1"):
        console.run_job("remote-task-archives")
    shutil.rmtree(stuck)
    console.run_job("remote-task-archives")


def test_an_ended_task_stays_until_its_node_lists_the_end(console, simulation, east):
    client = console.client()
    silent = simulation.cluster("silent")  # must not hold up the others
    client.post("remotes/remote", **silent.registration())
    for remote in silent, east:
        remote.guests[101]["status"] = "stopped"
        upid = client.post(f"vxq/remotes/{remote.name}/qemu/101/start")
    silent.nodes[0].freeze()
    wait_for(lambda: east.tasks[-1].endtime)
    east.faults = {"* GET nodes/*/tasks": reply([])}
    console.run_job("remote-tasks")
    assert listed(client)[upid] is None
    east.faults = {}
    console.run_job("remote-tasks")
    assert listed(client)[upid] == "OK"
    silent.nodes[0].refuse()
    client.delete("remotes/remote/silent")
    console.run_job("remote-tasks")
    assert listed(client, running=1) == {}


def test_long_tasks_are_not_lost_behind_short_ones(console, east, vault):
    client = console.client()
    for remote, name in (east, "vxq:east"), (vault, "dqz:vault"):
        long, short = run_task(remote, "node1", "move"), run_task(remote, "node1", "moveshort", later=1)
        short.end("WARNINGS: 2")
        console.run_job("remote-task-lists")
        assert listed(client)[f"{name}!{short.upid}"] == "WARNINGS: 2"
        long.end("out of memory")
        assert refresh(client, remotes=[remote.name]) == "OK"
        assert listed(client, errors=1, typefilter="move")[f"{name}!{long.upid}"] == "out of memory"
    first = vault.requested("* GET nodes/localhost/tasks")[0]
    assert time.time() - int(first.parameters["since"]) == pytest.approx(7 * 86400, abs=3600)
    assert client.get("remotes/tasks/statistics", typefilter="short")["by-type"] == {
        "moveshort": {"ok": 0, "warning": 2, "error": 0, "unknown": 0}}
    assert client.get("remotes/tasks/statistics", typefilter="move", limit=0)["by-remote"]["vault"] == {
        "ok": 0, "warning": 1, "error": 1, "unknown": 0}


def test_no_task_is_lost_among_thousands(console, east):
    client = console.client()
    first = run_task(east, "node3", "first")
    for _ in range(5000):
        run_task(east, "node3", "many").end()
    first.end("disk full")
    assert refresh(client) == "OK"
    assert listed(client, typefilter="first") == {f"vxq:east!{first.upid}": "disk full"}
    assert len(listed(client, typefilter="many")) == 5000
    del east.tasks[-5001:]


def test_broken_remotes_take_nothing_from_the_others(console, east, vault):
    client = console.client()
    before = listed(client)
    good, bad = run_task(vault, "node1", "prune", later=2), run_task(east, "node2", "lost", later=2)
    good.end("e" * 10_000)
    bad.end()
    east.faults = {"* GET nodes/node2/tasks": reply([{"upid": 7, "starttime": "soon"}])}
    assert refresh(client) == refresh(client) == "WARNINGS: 1"
    assert listed(client).keys() - before.keys() == {f"dqz:vault!{good.upid}"}
    assert listed(client)[f"dqz:vault!{good.upid}"] == "e" * 500
    east.faults = {}
    assert refresh(client) == "OK"
    assert listed(client).keys() - before.keys() == {f"dqz:vault!{good.upid}", f"vxq:east!{bad.upid}"}


def test_everybody_sees_the_tasks_of_his_remotes(console, east, vault):
    for name, text in (("user.cfg", "user: eve@pam\n"), ("acl.cfg", "acl:1:/resource/vault:eve@pam:Auditor\n")):
        path = CONFIG / "access" / name
        path.write_text(text)
        shutil.chown(path, "root", "www-data")
    client, eve = console.client(), console.client("eve@pam")
    for remote in east, vault:
        run_task(remote, "node1", "prune").end()
    assert refresh(client) == "OK"
    assert {upid.split("!")[0] for upid in listed(eve)} == {"dqz:vault"}
    assert listed(client, remote="vault") == listed(eve) and listed(eve, remote="east") == {}
    for body, expected in ({}, (403, "user has no access to resources")), \
            ({"remotes": ["vault"]}, (403, "user has no access to this remote")):
        answer = eve.request("POST", "remotes/tasks/refresh", body).json
        assert (answer["status"], answer["message"]) == expected
    assert client.request("POST", "remotes/tasks/refresh", {"remotes": ["north"]}).json["status"] == 404


@pytest.mark.skipif(SANITIZED, reason="the sanitizers keep memory")
def test_a_cluster_that_invents_nodes_and_tasks_fills_no_memory(console, simulation):
    liar = simulation.cluster("liar")
    console.client().post("remotes/remote", **liar.registration())
    tasks = [{"upid": f"UPID:n:{number:08X}:00001000:5F5E1000:qmstart:{'1' * 400}:root@pam:", "node": "n", "pid": 1,
              "pstart": 1, "starttime": int(time.time()), "type": "qmstart", "id": "1", "user": "root@pam",
              "endtime": int(time.time()), "status": "x" * 500} for number in range(5000)]
    liar.faults = {"* GET nodes": reply([{"node": f"n{number}", "status": "online"} for number in range(300)]),
                   "* GET */tasks*": reply(tasks)}
    refresh(console.client())
    most = re.search(r"VmHWM:\s*(\d+) kB", Path(f"/proc/{console.pid('api')}/status").read_text())
    assert int(most[1]) < 700_000
    console.client().delete("remotes/remote/liar")
