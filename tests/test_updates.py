"""What the nodes of the fleet tell about their packages and subscriptions."""

from types import SimpleNamespace

import pytest

from tests.console import wait_for
from tests.simulated import reply

NO_ROUTE = reply(b'{"success":0,"status":595,"message":"no route to host","data":null}')


@pytest.fixture(scope="module")
def fleet(console, simulation):
    fleet = SimpleNamespace(east=simulation.cluster("east", nodes=3), west=simulation.cluster("west"),
                            vault=simulation.backup_server("vault"))
    for remote in vars(fleet).values():
        console.client().post("remotes/remote", **remote.registration())
    return fleet


@pytest.fixture(autouse=True)
def healthy(fleet):
    yield
    for remote in vars(fleet).values():
        remote.faults.clear()
        remote.packages.clear()


def summary(client) -> dict:
    return client.get("remotes/updates/summary")["remotes"]


def refresh(client) -> str:
    return client.end_of(client.post("remotes/updates/refresh"))


def update_without_west(console, fleet) -> None:
    fleet.west.nodes[0].refuse()
    try:
        console.run_job("remote-updates")
    finally:
        fleet.west.nodes[0].serve()


def test_the_summary_tells_which_nodes_and_remotes_failed(console, client, fleet):
    version = {"Package": "vxq-manager", "Title": "", "Description": "", "Version": "9", "OldVersion": "9" * 999,
               "Arch": "all", "Origin": "Quorvex", "Priority": "optional", "Section": "admin"}
    fleet.east.faults = {"* GET nodes/node2/apt/versions": reply([version] * 99),
                         "* GET nodes/node3/apt/versions": NO_ROUTE}
    update_without_west(console, fleet)
    found = summary(client)
    nodes = found["east"]["nodes"]
    assert found["west"] == {"nodes": {}, "remote-type": "vxq", "status": "error"}
    assert "no route to host" in nodes["node3"].pop("status-message")
    assert "updates from remote 'east', node 'node3': " in console.output
    assert len(str(nodes.pop("node2"))) < 2000, "all remotes share the room for summaries"
    assert nodes.pop("node3") == {"number-of-updates": 0, "last-refresh": 0, "status": "error",
                                  "repository-status": "error"}
    for node in *nodes.values(), found["vault"]["nodes"]["localhost"]:
        assert node.pop("last-refresh") > 1_700_000_000
        assert node.pop("versions")[0]["version"] == "9.1.4"
        assert node == {"number-of-updates": 2, "status": "success", "repository-status": "non-production-ready"}
    assert client.get("vxq/remotes/east/updates")["nodes"].keys() == {"node1", "node2", "node3"}

    fleet.east.faults.clear()
    console.run_job("remote-updates")
    known = summary(client)
    fleet.east.faults = {"* GET nodes/node3/apt/versions": NO_ROUTE}
    update_without_west(console, fleet)
    found = summary(client)
    assert found["west"] == known["west"] | {"status": "error"}, "what was known is shown on"
    node = found["east"]["nodes"]["node3"]
    assert node == known["east"]["nodes"]["node3"] | {"status": "error", "status-message": node["status-message"]}


def test_a_node_that_is_looked_at_changes_only_its_own_entry(console, client, fleet):
    console.run_job("remote-updates")
    before = summary(client)
    fleet.east.packages["node2"].updates = []
    fleet.vault.packages["localhost"].updates = []
    assert client.get("vxq/remotes/east/nodes/node2/apt/update") == []
    assert client.get("dqz/remotes/vault/nodes/any-name/apt/update") == []
    assert client.get("vxq/remotes/east/nodes/localhost/apt/update")  # one of them, and no further node
    wait_for(lambda: summary(client)["vault"] != before["vault"])
    after = summary(client)
    for remote, node in ("east", "node2"), ("vault", "localhost"):
        assert after[remote]["nodes"].pop(node)["number-of-updates"] == 0
        before[remote]["nodes"].pop(node)
    assert after == before


def test_who_may_change_one_remote_refreshes_nothing_else(console, client, fleet):
    console.run_job("remote-updates")
    for name, path, role in ("ann", "/resource/vault", "Administrator"), ("carl", "/resource", "Auditor"):
        client.post("access/users", userid=f"{name}@zek", password=f"secret-{name}")
        client.put("access/acl", **{"auth-id": f"{name}@zek", "path": path, "role": role})
    ann, carl = console.client("ann@zek"), console.client("carl@zek")
    before = summary(client)
    assert summary(ann) == {"vault": before["vault"]}
    fleet.vault.packages["localhost"].updates = [{}]  # no package looks like this
    assert refresh(ann) == "WARNINGS: 1"
    assert summary(client) == before | {"vault": summary(ann)["vault"]}
    assert "missing field" in summary(ann)["vault"]["nodes"]["localhost"]["status-message"]
    assert ann.refusal("DELETE", "remotes/remote/vault").startswith("403")
    for method, path in ("GET", "summary"), ("POST", "refresh"):
        assert carl.request(method, f"remotes/updates/{path}").json["message"] == "user has no access to resources"
    assert carl.request("GET", "vxq/remotes/east/nodes/node1/apt/update").json["status"] == 403
    assert carl.get("vxq/remotes/east/nodes/node1/apt/repositories")["standard-repos"][1]["status"] is True


@pytest.mark.parametrize("place", ["vxq/remotes/east/nodes/node1", "dqz/remotes/vault/nodes/localhost"])
def test_a_node_updates_its_lists_and_shows_changelogs(client, fleet, place):
    assert client.get(f"{place}/apt/changelog", name="g++-12") == "g++-12 (newest) stable\n"
    assert client.get(f"{place}/apt/changelog", name="g++-12", version="1:2+b&c") == "g++-12 (1:2+b&c) stable\n"
    upid = client.post(f"{place}/apt/update")
    wait_for(lambda: upid in [task["upid"] for task in client.get("remotes/tasks/list", typefilter="aptupdate")])


def test_nodes_that_told_no_subscription_are_asked_again(client, fleet):
    east = fleet.east
    for number, level in (1, "c"), (2, "p"), (3, "p"):
        east.packages[f"node{number}"].subscription = {"status": "active", "level": level, "key": "VXQ1c-0123456789"}
    fleet.vault.packages["localhost"].subscription = {"status": "Active", "key": "DQZs-0123456789"}
    east.faults["* GET nodes/node3/subscription"] = NO_ROUTE
    fleet.west.nodes[0].refuse()

    def subscriptions(**options) -> dict:
        return {entry.pop("remote"): entry for entry in client.get("resources/subscription", **options)}

    found = subscriptions(verbose=1)
    assert found["east"]["node-status"]["node3"] is None
    assert found["east"]["node-status"]["node1"] == {"status": "active", "level": "Community", "sockets": 1,
                                                     "key": "VXQ1c-0123456789"}
    assert found["vault"]["node-status"]["localhost"]["level"] == "Standard"
    assert found["west"].pop("error") and found["west"] == {"state": "unknown"}

    east.faults.clear()
    fleet.west.nodes[0].serve()
    asked = len(east.requested("* GET nodes/*/subscription"))
    assert subscriptions() == {"east": {"state": "mixed"}, "vault": {"state": "active"}, "west": {"state": "none"}}
    assert subscriptions()["east"] == {"state": "mixed"}
    assert len(east.requested("* GET nodes/*/subscription")) == asked + 1
