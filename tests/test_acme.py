"""Certificates from an authority: accounts, orders with proofs over HTTP and DNS, and renewal."""

import base64
import json
import os
import shutil
import socket
import subprocess
import tempfile
import time
from pathlib import Path

import pytest

from tests.authority import BINDING, DIRECTORY, KEY, MANAGEMENT, Authority
from tests.client import task_path
from tests.console import CONFIG, PROGRAMS, Console, clear, run, stand_in, wait_for

ACME = CONFIG / "acme"
CERTIFICATE = "nodes/localhost/certificates/acme/certificate"
HELPER = Path("/usr/share/quorvex-acme/quorvex-acme")


@pytest.fixture(scope="module")
def authority(private_system):
    authority = Authority()
    yield authority
    authority.close()


@pytest.fixture(scope="module")
def console(authority):
    """Trusts the authority, and has the helper for proofs over DNS."""
    clear()
    shutil.copytree(Path(__file__).parent.parent / "packaging/acme", HELPER.parent, dirs_exist_ok=True)
    console = Console(tempfile.TemporaryFile())
    console.start(SSL_CERT_FILE=str(authority.certificate))
    yield console
    console.stop()


@pytest.fixture(autouse=True)
def nothing_configured(console):
    yield
    for file in ACME.glob("**/*"):
        if file.is_file():
            file.unlink()


def outcome(client, task: str) -> tuple[str, list[str]]:
    """How the task ends, and what it has logged."""
    return client.end_of(task), client.log_of(task)


def register(client, **parameters) -> str:
    account = {"contact": "ann@example.org", "directory": DIRECTORY, "tos_url": "data:terms"} | parameters
    return outcome(client, client.post("config/acme/account", **account))[0]


def add_zone(client, secret: str = KEY) -> None:
    """A plugin that can prove every name below test."""
    settings = f"server=127.0.0.1\nkey=console\nsecret={secret}\n".encode()
    client.post("config/acme/plugins", id="zone", type="dns", api="nsupdate",
                data=base64.b64encode(settings).decode(), **{"validation-delay": 1})


def served_names() -> str:
    """The names in the certificate that the API daemon serves with."""
    served = run("openssl", "s_client", "-connect", "127.0.0.1:8443", input="").stdout
    return run("openssl", "x509", "-noout", "-ext", "subjectAltName", input=served).stdout


def test_an_account_lives_from_its_registration_to_its_deactivation(client, authority, console):
    accounts, file = "config/acme/account", ACME / "accounts/default"
    assert client.get("config/acme/tos", directory=DIRECTORY).startswith("data:text/plain")
    client.post("access/users", userid="eve@zek")
    assert console.client("eve@zek").request("GET", "config/acme/tos", directory=DIRECTORY).json["status"] == 403
    assert "temporary files have such names" in client.refusal("POST", accounts, name="a.tmp_backup", contact="a@b.test")
    assert register(client) == "OK"
    assert client.get(accounts) == [{"name": "default"}]
    assert client.refusal("POST", accounts, contact="ann@example.org") == "400 account default already exists"

    shown = client.get(f"{accounts}/default")
    key = json.loads(file.read_text())["key"]
    assert (shown["directory"], shown["tos"]) == (DIRECTORY, "data:terms")
    assert shown["account"]["contact"] == ["mailto:ann@example.org"]
    assert "PRIVATE KEY" not in json.dumps(shown) + console.output
    assert [(path.stat().st_mode & 0o7777, path.stat().st_uid) for path in (ACME, file.parent, file)] == [
        (0o700, 0), (0o700, 0), (0o600, 0)]

    for change, contact in (({"contact": "bob@example.org; eve@example.org"}, ["bob", "eve"]), ({}, ["bob", "eve"])):
        assert outcome(client, client.put(f"{accounts}/default", **change))[0] == "OK"
        assert client.get(f"{accounts}/default")["account"]["contact"] == [
            f"mailto:{name}@example.org" for name in contact]

    assert outcome(client, client.delete(f"{accounts}/default"))[0] == "OK"
    assert client.get(accounts) == []
    assert client.get(f"{accounts}/_deactivated_default_0")["account"]["status"] == "deactivated"
    assert register(client) == "OK"
    assert json.loads(file.read_text())["key"] != key

    authority.stop()
    state, _ = outcome(client, client.delete(f"{accounts}/default"))
    assert state.startswith(f"unable to read the directory at {DIRECTORY}: ") and "Connection refused" in state
    assert client.get(accounts) == [{"name": "default"}]
    state, log = outcome(client, client.delete(f"{accounts}/default", force=True))
    assert state == "WARNINGS: 1" and "proceedeing anyway" in log[1], log
    assert client.get(accounts) == []
    authority.start()


def test_a_customer_proves_who_he_is(client):
    accounts = "config/acme/account"
    assert "either both" in client.refusal("POST", accounts, contact="ann@example.org", eab_kid="customer-1")
    assert register(client, name="customer", **BINDING) == "OK"
    assert "unauthorized" in register(client, name="thief", **(BINDING | {"eab_hmac_key": "AAAA"}))
    assert client.get(accounts) == [{"name": "customer"}]


def test_plugins_keep_what_the_helper_needs(client):
    def data(text: bytes) -> str:
        return base64.b64encode(text).decode()

    plugins, given = "config/acme/plugins", {"id": "dns", "type": "dns", "api": "nsupdate"}
    standalone = {"plugin": "standalone", "type": "standalone"}
    assert client.get(plugins) == [standalone]
    for changes, message in (({"type": "standalone"}, 'type: invalid ACME plugin type: "standalone"'),
                             ({"id": "standalone"}, 'id: ACME plugin ID "standalone" already exists'),
                             ({"data": data(b"\xff")}, "data must be valid UTF-8")):
        assert message in client.refusal("POST", plugins, **(given | {"data": data(b"a=b")} | changes))

    client.post(plugins, **given, data=data("käse=1\n".encode()), **{"validation-delay": 5})
    shown = client.request("GET", f"{plugins}/dns").json
    assert shown["data"] == {"plugin": "dns", "type": "dns", "api": "nsupdate", "data": "käse=1\n",
                             "validation-delay": 5}
    assert "data a8Okc2U9MQo\n" in (ACME / "plugins.cfg").read_text()
    client.put(f"{plugins}/dns", data=data(b"a=b"), delete=["validation-delay"], digest=shown["digest"])
    assert "detected modified configuration" in client.refusal("PUT", f"{plugins}/dns", digest=shown["digest"])
    assert {"plugin": "dns", "type": "dns", "api": "nsupdate", "data": "a=b"} in client.get(plugins)

    assert client.refusal("PUT", f"{plugins}/standalone") == '400 cannot update plugin of type "standalone"'
    for plugin in "standalone", "dns":
        client.delete(f"{plugins}/{plugin}")
    assert client.get(plugins) == [standalone]
    assert client.refusal("DELETE", f"{plugins}/dns") == "404 no such plugin"


def test_settings_name_each_domain_once(client):
    client.put("config/certificate", acmedomain0="A.test", acmedomain3="b.test,plugin=dns")
    shown = client.request("GET", "config/certificate").json
    assert shown["data"] == {"acmedomain0": "A.test", "acmedomain3": "b.test,plugin=dns"}
    assert client.refusal("PUT", "config/certificate", acmedomain1="a.TEST") == (
        "400 duplicate domain 'a.TEST' in ACME config")
    client.put("config/certificate", delete=["acmedomain0", "acmedomain3"], digest=shown["digest"])
    assert client.get("config/certificate") == {}


def test_names_are_proved_over_http_and_over_dns(client, authority):
    """Two orders at once, so that one waits while the other does."""
    register(client)
    names = [f"acmedomain{i}" for i in range(3)]
    client.put("config/certificate", **dict(zip(names, ("One.test", "two.test", "three.test"))))
    taken = socket.create_server(("::", 80), family=socket.AF_INET6)  # for IPv6 only
    over_http = client.post(CERTIFICATE)
    add_zone(client)
    client.put("config/certificate", **{name: f"{domain},plugin=zone" for name, domain in zip(
        names, ("four.test", "five.test", "elsewhere.test,alias=proofs.test"))})
    over_dns = client.put(CERTIFICATE, force=True)
    for task in over_http, over_dns:
        state, log = outcome(client, task)
        assert state == "OK", log
        assert log.count("Triggering validation") == 3
    taken.close()
    assert log.count("teardown of _acme-challenge.proofs.test. done") == 1
    assert run("dig", "+short", "@127.0.0.1", "TXT", "_acme-challenge.four.test").stdout == ""

    served = served_names()
    assert all(f"DNS:{name}.test" in served for name in ("four", "five", "elsewhere")) or "DNS:one.test" in served
    (root := Path("/run/authority/root.pem")).write_text(authority.fetch(f"{MANAGEMENT}/roots/0"))
    chain = CONFIG / "auth/api.pem"
    run("openssl", "verify", "-CAfile", root, "-untrusted", chain, chain)


def test_a_stopped_order_takes_back_what_it_has_set_up(client):
    register(client)
    add_zone(client)
    client.put("config/certificate", acmedomain0="Six.test,plugin=zone")
    before, helper = served_names(), HELPER.read_text()
    HELPER.write_text("echo $1 $2 $3 as $(id -un):$(id -Gn); [ $1 = teardown ] || sleep 1000")
    task = client.post(CERTIFICATE)
    log = f"{task_path(task)}/log"
    wait_for(lambda: any("setup nsupdate" in line["t"] for line in client.get(log)))
    started = time.monotonic()
    client.delete(task_path(task))
    state, lines = outcome(client, task)
    assert time.monotonic() - started < 3
    assert state == "task aborted"
    assert "teardown nsupdate six.test as nobody:nogroup" in lines
    assert served_names() == before
    HELPER.write_text(helper)


def test_a_mistyped_secret_stays_out_of_the_log(client):
    register(client)
    add_zone(client, "mistyped!")
    client.put("config/certificate", acmedomain0="seven.test,plugin=zone")
    state, log = outcome(client, client.post(CERTIFICATE))
    assert "exited with error (1)" in state
    assert "could not create key from ***: bad base64 encoding" in log and "mistyped" not in str(log)


def install_certificate_for(client, days: int) -> None:
    pair = run("openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-days",
               days, "-subj", "/CN=console", "-keyout", "-").stdout
    client.post("nodes/localhost/certificates/custom", certificates=pair, key=pair)


def test_renewal_is_for_certificates_that_end_soon(client):
    for days, is_due in ((31, False), (29, True)):
        install_certificate_for(client, days)
        if is_due:
            assert client.end_of(client.put(CERTIFICATE)) == "No domains configured to be ordered from an ACME server."
        else:
            assert "does not expire within the next 30 days" in client.refusal("PUT", CERTIFICATE)


def test_the_nightly_job_renews_and_tells_when_it_can_not(console, client, authority):
    stand_in("apt-get", "echo asked >>/run/asked")
    trust = {"SSL_CERT_FILE": str(authority.certificate)}

    def status_of(program: str, *words: str) -> int:
        return subprocess.run([PROGRAMS / program, *words], env=os.environ | trust).returncode

    register(client)
    client.put("config/certificate", acmedomain0="nightly.test")
    install_certificate_for(client, 29)
    client.close()
    console.stop()
    assert status_of("zek-daily-update") == 0
    console.start(**trust)
    client = console.client()
    assert "DNS:nightly.test" in served_names()
    authority.stop()
    assert status_of("zek-admin", "acme", "certificate", "revoke") == 255
    assert "DNS:nightly.test" in served_names()
    install_certificate_for(client, 29)
    assert status_of("zek-daily-update") == 1
    assert Path("/run/asked").read_text() == "asked\nasked\n"
    authority.start()


def test_certificates_are_managed_from_a_shell(client, authority, tmp_path):
    trust = os.environ | {"SSL_CERT_FILE": str(authority.certificate), "NO_COLOR": "1"}

    def acme(*words, answers: str = "", status: int = 0) -> str:
        ended = subprocess.run([PROGRAMS / "zek-admin", "acme", *words], input=answers, capture_output=True, text=True,
                               env=trust)
        assert ended.returncode == status, ended.stderr
        return ended.stderr if status else ended.stdout

    account = ["account", "register", "shell", "ann@example.org"]
    assert acme(*account, answers="0\nx\n", status=255).endswith("Invalid selection.\n" * 3 + "Error: Aborting.\n")
    told = acme(*account, answers=f"+3\n{DIRECTORY}\ny\nno\n")
    assert "3) Custom\n" in told and "Terms of Service: data:text/plain" in told
    assert acme(*account, "--directory", DIRECTORY, status=255) == "Error: account shell already exists\n"
    shown = json.loads(acme("account", "info", "shell", "--output-format", "json"))
    assert (shown["directory"], shown["tos"][:5]) == (DIRECTORY, "data:")
    assert '"mailto:ann@example.org"' in acme("account", "info", "shell")

    (data := tmp_path / "data").write_text("a=b\n")
    acme("plugin", "add", "dns", "mine", "--api", "nsupdate", "--data", data)
    assert json.loads(acme("plugin", "config", "mine", "--output-format", "json"))["data"] == "a=b\n"
    acme("plugin", "remove", "mine")
    assert acme("plugin", "remove", "mine", status=255) == "Error: no such plugin\n"

    client.put("config/certificate", acme="account=shell", acmedomain0="shell.test")
    acme("certificate", "order", "--force")
    assert "DNS:shell.test" in served_names()
    pair = {path: path.read_bytes() for path in (CONFIG / "auth/api.key", CONFIG / "auth/api.pem")}
    for reader in "head -n 1", "cat":  # the authority has revoked it already when the second one asks
        subprocess.run(f"{PROGRAMS}/zek-admin acme certificate revoke 2>&1 | {reader}", shell=True, env=trust)
        assert "DNS:shell.test" not in served_names()
        for path, content in pair.items():
            path.write_bytes(content)
    acme("certificate", "revoke")
    assert acme("certificate", "order") == "Certificate does not expire within the next 30 days, not renewing.\n"
    client.put("config/certificate", acme="account=nobody")
    assert "Error: acme account 'nobody' does not exist\n" in acme("certificate", "order", "--force", status=255)
    acme("account", "deactivate", "shell")
