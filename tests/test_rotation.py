"""The nightly log rotation, while both daemons write to the logs and one of them is replaced."""

import json
import os
import re
import signal
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path
from urllib.parse import quote

from tests.console import LOGS, NIGHTLY_JOB, STATE, make_directory, wait_for
from tests.test_logins import log_in

CHANGES = ("config/notes", {"notes": "new"}), ("access/users/root@pam", {"comment": "new"})  # one for each daemon
LINE = re.compile(rb'\S+ - \S+ \[[^]]+\] "PUT /api2/extjs/(?:config/notes|access/users/root@pam)" 200 \d+ (\S+)')


class Writer(threading.Thread):
    """Changes something through both daemons, each time under a name of its own, until it is told to stop."""

    def __init__(self, client, name: str):
        super().__init__()
        self._client, self._name = client, name
        self.sent: list[bytes] = []
        self.stopped = False

    def run(self):
        while not self.stopped:
            agent = f"{self._name}-{len(self.sent)}"
            self._client.request("PUT", *CHANGES[len(self.sent) % 2], headers={"User-Agent": agent}).data
            self.sent.append(agent.encode())


def open_once_read(pipe: Path):
    """Opens a pipe for writing as soon as somebody reads it; nothing until then."""
    try:
        return os.fdopen(os.open(pipe, os.O_WRONLY | os.O_NONBLOCK), "wb")
    except OSError:
        return None


def test_rotation_loses_no_line_and_outlives_a_reload(console):
    log, older, oldest = (LOGS / f"api/access.log{end}" for end in ("", ".1", ".2.zst"))
    logins = LOGS / "api/auth.log"
    for file in log, logins:
        os.truncate(file, 32 << 20)  # large enough for a rotation
    os.mkfifo(older)  # compressing it takes until somebody has written it
    writers = [Writer(console.client(), f"writer-{i}") for i in range(4)]
    for writer in writers:
        writer.start()

    NIGHTLY_JOB.unlink()  # it never ran, so it is due
    console.run_job("log-rotation")
    with wait_for(lambda: open_once_read(older)) as held:  # the rotation has begun
        before = {name: console.pid(name) for name in ("api", "priv")}
        for pid in before.values():
            os.kill(pid, signal.SIGHUP)
        wait_for(lambda: all(console.pid(name) != pid for name, pid in before.items()) and console.ended(before["priv"]))
        client = console.client()
        task, = client.get("nodes/localhost/tasks")
        assert task["worker_type"] == "logrotate" and "endtime" not in task
        assert not console.ended(before["api"])
        held.write(b"an older log\n")
    states = []
    while not console.ended(before["api"]):
        states.append(client.get(f"nodes/localhost/tasks/{quote(task['upid'])}/status")["status"])
    assert states == sorted(states)  # first running, then stopped
    task, = client.get("nodes/localhost/tasks")
    assert task["status"] == "OK"
    state = json.loads(NIGHTLY_JOB.read_text())
    assert state["finished"]["upid"] == task["upid"] and "OK" in state["finished"]["state"]
    assert oldest.exists()
    assert console.client(None).request("GET", "version").status == 401
    assert b"authentication failure" in logins.read_bytes()

    size = log.stat().st_size
    wait_for(lambda: log.stat().st_size > size + 10_000)
    for writer in writers:
        writer.stopped = True
    for writer in writers:
        writer.join()
    lines = older.read_bytes().rpartition(b"\0")[2].splitlines() + log.read_bytes().splitlines()
    written = [match[1] for match in map(LINE.fullmatch, lines) if match and match[1].startswith(b"writer")]
    assert sorted(written) == sorted(agent for writer in writers for agent in writer.sent)
    assert len([line for line in lines if b"writer" in line]) == len(written)
    for name in ("api", "priv"):
        assert not [file for file in os.listdir(f"/proc/{console.pid(name)}/fd")
                    if os.readlink(f"/proc/{console.pid(name)}/fd/{file}") == str(older)]


def test_a_flood_washes_no_change_away(console, client):
    """Whoever has no right is counted from some line on."""
    for name in "idle@zek", "busy@zek":
        client.post("access/users", userid=name)
    client.put("access/acl", **{"auth-id": "busy@zek", "path": "/", "role": "Administrator"})
    log = LOGS / "api/access.log"
    before = log.stat().st_size
    for user, method, path, status in ((None, "GET", "ping", 200), (None, "GET", "/nothing", 404),
                                       (None, "POST", "/api2/json/access/ticket", 400),
                                       ("idle@zek", "PUT", "access/users/idle@zek", 200)):
        sender = console.client(user)
        for _ in range(1000):
            assert sender.request(method, path, {}).status == status
        sender.close()
    with ThreadPoolExecutor(400) as strangers:
        headers = {"Cookie": "__Host-ZEKAuthCookie=none"}
        answers = strangers.map(lambda i: log_in(console, f"stranger{i}@zek", None, headers).status, range(700))
        assert set(answers) == {401}
    assert log_in(console, "idle@zek", "wrong").status == 401
    console.client("idle@zek").request("DELETE", "access/users/busy@zek")
    busy = console.client("busy@zek")
    for _ in range(400):
        busy.put("config/notes", notes="new")
    assert busy.request("POST", "/api2/json/nothing-of-busy").status == 404
    busy.close()
    client.close()
    console.stop()  # which loses no number
    console.start()
    lines = log.read_text()[before:]
    assert lines.count("config/notes") == 400
    left_out = " more lines of ::ffff:127.0.0.1 were left out\n"
    assert lines.count("/ping") < 700 and left_out in lines
    assert lines.count("/idle@zek") < 700 and " more lines of idle@zek were left out\n" in lines
    assert 0 < console.output.count("GET /nothing: 404") < 700 and left_out in console.output
    assert console.output.count(" user=stranger") < 700, "whoever invents names is still the same"
    for own in " user=idle@zek msg=", "idle@zek may not DELETE", "/nothing-of-busy: 404":
        assert own in console.output, "it came from the same address"
    before, told = log.stat().st_size, len(console.output)
    sender = console.client(None)
    for _ in range(700):  # more than two minutes have room for
        sender.request("GET", "/nothing")
    sender.close()
    assert "/nothing" in log.read_text()[before:], "the last minute counts no more"
    wait_for(lambda: left_out in log.read_text()[before:] and left_out in console.output[told:], 65)


def test_rotation_is_due_once_a_day(console):
    client = console.client()
    yesterday = f"UPID:console:00000001:00000001:00000000:{int(time.time()) - 86400:08X}:logrotate::root@pam:"
    known = len(client.get("nodes/localhost/tasks"))
    former = STATE / "rrdb/vxq/former"
    for directory in former.parent, former:
        make_directory(directory, "www-data", 0o750)
    (former / "series").touch()
    os.utime(former / "series", (time.time() - 2 * 86400,) * 2)

    def pass_over_it() -> None:
        console.run_job("log-rotation")
        wait_for(lambda: not client.get("nodes/localhost/tasks", running=1))

    states = json.dumps({"started": {"upid": yesterday}}), '{"created":{"time":1}}', "{"
    for runs, state in enumerate(states, start=1):
        NIGHTLY_JOB.write_text(state)
        pass_over_it()
        pass_over_it()
        assert len(client.get("nodes/localhost/tasks")) == known + runs, state
    assert (former / "series").exists(), "the curves of a former remote stay for a month"
    log, night = LOGS / "api/access.log", LOGS / "api/access.log.1"
    night.write_text("last night")
    for full in LOGS / "api/access-full.log", LOGS / "api/access-full.log.1":
        os.truncate(log, 1 << 31)  # somebody is filling the disk
        pass_over_it()
        assert log.stat().st_size < 1 << 20 and night.read_text() == "last night" and full.exists()
    client.close()
