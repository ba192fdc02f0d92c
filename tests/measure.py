"""What the benchmarks share."""

import os
import subprocess
import sys
from pathlib import Path


def go_first(process: int | str = "self") -> None:
    """Where other work fills the machine, times would tell who gets a processor: for a while, this process does.

    So does what it starts, except what leads a session of its own.
    """
    if process == "self":
        os.setsid()
    group = Path(f"/proc/{process}/autogroup")
    if group.exists():
        group.write_text("-20")


def judge(name: str, ratio: float, bound: float) -> bool:
    """Prints what was measured; true where it is above its bound."""
    missed = ratio > bound
    print(f"{name:<58} {ratio:>7.3f}  (at most {bound:g}){'  MISSED' * missed}", flush=True)
    return missed


class LargeFleet:
    """Simulated clusters with many guests, served by processes of their own."""

    def __init__(self, clusters: int, guests: int, silent: int = 0):
        self._process = subprocess.Popen(
            [sys.executable, "-m", "tests.fleet", "--clusters", str(clusters), "--guests", str(guests), "--nodes", "1",
             "--backup-servers", "0", "--silent", str(silent), "--processes", "8"], stdout=subprocess.PIPE, text=True)
        # The parameters that add each cluster to the console, as JSON.
        self.remotes = list(iter(lambda: self._process.stdout.readline().strip(), ""))

    def stop(self) -> None:
        self._process.terminate()
        self._process.wait()
