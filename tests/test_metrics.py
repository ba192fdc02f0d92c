"""The history of what the remotes and the console's own host measure."""

import os
import signal
import time

import pytest

from tests.console import STATE, wait_for
from tests.simulated import hang, reply


def export_of(points: list[dict]):
    """Answers exports of metrics with those of these points that are newer than the time asked for."""
    async def fault(request, act):
        start = int(request.parameters["start-time"])
        return await reply({"data": [point for point in points if point["timestamp"] > start]})(request, act)
    return fault


def collect_again(client, cluster) -> None:
    """Whoever asks gets the last collection when it ended a few seconds ago."""
    wait_for(lambda: client.post("remotes/metric-collection/trigger", remote=cluster.name) or
             len(cluster.requested("* GET cluster/metrics/export")) > 1)


def history(client, path: str, timeframe: str = "hour", cf: str = "AVERAGE") -> list[dict]:
    return client.get(f"{path}/rrddata", timeframe=timeframe, cf=cf)


def last(points: list[dict], member: str) -> float:
    return [point[member] for point in points if member in point][-1]


def status(client) -> dict:
    return {entry["remote"]: entry for entry in client.get("remotes/metric-collection/status")}


def test_what_remotes_measure_is_collected_and_shown(console, simulation):
    cluster, server, silent = simulation.cluster("east"), simulation.backup_server("vault"), simulation.cluster("west")
    client = console.client()
    for remote in (cluster, server, silent):
        client.post("remotes/remote", **remote.registration())
    wait_for(lambda: all("last-collection" in status(client)[name] for name in ("east", "vault", "west")))

    first = cluster.requested("* GET cluster/metrics/export")[0].parameters
    assert (first["history"], first["local-only"]) == ("1", "0")
    guest = next(guest for guest in cluster.guests.values() if guest["cpu"])
    node, storage = cluster.node_index()[0], cluster.storages(cluster.node_names[0])[0]
    store = server.datastore_usage()[0]
    path = f"vxq/remotes/east/{guest['type']}/{guest['vmid']}"
    hour = history(client, path)
    assert len(hour) == 61 and hour[-1]["time"] - hour[0]["time"] == 3600
    assert last(hour, "cpu-current") == guest["cpu"] and last(hour, "mem-total") == guest["maxmem"]
    year = history(client, path, "year", "MAX")
    assert len(year) == 1440 and time.time() - year[-1]["time"] < 21600
    node_path = f"vxq/remotes/east/nodes/{node['node']}"
    assert last(history(client, node_path, "day"), "cpu-max") == node["maxcpu"]
    assert last(history(client, f"{node_path}/storage/{storage['storage']}"), "disk-total") == storage["total"]
    assert last(history(client, "dqz/remotes/vault"), "cpu-current") == 0.25
    assert last(history(client, f"dqz/remotes/vault/datastore/{store['store']}"), "disk-total") == store["total"]
    assert last(history(client, "remotes/remote/east"), "metric-collection-response-time") > 0
    wait_for(lambda: history(client, "nodes/localhost"))
    assert last(history(client, "nodes/localhost"), "mem-total") > 0
    assert history(client, "vxq/remotes/east/qemu/99999") == []

    for name in ("api", "priv"):
        os.kill(console.pid(name), signal.SIGKILL)
        os.waitpid(console.pid(name), 0)
    console.start()
    client = console.client()
    wait_for(lambda: last(history(client, path, "day"), "cpu-current") == guest["cpu"])
    assert (STATE / "metric-collection-state.json").exists()


def test_curves_hold_what_was_measured(client, simulation):
    """Of a node that begins anew to count its traffic now and then, and of one whose clock lags."""
    cluster, now = simulation.cluster("fed", nodes=2), int(time.time()) // 20 * 20
    begin, end = now - 3000, {"node1": now, "node2": now - 300}
    export, points, measured = "* GET cluster/metrics/export", [], {}

    def measure(node: str, start: int, until: int) -> None:
        for at in range(start, until, 20):
            values = {"cpu_current": at * 7919 % 100, "net_in": at % 360 * (1 + at // 360 % 7)}
            points.extend({"id": f"node/{node}", "metric": metric, "timestamp": at, "value": value,
                           "type": "derive" if metric == "net_in" else "gauge"} for metric, value in values.items())
            loads, rates = measured.setdefault((node, at // 60), ([], []))
            loads.append(values["cpu_current"])
            if at == begin or at % 360:
                rates.append(0 if at == begin else 1 + at // 360 % 7)

    cluster.faults[export] = export_of(points)
    for node in end:
        measure(node, begin, end[node])
    client.post("remotes/remote", **cluster.registration())
    wait_for(lambda: "last-collection" in status(client)["fed"])
    for node in end:
        measure(node, end[node], end[node] + 20)
    collect_again(client, cluster)

    for node in end:
        for mode, consolidate in (("AVERAGE", lambda values: sum(values) / len(values)), ("MAX", max)):
            for point in history(client, f"vxq/remotes/fed/nodes/{node}", cf=mode):
                slot = measured.get((node, point["time"] // 60), ((), ()))
                for member, values in zip(("cpu-current", "net-in"), slot):
                    assert point.get(member) == (pytest.approx(consolidate(values)) if values else None)
    client.delete("remotes/remote/fed")


def test_the_busiest_are_listed(console, client, simulation):
    cluster, server = simulation.cluster("north", nodes=3, guests=40), simulation.backup_server("store")
    for remote in (cluster, server):
        client.post("remotes/remote", **remote.registration())
    client.post("config/views", id="northern", include=["remote=north", "remote=store"])
    wait_for(lambda: all("last-collection" in status(client)[remote.name] for remote in (cluster, server)))
    client.get("resources/list", **{"max-age": 0})

    top = client.get("resources/top-entities", view="northern")
    loads = {guest["vmid"]: sum(point.get("cpu-current", 0) for point in
                                history(client, f"vxq/remotes/north/{guest['id']}", "day"))
             for guest in cluster.guests.values()}
    assert [entry["resource"]["vmid"] for entry in top["guest-cpu"]] == sorted(loads, key=loads.get)[-10:]
    busiest = top["guest-cpu"][-1]["rrd-data"]
    assert sum(filter(None, busiest["data"])) == pytest.approx(max(loads.values()))
    assert (len(busiest["data"]), busiest["resolution"]) == (1440, 60)
    assert {entry["remote"] for entry in top["node-cpu"]} == {"north", "store"} and len(top["node-cpu"]) == 4
    assert {value for entry in top["node-memory"] for value in entry["rrd-data"]["data"]} == {None, 0.25}
    client.post("access/users", userid="ann@zek")
    client.put("access/acl", **{"auth-id": "ann@zek", "path": "/resource/store", "role": "Auditor"})
    own = console.client("ann@zek").get("resources/top-entities")
    assert (own["guest-cpu"], [entry["remote"] for entry in own["node-cpu"]]) == ([], ["store"])
    everywhere = client.get("resources/top-entities", timeframe="hour")
    assert len(everywhere["guest-cpu"]) == 10 and len(everywhere["guest-cpu"][-1]["rrd-data"]["data"]) == 61
    for node in cluster.nodes:
        node.refuse()
    client.get("resources/list", **{"max-age": 0})
    top = client.get("resources/top-entities", view="northern")
    assert {entry["resource"]["status"] for entry in top["guest-cpu"]} == {"unknown"}
    for node in cluster.nodes:
        node.serve()


def test_a_remote_that_lies_changes_nothing_for_others(console, simulation):
    client, now = console.client(), int(time.time())
    honest, silent, liar, ahead, behind = map(simulation.cluster, ("calm", "mute", "liar", "ahead", "behind"))
    point = {"id": "node/node1", "metric": "cpu_current", "type": "gauge", "value": 0.5}
    export = "* GET cluster/metrics/export"
    silent.faults[export] = hang
    liar.faults[export] = reply({"data": [point | {"timestamp": "yesterday"}]})
    ahead.faults[export] = reply({"data": [point | {"timestamp": now}, point | {"timestamp": now + 30 * 86400}]})
    behind.faults[export] = reply({"data": [point | {"timestamp": now - 7200}]})
    for remote in (silent, liar, ahead, behind, honest):
        client.post("remotes/remote", **remote.registration())
    wait_for(lambda: "error" in status(client)["liar"] and
             all("last-collection" in status(client)[name] for name in ("calm", "ahead", "behind")))
    assert "error" not in status(client)["calm"] and "last-collection" not in status(client)["mute"]
    assert "its clock may be behind" in status(client)["behind"]["error"]
    assert last(history(client, "vxq/remotes/ahead/nodes/node1"), "cpu-current") == 0.5
    assert {request.parameters["start-time"] for request in liar.requested(export)} == {"0"}  # nothing is given up

    # The next fetch goes on from where the values are, and not from next month.
    collect_again(client, ahead)
    assert 0 < int(ahead.requested(export)[-1].parameters["start-time"]) <= now
    assert "ahead of this host's clock" in status(client)["ahead"]["error"]
