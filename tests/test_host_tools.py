"""The small programs beside the daemons: the banner, the list of checks before an upgrade, and the daily job."""

import re
import socket
import subprocess
import time
from pathlib import Path

import pytest

from tests.console import PROGRAMS, run, stand_in, wait_for

RULE = "-" * 78
BANNER = f"""
{RULE}

Welcome to the Quorvex Fleet Console. Please use your web browser to
configure this server - connect to:

%s

{RULE}

"""


@pytest.mark.parametrize("addresses, body", [
    (["192.0.2.10", "127.0.1.1"], " https://192.0.2.10:8443/"),
    (["2001:db8::10"], " https://[2001:db8::10]:8443/"),
    (["127.0.1.1"], "hostname 'console' does not resolve to any non-loopback address"),
])
def test_the_banner_names_the_addresses(addresses, body):
    Path("/etc/hosts").write_text("".join(f"{address} console\n" for address in addresses))
    run(PROGRAMS / "zek-banner")
    assert Path("/etc/issue").read_text() == BANNER % body


def checklist(*, release="bookworm", version="1.1.1", kernel="6.8.12-4-vxq", active=(),
              suites=("bookworm", "bookworm-security"), dkms="") -> str:
    """The findings on such a host, without colours."""
    Path("/etc/os-release").unlink()  # which links to a file of /usr
    Path("/etc/os-release").write_text(f"VERSION_CODENAME={release}\n")
    installed = f"Package: quorvex-fleet-console\nStatus: install ok installed\nVersion: {version}\nArchitecture: all\n" \
                "Maintainer: nobody <nobody@example.org>\nDescription: the console\n\n"
    status = Path("/var/lib/dpkg/status")
    packages = re.sub(r"Package: quorvex-fleet-console\n.*?\n\n", "", status.read_text(), flags=re.S)
    status.write_text(packages + installed)
    units = "|".join(active) or "none"
    stand_in("systemctl", f'case "$2" in {units}) echo active ;; *) echo inactive ;; esac')
    stand_in("uname", f"echo {kernel}")
    stand_in("dkms", f"printf '%s' '{dkms}'")
    for old in Path("/etc/apt/sources.list.d").iterdir():
        old.unlink()
    Path("/etc/apt/sources.list").write_text("".join(f"deb http://deb.example.org {suite} main\n" for suite in suites))
    output = run(PROGRAMS / "zek-upgrade-check").stdout
    assert output.startswith("= CHECKING VERSION INFORMATION FOR QUORVEX-FLEET-CONSOLE PACKAGES =\n\nINFO: Checking for ")
    return re.sub(r"\x1b\[\d+m", "", output)


def test_a_host_is_checked_before_its_upgrade(console):
    good = checklist(active=["zek-apid", "zek-privd", "chrony.service"])
    for line in ("PASS: 'quorvex-fleet-console' has version >= 0.1.11",
                 "PASS: running kernel '6.8.12-4-vxq' is considered suitable for upgrade.",
                 "PASS: systemd unit 'zek-apid' is in state 'active'", "PASS: Detected active time synchronisation unit",
                 "PASS: found no suite mismatch", "PASS: no dkms modules found"):
        assert f"\n{line}\n" in good
    assert "FAILURES" not in good

    bad = checklist(version="0.1.10", kernel="6.1.0-18-amd64", active=["systemd-timesyncd.service"],
                    suites=["bookworm", "trixie", "stable"], dkms="module")
    for line in ("FAIL: 'quorvex-fleet-console' package is too old, please upgrade to >= 0.1.11",
                 "WARN: unexpected running and installed kernel '6.1.0-18-amd64'.",
                 "FAIL: systemd unit 'zek-privd' is in state 'inactive'\n    Please check the service for errors and start it.",
                 "NOTICE: found unusual suite 'stable', neither old 'bookworm' nor new 'trixie'..",
                 "      Mismatches:\n      found suite 'bookworm' at '/etc/apt/sources.list'\n      found suite 'trixie' at "
                 "'/etc/apt/sources.list'\n",
                 "WARN: dkms modules found, this might cause issues during upgrade.", "FAILURES:  4"):
        assert f"\n{line}" in bad
    assert "FAIL: could not match" in checklist(version="1")

    upgraded = checklist(release="trixie", kernel="6.14.8-2-vxq")
    assert "\nPASS: Already upgraded to 1.1\n" in upgraded
    assert "\nPASS: running new kernel '6.14.8-2-vxq' after upgrade.\n" in upgraded


def test_the_daily_job_refreshes_the_packages(console, client):
    stand_in("apt-get", "echo asked for packages")
    assert run(PROGRAMS / "zek-daily-update").stdout.endswith("updating apt package database\n")
    task = next(task for task in client.get("nodes/localhost/tasks") if task["worker_type"] == "aptupdate")
    assert task["status"] == "OK"
    stand_in("apt-get", "echo no network >&2")
    assert subprocess.run([PROGRAMS / "zek-daily-update"]).returncode == 1
    stand_in("apt-get", "touch /run/updated; echo Hit:1 main; echo one source fails >&2; exit 100")
    told = run("sh", "-c", f"{PROGRAMS}/zek-daily-update 2>&1 >/dev/full").stdout
    assert "one source fails" in Path(told.rpartition(" WARNINGS: 1, see ")[2].strip()).read_text()
    assert Path("/run/updated").exists()


@pytest.fixture
def journal():
    """Writes entries to a system journal of its own."""
    Path("/etc/systemd/journald.conf.d").mkdir(parents=True, exist_ok=True)
    Path("/etc/systemd/journald.conf.d/test.conf").write_text("[Journal]\nReadKMsg=no\n")
    Path("/etc/machine-id").write_text("0123456789abcdef0123456789abcdef\n")
    for directory in "/run/systemd/journal", "/run/log/journal":
        Path(directory).mkdir(parents=True)
    with subprocess.Popen(["/lib/systemd/systemd-journald"]) as daemon, socket.socket(type=socket.SOCK_DGRAM,
                                                                                      family=socket.AF_UNIX) as client:
        wait_for(Path("/run/systemd/journal/socket").exists)
        client.connect("/run/systemd/journal/socket")
        yield lambda *messages: [client.send(f"MESSAGE={message}\nSYSLOG_IDENTIFIER=test\n".encode())
                                 for message in messages]
        daemon.terminate()


def test_the_journal_is_read_page_by_page(journal):
    def read(*options) -> tuple[str, list[str], str]:
        """The messages between two cursors."""
        first, *lines, last = run(PROGRAMS / "quorvex-logcat", *options).stdout.splitlines()
        return first, [line.rpartition(" ")[2] for line in lines], last

    journal("a", "b", "c")
    wait_for(lambda: " c\n" in run(PROGRAMS / "quorvex-logcat").stdout)
    time.sleep(1 - time.time() % 1)
    since = int(time.time())
    journal("d", "e")
    wait_for(lambda: read()[1][-1] == "e")
    assert read("-n", 3)[1] == ["c", "d", "e"]
    assert read("-n", 3, "-b", since)[1] == ["d", "e"]
    first, _, last = read("-n", 4)
    assert read("-n", 2, "-f", first)[1] == ["c", "d"]
    assert read("-n", 2, "-t", last)[1] == ["c", "d"]
    assert run(PROGRAMS / "quorvex-logcat", "-f", last).stdout == ""
