"""What the console learns about the nodes of its clusters, and whom it speaks to."""

import json

import pytest

from tests.console import CACHE, wait_for
from tests.simulated import hang, reply


def mapping() -> dict:
    file = CACHE / "remote-mapping-cache.json"
    return json.loads(file.read_text())["remotes"] if file.exists() else {}


def test_names_and_reachability_follow_the_configuration(console, simulation):
    cluster, server = simulation.cluster("east", nodes=3), simulation.backup_server("vault")
    for remote in (cluster, server):
        console.client().post("remotes/remote", **remote.registration())
    first, second, third = (node.host for node in cluster.nodes)
    cluster.nodes[1].refuse()

    console.run_job("node-mapping")
    wait_for(lambda: len(mapping().get("east", {}).get("node_to_host", ())) == 2)
    assert mapping() == {
        "east": {"ty": "vxq", "node_to_host": {"node1": first, "node3": third}, "hosts": {
            first: {"hostname": first, "node_name": "node1", "reachable": True},
            second: {"hostname": second, "node_name": None, "reachable": False},
            third: {"hostname": third, "node_name": "node3", "reachable": True}},
            "cluster": {"name": "east", "nodes": ["node1", "node2", "node3"]}},
        "vault": {"ty": "dqz", "hosts": {}, "node_to_host": {}}}

    console.client().put("remotes/remote/east", nodes=[node.url for node in cluster.nodes[1:]])
    console.client().delete("remotes/remote/vault")
    cluster.nodes[1].serve()
    console.client().get("vxq/remotes/east/options")
    assert cluster.requested("* GET cluster/options")[0].node == "node3"  # the other one was away
    console.run_job("node-mapping")
    wait_for(lambda: mapping()["east"]["node_to_host"] == {"node2": second, "node3": third})
    assert list(mapping()) == ["east"] and list(mapping()["east"]["hosts"]) == [second, third]


def test_an_address_of_another_cluster_is_never_taken_for_this_one(client, console, simulation):
    own, other = simulation.cluster("split"), simulation.cluster("off")
    other_host = other.nodes[0].host
    client.post("remotes/remote", **own.registration() | {"nodes": [own.nodes[0].url, other.nodes[0].url]})
    console.run_job("node-mapping")
    wait_for(lambda: mapping()["split"].get("astray") == [other_host])
    # What began before may still go there.
    wait_for(lambda: any(entry["remote"] == "split" and "last-collection" in entry
                         for entry in client.get("remotes/metric-collection/status")))

    own.nodes[0].refuse()
    other.requests.clear()
    for method, path in (("POST", "qemu/100/stop"), ("GET", "resources"),
                         ("GET", f"cluster-status?target-endpoint={other_host}")):
        assert not client.request(method, f"vxq/remotes/split/{path}").json["success"]
    # It is only asked who it is, which the background job does as well.
    assert {request.path for request in other.requests} <= {"cluster/status"} and not other.tasks
    own.nodes[0].serve()
    assert client.get("vxq/remotes/split/cluster-status")[0]["name"] == "split"

    client.post("remotes/remote", **other.registration())
    move = {"target": "split", "target-endpoint": other_host, "target-storage": ["a:b"], "target-bridge": ["a:b"]}
    assert client.refusal("POST", "vxq/remotes/off/qemu/100/remote-migrate", **move) == (
        f"400 {other_host} not configured for target cluster"), "it would get the token of this one"


def test_neither_a_silent_cluster_nor_a_wrong_certificate_takes_another_node_away(client, console, simulation):
    silent, cluster = simulation.cluster("silent"), simulation.cluster("renewed", nodes=3)
    silent.faults["*"] = hang
    for remote in silent, cluster:
        client.post("remotes/remote", **remote.registration())
    console.run_job("node-mapping")
    wait_for(lambda: len(mapping()["renewed"]["node_to_host"]) == 3, 5)

    cluster.nodes[0].serve(simulation.create_certificate("renewed"))
    for _ in range(3):
        assert client.get("vxq/remotes/renewed/cluster-status")[0]["name"] == "renewed"
    assert not mapping()["renewed"]["hosts"][cluster.nodes[0].host]["reachable"]

    cluster.faults["node2 GET cluster/status"] = reply(status=401)  # it refuses the token, and is there
    cluster.nodes[2].refuse()
    console.run_job("node-mapping")
    wait_for(lambda: not mapping()["renewed"]["hosts"][cluster.nodes[2].host]["reachable"])
    assert mapping()["renewed"]["hosts"][cluster.nodes[1].host]["reachable"]


async def without_quorum(request, act):
    answer = act()
    answer.body = answer.body.replace(b'"quorate": 1', b'"quorate": 0')
    return answer


@pytest.mark.parametrize("fault, told", [
    (reply(status=401), "auth"), (reply(status=403), "403"), (reply(status=500), "500"), (reply(status=502), "502"),
    (reply(status=503), "503"), (without_quorum, None),
])
def test_an_ill_node_is_asked_only_where_no_other_is_well(client, console, simulation, fault, told):
    cluster = simulation.cluster("half", nodes=2)
    client.post("remotes/remote", **cluster.registration())

    def learn(asked_last: int) -> None:
        console.run_job("node-mapping")
        wait_for(lambda: [host for host, info in mapping()["half"]["hosts"].items()
                          if not info["reachable"] or host in mapping()["half"].get("ill", [])] ==
                 [cluster.nodes[asked_last].host])

    cluster.faults = {"node1 *": fault}
    learn(0)
    client.get("vxq/remotes/half/options")
    assert [request.node for request in cluster.requested("* GET cluster/options")] == ["node2"]

    cluster.nodes[1].refuse()
    learn(1)
    if told:
        assert told in client.refusal("GET", "vxq/remotes/half/options")
    else:
        client.get("vxq/remotes/half/options")
    client.delete("remotes/remote/half")
