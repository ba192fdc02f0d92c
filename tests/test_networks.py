"""Software-defined networks: listed for all clusters, and created on several of them or on none."""

import json
import os
import signal

import pytest

from tests.client import task_path
from tests.console import wait_for
from tests.simulated import Answer, break_off, hang, reply, slow

ADVICE = "to end the sdn lock of a remote by hand, run 'vxqsh delete /cluster/sdn/lock --force 1' there and then " \
         "roll back its pending changes"


@pytest.fixture(scope="module")
def clusters(console, simulation):
    clusters = {name: simulation.cluster(name) for name in ("west", "east", "north")}
    for remote in (*clusters.values(), simulation.backup_server("vault")):
        console.client().post("remotes/remote", **remote.registration())
    return clusters


@pytest.fixture(autouse=True)
def fresh(clusters):
    for cluster in clusters.values():
        cluster.networks.__init__()
        cluster.faults, cluster.task_seconds = {}, 0.5
        cluster.requests.clear()


def create_zone(client, *remotes: str) -> str:
    return client.post("sdn/zones", zone="blue", **{"vrf-vxlan": 7}, remotes=[
        {"remote": remote, "controller": "evpn1"} for remote in remotes])


def kept(clusters) -> dict[str, str]:
    """What the clusters were left with: a running zone, a change that waits, a lock."""
    return {name: " ".join(word for word, is_there in {
        "running": "blue" in cluster.networks.running["zones"], "pending": cluster.networks.is_pending,
        "locked": cluster.networks.token}.items() if is_there) for name, cluster in clusters.items()}


def test_a_zone_and_a_vnet_are_created_on_several_clusters(client, clusters):
    task = create_zone(client, "west", "east")
    assert client.end_of(task) == "OK"
    log = client.log_of(task)[:8]
    log[5:7] = sorted(log[5:7])  # all are applied at once
    assert log == [
        ADVICE, "acquiring lock for remote west", "acquiring lock for remote east",
        "successfully executed transaction on remote east", "successfully executed transaction on remote west",
        "successfully applied sdn config on remote east", "successfully applied sdn config on remote west",
        "Waiting for reload tasks to finish on all remotes, this can take awhile"]
    vnet = client.post("sdn/vnets", vnet="web", tag=8, remotes=[{"remote": "west", "zone": "blue"}])
    assert client.end_of(vnet) == "OK"
    assert "creating vnet web on remote west" in client.log_of(vnet)
    assert kept(clusters) == {"west": "running", "east": "running", "north": ""}

    zone = {"zone": "blue", "type": "evpn", "controller": "evpn1", "vrf-vxlan": 7}
    assert client.get("sdn/zones") == [zone | {"remote": "east"}, zone | {"remote": "west"}]
    for name, status in ("east", 200), ("west", 400):  # nobody is to take a silent cluster for an empty one
        clusters[name].faults["* GET cluster/sdn/zones"] = refuse("no")
        assert client.request("GET", "sdn/zones", remotes=["east", "west"]).json["status"] == status
    assert client.get("sdn/vnets", running=1) == [
        {"remote": "west", "vnet": "web", "type": "vnet", "zone": "blue", "tag": 8}]


def refuse(message: str, status: int = 500):
    return reply(b'{"success":0,"data":null,"status":%d,"message":"%s"}' % (status, message.encode()))


def cut_off_for_a_while():
    """As a reload does it with its own node: another one says so, then nobody answers."""
    faults = [refuse("no route to host", 595), break_off(), break_off()]

    async def fault(request, act):
        return await faults.pop(0)(request, act) if faults else act()
    return fault


async def end_badly(request, act):
    answer = json.loads(act().body)
    answer["data"] |= {"status": "stopped", "exitstatus": "command 'ifreload -a' failed"}
    return Answer(json.dumps(answer).encode())


NONE = {"west": "", "east": "", "north": ""}
FAILED = "running the transaction failed on at least one remote!"
UNLOCK = "could not rollback and unlock configuration for remote north - configuration needs to be manually " \
         "unlocked via 'vxqsh delete /cluster/sdn/lock --force 1'"


@pytest.mark.parametrize("faults, result, left, logged", [
    ({"POST cluster/sdn/lock": refuse("Method not implemented", 501)},
     "remote north does not support the sdn locking api, please upgrade to VXQ 9 or newer!", NONE,
     ["encountered an error when locking a remote, releasing all locks", "releasing lock for remote west",
      "releasing lock for remote east"]),
    ({"POST cluster/sdn/lock": break_off()},  # it is locked, and nobody knows the token
     "could not lock sdn configuration for remote north", NONE | {"north": "locked"}, [ADVICE, ADVICE]),
    ({"POST cluster/sdn/zones": refuse("no")}, FAILED, NONE,
     ["failed to execute transaction on remote north: api error (status = 500: no)"] + [
         f"successfully rolled back configuration for remote {name}" for name in ("east", "north", "west")]),
    ({"POST cluster/sdn/zones": break_off()}, FAILED, NONE, []),  # it has the change, but we don't know
    ({"POST cluster/sdn/zones": refuse("no"), "POST cluster/sdn/rollback": reply(b"<html>")}, FAILED,
     NONE | {"north": "locked"}, ["successfully rolled back configuration for remote north"]),
    ({"POST cluster/sdn/*s": break_off(), "POST cluster/sdn/rollback": refuse("no")}, FAILED,
     NONE | {"north": "pending locked"}, [UNLOCK, ADVICE, ADVICE]),
    ({"PUT cluster/sdn": refuse("no")}, "WARNINGS: 1",
     {"west": "running", "east": "running", "north": "pending locked"},
     ["failed to apply sdn configuration on remote north: api error (status = 500: no), not reloading",
      ADVICE, ADVICE]),
    ({"GET nodes/*/tasks/*/status": end_badly}, "failed to apply configuration on at least one remote",
     dict.fromkeys(NONE, "running"),
     ["could not reload configuration on remote north: task did not finish successfully on remote north"]),
    ({"GET nodes/*/tasks/*/status": cut_off_for_a_while()}, ("OK", "WARNINGS: 1"),  # that the node can't be reached
     dict.fromkeys(NONE, "running"), ["successfully reloaded configuration on remote north"]),
    ({"GET nodes/*/tasks/*/status": refuse("no")}, "failed to apply configuration on at least one remote",
     dict.fromkeys(NONE, "running"),
     ["could not reload configuration on remote north: api error (status = 500: no)"]),
])
def test_one_cluster_fails(client, clusters, faults, result, left, logged):
    clusters["north"].faults = {f"* {call}": fault for call, fault in faults.items()}
    task = create_zone(client, "west", "east", "north")
    assert client.end_of(task).startswith(result)
    assert kept(clusters) == left
    log = client.log_of(task)
    for line in logged:
        assert line in log, log
        log.remove(line)


def test_changes_of_others_are_left_alone(client, clusters):
    clusters["north"].networks.changed["zones"]["theirs"] = {"zone": "theirs", "type": "simple"}
    for last, result in (("north", "could not lock sdn configuration for remote north"),
                         ("south", "no such remote 'south'"), ("vault", "remote vault is not a vxq remote"),
                         ("west", "could not lock sdn configuration for remote west")):
        assert client.end_of(create_zone(client, "west", "east", last)).startswith(result)
    assert kept(clusters) == NONE | {"north": "pending"}


def test_a_task_is_given_up(client, clusters):
    clusters["west"].faults = {"* POST cluster/sdn/zones": slow(1)}
    task = create_zone(client, "west", "east")
    wait_for(lambda: clusters["west"].requested("* POST cluster/sdn/zones"))
    client.delete(task_path(task))
    assert client.end_of(task) == "task aborted"
    assert kept(clusters) == NONE

    clusters["west"].faults, clusters["west"].task_seconds = {}, 60
    task = create_zone(client, "west", "east")
    wait_for(lambda: clusters["east"].networks.running["zones"] and clusters["west"].networks.running["zones"])
    client.delete(task_path(task))
    assert client.end_of(task) == "task aborted"
    assert kept(clusters) == {"west": "running", "east": "running", "north": ""}


def test_the_console_dies_between_lock_and_apply(console, client, clusters):
    clusters["west"].faults = {"* POST cluster/sdn/zones": hang}
    task = create_zone(client, "west", "east")
    wait_for(lambda: clusters["west"].requested("* POST cluster/sdn/zones"))
    for name in "api", "priv":
        os.kill(console.pid(name), signal.SIGKILL)
        os.waitpid(console.pid(name), 0)
    console.start()
    assert kept(clusters) == {"west": "locked", "east": "pending locked", "north": ""}
    assert ADVICE in console.client().log_of(task)


def test_what_a_caller_sees_and_asks_for(console, client, clusters):
    client.post("access/users", userid="eve@zek", password="long enough")
    client.put("access/acl", **{"auth-id": "eve@zek", "path": "/resource/east", "role": "Auditor"})
    eve = console.client("eve@zek")
    controller = {"controller": "evpn1", "type": "evpn", "asn": 65000, "peers": "192.0.2.10,192.0.2.11"}
    assert eve.get("sdn/controllers") == [controller | {"remote": "east"}]
    assert eve.request("POST", "sdn/vnets", {"vnet": "web", "remotes": []}).json["status"] == 403
    client.post("access/users", userid="bob@zek", password="long enough")
    refused = console.client("bob@zek").request("GET", "sdn/controllers").json
    assert (refused["status"], refused["message"]) == (403, "user has no access to resources")

    clusters["east"].faults, clusters["north"].faults = {"* GET *": refuse("no")}, {"* GET *": hang}
    found = client.get("sdn/controllers", remotes=["east", "north", "west", "nobody", "vault"], ty="evpn", pending=0)
    assert [entry["remote"] for entry in found] == ["west"]
    [request] = clusters["west"].requested("* GET cluster/sdn/controllers")
    assert request.target.endswith("?pending=0&type=evpn")
    assert "could not fetch controllers from remote east: api error (status = 500: no)" in console.output
    for wrong in {"zone": "toolongid"}, {"zone": "a-b"}, {"vrf-vxlan": 0}, {"remotes": [{"remote": "east"}]}:
        body = {"zone": "blue", "remotes": []} | wrong
        assert client.request("POST", "sdn/zones", body).json["status"] == 400, wrong


def test_routes_of_an_evpn_network(client, clusters):
    routes = [{"ip": "10.1.0.0/24", "metric": 20, "nexthops": ["vrfbr_evpn"], "protocol": "bgp"}]
    assert client.get("vxq/remotes/east/nodes/node1/sdn/zones/blue/ip-vrf") == routes
    assert client.get("nodes/node1/sdn/zones/blue/ip-vrf", remote="east") == routes
    assert client.request("GET", "nodes/node1/sdn/zones/blue/ip-vrf").json["status"] == 400
    clusters["east"].faults = {"* GET *": refuse("no", 501)}
    answer = client.request("GET", "vxq/remotes/east/nodes/node1/sdn/vnets/web/mac-vrf").json
    assert answer["message"] == \
        "remote east does not support the vnet mac-vrf API call, please upgrade to the newest version!"
