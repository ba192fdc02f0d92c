"""The packages of the console's own host, beside what APT itself says about them."""

import hashlib
import os
import re
import time
from pathlib import Path

import pytest

from tests.console import run

APT = "nodes/localhost/apt"
REPOSITORY, SOURCES = Path("/var/repository"), Path("/etc/apt/sources.list.d")
CHANGELOG = "hostname (9999) stable; urgency=low\n\n  * Names are shorter.\n"

PACKAGES = "\n".join(
    f"Package: {name}\nVersion: 9999\nArchitecture: all\nMaintainer: Nobody <nobody@example.com>\nDescription: {name}\n"
    f"Filename: {name}.deb\nSize: 1\nSHA256: {'0' * 64}\n{more}" for name, more in (
        ("hostname", "Depends: fleet-helper | unwanted, unwanted | bash, nobody-has-it | fleet-helper\n"),
        ("fleet-helper", ""), ("unwanted", "")))


@pytest.fixture(scope="module")
def repository(console):
    """The only source of packages that the host has. It is signed, and newer than what is installed."""
    index = REPOSITORY / "dists/stable/main/binary-all/Packages"
    changelog = REPOSITORY / "main/h/hostname/hostname_9999.changelog"
    for path, text in (index, PACKAGES), (changelog, CHANGELOG):
        path.parent.mkdir(parents=True)
        path.write_text(text)
    digest = hashlib.sha256(index.read_bytes()).hexdigest()
    release = (f"Origin: Fleet Tests\nLabel: Fleet Tests\nSuite: stable\nCodename: stable\nArchitectures: all\n"
               f"Components: main\nDate: {time.strftime('%a, %d %b %Y %H:%M:%S UTC', time.gmtime())}\n"
               f"Changelogs: copy:{REPOSITORY}/@CHANGEPATH@.changelog\n"
               f"SHA256:\n {digest} {index.stat().st_size} main/binary-all/Packages\n")
    home = Path("/run/gnupg")
    home.mkdir(mode=0o700)
    gpg = ["gpg", "--homedir", home, "--batch", "--passphrase", ""]
    run(*gpg, "--quick-generate-key", "tests@example.com")
    run(*gpg, "--output", "/etc/apt/tests.gpg", "--export")
    run(*gpg, "--output", REPOSITORY / "dists/stable/InRelease", "--clear-sign", input=release)

    for file in [*SOURCES.iterdir(), Path("/etc/apt/sources.list"), Path("/etc/apt/apt.conf.d/docker-clean")]:
        file.unlink(missing_ok=True)
    (SOURCES / "tests.list").write_text(f"deb [signed-by=/etc/apt/tests.gpg] file://{REPOSITORY} stable main\n")


def test_what_apt_lists_is_what_the_console_lists(client, repository):
    task = client.post(f"{APT}/update")
    assert client.end_of(task) == "OK", client.log_of(task)
    listed = {package["Package"]: package for package in client.get(f"{APT}/update")}
    upgradable = {line.split("/")[0] for line in run("apt", "list", "--upgradable").stdout.splitlines()[1:]}
    assert listed.keys() == upgradable | {"fleet-helper"} and "hostname" in upgradable
    policy = run("apt-cache", "policy", "hostname").stdout
    assert f"Installed: {listed['hostname']['OldVersion']}\n  Candidate: {listed['hostname']['Version']}" in policy
    assert listed["hostname"]["Origin"] == "Fleet Tests"
    assert client.get(f"{APT}/changelog", name="hostname") == CHANGELOG

    status = Path("/var/lib/dpkg/status")
    before = status.read_text()
    status.write_text(re.sub(r"(\nPackage: hostname\n(?:.+\n)*Version: ).*", r"\g<1>9999", before))
    assert "hostname" not in {package["Package"] for package in client.get(f"{APT}/update")}
    status.write_text(before)


def test_a_fault_lasts_no_longer_than_its_cause(client, repository):
    state = Path("/var/lib/quorvex-fleet-console/pkg-state.json")
    state.unlink(missing_ok=True)
    os.mkfifo(state)
    client.get(f"{APT}/update")
    assert state.is_file()

    broken = Path("/etc/apt/apt.conf.d/99broken")
    broken.write_text("{\n")
    for _ in range(2):
        assert "Syntax error /etc/apt/apt.conf.d/99broken" in client.request("GET", f"{APT}/versions").json["message"]
    broken.unlink()
    assert client.get(f"{APT}/versions")

    away, loop = SOURCES / "away.list", SOURCES / "loop.list"
    away.write_text("deb [trusted=yes] http://127.0.0.1:1 stable main\n")
    assert client.end_of(client.post(f"{APT}/update", quiet=True)) == "WARNINGS: 1"
    away.unlink()
    loop.symlink_to(loop)
    assert [error["path"] for error in client.get(f"{APT}/repositories")["errors"]] == [str(loop)]
    loop.unlink()


def test_apt_reads_the_same_from_files_that_the_console_has_written(client, repository):
    (SOURCES / "odd.list").write_text(
        "# a note\n#\ndeb [ arch=amd64,arm64  trusted=yes ] file:/srv/a%20b stable main contrib # why\n"
        "#deb file:/srv/off x/\ndeb-src [lang=de] \"file:/srv/with blank\" stable main\ndeb file:/srv/flat ./\n"
        "# the end\n")
    (SOURCES / "odd.sources").write_text(
        "# both\nTypes: deb deb-src\nURIs: file:/srv/c\n# in between\n  file:/srv/d\nSuites: one\n# another\n two\n"
        "Components: main\nX-Note: kept\n\n\nEnabled: no\nTypes: deb\nURIs: file:/srv/e\nSuites: x/\n")
    others = (SOURCES / "tests.list").read_bytes()

    def sources() -> list[str]:
        return sorted(run("apt-get", "update", "--print-uris", "-o", "Acquire::Languages=none").stdout.splitlines())

    def entries() -> dict[str, list]:
        files = {file["path"]: file["repositories"] for file in client.get(f"{APT}/repositories")["files"]}
        for entry in sum(files.values(), []):  # the state may be written out now
            entry["Options"] = [option for option in entry.get("Options", []) if option["Key"] != "Enabled"]
        return files

    before, read, digest = sources(), entries(), client.get(f"{APT}/repositories")["digest"]
    assert len(before) == 30
    (SOURCES / "odd.list").chmod(0o600)  # as where it holds a password
    for path in SOURCES / "odd.list", SOURCES / "odd.sources":
        for index, entry in enumerate(read[str(path)]):
            for enabled in not entry["Enabled"], entry["Enabled"]:
                client.post(f"{APT}/repositories", path=str(path), index=index, enabled=enabled)
                assert (sources() == before) == (enabled == entry["Enabled"])
        end = len(read[str(path)])
        assert client.refusal("POST", f"{APT}/repositories", path=str(path), index=end, enabled=False) == (
            f"400 invalid index - {end}")
    assert entries() == read
    assert (SOURCES / "odd.list").stat().st_mode & 0o777 == 0o600
    (SOURCES / "odd.list").write_text("deb file:/srv/new stable main\n")
    assert "detected modified" in client.refusal("POST", f"{APT}/repositories", path=str(SOURCES / "odd.list"), index=0,
                                                 enabled=False, digest=digest)
    assert (SOURCES / "odd.list").read_text() == "deb file:/srv/new stable main\n"
    assert (SOURCES / "tests.list").read_bytes() == others
    for path in SOURCES.glob("odd.*"):
        path.unlink()
