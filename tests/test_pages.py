"""The pages that start the web interface, filled in for who asks."""

import re
from pathlib import Path

from tests.console import PAGES, login_headers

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

    expired = console.client(None).request("GET", "/", headers=login_headers("root@pam", age=10_000))
    assert expired.headers["Set-Cookie"].startswith("ZEKAuthCookie=; Expires=Thu, 01 Jan 1970")

    terminal.unlink()
    broken = client.request("GET", "/?console=kvm")
    assert (broken.status, broken.headers["Content-Type"]) == (200, "text/plain")
    assert broken.body.startswith(b"Error rendering template: ")
