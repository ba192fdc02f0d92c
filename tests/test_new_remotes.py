"""What the console finds out about a host before it is added as a remote."""

import pytest

from tests.simulated import reply


@pytest.fixture(params=["vxq", "dqz"])
def host(request, simulation):
    kind = request.param
    remote = simulation.cluster("east", nodes=2) if kind == "vxq" else simulation.backup_server("vault")
    remote.directory = kind
    return remote


def by_password(node) -> dict:
    return {"hostname": node.host, "fingerprint": node.certificate.fingerprint, "authid": "root@pam", "token": "secret"}


def test_a_certificate_is_shown_until_it_is_trusted(client, host):
    node, path = host.nodes[0], f"{host.directory}/probe-tls"
    shown = client.post(path, hostname=node.host)["UntrustedCertificate"]
    assert shown["fingerprint"] == node.certificate.fingerprint.lower() and shown["pem"] == node.certificate.certificate
    assert client.post(path, hostname=node.host, fingerprint=shown["fingerprint"]) == "TrustedCertificate"
    for changes in {"fingerprint": "00" * 32}, {"fingerprint": "none"}, {"hostname": "a/b"}:
        assert not client.request("POST", path, {"hostname": node.host} | changes).json["success"]


def test_realms_are_told_to_anybody(client, host):
    node = host.nodes[0]
    realms = client.get(f"{host.directory}/realms", hostname=node.host, fingerprint=node.certificate.fingerprint)
    assert [realm["realm"] for realm in realms] == [realm["realm"] for realm in host.realms]
    assert "certificate" in client.refusal("GET", f"{host.directory}/realms", hostname=node.host)


def test_a_cluster_is_scanned(client, simulation):
    cluster = simulation.cluster("south", nodes=2)
    node = cluster.nodes[0]
    cluster.node_names = [node.host, "unreachable"]
    access = by_password(node)
    pinned = f"fingerprint={node.certificate.fingerprint}"
    assert client.post("vxq/scan", **access) == {
        "type": "vxq", "id": "south", "authid": "root@pam", "token": "secret",
        "nodes": [f"{node.host},{pinned.lower()}", f"unreachable,{pinned}"]}
    cluster.faults["* GET cluster/config/join"] = reply({"totem": [], "nodelist": [], "preferred_node": ""})
    assert client.post("vxq/scan", **access)["id"] == node.host
    cluster.faults["* GET nodes"] = reply([])
    assert client.refusal("POST", "vxq/scan", **access) == "400 no node list returned"
    wrong = access | {"token": "wrong"}
    assert client.refusal("POST", "vxq/scan", **wrong) == "400 could not login: authentication failed"


def test_a_backup_server_is_scanned(client, simulation):
    server = simulation.backup_server("attic")
    node = server.nodes[0]
    access = by_password(node)
    assert client.post("dqz/scan", **access) == {
        "type": "dqz", "id": node.host, "authid": "root@pam", "token": "secret", "nodes": [node.url]}
    token = {"authid": "root@pam!fleet", "token": server.tokens["root@pam!fleet"]}
    assert client.post("dqz/scan", **access | token)["authid"] == "root@pam!fleet"
    assert client.refusal("POST", "dqz/scan", **access | token | {"token": "old"}) == "400 could not login: unauthorized"
    wrong = access | {"token": "wrong"}
    assert client.refusal("POST", "dqz/scan", **wrong) == "400 could not login: authentication failed"
