"""Calls to many remotes at once, some of which are dead or never answer."""

import asyncio
import json
import subprocess
from concurrent.futures import ThreadPoolExecutor

import pytest

from tests.console import PROGRAMS, SANITIZED, wait_for


def fetch(remotes: list, rounds: int = 1) -> list[dict]:
    """Asks all remotes for their resources, again and again, and tells about each round. None may take a minute."""
    result = subprocess.run([PROGRAMS / "fetch-fleet", str(rounds), "60"], text=True, check=True, stdout=subprocess.PIPE,
                            input="".join(json.dumps(remote.registration()) + "\n" for remote in remotes))
    return [json.loads(line) for line in result.stdout.splitlines()]


def test_dead_and_silent_remotes_delay_only_themselves(simulation):
    remotes = [simulation.cluster(f"cluster{number}") for number in range(100)]
    dead, silent, good = remotes[:5], remotes[5:10], remotes[10:]
    for remote in dead:
        remote.nodes[0].refuse()
    for remote in silent:
        remote.nodes[0].freeze()
    started, ended, at_once = [], [], []
    all_places_taken = asyncio.Event()

    async def count(request, act):
        started.append(request)
        at_once.append(len(started) - len(ended))
        if len(started) == 15:
            all_places_taken.set()
        await all_places_taken.wait()
        ended.append(request)
        return act()

    for remote in good:
        remote.faults["*"] = count
    with ThreadPoolExecutor() as pool:
        fetching = pool.submit(fetch, remotes)
        wait_for(lambda: len(ended) == len(good), 50)  # while the silent ones still hold 5 of the 20 places
        assert not fetching.done()
        for remote in silent:
            remote.nodes[0].refuse()
        [result] = fetching.result()
    assert set(result["errors"]) == {remote.name for remote in dead + silent}
    assert result["resources"] == sum(len(remote.resources()) for remote in good)
    assert max(at_once) == 15


@pytest.mark.skipif(SANITIZED, reason="the sanitizers keep memory")
def test_memory_stays_flat(simulation):
    remotes = [simulation.cluster(f"flat{number}") for number in range(20)]
    remotes[0].nodes[0].refuse()
    rounds = fetch(remotes, 1000)
    assert all(list(entry["errors"]) == [remotes[0].name] for entry in rounds)
    pages = [entry["pages"] for entry in rounds]
    assert max(pages[500:]) <= 1.02 * max(pages[100:500])
