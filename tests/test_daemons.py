"""Both daemons together: what every caller sees of them, whatever the method."""

import json
import os
import signal

import pytest


def test_ping_needs_no_login(console):
    answer = console.client(None).request("GET", "/api2/json/ping")
    assert (answer.status, json.loads(answer.body)) == (200, {"data": "pong"})


def test_version_needs_a_login(console):
    assert console.client().get("version")["version"] == "1.1"
    answer = console.client(None).request("GET", "version")
    assert (answer.status, answer.body) == (401, b"authentication failed")


def test_notes_are_guarded_by_their_digest(console):
    client = console.client()
    assert client.get("config/notes") == ""
    digest = client.request("GET", "config/notes").json["digest"]
    client.put("config/notes", notes="first\n", digest=digest)
    answer = client.request("PUT", "config/notes", {"notes": "second", "digest": digest}).json
    assert answer["message"] == "detected modified configuration - file changed by other user? Try again."
    assert client.get("config/notes") == "first\n"


def test_task_identifiers_lead_to_no_other_file(console):
    client = console.client()
    upid = "UPID:console:0000C530:001C9BEC:00000000:677E934A:..%2F..%2Fx::root@pam:"
    answer = client.request("GET", f"nodes/localhost/tasks/{upid}/log").json
    assert "unable to parse UPID" in answer["message"] or answer["message"] == "parameter verification failed"


@pytest.mark.parametrize("name", ["api", "priv"])
def test_reload_replaces_the_process_and_refuses_nobody(console, name):
    before = console.pid(name)
    os.kill(before, signal.SIGHUP)
    client = console.client()
    while not console.ended(before):
        assert console.client(None).request("GET", "ping").status == 200
        client.get("version")
    assert console.pid(name) != before
    client.get("version")
