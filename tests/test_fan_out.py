"""Calls to many remotes at once, some of which are dead or never answer."""

import asyncio
import json
import subprocess
import time
from concurrent.futures import ThreadPoolExecutor

import pytest

from tests.console import PROGRAMS, SANITIZED, wait_for
from tests.simulated import hang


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
    begin = time.monotonic()

    async def count(request, act):
        started.append(request)
        if time.monotonic() < begin + 1:  # later there are more: whoever takes longer leaves his place
            at_once.append(len(started) - len(ended))
        if len(started) == 15:
            all_places_taken.set()
        await all_places_taken.wait()
        await asyncio.sleep(0.1)  # one more would come now
        ended.append(request)
        return act()

    for remote in good:
        remote.faults["* GET cluster/resources"] = count
    with ThreadPoolExecutor() as pool:
        fetching = pool.submit(fetch, remotes)
        wait_for(lambda: len(ended) == len(good), 50)  # while the silent ones are still waited for
        assert not fetching.done()
        for remote in silent:
            remote.nodes[0].refuse()
        [result] = fetching.result()
    assert set(result["errors"]) == {remote.name for remote in dead + silent}
    assert result["resources"] == sum(len(remote.resources()) for remote in good)
    assert max(at_once, default=0) <= 15


@pytest.mark.skipif(SANITIZED, reason="the sanitizers keep memory")
def test_memory_stays_flat(simulation):
    remotes = [simulation.cluster(f"flat{number}") for number in range(20)]
    remotes[0].nodes[0].refuse()
    rounds = fetch(remotes, 1000)
    assert all(list(entry["errors"]) == [remotes[0].name] for entry in rounds)
    pages = [entry["pages"] for entry in rounds]
    # 100 bytes lost with each answer would add 3 % every 300 rounds; what disturbs adds more, but only now and then.
    assert min(pages[end] - pages[end - 300] for end in (400, 700, 999)) <= 0.01 * pages[100]


@pytest.fixture(scope="module")
def clusters(console, simulation):
    """One that answers, one that needs more than a second for each answer, and one that never answers."""
    clusters = [simulation.cluster(name, guests=guests) for name, guests in (("good", 0), ("slow", 20), ("silent", 0))]
    for cluster in clusters:
        cluster.options = {"allowed-tags": [], "location": "latitude=60,longitude=10"}
        console.client().post("remotes/remote", **cluster.registration())
    return clusters


def test_lists_forget_a_silence_when_it_ends(console, clusters):
    _, slow, silent = clusters
    end = time.monotonic() + 14

    async def answer_slowly(request, act):
        await asyncio.sleep(max(1.1, end - time.monotonic()))
        return act()

    def ask(path: str) -> tuple[set[str], float]:
        """The remotes that a list shows, and the seconds that it takes."""
        start = time.monotonic()
        answer = console.client().get(path, **{"max-age": 0} if path.startswith("resources") else {})
        shown = answer if isinstance(answer, dict) else {
            entry["remote"] for entry in answer if not entry.get("error") and entry.get("status", True)}
        return set(shown), time.monotonic() - start

    slow.faults["* GET *"], silent.faults["* GET *"] = answer_slowly, hang
    lists = ("resources/list", "resources/location-info", "resources/subscription", "sdn/zones", "sdn/vnets",
             "sdn/controllers", "vxq/firewall/status")
    for cluster in clusters:
        for kind in "zones", "vnets":
            cluster.networks.changed[kind]["one"] = {kind[:-1]: "one", "type": "vlan" if kind == "zones" else "vnet"}
    for path, most_seconds in zip(lists, (13, *[6] * 6)):  # what one list has found out, the others know
        shown, seconds = ask(path)
        assert "good" in shown and "silent" not in shown and seconds < most_seconds, path
    with ThreadPoolExecutor() as pool:
        wait_for(lambda: time.monotonic() > end + 1)
        for path, (shown, seconds) in zip(lists, pool.map(ask, lists)):
            assert "good" in shown and "silent" not in shown, path
        time.sleep(1.5)
        for path, (shown, seconds) in zip(lists, pool.map(ask, lists)):
            assert shown == {"good", "slow"} and seconds < 14, path
