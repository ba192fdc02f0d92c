"""Logins through an OpenID provider, an honest one and one that lies."""

import json
import time
from concurrent.futures import ThreadPoolExecutor
from urllib.parse import parse_qs, urlsplit

import pytest

from tests.console import LOGS, RUN
from tests.simulated.provider import CLIENT, SECRET, Provider
from tests.test_logins import auth_log

REDIRECT = "https://localhost:8443/"


@pytest.fixture(scope="module")
def root(console):
    return console.client()


@pytest.fixture(scope="module")
def provider(root, tmp_path_factory):
    provider = Provider(tmp_path_factory.mktemp("provider"))
    root.post("config/access/openid", realm="id", autocreate=True, scopes="email,  profile;groups", **{
        "issuer-url": provider.url, "client-id": CLIENT, "client-key": SECRET, "audiences": "friend",
        "username-claim": "username"})
    yield provider
    provider.stop()


def go_to_provider(console) -> str:
    return console.client(None).post("access/openid/auth-url", realm="id", **{"redirect-url": REDIRECT})


def come_back(console, *logins: dict):
    """The answers to all of them, which come at once, since each refused one takes its time."""
    with ThreadPoolExecutor(len(logins)) as pool:
        return list(pool.map(lambda brought: console.client(None).request(
            "POST", "/api2/json/access/openid/login", brought), logins))


def test_from_the_first_url_to_a_ticket(console, root, provider):
    url = go_to_provider(console)
    query = parse_qs(urlsplit(url).query)
    assert query["scope"] == ["openid email profile groups"] and query["code_challenge_method"] == ["S256"]
    brought = provider.authorize(url)
    answers = sorted(come_back(console, *[brought] * 4), key=lambda answer: answer.status)
    assert [answer.status for answer in answers] == [200, 401, 401, 401], "a state serves once"
    assert answers[1].body == b"no openid auth state found (possible timeout)"
    assert answers[0].data["username"] == "ann@id" and "ticket" not in answers[0].data
    cookie = answers[0].headers["Set-Cookie"].split(";")[0]
    assert cookie.startswith("__Host-ZEKAuthCookie=ZEK:ann@id:")
    assert console.client(None).request("GET", "version", headers={"Cookie": cookie}).status == 200
    assert root.get("access/users/ann@id") == {"userid": "ann@id", "firstname": "Ann"}, "a long name is left out"
    assert "successful auth for user 'ann@id'" in auth_log()


def test_somebody_new_logs_in_twice_at_once(console, provider):
    logins = [provider.authorize(go_to_provider(console), person={"preferred_username": "twin"}) for _ in range(4)]
    assert [answer.status for answer in come_back(console, *logins)] == [200] * 4


def test_lies_let_nobody_in(console, provider):
    token, person = "Failed to verify ID token: ", "Failed to contact userinfo endpoint: "
    cases = [
        ({"claims": {"iss": "https://id.example.com"}}, token),
        ({"claims": {"aud": "another"}}, token),
        ({"claims": {"aud": ["friend"]}}, token),
        ({"claims": {"aud": [CLIENT, "stranger"]}}, token),
        ({"claims": {"nonce": "of another login"}}, token),
        ({"claims": {"exp": time.time() - 1}}, token),
        ({"alg": "none"}, token),
        ({"alg": "HS256"}, token),
        ({"key": provider.other_key}, token),
        ({"person": {"sub": "4712", "preferred_username": "root"}}, person + "Failed to verify claims"),
        ({"person": {"preferred_username": "two words"}}, "invalid user name in user id"),
        ({"person": {"preferred_username": "x" * 62}}, ""),
        ({"person": {"preferred_username": None}}, "missing claim 'username'"),
        ({"person": {"preferred_username": ".eve"}}, "the user name '.eve@id' begins with a dot"),
        ({"token": {"id_token": None}}, "Server did not return an ID token"),
        ({"token": {"endless": True}}, "Failed to contact token endpoint: "),
    ]
    logins = [provider.authorize(go_to_provider(console), **lies) for lies, _ in cases]
    for (lies, refusal), answer in zip(cases, come_back(console, *logins)):
        assert answer.status == 401 and answer.body.decode().startswith(refusal), (lies, answer.body)
        assert "Set-Cookie" not in answer.headers
    honest = provider.authorize(go_to_provider(console), claims={"aud": ["friend", CLIENT]})
    assert come_back(console, honest)[0].status == 200


def test_providers_that_are_none(console, provider):
    cases = [({"configuration": {"issuer": provider.url + "/"}}, "unexpected issuer URI"),
             ({"configuration": {"endless": True}}, "IO error - "), ({"keys": {"endless": True}}, "IO error - "),
             ({"keys": {"keys": [{}] * 101}}, "the provider has more than 100 keys")]
    for provider.lies, refusal in cases:
        answer = console.client(None).request("POST", "access/openid/auth-url", {"realm": "id", "redirect-url": REDIRECT})
        assert answer.json["message"].startswith(refusal)
    provider.lies = {}


def test_a_login_ends_in_the_browser_that_began_it(console, provider):
    """Or a link of somebody else's would log its reader in as him."""
    begun = [console.client(None).request("POST", "access/openid/auth-url", {"realm": "id", "redirect-url": REDIRECT})
             for _ in range(2)]
    cookies = [answer.headers["Set-Cookie"].split(";")[0] for answer in begun]
    logins = [provider.authorize(answer.data) for answer in begun]

    def status(login: dict, cookie: str) -> int:
        headers = {"Sec-Fetch-Site": "same-origin", "Cookie": cookie}
        return console.client(None).request("POST", "/api2/json/access/openid/login", login, headers).status

    assert [status(login, cookies[0]) for login in reversed(logins)] == [401, 200]
    assert status(logins[1], "; ".join(cookies)) == 200, "somebody began in two tabs"


def test_a_crowd_that_never_comes_back(console, provider):
    brought = provider.authorize(go_to_provider(console))
    for _ in range(101):
        go_to_provider(console)
    assert come_back(console, brought)[0].status == 200


def test_states_that_were_never_given(console, provider):
    brought = provider.authorize(go_to_provider(console))
    token = json.loads(brought["state"])["csrf_token"]
    later = f"{int(time.time()) + 60:X}" + token[token.index("."):]
    made_up = ("x", "id"), (token, "never-heard-of"), (token, "../../etc/x"), (later, "id"), (token[:-1], "id")
    states = "", "{}", *(json.dumps({"csrf_token": token, "realm": realm}) for token, realm in made_up)
    assert {answer.status for answer in come_back(console, *[brought | {"state": state} for state in states])} == {401}
    assert not list(RUN.glob("*never-heard-of*")), "nobody outside makes us create files"


def test_a_name_belongs_to_one_realm(root, provider):
    realm = {"realm": "id", "server1": "localhost", "port": 1, "base-dn": "dc=corp", "user-attr": "uid"}
    assert root.request("POST", "config/access/ldap", realm).json["errors"] == {"realm": "realm 'id' already exists."}
    answer = root.request("GET", "config/access/ldap/id").json
    assert answer["message"] == "got unexpected type 'openid' for ldap 'id'"


def test_accounts_decide(console, root, provider):
    assert come_back(console, provider.authorize(go_to_provider(console)))[0].status == 200
    root.put("config/access/openid/id", autocreate=False)
    root.put("access/users/ann@id", enable=False)
    refused = "user account 'ann@id' missing, disabled or expired."
    assert come_back(console, provider.authorize(go_to_provider(console)))[0].body.decode() == refused
    root.put("config/access/openid/id", autocreate=True)
    assert come_back(console, provider.authorize(go_to_provider(console)))[0].body == b"user 'ann@id' is disabled."
    root.delete("access/users/ann@id")


def test_who_has_no_password_here_needs_somebody_with_one(console, root, provider):
    root.post("access/users", userid="colleague@id")
    root.post("access/users", userid="lost@zek")
    root.post("access/tfa/lost@zek", type="recovery")
    root.put("access/acl", **{"auth-id": "colleague@id", "path": "/access/users", "role": "Administrator"})
    answer = console.client("colleague@id").request("DELETE", "/api2/json/access/tfa/lost@zek/recovery", password="x")
    assert answer.status == 401 and answer.body.startswith(b"this takes an administrator with a password")


def test_the_secret_stays_inside(console, root, provider):
    shown = root.request("GET", "config/access/openid").body + root.request("GET", "config/access/openid/id").body
    logs = console.output + "".join(log.read_text() for log in (LOGS / "api").glob("*.log"))
    assert SECRET not in shown.decode() + logs
