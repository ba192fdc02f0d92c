"""Runs the console on port 8443 and a small simulated fleet that it manages: ./dev run

Everything stays in build/run; removing that directory starts afresh.
"""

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


def add_remotes(client: Client, remotes: list[Remote]) -> None:
    """Adds the remotes; those kept from the last run have new certificates."""
    known = {remote["id"] for remote in client.get("remotes/remote")}
    for remote in remotes:
        if remote.name in known:
            client.put(f"remotes/remote/{remote.name}", nodes=remote.registration()["nodes"])
        else:
            client.post("remotes/remote", **remote.registration())


def main() -> None:
    with socket.socket() as probe:
        if probe.connect_ex(("localhost", 8443)) == 0:
            sys.exit("Port 8443 is in use: does a console run here already?")
    enter_private_files()
    keep_files()
    with Simulation() as simulation:
        remotes = [simulation.cluster("east", nodes=3, guests=20), simulation.cluster("west", nodes=2, guests=10),
                   simulation.backup_server("vault")]
        console = Console()
        console.start()
        add_remotes(console.client(), remotes)
        cookie, csrf_token = (f"-H '{name}: {value}'" for name, value in login_headers("root@pam").items())
        print(f"""
The console serves https://localhost:8443; docs/api.md tells how to use it. For the next two hours this lists its fleet:
curl -k {cookie} https://localhost:8443/api2/json/resources/list

Whoever changes something needs a second header. This adds a user:
curl -k {cookie} {csrf_token} https://localhost:8443/api2/json/access/users -d userid=ann@zek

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
