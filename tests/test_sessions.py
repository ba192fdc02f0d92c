"""Sessions that must end: whoever lost his account gets it back, and the next one of a name is somebody else."""

import json
import socket
import ssl
import time

from tests.console import CONFIG
from tests.test_logins import LOGIN, log_in


def begin_session(console, name: str, password: str | None = None) -> dict[str, str]:
    answer = log_in(console, f"{name}@zek", password or f"secret-{name}")
    return {"Cookie": answer.headers["Set-Cookie"].split(";")[0],
            "CSRFPreventionToken": answer.data["CSRFPreventionToken"]}


class HalfARequest:
    """A change that is on its way, and of which the last byte is still to come."""

    def __init__(self, session: dict[str, str], path: str, **body):
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
        context.check_hostname, context.verify_mode = False, ssl.CERT_NONE
        self._connection = context.wrap_socket(socket.create_connection(("127.0.0.1", 8443)))
        text = json.dumps(body)
        headers = session | {"Host": "localhost", "Content-Type": "application/json", "Content-Length": len(text)}
        head = "".join(f"{name}: {value}\r\n" for name, value in headers.items())
        self._connection.sendall(f"PUT /api2/json/{path} HTTP/1.1\r\n{head}\r\n{text[:-1]}".encode())

    def finish(self) -> int:
        with self._connection:
            self._connection.sendall(b"}")
            return int(self._connection.recv(100).split()[1])


def test_a_stolen_account_is_won_back(console, client):
    ways = {"disabled": [{"enable": False}, {"enable": True}], "expired": [{"expire": 1}, {"expire": 0}],
            "reset": [{"password": "secret-new"}]}
    for name, changes in ways.items():
        account = f"access/users/{name}@zek"
        client.post("access/users", userid=f"{name}@zek", password=f"secret-{name}")
        thief = begin_session(console, name)
        own_change = console.client(None).request("PUT", account, {"password": f"secret-{name}"}, thief)
        assert own_change.json["success"] and console.client(None).request("GET", "version", headers=thief).status == 200
        late = HalfARequest(thief, account, password="secret-thief")
        for change in changes:
            client.put(account, **change)
        assert console.client(None).request("GET", "version", headers=thief).status == 401, name
        assert console.client(None).request("POST", LOGIN, {"username": f"{name}@zek"}, thief).status == 401, name
        assert late.finish() == 401, name
        session = begin_session(console, name, "secret-new" if name == "reset" else None)
        assert console.client(None).request("GET", "version", headers=session).status == 200


def test_a_role_that_is_withdrawn_ends_at_once(console, client):
    role = {"auth-id": "helper@zek", "path": "/", "role": "Administrator"}
    client.post("access/users", userid="helper@zek", password="secret-helper")
    client.put("access/acl", **role)
    late = HalfARequest(begin_session(console, "helper"), "config/notes", notes="late")
    client.put("access/acl", delete=True, **role)
    time.sleep(1.5)
    assert late.finish() == 403


def test_a_lost_file_brings_no_session_back(console, client):
    client.post("access/users", userid="guest@zek", password="secret-guest")
    file = CONFIG / "access/sessions.json"
    salts = json.loads(file.read_text())
    del salts["guest@zek"]  # as one who was never locked out
    file.write_text(json.dumps(salts))
    ended = begin_session(console, "guest")
    client.put("access/users/guest@zek", password="secret-new")
    for damage in None, b"", b"{", b"\xff":
        file.unlink() if damage is None else file.write_bytes(damage)
        session = begin_session(console, "guest", "secret-new")
        assert console.client(None).request("GET", "version", headers=session).status == 200, damage
        assert console.client(None).request("GET", "version", headers=ended).status == 401, damage
    kept = file.rename(file.with_name("kept"))
    file.mkdir()  # it can't be read, as where descriptors run short
    refused = console.client(None).request("GET", "version", headers=session)
    file.rmdir()
    kept.rename(file)
    assert refused.status == 503 and console.client(None).request("GET", "version", headers=session).status == 200


def test_a_deletion_that_broke_off_leaves_nothing_to_the_next_one(console, client):
    files = [CONFIG / name for name in ("access/shadow.json", "access/sessions.json", "auth/tfa.json")]
    client.post("access/users", userid="heir@zek", password="secret-heir")
    session = begin_session(console, "heir")
    (CONFIG / "auth/tfa.json").write_text('{"users":{"heir@zek":{"totp-locked":true}}}')
    left = [file.read_text() for file in files]
    client.delete("access/users/heir@zek")
    for file, text in zip(files, left):
        file.write_text(text)
    client.post("access/users", userid="heir@zek")
    assert console.client(None).request("GET", "version", headers=session).status == 401
    assert log_in(console, "heir@zek", "secret-heir").status == 401
    assert "heir" not in (CONFIG / "auth/tfa.json").read_text()
