"""The administrator's command line, beside running daemons."""

import contextlib
import json
import os
import pty
import subprocess
from pathlib import Path

from tests.console import PROGRAMS, run, wait_for
from tests.simulated import reply

COMPLETION = Path(__file__).parent.parent / "packaging/zek-admin.bash-completion"


def admin(*words, **environment: str) -> str:
    """What a command prints; it must succeed and have nothing to complain about."""
    ended = run(PROGRAMS / "zek-admin", *words, env=os.environ | environment)
    assert ended.stderr == ""
    return ended.stdout


def refusal(*words) -> str:
    refused = subprocess.run([PROGRAMS / "zek-admin", *words], capture_output=True, text=True)
    assert (refused.returncode, refused.stdout) == (255, "")
    return refused.stderr


def test_remotes_are_managed_from_a_shell(client, simulation):
    assert admin("remote", "list") == "No remotes configured\n"
    remote = simulation.cluster("east", nodes=2)
    given = remote.registration()
    first, second = given["nodes"]
    options = [f"--{name}={value}" for name, value in given.items() if name != "nodes"]
    assert admin("remote", "add", *options, "--nodes", first, "--nodes", second) == ""
    assert refusal("remote", "add", *options, "--nodes", first) == 'Error: entry "east" already exists\n'
    assert [known["id"] for known in client.get("remotes/remote")] == ["east"]

    about = f"Quorvex VXQ node east:\n    auth id: {given['authid']}\n    token: \n"
    assert admin("rem", "l") == f"{about}    nodes:\n        {first}\n        {second}\n"
    assert refusal("remote", "update", "east", "--web-url", "ftp:x") == (
        "Error: parameter verification failed - 'web-url': must be a whole address with https:// or http://\n")
    assert admin("remote", "update", "east", "--nodes", first) == ""
    assert admin("remote", "list") == f"{about}    node: {first}\n"
    assert json.loads(admin("remote", "list", "--output-format", "json")) == client.get("remotes/remote")
    assert f"│ version │ {remote.version['version']}" in admin("remote", "version", "east")
    assert json.loads(admin("remote", "version", "east", QUORVEX_OUTPUT_FORMAT="json")) == remote.version

    remote.faults["* DELETE *"] = reply(b'{"success":0,"message":"not today"}')
    assert "; with --delete-token false" in refusal("remote", "remove", "east")
    remote.faults.clear()
    client.post("remotes/remote", **given | {"id": "twin"})
    assert admin("remote", "remove", "twin") == "" and given["authid"] in remote.tokens, "east lives on"
    assert admin("remote", "remove", "east") == ""
    assert given["authid"] not in remote.tokens
    assert client.get("remotes/remote") == []


def test_a_remote_does_nothing_to_the_terminal(client, simulation):
    remote = simulation.cluster("west")
    client.post("remotes/remote", **remote.registration())
    spoken = "9\x1b[2J\x9b31m\r\nError: lost"
    remote.version["version"] = spoken
    assert "│ 9\\u001b[2J\\u009b31m │" in admin("remote", "version", "west")
    as_json = admin("remote", "version", "west", QUORVEX_OUTPUT_FORMAT="json")
    assert "\x9b" not in as_json and json.loads(as_json)["version"] == spoken
    remote.faults["* GET version"] = reply(json.dumps({"success": 0, "message": spoken}).encode())
    assert refusal("remote", "version", "west").endswith("9\\u{1b}[2J\\u{9b}31m\\r\\nError: lost)\n")
    client.delete("remotes/remote/west")


def test_the_console_reports_itself(console):
    package, version, *_ = admin("versions").split()
    assert (package, version) == ("quorvex-fleet-console", "unknown")
    assert len(admin("versions", "--verbose").splitlines()) > 2
    assert [known["Package"] for known in json.loads(admin("versions", "--output-format=json"))] == [package]
    report = admin("report")
    assert report.startswith("## COMMANDS") and "No remotes configured" in report


def test_real_bash_completes_commands(console):
    """Tab is pressed behind a command, a command in it, an option and its value."""
    process, terminal = pty.fork()
    if process == 0:
        os.execlpe("bash", "bash", "--norc", os.environ | {"PS1": "ready: "})
    os.set_blocking(terminal, False)
    shown = b""

    def shows(text: bytes) -> bool:
        nonlocal shown
        with contextlib.suppress(BlockingIOError):
            shown += os.read(terminal, 4096)
        before, found, behind = shown.partition(text)
        shown = behind if found else before
        return bool(found)

    for answer, typed in ((b"ready: ", f". {COMPLETION}\n"),
                          (b"ready: ", "zek-admin rem\tli\t--out\tjson-\t"),
                          (b"zek-admin remote list --output-format json-pretty ", "\n"),
                          (b"[]\r\n", "")):
        wait_for(lambda: shows(answer))
        os.write(terminal, typed.encode())
    os.close(terminal)
    os.waitpid(process, 0)


def test_whoever_types_gets_documentation_and_completion():
    as_nobody = ["setpriv", "--reuid", "nobody", "--clear-groups", PROGRAMS / "zek-admin"]
    assert "``zek-admin remote remove <id> [OPTIONS]``" in run(*as_nobody, "printdoc").stdout
    typed = {"COMP_LINE": "zek-admin report", "COMP_POINT": "12"}
    assert run(*as_nobody, "bashcomplete", env=os.environ | typed).stdout == "remote\nreport\n"
    refused = subprocess.run([*as_nobody, "versions"], capture_output=True, text=True)
    assert refused.returncode == 1 and refused.stderr.startswith("Error: failed to initialize worker tasks: ")


def test_the_status_tells_of_errors_that_nobody_can_read(console):
    for command in "nothing", "remote version", "remote version nowhere":
        for unreadable in "2>&-", "2>/dev/full":
            assert subprocess.run(f"{PROGRAMS}/zek-admin {command} {unreadable}", shell=True).returncode == 255
    assert run("sh", "-c", f"{PROGRAMS}/zek-admin remote list | true").stderr == ""
