"""Second factors: whoever has one never gets in with his password alone."""

import base64
import fcntl
import hmac
import json
import time
from concurrent.futures import ThreadPoolExecutor

import pytest

from tests.console import CONFIG, LOGS, RUN
from tests.test_logins import log_in, ticket_of

SECRET = b"a secret of ben's"
URI = f"otpauth://totp/Fleet:ben?secret={base64.b32encode(SECRET).decode()}"


def one_time_code(steps: int = 0) -> str:
    """The code of now, or of some time steps from now."""
    mac = hmac.digest(SECRET, (int(time.time()) // 30 + steps).to_bytes(8), "sha1")
    start = mac[-1] & 15
    return f"{(int.from_bytes(mac[start:start + 4]) & 0x7fffffff) % 1_000_000:06}"


@pytest.fixture
def root(client):
    for name in ("ben", "carl"):
        client.post("access/users", userid=f"{name}@zek", password=f"secret-{name}")
    yield client
    for name in ("ben", "carl"):
        client.request("DELETE", f"access/users/{name}@zek")


@pytest.fixture
def recovery_keys(console, root):
    """Ben sets up a phone and recovery keys."""
    ben = console.client("ben@zek")
    phone = {"type": "totp", "description": "phone", "totp": URI, "value": one_time_code()}
    ben.post("access/tfa/ben@zek", **phone, password="secret-ben")
    return ben.post("access/tfa/ben@zek", type="recovery", password="secret-ben")["recovery"]


def refusals(calls) -> list[tuple[int, str]]:
    """Makes the calls at once, since each refused one takes its time."""
    with ThreadPoolExecutor(len(calls)) as pool:
        return [(answer.status, answer.body.decode()) for answer in pool.map(lambda call: call(), calls)]


def test_a_password_is_half_a_login(console, recovery_keys):
    half = log_in(console, "ben@zek", "secret-ben")
    assert "Set-Cookie" not in half.headers and half.data["CSRFPreventionToken"] == "invalid"
    ticket = half.data["ticket"]
    cookie = {"Cookie": f"__Host-ZEKAuthCookie={ticket}"}

    def answer(response: str, user: str = "ben@zek", challenge: str = ticket):
        return lambda: log_in(console, user, response, **{"tfa-challenge": challenge})

    wrong = [
        lambda: log_in(console, "ben@zek", ticket),
        lambda: log_in(console, "ben@zek", None, cookie),
        lambda: console.client(None).request("GET", "/api2/json/version", headers=cookie),
        answer("totp:" + one_time_code(-2880)),
        answer("totp:" + one_time_code(), "carl@zek"),
        answer("totp:" + one_time_code(), challenge=ticket_of(log_in(console, "carl@zek", "secret-carl"))),
        answer("secret-ben"),
        answer("recovery:" + recovery_keys[0].upper() + "x"),
    ]
    assert {status for status, _ in refusals(wrong)} == {401}

    for right in ("totp:" + one_time_code(1), "recovery:" + recovery_keys[0]):
        statuses = sorted(status for status, _ in refusals([answer(right)] * 4))
        assert statuses == [200, 401, 401, 401], "each serves once"
    with ThreadPoolExecutor() as pool:
        with open(CONFIG / "auth/.tfa.json.lock") as others:
            fcntl.flock(others, fcntl.LOCK_EX)
            login = pool.submit(answer("recovery:" + recovery_keys[1]))
            time.sleep(0.5)
            assert not login.done(), "answers that come together are judged one after the other"
        assert ticket_of(login.result()).startswith("ZEK:ben@zek:")


def test_a_lost_phone_takes_its_lock_along(console, root, recovery_keys):
    half = log_in(console, "ben@zek", "secret-ben").data["ticket"]

    def answer(code: str):
        return lambda: log_in(console, "ben@zek", "totp:" + code, **{"tfa-challenge": half})

    refusals([answer("wrong")] * 8)
    assert answer(one_time_code())().status == 401, "eight wrong codes are enough"
    assert [user["totp-locked"] for user in root.get("access/tfa")] == [True]
    [phone] = [entry["id"] for entry in root.get("access/tfa/ben@zek") if entry["type"] == "totp"]
    root.delete(f"access/tfa/ben@zek/{phone}")
    root.post("access/tfa/ben@zek", type="totp", description="new phone", totp=URI, value=one_time_code())
    assert answer("wrong")().status == 401
    assert answer(one_time_code())().status == 200


def test_a_full_disk_keeps_nobody_out(console, recovery_keys):
    """What was asked and how often somebody was wrong can't be written, but is known all the same."""
    path = RUN / "tfa/challenges/ben@zek"
    path.unlink(missing_ok=True)
    path.mkdir()
    try:
        half = log_in(console, "ben@zek", "secret-ben").data["ticket"]
        for response, status in (("recovery:x", 401), ("recovery:" + recovery_keys[5], 200)):
            assert log_in(console, "ben@zek", response, **{"tfa-challenge": half}).status == status
    finally:
        path.rmdir()


def test_changes_need_the_password(console, root, recovery_keys):
    ben, carl = console.client("ben@zek"), console.client("carl@zek")
    phone = ben.get("access/tfa/ben@zek")[1]
    assert phone.keys() == {"type", "id", "description", "created"} and phone["type"] == "totp"
    path = f"/api2/json/access/tfa/ben@zek/{phone['id']}"
    wrong = [
        lambda: console.client("ben@zek").request("DELETE", path),
        lambda: console.client("ben@zek").request("DELETE", path, password="secret-carl"),
        lambda: console.client("ben@zek").request("PUT", path, {"enable": False}),
    ]
    assert refusals(wrong) == [(401, "missing password"), (401, "invalid credentials"), (401, "missing password")]
    assert carl.request("GET", path).status == 403
    assert carl.get("access/tfa") == [] and [user["userid"] for user in root.get("access/tfa")] == ["ben@zek"]
    ben.put(f"access/tfa/ben@zek/{phone['id']}", description="old phone", enable=False, password="secret-ben")
    assert root.get(f"access/tfa/ben@zek/{phone['id']}") == phone | {"description": "old phone", "enable": False}
    assert root.request("DELETE", "/api2/json/access/tfa/ben@zek/x").status == 404


def test_the_site_of_security_keys(console, root):
    path = "config/access/tfa/webauthn"
    assert root.get(path) is None
    assert root.request("PUT", path, {"rp": "Fleet"}).json["message"] == "missing property: 'id'"
    root.put(path, rp="Fleet", id="example.com", origin="https://Fleet.example.com")
    assert "origin" in root.request("PUT", path, {"origin": "fleet.example.com"}).json["errors"]
    answer = root.request("GET", path).json
    assert answer["data"] == {"rp": "Fleet", "id": "example.com", "origin": "https://fleet.example.com/"}
    root.put(path, digest=answer["digest"], **{"allow-subdomains": False, "delete": ["origin"]})
    assert "detected modified" in root.request("PUT", path, {"rp": "x", "digest": answer["digest"]}).json["message"]
    assert root.get(path) == {"rp": "Fleet", "id": "example.com", "allow-subdomains": False}


def test_a_deleted_user_takes_his_factors_along(console, root, recovery_keys):
    stored = (CONFIG / "auth/tfa.json").read_text()
    assert "ben@zek" in json.loads(stored)["users"] and recovery_keys[2] not in stored
    root.delete("access/users/ben@zek")
    assert "ben@zek" not in json.loads((CONFIG / "auth/tfa.json").read_text()).get("users", {})
    assert not (RUN / "tfa/challenges/ben@zek").exists()
    logs = console.output + "".join(log.read_text() for log in (LOGS / "api").glob("*.log"))
    for secret in ("secret-ben", "secret-carl", base64.b32encode(SECRET).decode(), recovery_keys[0]):
        assert secret not in logs
