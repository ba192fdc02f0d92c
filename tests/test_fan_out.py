"""Calls to many remotes at once, some of which are dead or never answer."""

import asyncio
import json
import subprocess

import pytest

from tests.console import BUILD, PROGRAMS


def fetch(remotes: list, rounds: int = 1) -> list[dict]:
    """Asks all remotes for their resources, again and again, and tells about each round."""
    result = subprocess.run([PROGRAMS / "fetch-fleet", str(rounds), "10"], text=True, check=True, stdout=subprocess.PIPE,
                            input="".join(json.dumps(remote.registration()) + "\n" for remote in remotes))
    return [json.loads(line) for line in result.stdout.splitlines()]


def test_dead_and_silent_remotes_delay_only_themselves(simulation):
    remotes = [simulation.cluster(f"cluster{number}") for number in range(100)]
    dead, silent, good = remotes[:5], remotes[5:10], remotes[10:]
    for remote in dead:
        remote.nodes[0].refuse()
    for remote in silent:
        remote.nodes[0].freeze()
    started, at_once, ended = [], [], []

    async def count(request, act):
        started.append(request)
        at_once.append(len(started) - len(ended))
        await asyncio.sleep(0.05)
        ended.append(asyncio.get_running_loop().time())
        return act()

    for remote in good:
        remote.faults["*"] = count
    [result] = fetch(remotes)
    assert set(result["errors"]) == {remote.name for remote in dead + silent}
    assert result["resources"] == sum(len(remote.resources()) for remote in good)
    assert 10 <= max(at_once) <= 20
    assert ended[-1] - ended[0] < result["seconds"] / 2


@pytest.mark.skipif(BUILD.name == "asan", reason="the sanitizer keeps memory, and tells of leaks itself")
def test_memory_stays_flat(simulation):
    remotes = [simulation.cluster(f"flat{number}") for number in range(20)]
    remotes[0].nodes[0].refuse()
    rounds = fetch(remotes, 1000)
    assert all(list(entry["errors"]) == [remotes[0].name] for entry in rounds)
    pages = [entry["pages"] for entry in rounds]
    assert max(pages[500:]) <= 1.02 * max(pages[100:500])
