"""Both daemons together: what every caller sees of them, whatever the method."""

import json


def test_ping_needs_no_login(console):
    answer = console.client(None).request("GET", "/api2/json/ping")
    assert (answer.status, json.loads(answer.body)) == (200, {"data": "pong"})


def test_version_needs_a_login(console):
    assert console.client().get("version")["version"] == "1.1"
    answer = console.client(None).request("GET", "version")
    assert (answer.status, answer.body) == (401, b"authentication failed")
