"""The worker tasks of the console's own host: who sees them, which ones, and what they have logged."""

import shutil
import time
from urllib.parse import quote

import pytest

from tests.console import LOGS, make_directory

NOW = int(time.time())
UPID = "UPID:console:{:08X}:000000AB:{:08X}:{:08X}:{}:{}:{}:"


def upid(number: int, kind: str, user: str, worker: str = "") -> str:
    return UPID.format(0x7FFFFFFF, number, NOW - 1000 + number, kind, worker, user)


ENDED = {upid(1, "srvreload", "root@pam"): "OK",
         upid(2, "aptupdate", "ann@zek", "x"): "WARNINGS: 2",
         upid(3, "realm-sync", "ann@zek!sync"): "no route to host",
         upid(4, "termproxy", "bob@zek"): "unknown"}


@pytest.fixture(scope="module")
def root(console):
    """Logged in as root@pam, with the tasks of a process that has ended."""
    client = console.client()
    for name in ("ann", "bob"):
        client.post("access/users", userid=f"{name}@zek", password=f"secret-{name}")
    archive = LOGS / "tasks/archive"
    ends = NOW - 900, NOW - 899, NOW - 898, NOW - 5000  # the last one died unnoticed, and was listed late
    archive.write_text("".join(f"{task} {end:08X} {state}\n" for end, (task, state) in zip(ends, ENDED.items())))
    shutil.chown(archive, "www-data", "www-data")
    make_directory(LOGS / "tasks/AB", "www-data", 0o755)
    for task, state in ENDED.items():
        log = [f"line {number}" for number in range(1, 120)] + [f"TASK {state}"]
        (LOGS / "tasks/AB" / task).write_text("".join(f"2026-12-21T15:04:05+01:00: {line}\n" for line in log))
    return client


def listed(client, **filters) -> list[str]:
    return [task["worker_type"] for task in client.get("nodes/localhost/tasks", **filters)]


def test_tasks_are_filtered(root):
    for filters, expected in (
            ({}, "termproxy realm-sync aptupdate srvreload"), ({"running": 1}, ""),
            ({"errors": 1}, "termproxy realm-sync aptupdate"), ({"userfilter": "ann"}, "realm-sync aptupdate"),
            ({"typefilter": "re"}, "realm-sync srvreload"), ({"statusfilter": ["ok", "error"]}, "realm-sync srvreload"),
            ({"since": NOW - 998}, "termproxy realm-sync aptupdate"), ({"until": NOW - 998}, "aptupdate srvreload"),
            ({"start": 1, "limit": 2}, "realm-sync aptupdate"), ({"start": 3, "limit": 0}, "srvreload")):
        assert " ".join(listed(root, **filters)) == expected, filters
    page = root.request("GET", "nodes/localhost/tasks", limit=2).json
    assert page["total"] == 3  # more may follow
    assert page["data"][1] == {
        "upid": upid(3, "realm-sync", "ann@zek!sync"), "node": "localhost", "pid": 0x7FFFFFFF, "pstart": 0xAB,
        "starttime": NOW - 997, "worker_type": "realm-sync", "worker_id": None, "user": "ann@zek!sync",
        "endtime": NOW - 898, "status": "no route to host"}


def test_everybody_sees_his_own_tasks_and_those_of_his_tokens(console, root):
    ann = console.client("ann@zek")
    assert listed(ann) == ["realm-sync", "aptupdate"]
    own, other = (f"nodes/localhost/tasks/{quote(task)}" for task in (upid(3, "realm-sync", "ann@zek!sync"),
                                                                     upid(4, "termproxy", "bob@zek")))
    status = ann.get(f"{own}/status")
    assert (status["status"], status["exitstatus"]) == ("stopped", "no route to host")
    assert (status["user"], status["tokenid"], status["id"]) == ("ann@zek", "sync", None)
    for path in ("status", "log"):
        assert ann.request("GET", f"{other}/{path}").json["message"] == "task access not allowed"
    for task in own, other:  # stopping needs a right even for the tasks of one's tokens
        refusal = ann.request("DELETE", task).json["message"]
        assert refusal == "missing permissions 'System.Modify' on '/system/tasks'"

    root.put("access/acl", **{"auth-id": "ann@zek", "path": "/system/tasks", "role": "Auditor"})
    assert len(listed(ann)) == 4
    assert ann.get(f"{other}/status")["exitstatus"] == "unknown"


def test_logs_are_read_in_parts_or_downloaded(root):
    task = f"nodes/localhost/tasks/{quote(upid(1, 'srvreload', 'root@pam'))}/log"
    for query, first, count in (({}, 1, 50), ({"start": 100, "limit": 10}, 100, 10),
                                ({"start": 110, "limit": 0}, 110, 11), ({"start": 500}, None, 0)):
        log = root.request("GET", task, **query, **{"test-status": 1}).json
        assert (log["total"], log["active"], len(log["data"])) == (120, False, count)
        assert not count or log["data"][0] == {"n": first, "t": f"2026-12-21T15:04:05+01:00: line {first}"}
    whole = root.request("GET", task, download=1)
    assert whole.body == (LOGS / "tasks/AB" / upid(1, "srvreload", "root@pam")).read_bytes()
    assert whole.headers["Content-Disposition"].startswith("attachment; filename=task-console-srvreload-")
    assert "cannot be used with other parameters" in root.request("GET", task, download=1, limit=50).json["message"]
