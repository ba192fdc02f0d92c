"""Unattended installation: what operators prepare, the answers that machines get, and their reports."""

import hashlib
import json
import re
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path
from urllib.parse import quote
from uuid import UUID

import pytest

from tests.console import CONFIG

INSTALLATIONS = Path("/var/lib/quorvex-fleet-console/automated-installations")
CONFIGS, TOKENS = CONFIG / "autoinst/prepared.cfg", CONFIG / "autoinst/tokens.cfg"
ANSWER, PREPARED = "/api2/json/auto-install/answer", "auto-install/prepared"

DMI = {"baseboard": {}, "chassis": {}, "system": {"serial": "SN-1", "product name": "Box 7"}}
ISO = {"release": "9.1", "isorelease": "1"}
MACHINE = {"$schema": {"version": "1.0"}, "iso": ISO, "dmi": DMI,
           "product": {"fullname": "Quorvex VXQ", "product": "vxq", "enable_btrfs": False},
           "network_interfaces": [{"link": "eth0", "mac": "aa:bb:cc:dd:ee:0f"}]}
CONFIG_MEMBERS = {
    "country": "at", "fqdn": "node{{ node }}.example.com", "use-dhcp-fqdn": False, "keyboard": "de",
    "mailto": "root@example.com", "timezone": "Europe/Vienna", "root-password": "correct horse",
    "reboot-on-error": False, "reboot-mode": "reboot", "use-dhcp-network": True, "netif-name-pinning-enabled": False,
    "filesystem": {"filesystem": "zfs", "raid": "raid1", "hdsize": 32}, "disk-mode": "fixed", "disk-list": ["sda"],
    "template-counters": {"node": 1}}
STATIC_NETWORK = {"use-dhcp-network": False, "cidr": "192.0.2.{{ node + 9 }}/24", "dns": "2001:DB8:0::1",
                  "gateway": "192.0.2.1", "netdev-filter": {"ID_NET_NAME_MAC": "enx{aa,bb}*"}}
REPORT = {
    "$schema": {"version": "1.0"}, "debian-version": "12.9", "iso": ISO, "dmi": DMI, "fqdn": "node1.example.com",
    "product": {"fullname": "Quorvex VXQ", "short": "vxq", "version": "9.1"}, "machine-id": "0" * 32,
    "kernel-version": {"sysname": "Linux", "release": "6.1", "version": "#1", "machine": "x86_64"},
    "boot-info": {"mode": "efi", "secureboot": True}, "filesystem": "zfs (RAID1)", "reboot-mode": "reboot",
    "cpu-info": {"cores": 4, "cpus": 8, "flags": "fpu", "hvm": True, "model": "C", "sockets": 1},
    "disks": [{"size": 2**62, "is-bootdisk": False, "udev-properties": {"ID_MODEL": "Disk" * 1000}}],
    "network-interfaces": [{"name": "eth0", "mac": "AA", "address": "192.0.2.10/24", "is-management": True,
                            "udev-properties": {}}],
    "ssh-public-host-keys": {"ecdsa": "a", "ed25519": "b", "rsa": "c"}}


@pytest.fixture
def installer(console):
    """Asks for an answer as a machine does, which has no account."""
    def ask(token: dict | str, machine: dict = MACHINE, scheme: str = "Bearer"):
        if isinstance(token, dict):
            token = f"{token['token']['id']}:{token['secret']}"
        client = console.client(None)
        try:
            return client.request("POST", ANSWER, machine, {"Authorization": f"{scheme} {token}"})
        finally:
            client.close()
    return ask


@pytest.fixture(autouse=True)
def nothing_prepared(client):
    yield
    for config in client.get(PREPARED):
        client.delete(f"{PREPARED}/{quote(config['id'], safe='')}")
    for installation in INSTALLATIONS.glob("*"):
        installation.unlink()


def test_a_machine_is_installed_and_reports_once(client, installer):
    made = client.post(PREPARED, id="rack", **CONFIG_MEMBERS | STATIC_NETWORK | {
        "target-filter": {"/dmi/system/product name": "Box [5-7]", "/network_interfaces/0/mac": "AA:*"},
        "post-hook-base-url": "https://console.example.com:8443//", "post-hook-cert-fp": ":".join(["AB"] * 32)})
    assert "root-password-hashed" not in made["config"] and "\troot-password-hashed $y$" in CONFIGS.read_text()
    assert re.fullmatch(r"rack-[0-9a-f]{8}", made["token"]["token"]["id"])
    client.post(PREPARED, id="rest", **CONFIG_MEMBERS | {
        "is-default": True, "authorized-tokens": made["config"]["authorized-tokens"], "disk-mode": "filter",
        "disk-filter": {"ID_MODEL": "Disk*"}, "disk-filter-match": "all", "root-ssh-keys": ["ssh-ed25519 AAAA me"]})
    assert not any("root-password-hashed" in config for config in client.get(PREPARED))

    answer = installer(made["token"], scheme="bEARER")
    assert answer.headers["Content-Type"] == "application/json; charset=utf-8"
    webhook = answer.json["post-installation-webhook"]
    assert answer.json == {
        "global": {"country": "at", "fqdn": "node1.example.com", "keyboard": "de", "mailto": "root@example.com",
                   "timezone": "Europe/Vienna", "root-password-hashed": answer.json["global"]["root-password-hashed"],
                   "reboot-on-error": False, "reboot-mode": "reboot", "root-ssh-keys": []},
        "network": {"source": "from-answer", "cidr": "192.0.2.10/24", "dns": "2001:db8::1", "gateway": "192.0.2.1",
                    "filter": STATIC_NETWORK["netdev-filter"]},
        "disk-setup": {"filesystem": "zfs", "disk-list": ["sda"], "filter": {}, "zfs": {"raid": "RAID1", "hdsize": 32}},
        "post-installation-webhook": webhook}
    assert list(answer.json) == ["global", "network", "disk-setup", "post-installation-webhook"]
    newer = MACHINE | {"iso": ISO | {"codename": "x"}, "tpm": {"version": 2}}  # than this console
    assert installer(made["token"], newer).json["global"]["fqdn"] == "node2.example.com"
    other = MACHINE | {"dmi": DMI | {"system": {}}}
    rest = installer(made["token"], other).json
    assert rest["network"] == {"source": "from-dhcp"} and rest["global"]["root-ssh-keys"] == ["ssh-ed25519 AAAA me"]
    assert rest["disk-setup"] == {"filesystem": "zfs", "disk-list": [], "filter": {"ID_MODEL": "Disk*"},
                                  "filter-match": "all", "zfs": {"raid": "RAID1", "hdsize": 32}}

    base, uuid = re.fullmatch(r"(.*)/api2/json/auto-install/installations/(.*)/post-hook", webhook["url"]).groups()
    assert base == "https://console.example.com:8443" and len(webhook["auth-token"]) == 32
    assert webhook["cert-fingerprint"] == ":".join(["AB"] * 32)
    hook = f"auto-install/installations/{uuid}/post-hook"
    missing = f"404 installation {uuid} not found"
    assert client.refusal("POST", hook, token=webhook["auth-token"][:-1], **REPORT) == missing
    REPORT["disks"] *= 200
    newer = REPORT | {"cpu-info": REPORT["cpu-info"] | {"microcode": "1"}, "tpm": {"version": 2}}
    client.post(hook, token=webhook["auth-token"], **newer)
    assert client.refusal("POST", hook, token=webhook["auth-token"], **REPORT) == missing

    listing = client.request("GET", "auto-install/installations").json
    stored = b",".join(file.read_bytes() for file in sorted(INSTALLATIONS.iterdir()))
    assert listing["digest"] == hashlib.sha256(b"[" + stored + b"]").hexdigest()
    assert sorted(one["status"] for one in listing["data"]) == ["answer-sent", "finished", "in-progress"]
    assert not any("post-hook-token" in one for one in listing["data"])
    finished = next(one for one in listing["data"] if one["uuid"] == uuid)
    del REPORT["disks"][0]["is-bootdisk"]  # the default
    assert finished["post-hook-data"] == REPORT and finished["answer-id"] == "rack"
    assert finished["info"]["network_interfaces"] == [{"link": "eth0", "mac": "AA:BB:CC:DD:EE:0F"}]
    client.delete(f"auto-install/installations/{uuid}")
    assert client.refusal("DELETE", f"auto-install/installations/{uuid}") == f"404 no such entry {uuid}"


def test_only_valid_tokens_get_an_answer(console, client, installer):
    tokens = {}
    for name, members in {"good": {"enabled": True}, "disabled": {"enabled": False}, "expired": {"expire-at": 1},
                          "deleted": {}, "renewed": {"comment": "c", "expire-at": 0}}.items():
        tokens[name] = client.post("auto-install/tokens", id=name, **members)
    assert tokens["good"]["token"] == {"id": "good", "created-by": "root@pam", "enabled": True}
    client.delete("auto-install/tokens/deleted")
    old = tokens["renewed"]
    changed = client.put("auto-install/tokens/renewed", delete=["comment"], **{"regenerate-secret": True})
    assert changed["token"] == {"id": "renewed", "created-by": "root@pam", "expire-at": 0}
    assert client.put("auto-install/tokens/good", comment="x")["secret"] is None

    refused = [tokens["disabled"], tokens["expired"], tokens["deleted"], old, old | {"secret": "x"}, "nobody:x", "good",
               " good:" + tokens["good"]["secret"]]
    with ThreadPoolExecutor() as pool:
        answers = list(pool.map(installer, refused))
        answers.append(installer(tokens["good"], scheme="Basic"))
    assert {(answer.status, answer.body, answer.headers["Content-Type"]) for answer in answers} == {(401, b"", None)}
    stored = TOKENS.read_text()
    TOKENS.write_text("damaged")
    answer = installer(tokens["good"])
    assert (answer.status, answer.body) == (401, b"") and "tokens.cfg" in console.output
    TOKENS.write_text(stored)
    broken = MACHINE | {"dmi": DMI | {"system": {"serial": 1}}}
    assert installer("nobody:x", broken).status == 401
    assert b"failed to deserialize body: invalid type" in installer(tokens["good"], broken).body
    for token in (tokens["good"], changed | {"token": {"id": "renewed"}}):
        answer = installer(token)
        assert (answer.status, answer.body) == (400, b"no answer file found")

    client.post(PREPARED, id="first", **CONFIG_MEMBERS | {"is-default": True, "authorized-tokens": ["good"]})
    assert installer(changed | {"token": {"id": "renewed"}}).body == b"no answer file found", "it is for another token"
    for method, path, body, expected in (
        ("DELETE", "good", {}, "409 token still in use by answer configurations: first"),
        ("DELETE", "Good", {}, "400 unknown token: Good"),
        ("PUT", "none", {"comment": ""}, "404 no such access token: none"),
        ("PUT", "disabled", {"delete": ["enabled"]}, "400 delete/[0]: value 'enabled' is not defined in the enumeration. "
                                                     "Expected `comment` or `expire-at`."),
        ("POST", "", {"id": "good"}, "400 failed to create new token"),
        ("PUT", "good", {"digest": "0" * 64}, "400 detected modified configuration - file changed by other user? Try again."),
    ):
        assert client.refusal(method, f"auto-install/tokens/{path}".rstrip("/"), **body) == expected, (method, path)
    assert "disabled\n\tcreated-by root@pam\n\tenabled false\n\n" in TOKENS.read_text()


def test_configurations_that_could_not_serve_are_refused(client, installer):
    good = CONFIG_MEMBERS | {"target-filter": {"/iso/release": "9,*=\"x\"", "/product/name": "Box "}}
    made = client.post(PREPARED, id="good", **good)
    assert made["config"]["target-filter"] == good["target-filter"] == client.get(f"{PREPARED}/good")["target-filter"]
    client.post(PREPARED, id="default", **CONFIG_MEMBERS | {"is-default": True, "authorized-tokens": ["some"]})
    before, tokens = CONFIGS.read_bytes(), TOKENS.read_bytes()
    assert client.request("GET", PREPARED).json["digest"] == hashlib.sha256(before).hexdigest()
    no_filter = "non-default answer requires at least one target-filter entry, otherwise it can never match"
    for path, body, status, message in (
        ("", {"id": "good"}, 409, "configuration with ID good already exists"),
        ("", {"id": "other", "is-default": True}, 409, "configuration 'default' is already the default answer"),
        ("", {"id": "other", "target-filter": {}}, 400, no_filter),
        ("", {"id": "other", "disk-filter": {"id_model": "*"}}, 400, "invalid udev filter key: 'id_model'"),
        ("", {"id": "other", "template-counters": {"1st": 1}}, 400, "invalid template counter name: '1st'"),
        ("", {"id": "other", "template-counters": {"a": -1}}, 400, "template counter 'a' must not be negative"),
        ("", {"id": "good "}, 400, ""),
        ("", {"id": "   "}, 400, ""),
        ("", {"id": "x" * 65}, 400, ""),
        ("", {"id": "other", "mailto": "a "}, 400, ""),
        ("", {"id": "other", "fqdn": "a\n\tkeyboard de"}, 400, ""),
        ("", {"id": "other", "target-filter": {"/a,b=c": "*"}}, 400, ""),
        ("", {"id": "other", "filesystem": {"filesystem": "ext4", "raid": "RAID1"}}, 400, ""),
        ("", {"id": "other", "filesystem": {"filesystem": "btrfs", "compress": "lz4"}}, 400, ""),
        ("/good", {"is-default": True}, 409, "configuration 'default' is already the default answer"),
        ("/good", {"delete": ["target-filter"]}, 400, no_filter),
        ("/good", {"delete": ["cidr"]}, 400, ""),
        ("/none", {"country": "de"}, 404, "no such prepared answer configuration: none"),
    ):
        method, body = ("PUT", body) if path else ("POST", good | body)
        answer = client.refusal(method, PREPARED + path, **body)
        assert answer == f"{status} {message}" if message else answer.startswith(f"{status} "), (path, body, answer)
    assert (CONFIGS.read_bytes(), TOKENS.read_bytes()) == (before, tokens)

    changed = client.put(f"{PREPARED}/good", **{"delete": ["target-filter"], "target-filter": {"/iso/release": "*"},
                                                "authorized-tokens": []})
    assert changed["config"]["authorized-tokens"] == [changed["token"]["token"]["id"]]
    CONFIGS.write_text(CONFIGS.read_text().replace("node=", "1st=").replace("country ", "disk-filter id=1\n\tcountry "))
    client.put(f"{PREPARED}/good", country="de")  # whatever was written by hand
    for fqdn, message in (("{{ nosuch.x }}.a", b"template 'fqdn'"), ("a", b"missing hostname part"),
                          ("{{ 'a\\nb' }}", b"rendered 'fqdn' contains control characters")):
        client.put(f"{PREPARED}/good", fqdn=fqdn)
        assert installer(changed["token"]).body.startswith(message)


def test_every_id_gets_a_token(client, installer):
    for name in "Büro 1/2", "-rack", "x" * 64:
        made = client.post(PREPARED, id=name, **CONFIG_MEMBERS | {"target-filter": {"/iso/release": "*"}})
        assert installer(made["token"]).status == 200
        assert client.get(f"{PREPARED}/{quote(name, safe='')}")["authorized-tokens"] == [made["token"]["token"]["id"]]


def test_a_whole_rack_boots_while_the_configuration_changes(client, installer):
    """Every machine gets a number of its own, and no change of the operator is lost."""
    changes = {"timezone": "UTC", "country": "de", "keyboard": "fr", "mailto": "other@example.com"}
    token = client.post(PREPARED, id="rack", **CONFIG_MEMBERS | {"is-default": True})["token"]
    with ThreadPoolExecutor(50) as pool:
        answers = pool.map(lambda _: installer(token), range(200))
        names = [next(answers).json["global"]["fqdn"]]
        for name, value in changes.items():
            client.put(f"{PREPARED}/rack", **{name: value})
        names += [answer.json["global"]["fqdn"] for answer in answers]
    assert sorted(names) == sorted(f"node{i}.example.com" for i in range(1, 201))
    config = client.get(f"{PREPARED}/rack")
    assert config == config | changes | {"template-counters": {"node": 201}}


def test_installations_of_earlier_versions_are_taken_over(client):
    older = INSTALLATIONS.with_suffix(".json")
    entry = {"uuid": "0" * 32, "received-at": 1, "status": "answer-sent",
             "info": {name: value for name, value in MACHINE.items() if name != "$schema"}}
    older.write_text(json.dumps([entry]))
    assert client.get("auto-install/installations")[0]["uuid"] == "00000000-0000-0000-0000-000000000000"
    assert not older.exists()
    older.write_text("[")
    (INSTALLATIONS / "emptied-by-a-crash.json").touch()
    assert client.get("auto-install/installations")[0]["received-at"] == 1
    assert older.with_suffix(".json.broken").read_text() == "["


def test_the_greediest_give_way_when_the_records_take_too_much_room(console, client, installer):
    token = client.post(PREPARED, id="rack", **CONFIG_MEMBERS | {"is-default": True})["token"]
    assert installer(token).status == 200
    client.close(), console.stop()
    info = {name: value for name, value in MACHINE.items() if name != "$schema"}
    for number, answer, size in (1, "small", 0), (2, "greedy", 130 << 20), (3, "greedy", 130 << 20):
        entry = {"uuid": str(UUID(int=number)), "received-at": number, "status": "answer-sent", "info": info,
                 "answer-id": answer}
        (INSTALLATIONS / f"{entry['uuid']}.json").write_text(json.dumps(entry) + " " * size)
    console.start()
    assert installer(token).status == 200
    assert sorted(one["received-at"] for one in client.get("auto-install/installations"))[:2] == [1, 3]
