"""Runs the console on port 8443 and a small simulated fleet that it manages: ./dev run

Everything stays in build/run; removing that directory starts afresh.
"""

import re
import secrets
import signal
import socket
import sys

from tests.client import Client
from tests.console import (BUILD, CACHE, CONFIG, LOGS, STATE, Console, enter_private_files, login_headers,
                           make_directory, run)
from tests.simulated import Remote, Simulation


def keep_files() -> None:
    """Keeps what the daemons write, with the owners and modes that they expect."""
    for directory, owner, mode in ((CONFIG, "www-data", 0o1770), (STATE, "www-data", 0o755),
                                   (CACHE, "www-data", 0o755), (LOGS, "root", 0o755)):
        kept = BUILD.parent / "run" / directory.parent.name
        make_directory(kept, owner, mode)
        directory.mkdir(exist_ok=True)
        run("mount", "--bind", kept, directory)


def renew_fingerprints(fingerprint: str) -> None:
    """The remotes that are kept from the last run have a new certificate."""
    remotes = CONFIG / "remotes.cfg"
    if remotes.exists():
        remotes.write_text(re.sub("(?<=fingerprint=)[0-9A-Fa-f:]+", fingerprint, remotes.read_text()))


def add_remotes(client: Client, remotes: list[Remote]) -> None:
    """Adds all remotes but the one that docs/api.md adds; those kept from the last run have new tokens."""
    known = {remote["id"] for remote in client.get("remotes/remote")}
    for remote in remotes:
        given = remote.registration()
        if remote.name in known:
            client.put(f"remotes/remote/{remote.name}", **{name: given[name] for name in ("authid", "token")})
        elif remote.name != "north":
            client.post("remotes/remote", **given)


def main() -> None:
    with socket.socket() as probe:
        if probe.connect_ex(("127.0.0.1", 8443)) == 0:
            sys.exit("Port 8443 is in use: does a console run here already?")
    enter_private_files()
    keep_files()
    with Simulation() as simulation:
        remotes = [simulation.cluster("east", nodes=3, guests=20), simulation.cluster("west", nodes=2, guests=10),
                   simulation.backup_server("vault"), simulation.cluster("north")]
        renew_fingerprints(simulation.certificate.fingerprint)
        print("Without a system journal, the daemons log here:", flush=True)
        console = Console()
        console.start()
        add_remotes(console.client(), remotes)
        cookie = f"Cookie: {login_headers('root@pam')['Cookie']}"
        password = secrets.token_urlsafe(12)
        run("chpasswd", input=f"root:{password}")  # only in the files of this console
        print(f"""
The console serves https://localhost:8443. For the next two hours this lists its fleet:
curl -k -H '{cookie}' https://localhost:8443/api2/json/resources/list

docs/api.md tells how to log in and do more; root@pam has the password {password}

This opens a shell beside the daemons, where zek-admin manages the same fleet:
nsenter --all --target "$(pgrep -f '^/usr/bin/python3 -m tests.run')"

Ctrl-C ends the console. What it keeps is in build/run; without that directory it starts afresh.
""", flush=True)
        signal.signal(signal.SIGTERM, signal.default_int_handler)
        try:
            signal.pause()
        except KeyboardInterrupt:
            console.stop()


if __name__ == "__main__":
    main()
