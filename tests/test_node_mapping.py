"""What the console learns about the nodes of its clusters."""

import json

from tests.console import CACHE, wait_for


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
            third: {"hostname": third, "node_name": "node3", "reachable": True}}},
        "vault": {"ty": "dqz", "hosts": {}, "node_to_host": {}}}

    console.client().put("remotes/remote/east", nodes=[node.url for node in cluster.nodes[1:]])
    console.client().delete("remotes/remote/vault")
    cluster.nodes[1].serve()
    console.run_job("node-mapping")
    wait_for(lambda: mapping()["east"]["node_to_host"] == {"node2": second, "node3": third})
    assert list(mapping()) == ["east"] and list(mapping()["east"]["hosts"]) == [second, third]
