"""Remotes through the API: from their addition with a password to their removal with the token made for them."""

from concurrent.futures import ThreadPoolExecutor

import pytest

from tests.console import CACHE, CONFIG, LOGS, RUN, wait_for
from tests.simulated import break_off, hang, reply, slow
from tests.simulated.ceph import Ceph


def by_password(remote, **changes) -> dict:
    return remote.registration() | {"authid": "root@pam", "token": "secret", "create-token": "console"} | changes


@pytest.mark.parametrize("kind", ["cluster", "backup_server"])
def test_a_remote_lives_from_its_password_to_its_tokens_removal(client, console, simulation, kind):
    remote = getattr(simulation, kind)(f"life-{kind}", nodes=2)
    remote.users["root@pam"] = password = f"pass word {kind}"
    token, entry = "root@pam!console", f"remotes/remote/{remote.name}"
    given = by_password(remote, token=password)
    answers = []

    def call(method, path, body=None, **query):
        answers.append(client.request(method, path, body, **query))
        return answers[-1].json

    assert not call("POST", "remotes/remote", given | {"token": [password]})["success"]
    assert call("POST", "remotes/remote", given | {"token": "wrong"})["message"] == "authentication failed"
    assert call("POST", "remotes/remote", given)["success"]
    secret = remote.tokens[token]
    assert call("POST", "remotes/remote", given)["message"] == f'entry "{remote.name}" already exists'
    if kind == "backup_server":
        assert remote.acl == [{"path": "/", "auth-id": token, "role": "Admin", "propagate": True}]
    else:
        assert remote.requested("* POST access/users/*")[-1].parameters["privsep"] is False, "it has its user's rights"

    assert call("GET", f"{entry}/version")["data"]["version"] == remote.version["version"]
    stored = call("GET", f"{entry}/config")["data"]
    assert stored == {"id": remote.name, "type": given["type"], "nodes": given["nodes"], "authid": token, "token": ""}

    listed = call("GET", "remotes/remote")
    assert stored in listed["data"]
    changes = {"web-url": "https://east.example.org", "nodes": given["nodes"][:1], "token": "-",
               "digest": listed["digest"]}
    assert call("PUT", entry, changes)["success"]
    assert "detected modified configuration" in call("PUT", entry, changes)["message"]
    assert call("GET", f"{entry}/config")["data"] == stored | {
        "web-url": changes["web-url"], "nodes": given["nodes"][:1]}
    assert call("GET", f"{entry}/version")["success"]  # the secret is still there
    for url in "javascript:alert(1)", "https://", "http://x:99999":
        assert "web-url" in call("PUT", entry, {"web-url": url})["errors"]
    assert "nodes" in call("PUT", entry, {"nodes": []})["errors"]
    assert "authid" in call("PUT", entry, {"authid": "root@pam"})["errors"]
    settings = {name: value for name, value in stored.items() if name != "type"}  # which can't be changed
    assert call("PUT", entry, settings | {"delete": ["web-url"]})["success"], "what was read can be saved"
    assert call("PUT", entry, {"token": " "})["success"]
    assert call("GET", f"{entry}/version")["success"]

    twin = {name: value for name, value in given.items() if name != "create-token"}
    assert call("POST", "remotes/remote", twin | {"id": "twin", "authid": token, "token": secret})["success"]
    assert call("DELETE", "remotes/remote/twin", **{"delete-token": 1})["success"]
    assert token in remote.tokens, "the other entry needs it"

    remote.faults["* DELETE *"] = reply(b'{"success":0,"message":"not today"}')
    assert call("DELETE", entry, **{"delete-token": 1})["message"] == (
        "error deleting token: api error (status = 400: not today)")
    remote.faults.clear()
    CONFIG.chmod(0o1550)
    assert not call("DELETE", entry, **{"delete-token": 1})["success"] and token in remote.tokens
    CONFIG.chmod(0o1770)
    assert call("DELETE", entry, **{"delete-token": 1})["success"]
    assert token not in remote.tokens
    assert remote.name not in (CONFIG / "remotes.cfg").read_text() + (CONFIG / "remotes.shadow").read_text()

    written = [answer.body for answer in answers] + [console.output.encode()]
    written += [file.read_bytes() for place in (LOGS, RUN, CACHE) for file in place.rglob("*") if file.is_file()]
    for hidden in (password, secret, *remote.tickets):
        assert not any(hidden.encode() in text for text in written)


def test_what_cannot_be_added_leaves_nothing_behind(client, simulation):
    server = simulation.backup_server("refusing")
    server.faults["* PUT access/acl"] = reply(b'{"success":0,"message":"no rights"}')
    for _ in range(2):  # the token that was made goes again
        assert client.refusal("POST", "remotes/remote", **by_password(server)) == (
            "400 error creating token: api error (status = 400: no rights)")
    server.faults["* DELETE *"] = reply(b'{"success":0,"message":"not today"}')
    assert "its new token root@pam!console has to be deleted there" in client.refusal(
        "POST", "remotes/remote", **by_password(server))
    server.faults = {"* POST *token*": break_off()}
    assert "; if root@pam!console is there now, it has to be deleted" in client.refusal(
        "POST", "remotes/remote", **by_password(server))
    assert "must name an API token" in client.refusal(
        "POST", "remotes/remote", **server.registration() | {"authid": "root@pam", "token": "secret"})
    closed = simulation.cluster("closed")
    closed.nodes[0].refuse()
    assert client.refusal("POST", "remotes/remote", **by_password(closed)).startswith("400 ")
    names = {remote["id"] for remote in client.get("remotes/remote")}
    assert not names & {"refusing", "closed"}


def test_changes_at_the_same_time_all_last(console, simulation):
    clusters = [simulation.cluster(f"same-time{number}") for number in range(8)]

    def add_and_change(cluster):
        own = console.client()
        own.post("remotes/remote", **cluster.registration() | {"token": "old"})
        own.put(f"remotes/remote/{cluster.name}", token=cluster.registration()["token"])
        return own.get(f"remotes/remote/{cluster.name}/version")

    with ThreadPoolExecutor() as pool:
        assert list(pool.map(add_and_change, clusters)) == [cluster.version for cluster in clusters]


def test_another_remote_under_an_old_name_starts_anew(client, console, simulation):
    old, new = simulation.cluster("reused", 2, guests=3), simulation.cluster("reused", 2, guests=1)

    def seen():
        resources = client.get("resources/list", search="remote:reused", **{"max-age": 600})
        updates = client.get("remotes/updates/summary")["remotes"]["reused"]["status"]
        return len(resources[0].get("resources", [])), updates

    def learn():
        client.get("resources/list", **{"max-age": 0})
        console.run_job("remote-updates")

    client.post("remotes/remote", **old.registration())
    learn()
    full = seen()
    assert full[0] > 3 and full[1] == "success"

    old.faults["* GET cluster/resources"] = slow(1)  # still under way when the name has gone over
    with ThreadPoolExecutor() as pool:
        late = pool.submit(console.client().get, "resources/list", **{"max-age": 0})
        wait_for(lambda: len(old.requested("* GET cluster/resources")) > 1)
        client.delete("remotes/remote/reused")
        new.faults["*"] = reply(b"{}", 500)
        client.post("remotes/remote", **new.registration())
        late.result()
    assert seen() == (0, "unknown")

    new.faults.clear()
    learn()
    assert seen() == (full[0] - 2, "success")
    client.put("remotes/remote/reused", nodes=[new.nodes[1].url, "127.0.0.1"])
    assert seen() == (full[0] - 2, "success"), "one of its addresses is as it was"
    old.faults = {"*": reply(b"{}", 500)}
    client.put("remotes/remote/reused", nodes=old.registration()["nodes"])
    assert seen() == (0, "unknown")


def test_new_addresses_take_nothing_along(client, console, simulation):
    cluster = simulation.cluster("moving", nodes=2)
    cluster.ceph, cluster.task_seconds = Ceph("m" * 8 + "-5d11-4c7b-9a1e-2b6f8d4c3a10", ["node1"]), 600
    client.post("remotes/remote", **cluster.registration() | {"nodes": [cluster.nodes[0].url]})
    wait_for(lambda: client.get("ceph/clusters"))
    registry = CONFIG / "ceph-clusters.cfg"
    registry.write_text(registry.read_text().replace("\tstate", "\tdisplay-name fast\n\tstate"))
    cluster.guests[100]["status"] = "stopped"
    upid = client.post("vxq/remotes/moving/qemu/100/start")

    client.put("remotes/remote/moving", nodes=[cluster.nodes[1].url])
    assert [task["upid"] for task in client.get("remotes/tasks/list", running=1)] == [upid]
    assert [ceph["display-name"] for ceph in client.get("ceph/clusters")] == ["fast"]
    client.delete("remotes/remote/moving")
    assert not client.get("remotes/tasks/list", running=1) and not client.get("ceph/clusters")


def test_unknown_remotes(client):
    assert client.refusal("GET", "remotes/remote/none/config") == "404 no such node 'none'"
    assert client.refusal("GET", "remotes/remote/none/version") == "404 no such node 'none'"
    assert client.refusal("PUT", "remotes/remote/none") == "404 no such remote none"
    assert client.refusal("DELETE", "remotes/remote/none") == "404 no such entry none"
    assert client.refusal("DELETE", "remotes/remote/none", **{"delete-token": 1}) == "404 no such remote none"


def test_probe_shows_the_certificate_of_configured_nodes_only(client, simulation):
    cluster = simulation.cluster("probed")
    client.post("remotes/remote", **cluster.registration())
    node, path = cluster.nodes[0], "remotes/remote/probed/probe-certificate"
    node.serve(simulation.create_certificate("renewed", node.host))
    info = client.post(path, node=node.host)["UntrustedCertificate"]
    assert info["fingerprint"] == node.certificate.fingerprint.lower()
    assert info["pem"] == node.certificate.certificate
    assert (info["subject"], info["issuer"]) == ("CN = renewed", "CN = renewed")
    assert info["san"] == [f"IP: [{node.host.replace('.', ', ')}]"]
    assert (info["public-key-type"], info["public-key-bits"]) == ("id-ecPublicKey", 256)
    assert client.refusal("POST", path, node="127.0.0.1") == "404 node 127.0.0.1 not configured for remote probed"


def test_a_remote_that_never_answers_holds_up_no_other(client, console, simulation):
    silent = simulation.cluster("silent")
    silent.faults["*"] = hang
    other = simulation.cluster("other")
    waiting = console.client(timeout=1)
    with pytest.raises(TimeoutError):
        waiting.post("remotes/remote", **by_password(silent))
    client.post("remotes/remote", **by_password(other))
    client.delete("remotes/remote/other", **{"delete-token": 1})
    silent.nodes[0].refuse()
