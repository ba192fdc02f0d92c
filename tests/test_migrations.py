"""Guests that move to another node, and to another cluster."""

import json
import shutil
from urllib.parse import quote

import pytest

from tests.console import CONFIG, STATE, wait_for
from tests.simulated import Answer, act_then_hang

TO_WEST = {"target": "west", "target-storage": ["local:fast"], "target-bridge": ["vmbr0:vmbr1"]}


@pytest.fixture(scope="module")
def clusters(console, simulation):
    clusters = simulation.cluster("east", nodes=2, guests=8), simulation.cluster("west", nodes=2, guests=0)
    for remote in *clusters, simulation.backup_server("vault"):
        console.client().post("remotes/remote", **remote.registration())
    clusters[0].task_seconds = 60  # the tests end the tasks themselves
    return clusters


@pytest.fixture
def east(clusters):
    yield clusters[0]
    clusters[0].faults.clear()


def sent(cluster, pattern: str) -> dict:
    return json.loads(cluster.requested(pattern)[-1].body)


def outcome(client, path: str, body: dict):
    answer = client.request("POST", f"vxq/remotes/{path}", body).json
    return answer["data"] if answer["success"] else (answer["status"], answer["message"])


def status(client, upid: str) -> dict:
    return client.get(f"vxq/remotes/east/tasks/{quote(upid, safe='')}/status")


def test_a_guest_moves_to_another_node(client, east):
    report = client.get("vxq/remotes/east/qemu/100/migrate", target="node2")
    assert report["running"] is True and report["allowed_nodes"] == ["node2"] and "dependent-ha-resources" not in report
    for vmid, kind, options, expected in (
            (100, "qemu", {"bwlimit": 1000, "migration-type": "insecure", "migration-network": "10.0.0.0/8",
                           "target-storage": ["local:fast", "a:b"], "with-local-disks": False},
             {"bwlimit": 1000, "migration_type": "insecure", "migration_network": "10.0.0.0/8",
              "targetstorage": ["local:fast", "a:b"], "with-local-disks": False}),
            (103, "lxc", {"bwlimit": 1000, "restart": True, "timeout": 5, "target-storage": ["local:fast"]},
             {"bwlimit": 1000.0, "restart": True, "timeout": 5, "target-storage": ["local:fast"]})):
        here = east.guests[vmid]["node"]
        there = {"node1": "node2", "node2": "node1"}[here]
        path = f"vxq/remotes/east/{kind}/{vmid}/migrate"
        upid = client.post(path, target=there, **options)
        assert sent(east, f"* POST nodes/{here}/{kind}/{vmid}/migrate") == expected | {"target": there}
        assert upid in [task["upid"] for task in client.get("remotes/tasks/list", running=1)]
        east.tasks[-1].end()
        assert status(client, upid)["exitstatus"] == "OK" and east.guests[vmid]["node"] == there
        assert client.request("POST", path, {"target": there}).json["message"] == "refusing migration to the same node"


def test_a_guest_moves_to_another_cluster(console, client, clusters):
    east, west = clusters
    secret = next(iter(west.tokens.values()))
    upid = client.post("vxq/remotes/east/qemu/101/remote-migrate", **TO_WEST, **{"target-vmid": 500, "delete": True})
    node = west.nodes[0]
    token = f"VXQAPIToken=root@pam!fleet={secret}"
    assert sent(east, "* POST */remote_migrate") == {
        "delete": True, "online": False, "target-bridge": ["vmbr0:vmbr1"], "target-storage": ["local:fast"],
        "target-vmid": 500,
        "target-endpoint": f"host={node.host},port=8006,apitoken={token},fingerprint={node.certificate.fingerprint}"}
    config = east.configs[101]
    east.tasks[-1].end()
    assert status(client, upid)["exitstatus"] == "OK"
    assert client.get("vxq/remotes/west/qemu/500/config", state="active")["name"] == config["name"]
    assert 101 not in east.guests

    node.refuse()
    console.run_job("node-mapping")
    wait_for(lambda: f"node {node.host} of remote 'west' can't be reached" in console.output)
    client.post("vxq/remotes/east/qemu/102/remote-migrate", **TO_WEST)
    node.serve()
    request = sent(east, "* POST */qemu/102/remote_migrate")
    assert request["target-endpoint"].startswith(f"host={west.nodes[1].host},") and request["delete"] is False
    east.tasks[-1].end("the target broke off")

    upid = client.post("vxq/remotes/east/lxc/107/remote-migrate", **TO_WEST, **{"target-endpoint": west.nodes[1].host})
    assert f"host={west.nodes[1].host}," in sent(east, "* POST */lxc/107/remote_migrate")["target-endpoint"]
    east.tasks[-1].end("the target broke off")
    assert status(client, upid)["exitstatus"] == "the target broke off"
    assert 107 in east.guests and 107 not in west.guests
    assert secret not in console.output


@pytest.mark.parametrize("path, changes, expected", [
    ("east/qemu/100", {"target": "east"}, (400, "source and destination clusters must be different")),
    ("east/qemu/100", {"target": "north"}, (404, "no such remote 'north'")),
    ("north/qemu/100", {"target": "vault"}, (400, "remote vault is not a vxq remote")),
    ("east/qemu/99", {}, (404, "no such vmid")),
    ("east/qemu/100", {"target-endpoint": "node1"}, (400, "node1 not configured for target cluster")),
])
def test_what_never_reaches_the_source(client, east, path, changes, expected):
    east.requests.clear()
    assert outcome(client, f"{path}/remote-migrate", TO_WEST | changes) == expected
    assert not east.requested("* POST *")


def test_the_secret_of_the_target_is_never_shown(console, client, east):
    """Each of these clusters repeats what it was told, in another way."""
    def quoting(make):
        async def fault(request, act):
            return make(json.loads(request.body)["target-endpoint"])
        return fault

    refusal = lambda text: {"success": 0, "message": f"can't reach {text}", "errors": {"target-endpoint": text}}
    told = lambda data, **options: Answer(json.dumps(data).encode(), **options)
    for make in (lambda text: told(refusal(text)),
                 lambda text: told(refusal(quote(text, safe="")), status=500),
                 lambda text: told({"success": 1, "data": text}),
                 lambda text: Answer(b"x" * 1890 + text.encode(), 500, "text/plain"),
                 lambda text: Answer(b"{}", content_type=text)):
        (STATE / "told-secrets.json").unlink(missing_ok=True)  # each tells the first secret that it gets
        east.faults["* POST */remote_migrate"] = quoting(make)
        status, message = outcome(client, "east/qemu/100/remote-migrate", TO_WEST)
        assert status >= 400
        assert "5ec4e7" not in message + console.output, message
    assert "***" in message


def test_no_task_shows_the_secret_of_the_target(console, client, east):
    upid = client.post("vxq/remotes/east/qemu/100/remote-migrate", **TO_WEST)
    task, endpoint = east.tasks[-1], sent(east, "* POST */remote_migrate")["target-endpoint"]
    secret = endpoint.partition("=root@pam!fleet=")[2].partition(",")[0]
    task.log += [f"connecting to {endpoint}", f"by {secret}."]
    task.end(f"can't reach {endpoint}")
    path = f"vxq/remotes/east/tasks/{quote(upid, safe='')}"
    shown = [status(client, upid)["exitstatus"], client.get(f"{path}/log")[1]["t"],
             client.get("vxq/remotes/east/tasks", node=task.node)[0]["status"]]
    assert all(endpoint.partition("=root@pam")[0] in text and "=***" in text for text in shown), shown
    assert client.get(f"{path}/log")[2]["t"] == "by ***."
    assert secret not in (STATE / "told-remotes.json").read_text()

    client.post("remotes/remote", **east.registration() | {"id": "twin"})  # the same cluster under another name
    assert client.get(f"{path.replace('east', 'twin')}/log")[2]["t"] == "by ***."
    client.delete("remotes/remote/twin")


def test_a_lost_answer_starts_no_second_migration(console, east):
    east.faults["* POST */remote_migrate"] = act_then_hang
    east.requests.clear()
    impatient = console.client(timeout=1)
    with pytest.raises(TimeoutError):
        impatient.post("vxq/remotes/east/qemu/104/remote-migrate", **TO_WEST)
    assert len(east.requested("* POST */remote_migrate")) == 1


def test_rights_are_needed_on_both_sides(console, clusters):
    """Eve may do everything on one cluster, and to one guest of the other."""
    entries = "".join(f"acl:1:/resource/{place}:eve@pam:Administrator\n" for place in ("east", "west/guest/700"))
    for name, text in ("user.cfg", "user: eve@pam\n"), ("acl.cfg", entries):
        path = CONFIG / "access" / name
        path.write_text(text)
        shutil.chown(path, "root", "www-data")
    eve = console.client("eve@pam")
    for changes in {}, {"target": "north"}, {"target-vmid": 701}:
        assert outcome(eve, "east/qemu/105/remote-migrate", TO_WEST | changes) == \
            (403, "missing PRIV_RESOURCE_MIGRATE on target remote+vmid")
    assert outcome(eve, "east/qemu/105/remote-migrate", TO_WEST | {"target-vmid": 700}).startswith("vxq:east!")
