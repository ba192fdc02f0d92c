"""The simulated remotes themselves: what every other test relies on."""

import http.client
from urllib.parse import quote

import pytest

from tests.client import Client
from tests.console import wait_for
from tests.simulated import act_then_hang, break_off, hang, reply


def connect(remote, node: int = 0, **options) -> Client:
    """A client with the remote's API token."""
    token, secret = next(iter(remote.tokens.items()))
    headers = {"Authorization": f"{remote.product}APIToken={token}{remote.token_separator}{secret}"}
    return Client(remote.nodes[node].host, remote.nodes[node].port, headers, **options)


@pytest.mark.parametrize("kind", ["cluster", "backup_server"])
def test_login_token_and_removal(simulation, kind):
    remote = getattr(simulation, kind)("login")
    client = Client(remote.nodes[0].host, remote.nodes[0].port)
    login = {"username": "root@pam", "password": "wrong"}
    assert client.request("POST", "/api2/json/access/ticket", login).status == 401
    assert client.request("GET", "version").status == 401

    ticket = client.request("POST", "/api2/json/access/ticket", login | {"password": "secret"}).json["data"]
    client.headers["Cookie"] = f"{remote.product}AuthCookie={ticket['ticket']}"
    assert client.get("version") == remote.version
    assert client.request("POST", "access/users/root%40pam/token/new", {}).status == 401  # without the CSRF token
    client.headers["CSRFPreventionToken"] = ticket["CSRFPreventionToken"]
    created = client.post("access/users/root%40pam/token/new", comment="made by a test")
    assert remote.tokens[created[remote.token_member]] == created["value"]
    client.delete("access/users/root%40pam/token/new")
    assert "root@pam!new" not in remote.tokens


def test_a_started_guest_runs_when_its_task_has_ended(simulation):
    cluster = simulation.cluster("guests", nodes=3, guests=9)
    client = connect(cluster)
    stopped = next(guest for guest in client.get("cluster/resources", type="vm") if guest["status"] == "stopped")
    path = f"nodes/{stopped['node']}/{stopped['id']}/status"
    task = f"nodes/{stopped['node']}/tasks/{quote(client.post(f'{path}/start'), safe='')}"
    assert client.get(f"{task}/status")["status"] == "running"
    assert client.get(f"{path}/current")["status"] == "stopped"
    assert wait_for(lambda: client.get(f"{task}/status").get("exitstatus")) == "OK"
    assert client.get(f"{path}/current")["status"] == "running"
    assert client.get(f"{task}/log")[-1]["t"] == "TASK OK"
    assert client.get(f"nodes/{stopped['node']}/tasks")[0]["status"] == "OK"
    refused = client.request("POST", f"{path}/start").json
    assert (refused["success"], refused["status"]) == (0, 500)


def test_nodes_and_calls_fail_as_told(simulation):
    cluster = simulation.cluster("faulty", nodes=3)
    cluster.nodes[0].refuse()
    with pytest.raises(ConnectionRefusedError):
        connect(cluster, 0).get("version")
    cluster.nodes[1].freeze()
    with pytest.raises(TimeoutError):
        connect(cluster, 1, timeout=0.5).get("version")
    cluster.nodes[0].serve(simulation.create_certificate("other"))
    assert cluster.nodes[0].certificate.fingerprint != cluster.nodes[2].certificate.fingerprint
    assert connect(cluster, 0).get("version") == cluster.version

    client, impatient = connect(cluster, 2), connect(cluster, 2, timeout=0.5)
    cluster.task_seconds = 0
    cluster.faults = {"node3 GET version": hang, "* GET nodes": break_off(100), "* GET */qemu": reply(status=401),
                      "* POST *": act_then_hang, "* GET cluster/resources": reply([{"id": float("nan")}])}
    with pytest.raises(TimeoutError):
        impatient.get("version")
    with pytest.raises((http.client.HTTPException, ConnectionError)):
        client.get("nodes")
    assert client.request("GET", "nodes/node1/qemu").status == 401
    assert b"NaN" in client.request("GET", "cluster/resources").body
    with pytest.raises(TimeoutError):
        impatient.post("nodes/node1/qemu/100/status/stop")
    wait_for(lambda: cluster.guests[100]["status"] == "stopped")
    assert [request.body for request in cluster.requested("node3 POST *")] == [b"{}"]


def test_networks_change_under_a_lock(simulation):
    cluster = simulation.cluster("networks")
    client, stranger = connect(cluster), connect(cluster)

    def refusal(client, method, path, **parameters):
        return client.request(method, path, parameters).json["message"]

    token = client.post("cluster/sdn/lock")
    assert "locked" in refusal(stranger, "POST", "cluster/sdn/lock")
    assert "token" in refusal(stranger, "POST", "cluster/sdn/zones", zone="other", type="simple")
    assert "token" in refusal(stranger, "PUT", "cluster/sdn")
    client.post("cluster/sdn/zones", **{"zone": "mine", "type": "evpn", "lock-token": token})
    assert client.get("cluster/sdn/zones", running=1) == []
    assert client.get("cluster/sdn/zones", pending=1) == [
        {"zone": "mine", "type": "evpn", "state": "new", "pending": {}}]
    client.request("PUT", "cluster/sdn", {"lock-token": token, "release-lock": True})
    assert client.get("cluster/sdn/zones", running=1) == [{"zone": "mine", "type": "evpn"}]

    stranger.post("cluster/sdn/vnets", vnet="theirs", zone="mine")
    assert "pending changes" in refusal(client, "POST", "cluster/sdn/lock")
