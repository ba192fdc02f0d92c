"""Serves a simulated fleet until it is told to stop: python3 -m tests.fleet --help

Prints one line a remote, the JSON parameters that add it to the console, then an empty line once all answer.
"""

import argparse
import json
import multiprocessing
import os
import signal

from tests.simulated import Simulation, hang, reply


def serve(options: argparse.Namespace, share: int, lines: multiprocessing.Queue) -> None:
    """Serves every remote whose number falls to this process."""
    with Simulation(first_address=1 + share * 10_000 // options.processes) as simulation:
        for number in range(share, options.clusters, options.processes):
            cluster = simulation.cluster(f"cluster{number + 1}", options.nodes, guests=options.guests)
            if number < options.silent:
                cluster.faults["* GET cluster/resources"] = hang
            if options.guests > 500:
                cluster.prebuild()
                # History has a benchmark of its own.
                cluster.faults["* GET cluster/metrics/export"] = reply({"data": []})
        for number in range(share, options.backup_servers, options.processes):
            simulation.backup_server(f"backup{number + 1}")
        for remote in simulation.remotes:
            lines.put(json.dumps(remote.registration()))
        lines.put(None)
        signal.sigwait({signal.SIGTERM, signal.SIGINT})


def main() -> None:
    parser = argparse.ArgumentParser(description="Serve a simulated fleet.")
    parser.add_argument("--clusters", type=int, default=2)
    parser.add_argument("--backup-servers", type=int, default=1)
    parser.add_argument("--nodes", type=int, default=3, help="nodes of each cluster")
    parser.add_argument("--guests", type=int, default=20, help="guests of each cluster")
    parser.add_argument("--silent", type=int, default=0, help="clusters that never tell their resources")
    parser.add_argument("--processes", type=int, default=1, help="processes that share the remotes")
    options = parser.parse_args()

    signal.pthread_sigmask(signal.SIG_BLOCK, {signal.SIGTERM, signal.SIGINT})
    lines = multiprocessing.Queue()
    processes = [multiprocessing.Process(target=serve, args=(options, share, lines))
                 for share in range(options.processes)]
    for process in processes:
        process.start()
    for _ in processes:
        while line := lines.get():
            print(line)
    print(flush=True)
    signal.sigwait({signal.SIGTERM, signal.SIGINT})
    for process in processes:
        os.kill(process.pid, signal.SIGTERM)
        process.join()


if __name__ == "__main__":
    main()
