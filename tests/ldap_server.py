"""A real LDAP server with a small company in it."""

import subprocess
from pathlib import Path

from tests.console import run, wait_for

BASE = "dc=corp"
ADMIN, ADMIN_PASSWORD = "cn=admin,dc=corp", "secret-admin"
PEOPLE = 1200

CONFIGURATION = """
include /etc/ldap/schema/core.schema
include /etc/ldap/schema/cosine.schema
include /etc/ldap/schema/inetorgperson.schema
attributetype ( 1.1.1 NAME 'sAMAccountName' SUP name )
attributetype ( 1.1.2 NAME 'defaultNamingContext' SUP distinguishedName )
rootDSE {home}/root.ldif
moduleload back_mdb
TLSCertificateFile {home}/certificate.pem
TLSCertificateKeyFile {home}/key.pem
sizelimit 500
access to attrs=userPassword by anonymous auth
access to dn.subtree=ou=hidden,dc=corp by * none
access to * by * read
database mdb
suffix {base}
rootdn {admin}
rootpw {password}
directory {home}/data
"""


def person(name: str, number: int) -> str:
    """Logs in with the password "secret-" and his name."""
    return (f"dn: cn={number},{BASE}\nobjectClass: inetOrgPerson\nobjectClass: extensibleObject\nuid: {name}\n"
            f"sAMAccountName: {name}\ncn: {number}\ngivenName: Person\nsn: {number}\nmail: {name}@example.com\n"
            f"userPassword: secret-{name}\n")


class LdapServer:
    """Listens on the usual ports of 127.0.0.1: 389 in clear and for StartTLS, 636 with TLS."""

    def __init__(self, home: Path):
        self.home = home
        self.certificate = home / "certificate.pem"
        (home / "data").mkdir()
        run("openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
            "/CN=localhost", "-addext", "subjectAltName=DNS:localhost", "-keyout", home / "key.pem", "-out",
            self.certificate)
        (home / "configuration").write_text(
            CONFIGURATION.format(home=home, base=BASE, admin=ADMIN, password=ADMIN_PASSWORD))
        (home / "root.ldif").write_text(f"dn:\ndefaultNamingContext: {BASE}\n")
        company = f"dn: {BASE}\nobjectClass: dcObject\nobjectClass: organization\ndc: corp\no: corp\n"
        contact = f"dn: cn=supplier,{BASE}\nobjectClass: inetOrgPerson\ncn: supplier\nsn: supplier\n"
        people = [person(f"user{number}", number) for number in range(PEOPLE)]
        run("slapadd", "-q", "-f", home / "configuration", input="\n".join([company, contact, *people]))
        self.start()

    def start(self) -> None:
        self.process = subprocess.Popen(["slapd", "-f", self.home / "configuration", "-d", "0", "-h",
                                         "ldap://127.0.0.1 ldaps://127.0.0.1"], stderr=subprocess.DEVNULL)
        wait_for(lambda: subprocess.run(["ldapsearch", "-x", "-H", "ldap://127.0.0.1", "-s", "base"],
                                        capture_output=True).returncode == 0)

    def stop(self) -> None:
        self.process.terminate()
        self.process.wait()

    def change(self, changes: str) -> None:
        """Applies changes in LDIF."""
        run("ldapmodify", "-x", "-H", "ldap://127.0.0.1", "-D", ADMIN, "-w", ADMIN_PASSWORD, input=changes)
