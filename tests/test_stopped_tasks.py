"""Worker tasks of every kind that wait for what never comes, and are asked to stop."""

import socket
from pathlib import Path

import pytest

from tests.client import task_path
from tests.console import CONFIG, stand_in, wait_for
from tests.simulated import hang


def running(client) -> list[dict]:
    return client.get("nodes/localhost/tasks", running=1)


@pytest.fixture
def silence(client, simulation):
    """Servers and programs that never come to an end."""
    cluster = simulation.cluster("silent")
    client.post("remotes/remote", **cluster.registration())
    cluster.faults["*"] = hang
    for program in "apt-get", "ifreload":
        stand_in(program, f"echo $$ > /run/{program}; exec sleep 600")
    with socket.create_server(("127.0.0.9", 389)), socket.create_server(("127.0.0.9", 443)):
        yield


def test_every_task_ends_when_asked_to(client, silence):
    (CONFIG / "access/domains.cfg").write_text("ldap: corp\n\tserver1 127.0.0.9\n\tbase-dn dc=corp\n\tuser-attr uid\n")
    tasks = [client.request(method, path, body).data for method, path, body in (
        ("POST", "remotes/tasks/refresh", {}),
        ("POST", "remotes/updates/refresh", None),
        ("POST", "access/domains/corp/sync", {}),
        ("POST", "config/acme/account", {"contact": "ann@example.org", "directory": "https://127.0.0.9/dir"}),
        ("POST", "nodes/localhost/apt/update", None),
        ("PUT", "nodes/localhost/network", None))]
    programs = [wait_for(lambda: Path("/run", name).exists() and Path("/run", name).read_text().strip())
                for name in ("apt-get", "ifreload")]
    assert len(running(client)) == len(tasks)
    for task in tasks:
        client.delete(task_path(task))
    wait_for(lambda: not running(client), 5)
    assert {task["status"] for task in client.get("nodes/localhost/tasks", limit=len(tasks))} == {
        "task aborted", "terminated by signal", "ifreload failed: terminated by signal"}
    assert not [program for program in programs if Path("/proc", program).exists()]
