"""What the API answers is what ./dev routes says of it."""

import json
import re
from concurrent.futures import ThreadPoolExecutor
from urllib.parse import quote

from tests.console import PROGRAMS, run
from tests.simulated.ceph import Ceph

CEPH = "eeeeeeee-5d11-4c7b-9a1e-2b6f8d4c3a10"
NAMES = {"remote": "east", "node": "node1", "vmid": "100", "storage": "local", "id": "east", "userid": "ann@zek",
         "token-name": "key", "cluster": CEPH, "realm": "people", "iface": "lo", "zone": "blue", "vnet": "web"}
# Names that differ below some places, and parameters that some methods need.
ELSEWHERE = {"^/dqz/": {"remote": "vault", "node": "localhost", "datastore": "store1"}, "^/nodes/": {"node": "localhost"},
             "/lxc/": {"vmid": "103"}}
NEEDED = {"/rrddata$": {"cf": "AVERAGE", "timeframe": "hour"}, "{vmid}/config$": {"state": "active"}}


def of(table: dict[str, dict], url: str) -> dict:
    return {name: value for place, more in table.items() if re.search(place, url) for name, value in more.items()}


def fill(client, simulation) -> dict[str, dict]:
    """Gives the console something of each kind to show; returns the names of tasks."""
    east, vault = simulation.cluster("east", nodes=2, guests=6), simulation.backup_server("vault")
    east.ceph = Ceph(CEPH, east.node_names)
    east.pending_configs[100] = {"name": None, "tags": "new"}
    for remote in (east, vault):
        client.post("remotes/remote", **remote.registration())
    client.post("access/users", userid="ann@zek")
    client.post("access/users/ann@zek/token/key")
    client.put("access/acl", **{"auth-id": "ann@zek", "path": "/", "role": "Auditor"})
    client.post("config/views", id="east")
    client.post("config/access/openid", realm="people", **{"issuer-url": "https://127.0.0.1", "client-id": "console"})
    return {"^/vxq/": {"upid": client.post("vxq/remotes/east/qemu/104/start")},
            "^/nodes/": {"upid": client.post("remotes/tasks/refresh")}}


def test_answers_are_what_was_promised(console, client, simulation):
    tasks = fill(client, simulation)
    console.run_job("ceph-detection")

    def ask(url: str) -> tuple[str, object] | None:
        names = NAMES | of(ELSEWHERE, url) | of(tasks, url)
        path = re.sub("{(.*?)}", lambda name: quote(names.get(name[1], "x"), safe=""), url)
        caller = console.client()
        answer = caller.request("GET", f"/api2/json{path}", **of(NEEDED, url))
        caller.close()
        return (path, answer.json["data"]) if answer.status == 200 else None

    def without_null(value):
        if isinstance(value, dict):
            return {name: without_null(member) for name, member in value.items() if member is not None}
        return [without_null(item) for item in value if item is not None] if isinstance(value, list) else value

    urls = [line.split("\t")[1] for line in run(PROGRAMS / "list-routes").stdout.splitlines() if line[:3] == "GET"]
    with ThreadPoolExecutor(8) as pool:
        answers = [answer for answer in pool.map(ask, urls) if answer]
    assert len(answers) > 170
    lines = [f"{path}\t{json.dumps(without_null(data))}" for path, data in answers
             if data is not None and not path.endswith("/pending")]  # whose values are of any type
    broken = run(PROGRAMS / "list-routes", "check", input="\n".join(lines)).stdout
    assert not broken, broken


def test_patterns_mean_the_same_to_browsers_and_programs(console):
    """Forms and clients are made from them."""
    patterns = set(re.findall(" matching (.*)", run(PROGRAMS / "list-routes", "all").stdout))
    assert len(patterns) > 20
    for pattern in patterns:
        re.compile(pattern)
        assert len(pattern) < 200 and not re.search(r"\(\?[iP]|\[:\w+:", pattern), pattern
    assert all(re.search(pattern, "ann@zek") for pattern in patterns if "@" in pattern and "!" not in pattern)
