"""Backup servers, seen through the console."""

import json
from urllib.parse import quote

import pytest

from tests.simulated import reply
from tests.simulated.remote import Task

ROOT = "dqz/remotes/vault"


@pytest.fixture(scope="module")
def vault(console, simulation):
    vault = simulation.backup_server("vault")
    for remote in vault, simulation.cluster("east"):
        console.client().post("remotes/remote", **remote.registration())
    return vault


def read_records(client) -> list[dict]:
    answer = client.request("GET", f"{ROOT}/datastore/store1/snapshots", headers={"Accept": "application/json-seq"})
    return [json.loads(record) for record in answer.body.decode().split("\x1e")[1:]]


def test_a_server_and_its_datastores_are_shown(console, vault):
    client = console.client()
    assert client.get("dqz/remotes") == [{"remote": "vault"}]
    assert client.get(f"{ROOT}/status") == vault.node_status({})
    assert client.get(f"{ROOT}/datastore") == [{"name": "store1", "path": "/store1"},
                                               {"name": "store2", "path": "/store2"}]
    assert client.get(f"{ROOT}/datastore/store1/namespaces", parent="offsite") == [{"ns": "offsite"}]
    for path, message in (("north/status", "no such node 'north'"), ("east/status", "remote east is not a dqz remote"),
                          ("vault/datastore/store1/namespaces?parent=a/b/c/d/e/f/g/h", "expected valid backup namespace"),
                          ("vault/datastore/store1/snapshots?ns=none", "no such namespace 'none'")):
        assert message in client.request("GET", f"dqz/remotes/{path}").json["message"]


def test_every_call_uses_all_addresses(console, simulation):
    server, client = simulation.backup_server("doubled", nodes=2), console.client()
    client.post("remotes/remote", **server.registration())
    server.nodes[0].refuse()
    assert client.get("dqz/remotes/doubled/status") == server.node_status({})
    assert client.get("dqz/remotes/doubled/datastore/store1/snapshots") == server.datastores["store1"][""]


def test_snapshots_come_one_by_one(console, vault):
    client, snapshots = console.client(), vault.datastores["store1"][""]
    assert client.get(f"{ROOT}/datastore/store1/snapshots", ns="") == snapshots
    assert read_records(client) == [{"data": snapshot} for snapshot in snapshots]

    records = [{"data": snapshots[0]}, {"error": {"lost": 1}}, {"data": snapshots[1]}, {"data": 1}]
    body = "".join(f"\x1e{json.dumps(record)}\n" for record in records).encode()
    vault.faults = {"* GET */snapshots": reply(body, content_type="application/json-seq")}
    *good, bad = read_records(client)
    assert good == records[:3] and bad["error"].startswith('bad json in record element: {"data": 1}')
    assert client.request("GET", f"{ROOT}/datastore/store1/snapshots").json["message"] == '{"lost":1}'
    vault.faults = {}


def test_tasks_are_watched_and_stopped(console, vault):
    client = console.client()
    vault.tasks.append(Task(vault, "localhost", "garbage_collection", "store1", "root@pam"))
    [listed] = client.get(f"{ROOT}/tasks")
    task = f"{ROOT}/tasks/{quote(listed['upid'], safe='')}"
    assert listed["worker_type"] == "garbage_collection" and client.get(f"{task}/status")["status"] == "running"
    vault.faults = {"* GET */log": reply(b'{"success":1,"data":[{"n":1,"t":"x"}],"total":7}')}
    answer = client.request("GET", f"{task}/log", limit=0).json
    assert (answer["data"], answer["total"]) == ([{"n": 1, "t": "x"}], 7)
    assert vault.requested("* GET */log")[-1].target.endswith("?limit=0")
    vault.faults = {}
    assert client.delete(task) is None
    assert client.get(f"{task}/status", wait=1)["exitstatus"] == "interrupted by signal"
    on_cluster = "vault!UPID:node1:0000000A:00001000:5F5E1000:qmstart:100:root@pam:"
    for upid, message in (("east!" + listed["upid"], "does not match remote in upid"),
                          (on_cluster, "belong to a dqz remote"),
                          ("dqz:vault!../../../access/users/root@pam/token/fleet", "unable to parse UPID")):
        assert message in client.request("GET", f"{ROOT}/tasks/{quote(upid, safe='')}/status").json["message"]
