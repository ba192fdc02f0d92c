"""Certificates, and the thread in which simulated remotes run."""

import asyncio
import hashlib
import ssl
import subprocess
import tempfile
import threading
from dataclasses import dataclass
from pathlib import Path

from tests.simulated.backup import BackupServer
from tests.simulated.cluster import Cluster
from tests.simulated.remote import Node, Remote


@dataclass(frozen=True)
class Certificate:
    path: Path  # PEM file: private key, certificate, then the authority's certificate if there is one
    fingerprint: str

    @classmethod
    def create(cls, path: Path, *addresses: str, authority: "Certificate | None" = None) -> "Certificate":
        """Makes a key and a certificate that is good for these IP addresses, signed by the authority or by itself."""
        names = ",".join(f"IP:{address}" for address in addresses)
        command = ["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                   "-keyout", path, "-out", f"{path}.crt", "-days", "30", "-subj", f"/CN={path.stem}"]
        command += ["-addext", f"subjectAltName={names}"] if names else []
        command += ["-CA", authority.path, "-CAkey", authority.path] if authority else []
        subprocess.run(command, check=True, capture_output=True)
        certificate = Path(f"{path}.crt").read_text()
        chain = certificate + (authority.certificate if authority else "")
        with path.open("a") as file:
            file.write(chain)
        digest = hashlib.sha256(ssl.PEM_cert_to_DER_cert(certificate)).hexdigest().upper()
        return cls(path, ":".join(digest[at:at + 2] for at in range(0, 64, 2)))

    @property
    def certificate(self) -> str:
        return Path(f"{self.path}.crt").read_text()

    def server_context(self) -> ssl.SSLContext:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(self.path)
        context.num_tickets = 0  # every connection sees the certificate
        return context


class Simulation:
    """Runs remotes in a thread of its own, in the network namespace of the thread that creates it.

    Each remote has loopback addresses of its own, so that its nodes listen on the port that their kind has by default.
    """

    def __init__(self, first_address: int = 1):
        self._directory = tempfile.TemporaryDirectory()
        self.certificate = self.create_certificate("node")
        self.remotes: list[Remote] = []
        self._addresses = first_address
        self._loop = asyncio.new_event_loop()
        self._thread = threading.Thread(target=self._loop.run_forever, daemon=True)
        self._thread.start()

    def __enter__(self) -> "Simulation":
        return self

    def __exit__(self, *_) -> None:
        for remote in self.remotes:
            for node in remote.nodes:
                node.refuse()
        self._loop.call_soon_threadsafe(self._loop.stop)
        self._thread.join()
        self._directory.cleanup()

    def create_certificate(self, name: str, *addresses: str, authority: Certificate | None = None) -> Certificate:
        return Certificate.create(Path(self._directory.name) / f"{name}.pem", *addresses, authority=authority)

    def cluster(self, name: str = "cluster", nodes: int = 1, **options) -> Cluster:
        return self._add(Cluster(name, [f"node{number}" for number in range(1, nodes + 1)], **options), nodes)

    def backup_server(self, name: str = "backup", nodes: int = 1, **options) -> BackupServer:
        return self._add(BackupServer(name, **options), nodes)

    def _add(self, remote, nodes: int):
        high, low = divmod(self._addresses, 250)
        self._addresses += 1
        for number in range(1, nodes + 1):
            host = f"127.{high + 1}.{low + 1}.{number}"
            remote.nodes.append(Node(remote, f"node{number}", host, self.certificate, self._run))
        self.remotes.append(remote)
        remote.peers = self.remotes
        return remote

    def _run(self, coroutine):
        return asyncio.run_coroutine_threadsafe(coroutine, self._loop).result()
