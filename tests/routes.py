"""Prints every method of the API: verb, URL, right, daemon and where it stands in the sources: ./dev routes

With a path it describes the methods there: ./dev routes access/users
"""

import json
import re
import signal
import subprocess
import sys
from collections import defaultdict
from pathlib import Path

from tests.console import BUILD

ROOT = Path(__file__).parent.parent
TEXTS = re.compile(r'"(?:[^"\\\n]|\\.)*"(?:\s*"(?:[^"\\\n]|\\.)*")*')  # those side by side are one


def places() -> dict[str, list[str]]:
    """Where each text stands in the API's sources; a method is found by its description."""
    found = defaultdict(list)
    for file in sorted((ROOT / "server/api").rglob("*.cpp")):
        source = file.read_text()
        for match in TEXTS.finditer(source):
            text = re.sub(r'"\s*"', "", match[0])[1:-1].replace('\\"', '"').replace("\\n", "\n")
            found[text].append(f"{file.relative_to(ROOT)}:{source.count(chr(10), 0, match.start()) + 1}")
    return found


def words(path: str) -> set[str]:
    return set(re.findall(r"[a-z]+", path))


def nearest(url: str, candidates: list[str]) -> str:
    """The sources have the shape of the URLs."""
    return max(candidates, key=lambda place: (len(words(url) & words(place)), -len(words(place))))


def main() -> None:
    signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # for "./dev routes | head"
    if len(sys.argv) > 1:
        sys.exit(subprocess.run([BUILD / "bin/list-routes", *sys.argv[1:2]]).returncode)
    known = places()
    files = sorted({place.split(":")[0] for found in known.values() for place in found})
    lines = subprocess.run([BUILD / "bin/list-routes"], check=True, capture_output=True, text=True).stdout.splitlines()
    rows = []
    for *row, description in (line.split("\t") for line in lines):
        text = json.loads(description)
        rows.append([*row, nearest(row[1], known[text] if text and text in known else files)])
    widths = [max(map(len, column)) for column in zip(*rows)]
    for row in rows:
        print("  ".join(cell.ljust(width) for cell, width in zip(row, widths)).rstrip())


if __name__ == "__main__":
    main()
