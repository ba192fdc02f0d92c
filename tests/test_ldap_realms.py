"""Realms whose users are on an LDAP server: a real one, reached in every way that it offers."""

import contextlib
import json
import socket
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import pytest

from tests.client import task_path
from tests.console import CONFIG
from tests.ldap_server import ADMIN, ADMIN_PASSWORD, BASE, PEOPLE, LdapServer, person
from tests.test_logins import auth_log, log_in

SERVER = {"server1": "localhost", "base-dn": BASE, "user-attr": "UID"}


@pytest.fixture(scope="module")
def server(console, tmp_path_factory):
    server = LdapServer(tmp_path_factory.mktemp("server"))
    yield server
    server.stop()


@pytest.fixture(scope="module")
def root(console):
    return console.client()


def make_realm(client, name: str, kind: str = "ldap", /, **options):
    return client.request("POST", f"config/access/{kind}", {"realm": name} | options).json


def synchronise(client, realm: str, **options) -> tuple[str, list[str]]:
    """How the task ends, and what it logs."""
    task = client.post(f"access/domains/{realm}/sync", **options)
    return client.end_of(task), client.log_of(task)


def test_people_log_in_as_they_do_there(console, root, server):
    secure = SERVER | {"verify": True, "capath": str(server.certificate)}
    realms = {"plain": SERVER, "upgraded": secure | {"mode": "ldap+starttls"}, "secure": secure | {"mode": "ldaps"},
              "second": secure | {"mode": "ldaps", "server1": "127.0.0.2", "server2": "localhost"},
              "spare": SERVER | {"server2": "127.0.0.2"},
              "half-dead": SERVER | {"server1": "127.0.0.6", "server2": "localhost"}}
    silent = socket.create_server(("127.0.0.6", 389))
    for name, options in realms.items():
        assert make_realm(root, name, **options)["success"]
    assert make_realm(root, "windows", "ad", server1="localhost", **{"base-dn": " "})["success"]
    assert root.get("config/access/ad/windows")["base-dn"] == BASE, "the server told it"
    cases = [(f"user7@{realm}", "secret-user7", None) for realm in (*realms, "windows")]
    cases += [
        ("user7@secure", "secret-user8", "LDAP operation result: rc=49 (Invalid credentials)"),
        ("user7@spare", "secret-user8", "LDAP operation result: rc=49 (Invalid credentials)"),
        ("user7@plain", "", "the password is empty"),
        ("user7*@plain", "secret-user7", "user not found"),
        ("user7)(uid=user7@plain", "secret-user7", "user not found"),
        ("*@plain", "secret-user7", "user not found"),
        ("nobody@plain", "secret-user7", "user not found"),
    ]
    for user in {user for user, _, _ in cases}:
        root.post("access/users", userid=user)
    with ThreadPoolExecutor(len(cases)) as pool:
        start = time.monotonic()
        answers = list(pool.map(lambda case: log_in(console, *case[:2]), cases))
        assert time.monotonic() - start < 9, "only the first connection tries the silent server"
    silent.close()
    for (user, _, refusal), answer in zip(cases, answers):
        assert answer.status == (401 if refusal else 200), (user, answer.body)
        assert not refusal or f"user={user} msg={refusal}" in auth_log()


def test_a_silent_address_is_not_the_only_one(root, server):
    """Packets to the first address of the name get lost."""
    with open("/etc/hosts", "a") as hosts:
        hosts.write("::1 two-faced\n127.0.0.1 two-faced\n")
    with socket.create_server(("::1", 389), family=socket.AF_INET6, backlog=0) as listener, contextlib.ExitStack() as full:
        for _ in range(2):
            client = full.enter_context(socket.socket(socket.AF_INET6))
            client.setblocking(False)
            client.connect_ex(listener.getsockname())
        start = time.monotonic()
        assert make_realm(root, "two-faced", **SERVER | {"server1": "two-faced"})["success"]
        assert 0.3 < time.monotonic() - start < 3


def test_changes_of_one_realm_at_once_are_all_kept(console, root, server):
    assert make_realm(root, "busy", **SERVER)["success"]
    changes = {"comment": "new", "filter": "(uid=*)", "user-classes": "person", "server2": "127.0.0.1",
               "sync-attributes": "email=mail"}

    def change(name: str) -> None:
        console.client().put("config/access/ldap/busy", **{name: changes[name]})

    with ThreadPoolExecutor(len(changes)) as pool:
        list(pool.map(change, changes))
    assert changes.items() <= root.get("config/access/ldap/busy").items()
    root.delete("config/access/ldap/busy")


def test_settings_that_do_not_work_are_not_stored(console, root, server):
    bound = SERVER | {"bind-dn": ADMIN}
    refusals = [
        ("wrong", bound, f"Missing bind password for {ADMIN}"),
        ("wrong", bound | {"password": "wrong"}, "LDAP bind failed, bind_dn or password could be incorrect: LDAP"),
        ("wrong", SERVER | {"base-dn": "dc=elsewhere"}, "Could not search LDAP realm, base_dn could be incorrect: "),
        ("wrong", SERVER | {"mode": "ldaps", "verify": True}, "TLS error: self-signed certificate"),
        ("wrong", SERVER | {"port": 1}, "I/O error: Connection refused"),
        ("zek", SERVER, "realm 'zek' already exists."),
    ]
    before = root.get("access/domains")
    for name, options, message in refusals:
        assert message in json.dumps(make_realm(root, name, **options)), options
    assert root.get("access/domains") == before

    assert make_realm(root, "bound", **bound, password=ADMIN_PASSWORD, default=True, comment="ours")["success"]
    path, passwords = "config/access/ldap/bound", CONFIG / "access/ldap-passwords.json"
    assert root.get(path) == {"realm": "bound"} | bound | {"default": True, "comment": "ours"}
    assert json.loads(passwords.read_text())["bound"] == ADMIN_PASSWORD and passwords.stat().st_mode & 0o777 == 0o600
    refused = root.request("PUT", path, {"delete": ["password"]}).json
    assert "Missing bind password" in refused["message"] and ADMIN_PASSWORD in passwords.read_text()
    root.put(path, comment="  ", verify=False)
    assert root.get(path) == {"realm": "bound"} | bound | {"verify": False, "default": True}
    passwords.write_text(json.dumps({"bound": "changed"}))
    root.post("access/users", userid="user7@bound")
    assert log_in(console, "user7@bound", "secret-user7").status == 401
    assert "user=user7@bound msg=LDAP bind failed, bind_dn or password" in auth_log(), "nobody has mistyped his own"
    passwords.write_text(json.dumps({"bound": ADMIN_PASSWORD}))
    root.put(path, default=False)
    assert "default" not in root.get(path)
    root.delete("config/access/ad/bound")  # of any kind
    assert "bound" not in json.loads(passwords.read_text()) and root.request("DELETE", path).json["status"] == 404


def test_the_company_becomes_known(root, server):
    assert make_realm(root, "corp", **SERVER | {"bind-dn": ADMIN, "password": ADMIN_PASSWORD,
                                                "sync-attributes": "email=Mail,firstname=givenName"})["success"]
    end, log = synchronise(root, "corp", **{"dry-run": True})
    assert end == "OK" and log[0].endswith("this is a DRY RUN - changes will not be persisted")
    assert len([line for line in log if "creating user" in line]) == PEOPLE
    assert not [user for user in root.get("access/users") if user["userid"].endswith("@corp")]

    assert synchronise(root, "corp")[0] == "OK"
    assert root.get("access/users/user11@corp") == {
        "userid": "user11@corp", "email": "user11@example.com", "firstname": "Person", "enable": True, "expire": 0}
    assert not [line for line in synchronise(root, "corp")[1] if "user " in line], "nothing has changed"

    root.post("access/users", userid="supplier@corp")  # whose name can't be read, but stands in that of his entry
    root.post("access/users/user3@corp/token/script")
    root.post("access/tfa/user3@corp", type="recovery")
    root.put("access/acl", **{"auth-id": "user3@corp", "path": "/", "role": "Auditor"})
    server.change(f"dn: cn=3,{BASE}\nchangetype: delete\n\n"
                     f"dn: cn=11,{BASE}\nchangetype: modify\nreplace: uid\nuid: USER11\n\n" +
                     person("meeting room", 5002).replace("\n", "\nchangetype: add\n", 1) + "\n" +
                     person("newcomer", 5000).replace("\n", "\nchangetype: add\n", 1) + "\n" +
                     person(".profile", 5001).replace("\n", "\nchangetype: add\n", 1))
    end, log = synchronise(root, "corp", **{"remove-vanished": "entry;acl", "enable-new": False})
    assert end == "WARNINGS: 3" and [line.split(": ")[-1] for line in log if "user" in line] == [
        "invalid user name in user id", "creating user newcomer@corp", "the user name '.profile@corp' begins with a dot",
        "deleting user user3@corp"]
    users = {user["userid"]: user for user in root.get("access/users", include_tokens=True)}
    assert "user3@corp" not in users and users["newcomer@corp"]["enable"] is False and users["user11@corp"]["enable"]
    left = [(CONFIG / name).read_text() for name in ("access/acl.cfg", "access/token.shadow", "auth/tfa.json")]
    assert "user3@corp" not in "".join(left)

    root.post("access/tfa/user4@corp", type="recovery")
    root.put("access/acl", **{"auth-id": "user4@corp", "path": "/", "role": "Auditor"})
    server.change(f"dn: cn=4,{BASE}\nchangetype: delete\n")
    assert "deleting user user4@corp" in "".join(synchronise(root, "corp", **{"remove-vanished": "entry"})[1])
    assert "user4@corp" in (CONFIG / "auth/tfa.json").read_text(), "his right would wait for him without it"


def pass_on(source: socket.socket, target: socket.socket, most: int) -> None:
    with contextlib.suppress(OSError):  # either may go at any time
        while most > 0 and (data := source.recv(min(most, 65536))):
            target.sendall(data)
            most -= len(data)


def relay_some(listener: socket.socket, most: int, pause: float = 0) -> None:
    """Connects one client with the server after a pause, and breaks off in the middle of its answers."""
    client, _ = listener.accept()
    time.sleep(pause)
    with client, socket.create_connection(("127.0.0.1", 389)) as server:
        questions = threading.Thread(target=pass_on, args=(client, server, 1_000_000))
        questions.start()
        pass_on(server, client, most)
        with contextlib.suppress(OSError):
            client.shutdown(socket.SHUT_RDWR)
        questions.join()


def test_half_a_company_removes_nobody(root, server):
    assert make_realm(root, "half", **SERVER)["success"]
    root.post("access/users", userid="user7@half")
    before = root.get("access/users")
    end, _ = synchronise(root, "half", **{"remove-vanished": "entry"})  # without a login, it isn't told everything
    assert end.startswith("LDAP operation result: rc=4 (Size limit exceeded)")
    root.put("config/access/ldap/half", filter="ou=renamed ", **{"base-dn": f"{BASE} "})
    assert root.get("config/access/ldap/half") == {"realm": "half"} | SERVER | {"filter": "ou=renamed"}
    end, _ = synchronise(root, "half", **{"remove-vanished": "entry"})
    assert end == "the LDAP server has no users for this realm, so nothing is changed"
    root.put("config/access/ldap/half", delete=["filter"])
    with socket.create_server(("127.0.0.3", 389)) as listener:
        threading.Thread(target=lambda: [relay_some(listener, most) for most in (1_000_000, 30_000)]).start()
        root.put("config/access/ldap/half", server1="127.0.0.3", password=ADMIN_PASSWORD, **{"bind-dn": ADMIN})
        end, _ = synchronise(root, "half", **{"remove-vanished": "entry"})
    assert end == "I/O error: the server closed the connection"
    assert root.get("access/users") == before


def test_a_login_that_takes_long_is_asked_for_once(console, root, server):
    """Some directories let people confirm it on their phone first. The other server would ask for that, too."""
    with socket.create_server(("127.0.0.7", 389)) as first, socket.create_server(("127.0.0.8", 389)) as second:
        pauses = 0, 0, 6, 0, 6, 0  # for the look at the settings, the search for the user, his login; and all once more
        threading.Thread(target=lambda: [relay_some(first, 1_000_000, pause) for pause in pauses]).start()
        assert make_realm(root, "phone", **SERVER | {"server1": "127.0.0.7", "server2": "127.0.0.8"})["success"]
        root.post("access/users", userid="user7@phone")
        assert log_in(console, "user7@phone", "secret-user7").status == 200
        second.setblocking(False)
        with pytest.raises(BlockingIOError):
            second.accept()

        root.put("config/access/ldap/phone", delete=["server2"])
        assert log_in(console, "user7@phone", "secret-user7").status == 200, "there is no other to turn to"


def test_people_log_in_while_name_servers_are_silent(console, root, server):
    hosts = Path("/etc/hosts")
    known = hosts.read_text()
    hosts.write_text(f"{known}\n127.0.0.1 directory.example.org\n")
    assert make_realm(root, "named", **SERVER | {"server1": "directory.example.org"})["success"]
    root.post("access/users", userid="user7@named")
    hosts.write_text(known)
    Path("/etc/resolv.conf").write_text("nameserver 127.0.0.53\n")
    with socket.socket(type=socket.SOCK_DGRAM) as name_server:
        name_server.bind(("127.0.0.53", 53))
        assert log_in(console, "user7@named", "secret-user7").status == 200


def element(tag: int, *content: bytes) -> bytes:
    """In the encoding of LDAP."""
    return bytes([tag, 0x84]) + sum(map(len, content)).to_bytes(4, "big") + b"".join(content)


def search_without_end(listener: socket.socket, size: int, pause: float, asked=threading.Event()) -> None:
    """Answers until the client hangs up; a look at the base alone is granted at once."""
    client, _ = listener.accept()
    with client, contextlib.suppress(OSError):
        request = client.recv(65536)
        asked.set()
        number = request[request.index(b"\x02\x01"):][:3]
        person = element(0x30, element(4, b"uid"), element(0x31, element(4, b"x" * size)))
        while BASE.encode() + b"\x0a\x01\x00" not in request:
            client.sendall(element(0x30, number, element(0x64, element(4, b"cn=x"), element(0x30, person))))
            threading.Event().wait(pause)
        client.sendall(element(0x30, number, element(0x65, b"\x0a\x01\x00\x04\x00\x04\x00")))
        client.recv(1)


def test_a_server_without_end(root):
    with socket.create_server(("127.0.0.4", 389)) as listener, ThreadPoolExecutor(1) as server:
        server.submit(search_without_end, listener, 0, 0)
        assert make_realm(root, "endless", **SERVER | {"server1": "127.0.0.4"})["success"]
        server.submit(search_without_end, listener, 1_000_000, 0)
        assert synchronise(root, "endless")[0] == "the LDAP server sent too many entries"

        asked = threading.Event()
        search = server.submit(search_without_end, listener, 1, 0.01, asked)
        task = root.post("access/domains/endless/sync")
        assert asked.wait(20)
        root.delete(task_path(task))
        search.result(10)  # it ends with its task


def test_a_silent_server_holds_up_its_own_users_only(console, root, server):
    with ThreadPoolExecutor(80) as pool, socket.create_server(("127.0.0.5", 389), backlog=100) as listener:
        pool.submit(search_without_end, listener, 0, 0)
        assert make_realm(root, "silent", **SERVER | {"server1": "127.0.0.5"})["success"]
        assert make_realm(root, "lively", **SERVER)["success"]
        for realm in "silent", "lively":
            root.post("access/users", userid=f"user7@{realm}")
        for _ in range(80):
            pool.submit(log_in, console, "user7@silent", "secret-user7")
        waiting = [listener.accept()[0] for _ in range(8)]
        start = time.monotonic()
        assert log_in(console, "user7@lively", "secret-user7").status == 200
        assert time.monotonic() - start < 10
        for connection in waiting:
            connection.close()
