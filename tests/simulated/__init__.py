"""Simulated remotes: hypervisor clusters and backup servers that answer over HTTPS and keep a state.

    with Simulation() as simulation:
        cluster = simulation.cluster("east", nodes=3, guests=20)
        cluster.faults["node1 *"] = hang
"""

from tests.simulated.backup import BackupServer
from tests.simulated.cluster import Cluster
from tests.simulated.remote import Remote
from tests.simulated.server import Answer, act_then_hang, break_off, hang, reply, slow
from tests.simulated.simulation import Certificate, Simulation

__all__ = ["Answer", "BackupServer", "Certificate", "Cluster", "Remote", "Simulation",
           "act_then_hang", "break_off", "hang", "reply", "slow"]
