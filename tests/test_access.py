"""Users, API tokens, roles and the access control list: who may do what, and how that changes."""

import time
from concurrent.futures import ThreadPoolExecutor
from urllib.parse import quote

import pytest

from tests.console import CONFIG, login_headers

MODIFIED = "detected modified configuration - file changed by other user? Try again."


@pytest.fixture(scope="module")
def root(console):
    client = console.client()
    for name in ("admin", "auditor", "ben", "carl"):
        client.post("access/users", userid=f"{name}@zek", password=f"secret-{name}")
    grant(client, "admin@zek", "/", "Administrator")
    grant(client, "auditor@zek", "/", "Auditor")
    return client


def grant(client, who: str, path: str, role: str, /, **more) -> None:
    client.put("access/acl", **{"auth-id": who, "path": path, "role": role}, **more)


def error(client, method: str, path: str, /, **body) -> str:
    answer = client.request(method, path, body or None).json
    assert not answer["success"], answer
    return answer["message"]


def with_token(console, token: dict):
    client = console.client(None)
    client.headers = {"Authorization": f"ZEKAPIToken={token['tokenid']}:{token['value']}"}
    return client


def test_directories_list_what_is_in_them(console):
    names = [entry["subdir"] for entry in console.client().get("access", unknown="parameter")]
    assert names == sorted(names) and "ticket" in names


def test_realms_are_listed_without_a_login(console):
    answer = console.client(None).request("GET", "access/domains")
    assert [(realm["realm"], realm["type"]) for realm in answer.data] == [("pam", "pam"), ("zek", "zek")]
    path = CONFIG / "access/domains.cfg"
    path.write_text("openid: corp\n\tclient-id console\n\tissuer-url https://id.example.com\n\tdefault true\n")
    try:
        realms = console.client(None).get("access/domains")
        assert realms[2:] == [{"realm": "corp", "type": "openid", "default": True}]
        assert error(console.client(), "POST", "access/users", userid="x@other") == "unknown realm other"
        assert "not implemented for OpenID" in error(console.client(), "POST", "access/users", userid="x@corp",
                                                     password="secret-x")
        path.write_text("damaged")
        assert console.client(None).get("access/domains") == answer.data
        login = {"realm": "corp", "redirect-url": "https://localhost"}
        assert error(console.client(None), "POST", "access/openid/auth-url", **login) == "no such openid 'corp'"
    finally:
        path.unlink()


def test_users_are_edited(console, root):
    root.post("access/users", userid="edit@zek", comment="new", enable=True, expire=0)
    assert error(root, "POST", "access/users", userid="edit@zek") == "user 'edit@zek' already exists."
    user = root.request("GET", "access/users/edit@zek")
    assert user.data == {"userid": "edit@zek", "comment": "new", "enable": True, "expire": 0}
    root.put("access/users/edit@zek", comment=" ", enable=True, expire=0, email=" e@example.com ",
             digest=user.json["digest"])
    assert root.get("access/users/edit@zek") == {"userid": "edit@zek", "email": "e@example.com"}
    assert error(root, "PUT", "access/users/edit@zek", comment="x", digest=user.json["digest"]) == MODIFIED

    token = root.post("access/users/edit@zek/token/t")
    grant(root, "edit@zek", "/", "Auditor")
    grant(root, "edit@zek!t", "/system", "Auditor")
    assert {"token-name": "t", "tokenid": "edit@zek!t"} in root.get("access/users/edit@zek/token")
    assert with_token(console, token).get("version")
    root.delete("access/users/edit@zek")
    for file in ("user.cfg", "acl.cfg", "token.shadow", "shadow.json"):
        assert "edit@zek" not in (CONFIG / "access" / file).read_text()
    assert error(root, "DELETE", "access/users/edit@zek") == "user 'edit@zek' does not exist."


def test_users_see_and_change_themselves_only(console, root):
    ben = console.client("ben@zek")
    root.post("access/users/ben@zek/token/own")
    assert [user["userid"] for user in ben.get("access/users")] == ["ben@zek"]
    assert {"tokenid": "ben@zek!own"} in ben.get("access/users", include_tokens=1)[0]["tokens"]
    assert {"ben@zek", "carl@zek"} <= {user["userid"] for user in console.client("auditor@zek").get("access/users")}
    ben.put("access/users/ben@zek", firstname="Ben", password="secret-new")
    assert error(ben, "PUT", "access/users/ben@zek", expire=5) == "modifying expiration date not allowed"
    assert error(ben, "PUT", "access/users/ben@zek", delete=["expire"]) == "modifying expiration date not allowed"
    assert ben.request("PUT", "/api2/json/access/users/carl@zek", {"firstname": "Ben"}).status == 403


def test_the_next_one_of_a_name_is_somebody_else(console, root):
    """Sessions outlive their user, and the daemons."""
    root.post("access/users", userid="heir@zek", password="secret-first")
    session = login_headers("heir@zek")

    def status(method: str, path: str, body=None) -> int:
        return console.client(None).request(method, path, body, session).status

    def log_in(password: str) -> str | None:
        answer = console.client(None).request("POST", "access/ticket", {"username": "heir@zek", "password": password})
        return answer.headers["Set-Cookie"] and answer.headers["Set-Cookie"].split(";")[0]

    assert status("GET", "version") == 200
    with ThreadPoolExecutor(40) as pool:  # some of these calls are under way while he is deleted
        cookies = pool.map(log_in, ["secret-first"] * 20)
        for _ in range(20):
            pool.submit(status, "PUT", "access/users/heir@zek", {"password": "secret-first"})
        time.sleep(0.1)
        root.delete("access/users/heir@zek")
        root.post("access/users", userid="heir@zek", password="secret-heir")
        late = [cookie for cookie in cookies if cookie]
    assert late and console.client(None).request("GET", "version", headers={"Cookie": late[-1]}).status == 401
    console.stop()
    console.start()
    root.close()
    assert status("GET", "version") == status("PUT", "access/users/heir@zek", {"password": "secret-old"}) == 401
    headers = {"Cookie": log_in("secret-heir")}
    assert console.client(None).request("GET", "version", headers=headers).status == 200


def test_accounts_outlive_their_realm_until_somebody_deletes_them(console, root):
    path = CONFIG / "access/domains.cfg"
    path.write_text("openid: gone\n\tclient-id console\n\tissuer-url https://id.example.com\n")
    root.post("access/users", userid="eve@gone")
    root.post("access/users/eve@gone/token/t")
    path.unlink()
    root.put("access/users/eve@gone", enable=False)
    root.delete("access/users/eve@gone")
    assert "eve@gone" not in (CONFIG / "access/user.cfg").read_text()


def test_nobody_gets_a_name_that_no_path_can_hold(root):
    assert error(root, "POST", "access/users", userid=".eve@zek") == "the user name '.eve@zek' begins with a dot"


def test_tokens_are_edited(console, root):
    path = "access/users/carl@zek/token/t"
    first = root.post(path, comment="old")
    assert error(root, "POST", path) == "token 't' for user 'carl@zek' already exists."
    assert with_token(console, first).get("version")
    second = root.put(path, regenerate=True, delete=["comment"], enable=True)
    assert with_token(console, second).get("version")
    assert with_token(console, first).request("GET", "/api2/json/version").status == 401
    assert root.get(path) == {"tokenid": "carl@zek!t"}
    assert root.put(path, comment="new") is None
    grant(root, "carl@zek!t", "/", "Auditor")
    root.delete(path)
    assert with_token(console, second).request("GET", "/api2/json/version").status == 401
    assert "carl@zek!t" not in (CONFIG / "access/acl.cfg").read_text(), "the next token of that name would have it"

    long = "access/users/carl@zek/token/" + "t" * 60
    assert "64 characters" in error(root, "POST", long)
    assert "ttt" not in (CONFIG / "access/token.shadow").read_text()


def test_tokens_speak_for_users_of_all_names(console, root):
    """As clients write them: UTF-8 as it is, or encoded."""
    for name in ("müller@zek", "%6D@zek"):
        root.post("access/users", userid=name)
        token = root.post(f"access/users/{quote(name)}/token/t")
        for form in (token["tokenid"], quote(token["tokenid"])):
            headers = {"Authorization": f"ZEKAPIToken={form}:{token['value']}".encode()}
            assert console.client(None).request("GET", "version", headers=headers).status == 200, form


def test_the_access_control_list(console, root):
    ben = console.client("ben@zek")
    root.post("access/users/ben@zek/token/acl")
    entry = {"path": "/resource", "ugid": "ben@zek!acl", "ugid_type": "user", "propagate": False, "roleid": "Auditor"}
    grant(ben, "ben@zek!acl", "/resource", "Auditor", propagate=False)
    assert ben.get("access/acl") == [entry] == root.get("access/acl", path="/resource", exact=1)
    assert {"/"} == {entry["path"] for entry in console.client("auditor@zek").get("access/acl", **{"all-for-authid": 1})}

    def refusal(client, **change) -> str:
        return error(client, "PUT", "access/acl", **{"path": "/", "role": "Auditor"} | change)

    own = "Unprivileged users can only set ACL items for"
    assert refusal(ben, role="King").startswith("Role does not exist")
    assert refusal(ben, group="staff") == "Unprivileged users are not allowed to create group ACL item."
    assert refusal(ben, **{"auth-id": "ben@zek"}) == f"{own} API tokens."
    assert refusal(console.client("auditor@zek"), **{"auth-id": "auditor@zek"}) == f"{own} API tokens."
    assert refusal(ben, **{"auth-id": "root@pam!t"}) == f"{own} their own API tokens."
    assert refusal(root) == "missing 'auth-id' parameter"
    assert refusal(root, group="staff") == "parameter 'group' - groups are currently not supported"
    assert refusal(root, **{"auth-id": "none@zek"}) == "no such user."
    assert refusal(root, path="/nowhere", **{"auth-id": "ben@zek"}) == "invalid acl path '/nowhere'."
    assert refusal(root, delete=True, **{"auth-id": "none@zek"}) == "no such user."
    assert refusal(root, delete=True, path="/nowhere", **{"auth-id": "ben@zek"}) == "invalid acl path '/nowhere'."
    grant(root, "ben@zek", "/resource/r1/node/n1", "Auditor", delete=True)  # he has none there
    assert refusal(root, digest="0" * 64, **{"auth-id": "ben@zek"}) == MODIFIED


def test_roles_and_permissions(console, root):
    roles = {role["roleid"]: role["privs"] for role in root.get("access/roles")}
    assert len(roles["Administrator"]) == 13 and set(roles["Auditor"]) == {
        "System.Audit", "Resource.Audit", "Access.Audit"}
    permissions = console.client("auditor@zek").get("access/permissions")
    assert permissions["/system"] == {"System.Audit": True, "Resource.Audit": True, "Access.Audit": True}
    carl = console.client("carl@zek")
    assert carl.get("access/permissions") == {}
    assert error(carl, "GET", "access/permissions?auth-id=root@pam") == "not allowed to list permissions of root@pam"


def test_a_comma_in_a_name_grants_nothing_to_others(console, root):
    """The list separates its subjects by commas."""
    root.post("access/users", userid="carl@zek,x@zek")
    mallory = console.client("carl@zek,x@zek")
    mallory.post("access/users/carl@zek,x@zek/token/t")
    change = {"auth-id": "carl@zek,x@zek!t", "path": "/", "role": "Administrator"}
    assert "cannot have an entry" in error(mallory, "PUT", "access/acl", **change)
    assert console.client("carl@zek").get("access/permissions") == {}


def test_an_auditor_synchronises_no_users(console, root):
    path = "/api2/json/access/domains/corp/sync"
    answer = console.client("auditor@zek").request("POST", path)
    assert (answer.status, answer.body) == (403, b"permission check failed")
    answer = console.client("admin@zek").request("POST", path)
    assert (answer.status, answer.body) == (400, b"unable to find realm corp")


def test_a_token_does_not_become_its_owner(console, root):
    """Only root himself sets passwords of the host, his own among them."""
    token = root.post("access/users/root@pam/token/t")
    grant(root, "root@pam!t", "/access", "Administrator")
    for method, path, more in ("PUT", "/root@pam", {}), ("POST", "", {"userid": "mail@pam"}):
        message = error(with_token(console, token), method, f"access/users{path}", password="secret-stolen", **more)
        assert message == "only superuser can edit pam credentials!"
    root.put("access/users/root@pam", password="secret-root")
    login = {"username": "root@pam", "password": "secret-root"}
    assert console.client(None).request("POST", "access/ticket", login).data["username"] == "root@pam"


def test_nobody_else_gets_roots_credentials(console, root):
    """Who may manage users may still keep him and his tokens out."""
    root.post("access/users/root@pam/token/own")
    root.post("access/tfa/root@pam", type="recovery")
    [factor] = root.get("access/tfa/root@pam")
    admin = console.client("admin@zek")
    for method, path, body in (
            ("POST", "access/users/root@pam/token/new", {}),
            ("PUT", "access/users/root@pam/token/own", {"regenerate": True}),
            ("PUT", "access/users/root@pam/token/own", {"enable": True}),
            ("PUT", "access/users/root@pam/token/own", {"enable": False, "expire": 0}),
            ("POST", "access/tfa/root@pam", {"type": "recovery", "password": "secret-admin"}),
            ("PUT", f"access/tfa/root@pam/{factor['id']}", {"enable": False, "password": "secret-admin"}),
            ("DELETE", f"access/tfa/root@pam/{factor['id']}?password=secret-admin", {}),
            ("DELETE", "access/users/root@pam", {})):
        assert error(admin, method, path, **body) == "only root@pam himself may do this", path
    admin.put("access/users/root@pam/token/own", enable=False)
    assert root.get("access/users/root@pam/token/own")["enable"] is False
    assert root.get("access/tfa/root@pam") == [factor]
    root.delete(f"access/tfa/root@pam/{factor['id']}")


def test_a_withdrawn_right_is_gone_with_the_next_request(console, root):
    """In both daemons, however quickly the changes follow each other."""
    carl = console.client("carl@zek")
    change = {"auth-id": "carl@zek", "path": "/access", "role": "Administrator"}
    for number in range(2000):
        is_granted = number % 2 == 0
        root.put("access/acl", delete=not is_granted, **change)
        assert bool(carl.get("access/permissions", path="/access")) == is_granted, number
        # Answered by the privileged daemon, without the pause that refusals by right have.
        message = error(carl, "PUT", "access/acl", path="/", role="Auditor")
        assert message.startswith("missing 'auth-id'" if is_granted else "Unprivileged"), number
    assert carl.request("GET", "/api2/json/config/notes").status == 403
    root.put("access/acl", **change | {"path": "/system"})
    assert carl.request("GET", "/api2/json/config/notes").status == 200
    root.put("access/acl", delete=True, **change | {"path": "/system"})
