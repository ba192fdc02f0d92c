"""The pages that start the web interface, filled in for who asks."""

import re
import time
from pathlib import Path

from tests.console import CONFIG, PAGES, login_headers

TEMPLATE = "{{NodeName}} [{{UserName}}] {{#if debug}}debug{{else}}quiet{{/if}} {{CSRFPreventionToken}}"


def test_index_page_is_made_for_its_reader(console):
    index, terminal = map(Path, PAGES)
    index.write_text(TEMPLATE)  # a page that was replaced is read again
    terminal.write_text("terminal of {{UserName}}")

    anonymous = console.client(None).request("GET", "/")
    assert (anonymous.status, anonymous.headers["Content-Type"]) == (200, "text/html")
    assert anonymous.body == b"console [] quiet "

    client = console.client()
    page = client.request("GET", "/?debug=0&debug").body.decode()
    token = re.fullmatch(r"console \[root@pam\] debug (\S+)", page)[1]
    client.headers["CSRFPreventionToken"] = token
    client.put("config/notes", notes="written with the token of the page")
    assert client.request("GET", "/?console=kvm").body == b"terminal of root@pam"

    terminal.unlink()
    console.stop()
    console.start()
    client = console.client()
    broken = client.request("GET", "/?console=kvm")
    assert (broken.status, broken.headers["Content-Type"]) == (200, "text/plain")
    assert broken.body.startswith(b"Error rendering template: ")
    terminal.write_text("installed later")
    assert client.request("GET", "/?console=kvm").body == b"installed later"


def test_only_a_ticket_that_holds_no_more_is_cleared(console):
    good, old = login_headers("root@pam")["Cookie"], login_headers("root@pam", age=10_000)["Cookie"]

    def cleared(cookie: str) -> list[str]:
        """Without a pause, during which somebody could have logged in again."""
        begin = time.monotonic()
        answer = console.client(None).request("GET", "/", headers={"Cookie": cookie})
        assert time.monotonic() - begin < 2
        return [value.split("; Secure")[0] for value in answer.headers.get_all("Set-Cookie", [])]

    end = "; Expires=Thu, 01 Jan 1970 00:00:00 GMT"
    assert cleared(old) == cleared(good[:-9] + "forgeries") == [f"ZEKAuthCookie={end}"]
    assert cleared(f"__Host-{old}; {good}") == [f"__Host-ZEKAuthCookie={end}"]
    users = CONFIG / "access/user.cfg"
    before = users.read_bytes() if users.exists() else b""
    users.write_text("damaged")
    try:
        answer = console.client().request("GET", "/")
        assert answer.status == 200 and "Set-Cookie" not in answer.headers
    finally:
        users.write_bytes(before)


def test_browsers_keep_and_frame_nothing_for_others(console):
    client = console.client()
    Path(PAGES[0]).with_name("app.js").write_text("1")
    for path, kept in (("/", False), ("version", False), ("/api2/json/nowhere", False), ("/app.js", True)):
        assert (client.request("GET", path).headers["Cache-Control"] != "no-store") == kept, path
    assert client.request("GET", "/").headers["Content-Security-Policy"] == "frame-ancestors 'self'"
