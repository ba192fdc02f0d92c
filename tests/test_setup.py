"""What the privileged daemon prepares on a fresh system, and what it refuses to build on."""

import re
import shutil
import subprocess
import tempfile
from pathlib import Path

from tests.console import CACHE, CONFIG, LOGS, PROGRAMS, RUN, STATE, Console, clear, run
from tests.simulated.remote import Task

EXPECTED = {
    CONFIG: "1770 www-data:www-data",
    CONFIG / "access": "750 root:www-data",
    CONFIG / "auth": "750 root:www-data",
    CONFIG / "auth/api.key": "640 root:www-data",
    CONFIG / "auth/api.pem": "640 root:www-data",
    CONFIG / "auth/authkey.key": "600 root:root",
    CONFIG / "auth/authkey.pub": "640 root:www-data",
    CONFIG / "auth/csrf.key": "640 root:www-data",
    CONFIG / "autoinst": "750 www-data:www-data",
    RUN: "1770 root:www-data",
    RUN / "api-cache": "750 www-data:www-data",
    STATE: "755 www-data:www-data",
    STATE / "jobstates": "750 www-data:www-data",
    CACHE: "755 www-data:www-data",
    LOGS: "755 root:www-data",
    LOGS / "api": "755 www-data:www-data",
}


def test_setup_makes_files_once_and_accepts_no_others():
    clear()
    shutil.rmtree(CONFIG)
    Path("/etc/resolv.conf").write_text("domain example.org\nsearch .\n")  # as where there is no search domain
    run(PROGRAMS / "zek-privd", "setup", umask=0o027)
    assert {path: run("stat", "-c", "%a %U:%G", path).stdout.strip() for path in EXPECTED} == EXPECTED
    subject = run("openssl", "x509", "-in", CONFIG / "auth/api.pem", "-noout", "-subject", "-nameopt", "oneline").stdout
    assert "CN = console\n" in subject

    secrets = {path: path.read_bytes() for path in (CONFIG / "auth").iterdir()}
    run(PROGRAMS / "zek-privd", "setup")
    assert {path: path.read_bytes() for path in (CONFIG / "auth").iterdir()} == secrets

    (CONFIG / "auth/api.pem").unlink()
    Path("/etc/resolv.conf").unlink()
    run(PROGRAMS / "zek-privd", "setup")
    assert (CONFIG / "auth/api.pem").exists()
    secrets |= {path: path.read_bytes() for path in (CONFIG / "auth").glob("api.*")}

    # Half a key pair is of no use: both halves are made anew, and the rest stays.
    key, public = CONFIG / "auth/authkey.key", CONFIG / "auth/authkey.pub"
    public.unlink()
    run(PROGRAMS / "zek-privd", "setup")
    assert run("openssl", "pkey", "-in", key, "-pubout").stdout == public.read_text()
    assert {path for path, content in secrets.items() if path.read_bytes() != content} == {key, public}
    known = key.read_text()
    shutil.chown(public, "www-data")
    run(PROGRAMS / "zek-privd", "setup")
    assert key.read_text() != known, "the API daemon could have another one"


def test_what_comes_back_from_a_backup_can_be_used():
    """With the README's own words."""
    readme = (Path(__file__).parent.parent / "README.md").read_text()
    commands = re.findall("^    (.*)", readme.split("## After a restore")[1].split("\n## ")[0], re.MULTILINE)
    assert "systemctl" in commands[-1]
    clear()
    console = Console(tempfile.TemporaryFile())
    console.start()
    console.client().put("config/notes", notes="ours")
    console.client().post("access/users", userid="ann@zek", password="secret-ann")
    console.stop()
    places, key = (CONFIG, STATE, CACHE, LOGS), CONFIG / "auth/authkey.key"
    for damage in (("chown", "-R", "www-data:", *places), ("chown", "-R", "root:", *places),
                   ("find", *places, "-type", "f", "-exec", "chown", "root:", "{}", "+"),
                   ("find", *places, "-type", "d", "-exec", "chmod", "700", "{}", "+"),
                   ("find", *places, "-type", "f", "-exec", "chmod", "600", "{}", "+"),
                   ("chmod", "-R", "755", CONFIG)):
        known = key.read_text()
        run(*damage)
        run("sh", "-c", f"PATH={PROGRAMS}:$PATH\n" + "\n".join(commands[:-1]))
        assert (key.read_text() != known) == ("www-data:" in damage), "the API daemon could have signed with its own"
        assert {file.stat().st_mode & 0o777 for file in (key, CONFIG / "access/shadow.json")} == {0o600}
        console.start()
        client = console.client()
        assert client.get("config/notes") == "ours"
        client.put("config/notes", notes="ours")
        client.put("access/users/root@pam", comment="ours")
        client.close()
        console.stop()


def test_a_backup_brings_its_tasks_to_a_new_host(simulation):
    clear()
    console, tasks, remotes = Console(tempfile.TemporaryFile()), CACHE / "remote-tasks", CONFIG / "remotes.cfg"
    east = simulation.cluster("east")
    console.start()
    client = console.client()
    client.post("remotes/remote", **east.registration())
    for age in 3600, 0:
        task = Task(east, "node1", "vzdump", "100", "root@pam")
        task.starttime -= age
        task.upid = east.upid(task)
        task.end()
        east.tasks.append(task)
    client.end_of(client.post("remotes/tasks/refresh"))
    console.run_job("remote-task-archives")
    known = client.get("remotes/tasks/list")
    assert len(known) == 2
    client.close()
    console.stop()
    run("tar", "-cf", "/run/backup.tar", tasks, remotes)
    run("rm", "-r", tasks, remotes)
    console.start()
    console.run_job("remote-task-archives")
    console.stop()
    run("tar", "-xf", "/run/backup.tar", "-C", "/")
    console.start()
    client = console.client()
    assert client.get("remotes/tasks/list") == known
    client.close()
    console.stop()


def test_api_daemon_refuses_a_wrong_start():
    clear()
    Console()
    for command, message in (([PROGRAMS / "zek-apid", "setup"], "unexpected command line parameters"),
                             ([PROGRAMS / "zek-apid"], "api not running as api user or group (got uid 0 gid 0)")):
        refused = subprocess.run(command, capture_output=True, text=True, timeout=20)
        assert (refused.returncode, refused.stderr.splitlines()[-1]) == (1, f"Error: {message}")
    assert not (RUN / "api.pid").exists()
