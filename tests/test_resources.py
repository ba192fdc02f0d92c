"""The resources of the whole fleet, as administrators and users with fewer rights see them."""

import json
import subprocess
import time

import pytest

from tests.console import CONFIG, RUN
from tests.simulated import hang, reply


@pytest.fixture(scope="module")
def fleet(console, simulation):
    """Two clusters and a backup server, all of them known to the console."""
    fleet = {"east": simulation.cluster("east", 2, guests=6), "west": simulation.cluster("west", 1, guests=2),
             "vault": simulation.backup_server("vault")}
    for remote in fleet.values():
        console.client().post("remotes/remote", **remote.registration())
    return fleet


def listed(client, **query) -> dict[str, list[str]]:
    """What the list shows, by remote: the ids of the resources, or the error."""
    return {entry["remote"]: entry.get("error") or [one["id"].split("/", 2)[2] for one in entry.get("resources", [])]
            for entry in client.get("resources/list", **query)}


def test_list(console, fleet):
    everything = listed(console.client())
    print(json.dumps(everything))
    assert list(everything) == ["east", "west", "vault"]
