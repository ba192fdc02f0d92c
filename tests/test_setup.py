"""What the privileged daemon prepares on a fresh system, and what it refuses to build on."""

import re
import shutil
import subprocess
from pathlib import Path

from tests.console import CACHE, CONFIG, LOGS, PROGRAMS, RUN, STATE, Console, clear, run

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

    # A backup was unpacked without its owners.
    for path in CONFIG / "access", CONFIG / "access/sessions.json", CONFIG / "auth", key:
        shutil.chown(path, "www-data")
    notes = CONFIG / "notes.md"
    notes.touch()
    shutil.chown(CONFIG, "root")
    known = key.read_text()
    refused = subprocess.run([PROGRAMS / "zek-privd", "setup"], capture_output=True, text=True)
    assert refused.returncode == 1
    for name in "access", "auth":
        assert f'bad owner on "{CONFIG}/{name}" (33 != 0)' in refused.stderr
    for command in re.findall("^  (.*)", refused.stderr, re.MULTILINE):
        run("sh", "-c", command)
    run(PROGRAMS / "zek-privd", "setup")
    assert key.read_text() != known, "the API daemon could have signed with it"
    assert notes.owner() == "www-data"
    assert {path: run("stat", "-c", "%a %U:%G", path).stdout.strip() for path in EXPECTED} == EXPECTED


def test_api_daemon_refuses_a_wrong_start():
    clear()
    Console()
    for command, message in (([PROGRAMS / "zek-apid", "setup"], "unexpected command line parameters"),
                             ([PROGRAMS / "zek-apid"], "api not running as api user or group (got uid 0 gid 0)")):
        refused = subprocess.run(command, capture_output=True, text=True, timeout=20)
        assert (refused.returncode, refused.stderr.splitlines()[-1]) == (1, f"Error: {message}")
    assert not (RUN / "api.pid").exists()
