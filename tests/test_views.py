"""Views as operators define them: their rules, their layouts, and who may see and change them."""

import hashlib
import json

from tests.console import CONFIG

FILE = CONFIG / "views.cfg"


def layout(**widget) -> str:
    return json.dumps({"layout": {"layout-type": "rows", "rows": [[{"flex": 1.5} | widget]]}})


def test_views_are_edited(client):
    FILE.unlink(missing_ok=True)
    good, unknown = layout(**{"widget-type": "map"}), layout(**{"widget-type": "mop"})
    client.post("config/views", id="web", include=["tag=web", "exact:remote=east"], layout=good)
    client.post("config/views", **{"id": "all", "include-all": True, "exclude": ["resource-type=storage"]})
    assert FILE.read_text() == (f"view: web\n\tinclude exact:tag=web\n\tinclude exact:remote=east\n\tlayout {good}\n\n"
                                "view: all\n\texclude exact:resource-type=storage\n\tinclude-all true\n")
    old = client.request("GET", "config/views").json["digest"]
    assert old == hashlib.sha256(FILE.read_bytes()).hexdigest()

    # What is wrong first is what is told.
    modified = "400 detected modified configuration - file changed by other user? Try again."
    unreadable = "400 layout: layout is not valid: 'expected value at line 1 column 0'"
    for method, path, body, expected in (
        ("POST", "config/views", {"id": "web", "layout": "x", "digest": "0" * 64}, modified),
        ("POST", "config/views", {"id": "web", "layout": "x"}, unreadable),
        ("POST", "config/views", {"id": "web"}, "400 id: view 'web' already exists."),
        ("POST", "config/views", {"id": "new", "layout": unknown}, "400 layout: layout has unknown widgets"),
        ("PUT", "config/views/none", {"layout": "x"}, "404 no such view 'none'"),
        ("PUT", "config/views/web", {"layout": "x"}, unreadable),
        ("GET", "config/views/none", {}, "404 no such view 'none'"),
        ("DELETE", "config/views/none", {}, "404 view 'none' does not exist."),
    ):
        assert client.refusal(method, path, **body) == expected, (method, path, body)
    assert hashlib.sha256(FILE.read_bytes()).hexdigest() == old

    client.put("config/views/web", delete=["layout", "include"], include=["tag=new"], digest=old)
    assert client.refusal("PUT", "config/views/web", delete=["include"], digest=old) == modified
    assert client.get("config/views") == [
        {"id": "web", "include": ["exact:tag=new"]},
        {"id": "all", "include-all": True, "exclude": ["exact:resource-type=storage"]}]
    client.delete("config/views/web")
    assert [view["id"] for view in client.get("config/views")] == ["all"]


def test_whoever_may_change_a_view_may_not_delete_it(console, client):
    client.post("access/users", userid="ben@zek")
    for view in ("own", "other"):
        client.post("config/views", id=view)
    client.put("access/acl", **{"auth-id": "ben@zek", "path": "/view/own", "role": "Administrator"})
    ben = console.client("ben@zek")
    assert ben.get("config/views") == [{"id": "own"}]
    ben.put("config/views/own", **{"include-all": True})
    for method, path, body in (("DELETE", "own", None), ("PUT", "other", {"layout": ""}), ("GET", "other", None)):
        assert ben.request(method, f"/api2/json/config/views/{path}", body).status == 403, (method, path)
    assert ben.request("POST", "/api2/json/config/views", {"id": "more"}).status == 403
