"""A real authority for certificates, pebble, and a real name server for the names that it is asked to prove.

Every name below test. is this host, and the name server takes dynamic updates that are signed with KEY.
"""

import json
import os
import subprocess
from pathlib import Path

from tests.console import run, wait_for

KEY = "c2VjcmV0IG9mIHRoZSB6b25lLCBvZiAzMiBieXRlcyE="  # of the zone
BINDING = {"eab_kid": "customer-1", "eab_hmac_key": "c2VjcmV0LW9mLXRoZS1jdXN0b21lci1vZi0zMi1ieXRlcw"}
DIRECTORY = "https://127.0.0.1:14000/dir"
MANAGEMENT = "https://127.0.0.1:15000"

ZONE = """$TTL 0
@ SOA ns hostmaster 1 60 60 60 0
@ NS ns
* A 127.0.0.1
_acme-challenge.elsewhere CNAME _acme-challenge.proofs
"""
NAME_SERVER = """
options {{ directory "{folder}"; listen-on port 53 {{ 127.0.0.1; }}; listen-on-v6 {{ none; }}; recursion no;
           pid-file "{folder}/named.pid"; session-keyfile "{folder}/session.key"; dnssec-validation no; }};
controls {{ }};
key console {{ algorithm hmac-sha256; secret "{key}"; }};
zone "test" {{ type primary; file "test.zone"; update-policy {{ grant console subdomain test. TXT; }}; }};
"""


class Authority:
    """Runs both servers until it is stopped. Clients trust it with SSL_CERT_FILE set to its `certificate`."""

    def __init__(self):
        folder = Path("/run/authority")  # whose files the API daemon may read
        folder.mkdir(exist_ok=True)
        self.certificate = folder / "authority.pem"
        run("openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-days", "2",
            "-subj", "/CN=authority", "-addext", "subjectAltName=IP:127.0.0.1", "-keyout", folder / "authority.key",
            "-out", self.certificate)
        (folder / "test.zone").write_text(ZONE)
        (folder / "named.conf").write_text(NAME_SERVER.format(folder=folder, key=KEY))
        (folder / "pebble.json").write_text(json.dumps({"pebble": {
            "listenAddress": "127.0.0.1:14000", "managementListenAddress": "127.0.0.1:15000",
            "certificate": str(self.certificate), "privateKey": str(folder / "authority.key"),
            "httpPort": 80, "tlsPort": 5001,
            "externalAccountMACKeys": {BINDING["eab_kid"]: BINDING["eab_hmac_key"]}}}))
        self._folder, self._servers = folder, []
        self._start("named", "-f", "-c", folder / "named.conf")
        self.start()

    def start(self, refused_nonces: int = 0) -> None:
        """Forgets all accounts; of a hundred nonces so many are refused."""
        environment = os.environ | {"PEBBLE_VA_NOSLEEP": "1", "PEBBLE_AUTHZREUSE": "0",
                                    "PEBBLE_WFE_NONCEREJECT": str(refused_nonces)}
        self._start("pebble", "-config", self._folder / "pebble.json", "-dnsserver", "127.0.0.1:53", env=environment)
        wait_for(lambda: self.fetch(DIRECTORY))

    def stop(self) -> None:
        """Leaves the name server running."""
        server = self._servers.pop()
        server.kill()
        server.wait()

    def close(self) -> None:
        while self._servers:
            self.stop()

    def fetch(self, url: str) -> str:
        return subprocess.run(["curl", "-s", "--cacert", self.certificate, url], capture_output=True, text=True).stdout

    def _start(self, *command, **options) -> None:
        with open(self._folder / f"{command[0]}.log", "a") as log:
            self._servers.append(subprocess.Popen([str(word) for word in command], stdout=log, stderr=log, **options))
