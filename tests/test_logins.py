"""Logging in and out, as browsers and programs do it, and everybody who is refused."""

import base64
import json
import shutil
import time
from concurrent.futures import ThreadPoolExecutor
from threading import Barrier

import pytest

from tests.client import Response, wait_for
from tests.console import CONFIG, LOGS, login_headers, run, session_salt, sign_ticket

LOGIN = "/api2/json/access/ticket"
FORGED = {"Forwarded": 'for="192.0.2.6:4711";'}  # only the API daemon may say so, to the other one


def add_system_user(name: str, password: str) -> None:
    run("useradd", "--no-create-home", name)
    run("chpasswd", input=f"{name}:{password}")


@pytest.fixture(scope="module")
def users(console):
    """Users of both fixed realms; each has the password "secret-" and his name."""
    run("chpasswd", input="root:secret-root")
    for name in ("anna", "expired", "open"):
        add_system_user(name, f"secret-{name}")
    run("passwd", "--delete", "open")
    run("chage", "--expiredate", "1", "expired")
    client = console.client()
    for name in ("anna@pam", "expired@pam", "open@pam", "ghost@pam", "blank@zek"):
        client.post("access/users", userid=name)
    for name in ("ben", "disabled", "late"):
        client.post("access/users", userid=f"{name}@zek", password=f"secret-{name}")
    client.put("access/users/disabled@zek", enable=False)
    client.put("access/users/late@zek", expire=1)
    return client


def auth_log() -> str:
    return (LOGS / "api/auth.log").read_text()


def log_in(console, user: str, password: str | None, headers=None, **parameters) -> Response:
    body = {"username": user, "password": password} | parameters
    return console.client(None).request("POST", LOGIN, {k: v for k, v in body.items() if v is not None}, headers)


def ticket_of(response: Response) -> str:
    return response.headers["Set-Cookie"].split(";")[0].partition("=")[2]


def test_from_the_first_login_to_the_logout(console, tmp_path):
    run("chpasswd", input="root:secret-root")

    def curl(method: str, path: str, /, *options, **body):
        """Calls as a browser does, with its cookies."""
        data = ["--data", json.dumps(body), "-H", "Content-Type: application/json"] if body else []
        answer = run("curl", "--silent", "--insecure", "--request", method, "--cookie", tmp_path / "jar",
                     "--cookie-jar", tmp_path / "jar", *data, *options, f"https://localhost:8443/api2/extjs/{path}")
        answer = json.loads(answer.stdout)
        assert answer["success"], answer
        return answer["data"]

    def csrf(login: dict) -> tuple[str, str]:
        return "-H", f"CSRFPreventionToken: {login['CSRFPreventionToken']}"

    root = curl("POST", "access/ticket", username="root@pam", password="secret-root")
    assert "#HttpOnly_localhost" in (tmp_path / "jar").read_text()
    assert root["username"] == "root@pam" and root["ticket-info"].endswith("::ticketinfo") and "ticket" not in root
    curl("POST", "access/users", *csrf(root), userid="first@zek", password="secret-first")
    curl("PUT", "access/acl", *csrf(root), **{"auth-id": "first@zek", "path": "/", "role": "Administrator"})
    curl("DELETE", "access/ticket")
    assert "ZEKAuthCookie" not in (tmp_path / "jar").read_text()

    curl("POST", "access/ticket", username="first@zek", password="secret-first")
    renewed = curl("POST", "access/ticket", username="first@zek")
    curl("PUT", "config/notes", *csrf(renewed), notes="hello")
    token = curl("POST", "access/users/first@zek/token/script", *csrf(renewed), comment="for the script")
    curl("PUT", "access/acl", *csrf(renewed), **{"auth-id": token["tokenid"], "path": "/system", "role": "Auditor"})
    curl("DELETE", "access/ticket")
    with_token = f"Authorization: ZEKAPIToken={token['tokenid']}:{token['value']}"
    assert curl("GET", "config/notes", "-H", with_token) == "hello"
    assert auth_log().count("successful auth for user 'first@zek'") == 2


def test_openssl_accepts_the_tickets(console, users, tmp_path):
    text, _, signature = ticket_of(log_in(console, "ben@zek", "secret-ben")).partition("::")
    (tmp_path / "text").write_text(f"{text}:{session_salt('ben@zek')}")
    (tmp_path / "signature").write_bytes(base64.b64decode(signature + "=="))
    run("openssl", "pkeyutl", "-verify", "-rawin", "-pubin", "-inkey", CONFIG / "auth/authkey.pub", "-in",
        tmp_path / "text", "-sigfile", tmp_path / "signature")


def test_logins_are_refused_without_a_reason(console, users):
    """Only the log tells why."""
    ben = ticket_of(log_in(console, "ben@zek", "secret-ben"))
    partial = login_headers("!tfa!{}")["Cookie"].partition("=")[2]
    cases = [
        ("disabled@zek", "secret-disabled", {}, "user account disabled or expired."),
        ("late@zek", "secret-late", {}, "user account disabled or expired."),
        ("nobody@zek", "secret-nobody", {}, "user account disabled or expired."),
        ("ben@zek", "secret-anna", {}, "invalid credentials"),
        ("blank@zek", "", {}, "no password set"),
        ("anna@pam", "secret-ben", {}, "authentication error - AUTH_ERR (7)"),
        ("ghost@pam", "secret-ghost", {}, "authentication error - AUTH_ERR (7)"),
        ("open@pam", "anything", {}, "authentication error - AUTH_ERR (7)"),
        ("expired@pam", "secret-expired", {}, "authentication error - AUTH_ERR (7)"),
        ("anna@pam", ben, {}, "ticket login failed - wrong userid"),
        ("ben@zek", "ZEKTERM:", {"path": "/", "privs": "Sys.Console", "port": 5900}, "No such privilege"),
        ("ben@zek", "totp:1", {"tfa-challenge": partial}, "ticket with invalid signature"),
    ]
    with ThreadPoolExecutor(len(cases)) as pool:
        answers = list(pool.map(lambda case: log_in(console, case[0], case[1], FORGED, **case[2]), cases))
    log = auth_log()
    assert "192.0.2.6" not in log
    for (user, _, _, reason), answer in zip(cases, answers):
        assert (answer.status, answer.body) == (401, b"permission check failed."), (user, reason)
        assert f" user={user} msg={reason}\n" in log and f" user={user} msg={reason}\n" in console.output
    assert "Your account has expired" in console.output
    answer = log_in(console, "ben@zek", None, {"Cookie": f"ZEKAuthCookie={ben}"})
    assert (answer.status, answer.body) == (400, b"no password provided")
    begin = time.monotonic()
    assert log_in(console, "root@pam", None, {"Cookie": f"__Host-ZEKAuthCookie={ben}"}).status == 401
    assert time.monotonic() - begin >= 3, "nobody guesses quickly"


def test_a_session_that_has_ended_is_as_good_as_none(console, users):
    """No realm sees its ticket as a wrong password, which might lock the user out there."""
    ended = login_headers("ben@zek", age=7300)["Cookie"].replace("ZEK", "__Host-ZEK", 1)
    before = auth_log()
    assert log_in(console, "ben@zek", "secret-ben", {"Cookie": ended}).data["username"] == "ben@zek"
    assert ": successful auth for user 'ben@zek'; rhost=[::ffff:127.0.0.1]:" in auth_log()[len(before):]
    assert auth_log().count("\n") == before.count("\n") + 1
    assert log_in(console, "ben@zek", None, {"Cookie": ended}).status == 401


def test_a_terminal_ticket_confirms_its_user(console, users):
    """It belongs to one terminal, whose user needs the right to open it."""
    terminal = {"path": "/system", "privs": "Sys.Console", "port": 5900}
    ticket = sign_ticket(f"ZEKTERM::{int(time.time()):08X}", "ben@zek/system5900")
    assert log_in(console, "ben@zek", ticket, **terminal).status == 401
    assert auth_log().endswith(" user=ben@zek msg=missing permissions 'Sys.Console' on '/system'\n")
    users.put("access/acl", **{"auth-id": "ben@zek", "path": "/system", "role": "Administrator"})
    answer = log_in(console, "ben@zek", ticket, **terminal)
    assert answer.data == {"username": "ben@zek"} and "Set-Cookie" not in answer.headers
    users.put("access/acl", delete=True, **{"auth-id": "ben@zek", "path": "/system", "role": "Administrator"})


def test_requests_are_refused(console, users):
    token = users.post("access/users/ben@zek/token/weak")
    good = login_headers("ben@zek")
    without_csrf = {"Cookie": good["Cookie"]}
    forged = {"Cookie": good["Cookie"].replace("ben@zek", "root@pam")}
    bearer = {"Authorization": f"ZEKAPIToken={token['tokenid']}:{token['value']}"}
    wrong = {"Authorization": f"ZEKAPIToken={token['tokenid']}:{token['value'][::-1]}"}
    cases = [
        ("GET", "version", login_headers("ben@zek", age=7300), 401, "invalid ticket - expired"),
        ("GET", "version", forged, 401, "ticket with invalid signature"),
        ("GET", "version", login_headers("disabled@zek"), 401, "user account disabled or expired."),
        ("PUT", "config/notes", without_csrf, 401, "missing CSRF prevention token"),
        ("DELETE", "config/views/x", without_csrf, 401, "missing CSRF prevention token"),
        ("GET", "version", wrong | FORGED, 401, "API token 'ben@zek!weak': invalid credentials"),
        ("GET", "version", {}, 401, "no authentication credentials provided."),
        ("GET", "config/notes", bearer, 403, None),
    ]
    with ThreadPoolExecutor(len(cases)) as pool:
        answers = list(pool.map(
            lambda case: console.client(None).request(case[0], f"/api2/json/{case[1]}", headers=case[2]), cases))
    log = auth_log()
    assert "192.0.2.6" not in log and token["value"][::-1] not in log
    for (_, path, _, status, reason), answer in zip(cases, answers):
        text = b"authentication failed" if status == 401 else b"permission check failed"
        assert (answer.status, answer.body) == (status, text), (path, reason)
        assert not reason or f" msg={reason}\n" in log


def test_only_root_gives_the_keys(console, users):
    """The directory above is the API daemon's, who could put others in their place."""
    keys, moved = CONFIG / "auth", CONFIG / "moved"
    keys.rename(moved)
    for foreign in keys, keys / "authkey.pub":
        run("cp", "--archive", moved, keys)
        shutil.chown(foreign, "www-data")
        refused = console.client().request("GET", "version")
        shutil.rmtree(keys)
        assert refused.status == 401, foreign
    moved.rename(keys)
    assert console.client().request("GET", "version").status == 200


def test_pages_of_others_log_nobody_in(console, users):
    """A plain form can, and its reader would go on as another user."""
    form = {"Content-Type": "application/x-www-form-urlencoded"}
    for sender, status in (("cross-site", 403), ("same-site", 403), ("same-origin", 200), ("none", 200)):
        answer = console.client(None).request("POST", LOGIN, b"username=ben@zek&password=secret-ben",
                                              form | {"Sec-Fetch-Site": sender})
        assert (answer.status, "Set-Cookie" in answer.headers) == (status, status == 200), sender


def test_users_with_unusual_names_stay_logged_in(console, users):
    for name in ("semi;colon", "%61nna", 'quo"te,d', "zoë"):
        users.post("access/users", userid=f"{name}@zek", password="secret-name")
        cookie = ticket_of(log_in(console, f"{name}@zek", "secret-name"))
        answer = console.client(None).request("GET", "version", headers={"Cookie": f"__Host-ZEKAuthCookie={cookie}"})
        assert answer.data["version"]


def test_a_flood_of_wrong_logins_holds_up_nobody_else(console, users):
    """The passwords are checked on a few threads; the pause afterwards takes none, or this would last minutes."""
    attempts = 300
    ready = Barrier(attempts + 1)

    def fail(number: int) -> int:
        client = console.client(None, timeout=120)  # all of them share a few threads
        client.request("GET", "ping")
        ready.wait(60)
        user = ("ghost@pam", "anna@pam", "ben@zek", "nobody@zek")[number % 4]
        return client.request("POST", LOGIN, {"username": user, "password": "wrong"}).status

    with ThreadPoolExecutor(attempts) as pool:
        failures = [pool.submit(fail, number) for number in range(attempts)]
        ready.wait(60)
        while not any(failure.done() for failure in failures):
            users.delete("access/ticket")  # the privileged daemon still answers
            time.sleep(0.01)
        wait_for(lambda: all(failure.done() for failure in failures), 60)
        assert all(failure.result() == 401 for failure in failures)
