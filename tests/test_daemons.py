"""Both daemons together: what every caller sees of them, whatever the method."""

import contextlib
import http.client
import json
import os
import signal
import socket
import ssl
import subprocess
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path
from urllib.parse import quote

import pytest

from tests.console import CONFIG, LOGS, PROGRAMS, RUN, login_headers, make_certificate, run, wait_for
from tests.simulated import reply


def test_ping_needs_no_login(console):
    answer = console.client(None).request("GET", "/api2/json/ping")
    assert (answer.status, json.loads(answer.body)) == (200, {"data": "pong"})


def test_version_needs_a_login(console):
    assert console.client().get("version")["version"] == "1.1"
    answer = console.client(None).request("GET", "version")
    assert (answer.status, answer.body) == (401, b"authentication failed")


def test_no_log_shows_a_secret(console):
    """Not even if it stands in the URL of a request that is refused."""
    secrets = {
        "POST access/ticket": "password tfa-challenge",
        "POST access/openid/login": "code",
        "POST access/tfa/root@pam": "totp value password",
        "POST auto-install/prepared": "root-password root-password-hashed",
        "POST config/access/openid": "client-key",
        "PUT config/access/ldap/none": "password",
        "POST config/acme/account": "eab_hmac_key",
        "POST config/acme/plugins": "data",
        "PUT config/acme/plugins/none": "data",
        "PUT nodes/localhost/config": "http-proxy",
        "POST nodes/localhost/certificates/custom": "key",
        "GET nodes/localhost/vncwebsocket": "vncticket",
        "POST remotes/remote": "token",
        "PUT remotes/remote/none": "token",
        "POST vxq/scan": "token",
    }
    client = console.client()
    for method, names in secrets.items():
        client.request(*method.split(), **{name: "me:hidden@there" for name in names.split()})
    client.request("GET", "/nowhere", password="hidden")
    logs = console.output + "".join(log.read_text() for log in (LOGS / "api").glob("*.log"))
    assert [method for method, names in secrets.items() for name in names.split() if f"{name}=***" not in logs] == []
    assert [line for line in logs.splitlines() if "hidden" in line] == []


def test_notes_are_guarded_by_their_digest(console):
    client = console.client()
    assert client.get("config/notes") == ""
    digest = client.request("GET", "config/notes").json["digest"]
    client.put("config/notes", notes="first\n", digest=digest)
    answer = client.request("PUT", "config/notes", {"notes": "second", "digest": digest}).json
    assert answer["message"] == "detected modified configuration - file changed by other user? Try again."
    assert client.get("config/notes") == "first\n"


def test_task_identifiers_lead_to_no_other_file(console):
    client = console.client()
    upid = "UPID:console:0000C530:001C9BEC:00000000:677E934A:..%2F..%2Fx::root@pam:"
    answer = client.request("GET", f"nodes/localhost/tasks/{upid}/log").json
    assert "unable to parse UPID" in answer["message"] or answer["message"] == "parameter verification failed"


@pytest.mark.parametrize("name, path", [("api", "ping"), ("priv", "config/notes")])
def test_reload_replaces_the_process_and_loses_no_request(console, name, path):
    before = console.pid(name)
    command = ["wrk", "--threads", 4, "--connections", 400, "--duration", "5s", "--timeout", "20s", "--header",
               f"Cookie: {login_headers('root@pam')['Cookie']}", f"https://127.0.0.1:8443/api2/json/{path}"]
    with ThreadPoolExecutor() as pool:
        load = pool.submit(run, *command)
        time.sleep(1)
        os.kill(before, signal.SIGHUP)
        wait_for(lambda: console.ended(before), 20)
        report = load.result().stdout
    assert "requests in" in report and "Socket errors" not in report and "Non-2xx" not in report, report
    assert console.pid(name) != before


def test_nobody_keeps_the_daemons_from_starting(console):
    """Any user can take the names that their control sockets would have."""
    console.stop()
    last = int(Path("/proc/sys/kernel/ns_last_pid").read_text())
    with contextlib.ExitStack() as taken:
        for pid in range(last + 1, last + 300):
            taken.enter_context(socket.socket(socket.AF_UNIX)).bind(f"\0/run/quorvex-backup/control-{pid}.sock")
        console.start()
        assert console.client().get("version")
        console.stop()
    console.start()


def test_a_broken_pam_keeps_no_other_realm_out(console):
    included = Path("/etc/pam.d/common-auth")
    text = included.read_text()
    console.stop()
    included.unlink()
    console.start(LSAN_OPTIONS="detect_leaks=0")  # PAM forgets its list of modules when it can't read its files
    included.write_text(text)


def test_nobody_else_commands_the_daemons(console, monkeypatch):
    assert (RUN / "priv.sock").stat().st_mode & 0o777 == 0o660
    commands = ("api", "run-job", "node-mapping"), ("priv", "worker-task-status", {})
    monkeypatch.setattr(console, "pid", {name: console.pid(name) for name in ("api", "priv")}.get)
    os.setegid(65534), os.seteuid(65534)
    try:
        for command in commands:
            with contextlib.suppress(ConnectionError):
                assert console.command(*command) == ""
    finally:
        os.seteuid(0), os.setegid(0)


def test_a_reload_right_after_another_one_counts(console):
    pids = [console.pid("api")]
    for _ in range(2):
        os.kill(pids[-1], signal.SIGHUP)
        pids.append(wait_for(lambda: next(iter({console.pid("api")} - set(pids)), None)))
    for pid in pids[:-1]:
        wait_for(lambda: console.ended(pid))
    console.client().get("version")


@pytest.mark.parametrize("pause", [0.01, 0.3])
def test_a_stop_right_after_a_reload_counts(console, pause):
    """Even where it reaches the process that is about to go."""
    for name in "api", "priv":
        pid = console.pid(name)
        os.kill(pid, signal.SIGHUP)
        time.sleep(pause)
        os.kill(pid, signal.SIGINT)
        wait_for(lambda: console.ended(pid))
    wait_for(lambda: not any(Path(f"/proc/{console.pid(name)}/exe").exists() for name in ("api", "priv")))
    console.start()


def test_a_reload_needs_no_room(console):
    """Where /run is full, the old process must not go without a successor."""
    used = os.statvfs("/run")
    run("mount", "-o", f"remount,nr_inodes={used.f_files - used.f_ffree}", "/run")
    try:
        for name in "api", "priv":
            pid = console.pid(name)
            os.kill(pid, signal.SIGHUP)
            wait_for(lambda: console.pid(name) != pid)
            console.client().get("config/notes")
            wait_for(lambda: console.ended(pid))
    finally:
        run("mount", "-o", f"remount,nr_inodes={used.f_files}", "/run")


def test_a_reload_hands_over_the_listening_socket_and_nothing_else(console, simulation, client):
    for name in "east", "west":
        client.post("remotes/remote", **simulation.cluster(name).registration())
    client.get("resources/list")  # over connections that the daemon keeps for a while, as it does the client's
    for name in "api", "priv":
        pid = console.pid(name)
        before = open_sockets(pid)
        os.kill(pid, signal.SIGHUP)
        wait_for(lambda: console.pid(name) != pid)
        console.client().get("config/notes")
        assert len(before & open_sockets(console.pid(name))) == 1
        wait_for(lambda: console.ended(pid))
    for name in "east", "west":
        console.client().delete(f"remotes/remote/{name}")


def open_sockets(pid: int) -> set[str]:
    files = []
    for descriptor in Path(f"/proc/{pid}/fd").iterdir():
        with contextlib.suppress(FileNotFoundError):
            files.append(os.readlink(descriptor))
    return {file for file in files if file.startswith("socket:")}


def test_a_second_privileged_daemon_leaves_the_first_one_alone(console):
    first = console.pid("priv")
    refused = subprocess.run([PROGRAMS / "zek-privd", "--help"], capture_output=True, text=True, timeout=20)
    assert (refused.returncode, refused.stderr.splitlines()[-2:]) == (
        1, ["did not understand argument --help", f"Error: another process serves '{RUN}/priv.sock'"])
    assert console.pid("priv") == first
    console.client().get("config/notes")


def test_a_second_api_daemon_leaves_the_first_one_alone(console):
    first = console.pid("api")
    refused = subprocess.run(["setpriv", "--reuid", "www-data", "--regid", "www-data", "--init-groups",
                              PROGRAMS / "zek-apid"], capture_output=True, text=True, timeout=20)
    assert (refused.returncode, refused.stderr.splitlines()[-1]) == (
        1, "Error: unable to listen on port 8443: Address already in use (os error 98)")
    assert console.pid("api") == first


def test_tasks_are_listed_on_odd_hosts(console):
    """The API daemon can't see the processes of root, and an underscore is no part of a task's identifier."""
    client = console.client()
    run("mount", "-t", "proc", "-o", "hidepid=2", "proc", "/proc")
    socket.sethostname("my_host")
    try:
        assert client.get("nodes") == [{"node": "my_host"}]
        task = client.post("nodes/localhost/termproxy")["upid"]
        assert task.startswith("UPID:my-host:")
        assert [listed["upid"] for listed in client.get("nodes/localhost/tasks", running=1)] == [task]
        assert client.get(f"nodes/localhost/tasks/{quote(task)}/status")["status"] == "running"
        client.delete(f"nodes/localhost/tasks/{quote(task)}")
        wait_for(lambda: not client.get("nodes/localhost/tasks", running=1))
        assert client.get(f"nodes/localhost/tasks/{quote(task)}/status")["exitstatus"] == "OK"
    finally:
        socket.sethostname("console")
        run("umount", "/proc")


def test_other_keys_serve_at_once(console):
    for name in "authkey.key", "authkey.pub", "csrf.key":
        (CONFIG / "auth" / name).unlink()
    run(PROGRAMS / "zek-privd", "setup")
    console.client().put("config/notes", notes="signed with another key")


def test_certificate_is_replaced_while_serving(console):
    certificate = CONFIG / "auth/api.pem"
    served = lambda: ssl.get_server_certificate(("127.0.0.1", 8443))
    client, first = console.client(), certificate.read_text()
    client.get("version")
    make_certificate()
    assert served() == first
    assert console.command("api", "reload-certificate") == "OK: null\n"
    second = certificate.read_text()
    assert served() == second != first
    client.get("version")  # over a connection that began with the first one

    certificate.write_text(first)  # which belongs to another key
    assert console.command("api", "reload-certificate") == "ERROR: private key does not match certificate\n"
    assert served() == second
    certificate.write_text(second)


def test_stop_answers_what_is_under_way(console):
    log = LOGS / "api/auth.log"
    known = log.stat().st_size
    with ThreadPoolExecutor() as pool:
        refused = pool.submit(console.client(None).request, "GET", "version")  # takes 3 s, to slow down guessing
        wait_for(lambda: log.stat().st_size > known)
        console.stop()
        assert refused.result().status == 401
    console.start()


def test_what_a_killed_daemon_was_writing_is_removed(console):
    """Much of it is secret."""
    console.stop()
    files = [CONFIG / directory / "default.tmp_a1B2c3" for directory in ("access", "acme/accounts", "auth", "autoinst")]
    for file in files:
        file.write_text("half a ke")
    console.start()
    wait_for(lambda: not any(file.exists() for file in files))


def test_neither_silence_nor_slow_clients_hold_up_a_stop(console, simulation):
    for name in "silent", "nameless":
        remote = simulation.cluster(name, nodes=3)
        console.client().post("remotes/remote", **remote.registration())
        for node in remote.nodes:
            node.freeze()
    console.client().put("remotes/remote/nameless", nodes=["nameless.example.org"])
    vault = simulation.backup_server("vault")  # falls silent in the middle of an answer
    vault.faults["* GET */snapshots"] = reply(b'\x1e{"data":', content_type="application/json-seq",
                                              **{"Content-Length": "1000"})
    console.client().post("remotes/remote", **vault.registration())
    Path("/etc/resolv.conf").write_text("search example.net\nnameserver 127.0.0.53\nnameserver 127.0.0.54\n")
    with socket.socket(type=socket.SOCK_DGRAM) as name_server, ThreadPoolExecutor() as pool:
        name_server.bind(("", 53))
        reading = [pool.submit(console.client().request, "GET", path)
                   for path in ("vxq/remotes/silent/options", "vxq/remotes/nameless/options",
                                "dqz/remotes/vault/datastore/store1/snapshots")]
        client = http.client.HTTPSConnection("127.0.0.1", 8443, context=ssl._create_unverified_context())
        slowly = (time.sleep(1) or b" " for _ in range(1000))
        pool.submit(client.request, "POST", "/api2/json/access/ticket", slowly, {"Content-Length": "1000"})
        time.sleep(1)
        console.stop()  # within 20 s
        for answer in reading:
            assert answer.result().json["message"] in ("the remote did not answer before the daemon stopped",
                                                       "the remote doesn't answer")
    console.start()


def know_no_ipv4_address(name_server: socket.socket) -> None:
    """As one does that can't ask others any more, but remembers that there is no IPv6 address."""
    while True:
        question, sender = name_server.recvfrom(512)
        is_ipv6 = question[-3] == 28
        name_server.sendto(question[:2] + (b"\x81\x80" if is_ipv6 else b"\x81\x82") + question[4:], sender)


def test_remotes_are_reached_while_name_servers_fail(client, simulation):
    cluster, hosts = simulation.cluster("named"), Path("/etc/hosts")
    node = cluster.nodes[0]
    hosts.write_text(f"{node.host} node.example.org\n")
    client.post("remotes/remote", **cluster.registration() | {"nodes": [node.url.replace(node.host, "node.example.org")]})
    client.get("vxq/remotes/named/options")
    hosts.write_text("")
    with socket.socket(type=socket.SOCK_DGRAM) as forgetful, socket.socket(type=socket.SOCK_DGRAM) as silent:
        forgetful.bind(("127.0.0.54", 53)), silent.bind(("127.0.0.55", 53))
        threading.Thread(target=know_no_ipv4_address, args=[forgetful], daemon=True).start()
        for name_server in "127.0.0.53", "127.0.0.54", "127.0.0.55":
            Path("/etc/resolv.conf").write_text(f"nameserver {name_server}\n")
            node.refuse(), node.serve()  # which drops all connections
            start = time.monotonic()
            client.get("vxq/remotes/named/options")
            assert time.monotonic() - start < 4
