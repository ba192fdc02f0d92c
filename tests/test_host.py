"""The console's own host: its settings, its logs, its power switch and its network."""

import hashlib
import json
import os
import subprocess
import time
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import pytest

from tests.console import CONFIG, run, stand_in, wait_for

HOST = "nodes/localhost"
INTERFACES, PENDING = Path("/etc/network/interfaces"), Path("/etc/network/interfaces.new")


def test_settings_are_changed_by_whoever_saw_them(client):
    def digest() -> str:
        return client.request("GET", f"{HOST}/config").json["digest"]

    first = digest()
    assert first == hashlib.sha256(b"").hexdigest()
    client.put(f"{HOST}/config", **{"email-from": "root@example.com", "default-lang": "de", "digest": first})
    assert "detected modified" in client.refusal("PUT", f"{HOST}/config", **{"default-lang": "fr", "digest": first})
    assert "cipher" in client.refusal("PUT", f"{HOST}/config", **{"ciphers-tls-1.2": "NO-SUCH-CIPHER"})
    client.put(f"{HOST}/config", **{"delete": ["email-from"], "digest": digest()})
    assert client.get(f"{HOST}/config") == {"default-lang": "de"}
    (CONFIG / "node.cfg").write_text("# by hand\n\nemail-from: a@example.com\n# default-lang: fr\ndefault-lang: de\n")
    client.put(f"{HOST}/config", **{"email-from": "b@example.com", "delete": ["default-lang"]})
    assert (CONFIG / "node.cfg").read_text() == "# by hand\n\nemail-from: b@example.com\n# default-lang: fr\n"


def test_ciphers_hold_for_the_next_connection(console, client):
    def cipher() -> str:
        other = console.client()
        other.get("ping")
        return other._connection.sock.cipher()[0]

    for name in "TLS_CHACHA20_POLY1305_SHA256", "TLS_AES_256_GCM_SHA384":
        client.put(f"{HOST}/config", **{"ciphers-tls-1.3": name})
        assert cipher() == name
    unusual = "TLS_AES_128_CCM_SHA256"  # which no browser knows
    assert "no browser could connect" in client.refusal("PUT", f"{HOST}/config", **{"ciphers-tls-1.3": unusual})
    for unusable in "BROKEN", unusual:
        (CONFIG / "node.cfg").write_text(f"ciphers-tls-1.3: {unusable}\n")
        assert cipher().startswith("TLS_")
    (CONFIG / "node.cfg").write_text("")


def test_time_zones_are_changed_for_all(client):
    for zone, hours in ("Asia/Tokyo", 9), ("UTC", 0):
        client.put(f"{HOST}/time", timezone=zone)
        now = client.get(f"{HOST}/time")
        assert (now["timezone"], now["localtime"] - now["time"]) == (zone, 3600 * hours)
        assert abs(now["time"] - time.time()) < 60
        assert Path("/etc/timezone").read_text() == zone
        assert os.readlink("/etc/localtime") == f"/usr/share/zoneinfo/{zone}"
    for zone in "Asia", "Moon/Base", "../../../etc/passwd", "zone.tab":
        assert client.refusal("PUT", f"{HOST}/time", timezone=zone) == "400 No such timezone."


def test_name_servers_are_changed_without_losing_a_line(client):
    file = Path("/etc/resolv.conf")
    file.write_text("# mine\nsearch a.example b.example\n" + "".join(f"nameserver 192.0.2.{n}\n" for n in range(1, 5)))
    dns = client.get(f"{HOST}/dns")
    assert dns == {"search": "a.example", "dns1": "192.0.2.1", "dns2": "192.0.2.2", "dns3": "192.0.2.3",
                   "options": "# mine", "digest": hashlib.sha256(file.read_bytes()).hexdigest()}
    client.put(f"{HOST}/dns", search=dns["search"], dns1="2001:db8::1", delete=["dns2"], digest=dns["digest"])
    assert file.read_text() == ("search a.example b.example\nnameserver 2001:db8::1\nnameserver 192.0.2.3\n"
                                "nameserver 192.0.2.4\n# mine")
    assert "detected modified" in client.refusal("PUT", f"{HOST}/dns", dns1="192.0.2.9", digest=dns["digest"])
    for wrong in {"dns1": "example.com"}, {"search": "x\nnameserver 192.0.2.66"}:
        assert client.refusal("PUT", f"{HOST}/dns", **wrong)
    client.put(f"{HOST}/dns", search="c.example")
    assert client.get(f"{HOST}/dns")["search"] == "c.example"


def test_the_host_tells_how_it_is_and_switches_itself_off(client):
    status = client.get(f"{HOST}/status")
    assert status["kversion"] == " ".join(run("uname", option).stdout.strip() for option in ("-s", "-r", "-v"))
    printed = run("openssl", "x509", "-in", CONFIG / "auth/api.pem", "-noout", "-fingerprint", "-sha256").stdout
    assert status["info"]["fingerprint"] == printed.strip().split("=")[1].lower()
    total = os.statvfs("/")
    assert status["root"]["total"] == total.f_blocks * total.f_frsize
    assert len(status) == 12
    Path("/etc/resolv.conf").write_text("search example.org\n")
    for other in "consoles", "console.example.com":
        assert client.refusal("POST", f"nodes/{other}/status", command="reboot") == f"400 '{other}' is not this host"
    for name, command in ("Console.example.org", "reboot"), ("console", "shutdown"):
        client.post(f"nodes/{name}/status", command=command)
    assert Path("/run/systemctl").read_text() == "reboot\npoweroff\n"
    stand_in("systemctl", "echo no >&2; exit 3")
    assert client.refusal("POST", f"{HOST}/status", command="reboot") == "400 command failed with status code: 3 - no\n"


def test_a_crowd_of_readers_leaves_the_log_to_others(console, client):
    started, busy = Path("/run/readers"), Path("/run/busy")
    stand_in("journalctl", f'echo "$@" >> {started}; while [ -e {busy} ]; do sleep 0.1; done')
    client.post("access/users", userid="ann@zek")
    client.put("access/acl", path="/system", role="Auditor", **{"auth-id": "ann@zek"})
    busy.touch()
    with ThreadPoolExecutor(20) as pool:
        try:
            for _ in range(19):
                pool.submit(console.client().get, f"{HOST}/syslog")
            wait_for(started.exists)
            time.sleep(1)
            pool.submit(console.client("ann@zek").get, f"{HOST}/syslog", service="ann")
            wait_for(lambda: "ann" in started.read_text())
            assert len(started.read_text().splitlines()) < 10
        finally:
            busy.unlink()


def test_logs_and_the_report(client):
    stand_in("journalctl", r'echo "$@"; printf "bad \377\r\n"; seq 3 200000')
    stand_in("quorvex-logcat", 'echo "given: $*"')
    log = client.request("GET", f"{HOST}/syslog", start=3, limit=2, service="a b", since="2026-01-01").json
    assert (log["total"], log["data"]) == (200000, [{"n": 3, "t": "3"}, {"n": 4, "t": "4"}])
    assert client.get(f"{HOST}/syslog", limit=2) == [
        {"n": 1, "t": "-o short --no-pager"}, {"n": 2, "t": "bad \N{REPLACEMENT CHARACTER}"}]
    assert client.get(f"{HOST}/syslog", service="a b", since="2026-01-01", limit=1)[0]["t"] == \
        "-o short --no-pager --unit a b --since 2026-01-01"
    assert client.get(f"{HOST}/journal", since=100, lastentries=20, startcursor="c") == ["given: -n 20 -b 100 -f c"]
    stand_in("journalctl", "exit 1")
    assert client.get(f"{HOST}/syslog") == [{"n": 1, "t": "no content"}]

    sources = Path("/etc/apt/sources.list.d/private.list")
    sources.write_text("deb https://sesame@deb.example/a stable main\ndeb http://me:sesame@deb.example/b stable main\n")
    for proxy in "http://me:sesame@proxy:3128", "me:ses/ ame@proxy:3128", "sesame@proxy":
        (CONFIG / "node.cfg").write_text(f"http-proxy: {proxy}\n")
        report = client.get(f"{HOST}/report")
        assert "***@proxy" in report and "https://***@deb.example/a" in report
        assert "sesame" not in report and "ame@" not in report
    sources.unlink()
    assert report.startswith("## COMMANDS \n\n $ `date -R`\n```\n") and report.endswith("\n```\n")
    assert "$ `zarcstat `" in report and "`$ cat '/etc/hostname'`" in report
    (CONFIG / "node.cfg").write_text("")


@pytest.fixture
def network(client):
    """Two cards that are joined by a cable, and the file that describes them."""
    Path("/run/network").mkdir(exist_ok=True)  # where ifupdown2 has its lock
    Path("/etc/iproute2/rt_tables.d").mkdir(parents=True, exist_ok=True)  # comes with the package
    run("mount", "-t", "sysfs", "sysfs", "/sys")  # with the links of this network
    run("ip", "link", "add", "eth0", "type", "veth", "peer", "name", "eth1")
    INTERFACES.write_text("auto lo\niface lo inet loopback\n\nauto eth0\niface eth0 inet static\n"
                          "    address 192.0.2.2/24\n    address 2001:db8::2/64\n")
    yield client
    run("ip", "link", "delete", "eth0")
    run("umount", "/sys")


def addresses(interface: str) -> list[str]:
    shown = json.loads(run("ip", "-j", "address", "show", interface).stdout)[0]["addr_info"]
    return [f"{address['local']}/{address['prefixlen']}" for address in shown if address["scope"] == "global"]


def apply(client) -> str:
    return client.end_of(client.put(f"{HOST}/network"))


def test_network_changes_wait_until_they_are_applied(network):
    client = network
    assert [(entry["iface"], entry["active"]) for entry in client.get(f"{HOST}/network")] == \
        [("eth0", False), ("eth1", False)]
    client.post(f"{HOST}/network", iface="br0", type="bridge", autostart=True, bridge_ports="eth1",
                cidr="198.51.100.2/24", mtu=1400)
    listed = client.request("GET", f"{HOST}/network").json
    assert "+\tbridge-ports eth1" in listed["changes"]
    assert client.refusal("PUT", f"{HOST}/network/br0", mtu=9000, digest="0" * 64).startswith("400 detected modified")
    client.put(f"{HOST}/network/br0", mtu=1500, digest=listed["digest"])
    assert "198.51.100.2" not in INTERFACES.read_text()
    assert apply(client) == "OK"
    assert addresses("br0") == ["198.51.100.2/24"] and addresses("eth0") == ["192.0.2.2/24", "2001:db8::2/64"]
    assert "changes" not in client.request("GET", f"{HOST}/network").json

    for trick in "x\rpost-up evil", "x\\", "<% evil %>", "${evil}":
        assert client.refusal("PUT", f"{HOST}/network/br0", comments=trick)
    client.put(f"{HOST}/network/br0", bridge_vlan_aware=True)
    assert client.get(f"{HOST}/network/br0")["bridge_vlan_aware"]
    client.delete(f"{HOST}/network/br0")
    assert client.request("DELETE", f"{HOST}/network").json["reverted"]
    assert not client.request("DELETE", f"{HOST}/network").json["reverted"]
    assert client.get(f"{HOST}/network/br0")["bridge_ports"] == ["eth1"]


def test_changes_made_at_once_are_all_kept(console, network):
    bridges = [f"br{number}" for number in range(20)]
    with ThreadPoolExecutor(len(bridges)) as pool:
        for _ in pool.map(lambda name: console.client().post(f"{HOST}/network", iface=name, type="bridge"), bridges):
            pass
    assert {entry["iface"] for entry in network.get(f"{HOST}/network")} == {"eth0", "eth1", *bridges}
    network.delete(f"{HOST}/network")


def test_the_changes_of_others_are_never_overwritten(network):
    client = network
    client.put(f"{HOST}/network/eth0", comments="mine")
    with INTERFACES.open("a") as file:
        file.write("    mtu 1400\n")
    theirs = INTERFACES.read_text()
    assert "was changed by somebody else" in apply(client)
    assert INTERFACES.read_text() == theirs and PENDING.exists()
    client.delete(f"{HOST}/network")
    client.put(f"{HOST}/network/eth0", comments="mine")
    assert apply(client) == "OK"
    assert "mtu 1400" in INTERFACES.read_text() and "#mine" in INTERFACES.read_text()


def test_cards_of_debians_installer_are_reloaded(network):
    """They are marked allow-hotplug. Undoing a bridge must not take the host off the network."""
    client = network
    INTERFACES.write_text("auto lo\niface lo inet loopback\n\nallow-hotplug eth0\niface eth0 inet static\n"
                          "\taddress 192.0.2.2/24\n")
    assert apply(client) == "OK"
    client.put(f"{HOST}/network/eth0", method="manual")
    client.post(f"{HOST}/network", iface="br0", type="bridge", autostart=True, bridge_ports="eth0",
                cidr="192.0.2.2/24")
    assert apply(client) == "OK"
    assert (addresses("eth0"), addresses("br0")) == ([], ["192.0.2.2/24"])
    client.delete(f"{HOST}/network/br0")
    client.put(f"{HOST}/network/eth0", cidr="192.0.2.3/24")
    assert apply(client) == "OK"
    assert addresses("eth0") == ["192.0.2.3/24"]


def test_a_reload_says_what_it_left_undone(network):
    client = network
    run("ip", "link", "set", "eth1", "up")  # the other end of the cable
    assert apply(client) == "OK"
    client.put(f"{HOST}/network/eth0", cidr="192.0.2.3/24", autostart=False)
    task = client.put(f"{HOST}/network")
    assert client.end_of(task) == "WARNINGS: 1"
    assert client.log_of(task)[-2] == "'eth0' is still in another state than its configuration describes: address"


def test_an_alias_prevents_no_reload(network):
    with INTERFACES.open("a") as file:
        file.write("\nauto eth0:1\niface eth0:1 inet static\n    address 192.0.2.9/24\n")
    assert apply(network) == "OK"


def test_dhcp_needs_its_client_which_outlives_the_daemon(network):
    client = network
    Path("/sbin/dhclient").unlink(missing_ok=True)
    INTERFACES.write_text("auto lo\niface lo inet loopback\n\niface eth0 inet dhcp\n")
    client.put(f"{HOST}/network/eth0", comments="has another client")
    assert "needs dhclient" in client.refusal("PUT", f"{HOST}/network/eth1", method="dhcp")
    stand_in("dhclient", "")
    client.put(f"{HOST}/network/eth1", method="dhcp")
    client.delete(f"{HOST}/network")

    systemd, scopes = Path("/run/systemd/system"), Path("/run/scopes")
    systemd.mkdir(parents=True)
    stand_in("systemd-run", f'echo "$3" >>{scopes}; [ "$1 $2" = "--quiet --scope" ] && shift 2 && exec "$@"')
    assert apply(client) == "OK"
    assert scopes.read_text() == "ifreload\nifreload\n"
    stand_in("systemd-run", "exit 1")
    assert apply(client).startswith("ifreload failed: ")
    systemd.rmdir()


def test_a_reload_waits_for_the_one_that_runs(network):
    client = network
    with INTERFACES.open("a") as file:
        file.write("    post-up sleep 2\n")
    tasks = []
    for address in "192.0.2.3/24", "192.0.2.4/24":
        client.put(f"{HOST}/network/eth0", cidr=address)
        tasks.append(client.put(f"{HOST}/network"))
        wait_for(lambda: not PENDING.exists())
        time.sleep(1)
    assert [client.end_of(task) for task in tasks] == ["OK", "OK"]
    assert "192.0.2.4/24" in addresses("eth0")


def test_faults_that_were_there_before_prevent_no_change(network):
    client = network
    INTERFACES.write_text("auto bond0\niface bond0 inet manual\n\tbond-slaves eth1 gone\n")
    client.put(f"{HOST}/network/eth0", comments="spare")
    client.put(f"{HOST}/network/bond0", comments="one card is being repaired")
    assert client.refusal("PUT", f"{HOST}/network/bond0", slaves="eth1,lost") == \
        "400 bond 'bond0' - unable to find slave 'lost'"
    client.delete(f"{HOST}/network")


def test_what_others_may_not_read_stays_so(console, network):
    client = network
    with INTERFACES.open("a") as file:
        file.write("    wpa-psk secret\n")
    INTERFACES.chmod(0o600)
    client.post("access/users", userid="eve@zek", password="secret-eve")
    client.put("access/acl", **{"auth-id": "eve@zek", "path": "/system", "role": "Auditor"})
    client.put(f"{HOST}/network/eth0", mtu=1400)
    assert PENDING.stat().st_mode & 0o777 == 0o600
    for path in f"{HOST}/network", f"{HOST}/network/eth0":
        assert b"wpa-psk secret" in client.request("GET", path).body
        shown = console.client("eve@zek").request("GET", path)
        assert b"192.0.2.2/24" in shown.body and b"secret" not in shown.body
    assert "wpa-psk ***" in console.client("eve@zek").get(f"{HOST}/report")
    client.delete(f"{HOST}/network")
    INTERFACES.chmod(0o644)


def test_no_other_user_holds_the_lock_of_the_network(network):
    lock = Path("/var/lock/vxq-network.lck")
    for hold in ["flock", lock, "sleep", "60"], ["perl", "-e", f"mkdir '{lock}' while 1"]:
        lock.unlink(missing_ok=True)
        holder = subprocess.Popen(["setpriv", "--reuid", "nobody", "--clear-groups", *hold])
        wait_for(lock.exists)
        network.put(f"{HOST}/network/eth0", comments="mine")
        network.delete(f"{HOST}/network")
        holder.kill()
    assert subprocess.run(["setpriv", "--reuid", "nobody", "--clear-groups", "flock", "-n", lock, "true"],
                          capture_output=True).returncode != 0


def test_a_form_may_give_back_what_it_was_shown(network):
    client = network
    INTERFACES.write_text("auto lo\niface lo inet loopback\n\niface eth0 inet6 auto\niface eth0 inet dhcp\n"
                          "# by\thand: ${a} \\ <%b\n")
    shown = client.get(f"{HOST}/network/eth0")["comments"]
    client.put(f"{HOST}/network/eth0", comments=shown, mtu=1400)
    assert PENDING.read_text() == INTERFACES.read_text() + "\tmtu 1400\n\niface eth1 inet manual\n\n"
    client.put(f"{HOST}/network/eth0", comments=f"{shown}\nand more")
    assert client.refusal("PUT", f"{HOST}/network/eth0", comments="and ${more}")
    client.delete(f"{HOST}/network")
    INTERFACES.unlink()
    client.post(f"{HOST}/network", iface="br5", type="bridge")
    assert "+iface br5 inet manual" in client.request("GET", f"{HOST}/network").json["changes"]
    client.delete(f"{HOST}/network")


def test_a_right_on_one_interface_is_no_right_on_others(console, network):
    network.post("access/users", userid="ida@zek", password="secret-ida")
    network.put("access/acl", **{"auth-id": "ida@zek", "path": "/system/network/interfaces/br5", "role": "Administrator"})
    ida = console.client("ida@zek")
    refused = ida.refusal("POST", f"{HOST}/network", iface="br6", type="bridge")
    assert refused.startswith("403 missing permissions")
    ida.post(f"{HOST}/network", iface="br5", type="bridge")
    assert ida.refusal("DELETE", f"{HOST}/network/eth0") == "403 permission check failed"
    network.delete(f"{HOST}/network")


def test_packages_of_the_host(console, client):
    versions = {package["Package"]: package for package in client.get(f"{HOST}/apt/versions")}
    assert "quorvex-fleet-console" in versions
    repositories = client.get(f"{HOST}/apt/repositories")
    assert repositories["files"] and repositories["standard-repos"] and len(repositories["digest"]) == 64
    for update in client.get(f"{HOST}/apt/update"):
        assert update["Version"] != update.get("OldVersion")
    proxy = Path("/etc/apt/apt.conf.d/76vxqproxy")
    for url, mode in ("http://proxy:3128", 0o644), ("http://me:secret@proxy:3128", 0o600):
        client.put(f"{HOST}/config", **{"http-proxy": url})
        assert url in proxy.read_text() and proxy.stat().st_mode & 0o777 == mode
    assert "can't be used for APT" in client.refusal("PUT", f"{HOST}/config", **{"http-proxy": "http://a\"b@proxy"})
    assert client.get(f"{HOST}/config")["http-proxy"] == url and url in proxy.read_text()

    client.post("access/users", userid="reader@zek")
    client.put("access/acl", **{"auth-id": "reader@zek", "path": "/", "role": "Auditor"})
    masked = console.client("reader@zek").get(f"{HOST}/config")["http-proxy"]
    assert masked == "http://me:***@proxy:3128"
    client.put(f"{HOST}/config", **{"http-proxy": masked, "email-from": "a@example.com"})
    assert client.get(f"{HOST}/config")["http-proxy"] == url, "the masked password changes nothing"
    client.put(f"{HOST}/config", **{"delete": ["http-proxy", "email-from"]})
    assert not proxy.exists()
