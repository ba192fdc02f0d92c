"""Runs the real daemons on their real paths and ports, in namespaces that keep the host untouched."""

import base64
import contextlib
import ctypes
import hmac
import json
import os
import shutil
import signal
import socket
import subprocess
import tempfile
import time
from pathlib import Path

from tests.client import Client, wait_for

BUILD = Path(__file__).parent.parent / "build" / os.environ.get("PRESET", "release")
SANITIZED = BUILD.name in ("asan", "tsan")  # these keep memory of their own beside that of the programs
PROGRAMS = Path("/usr/local/bin")  # where a private system has the programs of the build
NAME = "quorvex-fleet-console"
CONFIG, RUN, STATE, CACHE, LOGS = (
    Path(f"/{parent}/{NAME}") for parent in ("etc", "run", "var/lib", "var/cache", "var/log"))
NIGHTLY_JOB = STATE / "jobstates/logrotate-access-log_and_task-archive.json"
PAGES = [f"/usr/share/javascript/{NAME}/index.hbs", "/usr/share/vxq-xtermjs/index.html.hbs"]


def run(*command, **options) -> subprocess.CompletedProcess:
    return subprocess.run([str(word) for word in command], check=True, capture_output=True, text=True, **options)


def unshare(namespaces: int) -> None:
    if ctypes.CDLL(None, use_errno=True).unshare(namespaces) != 0:
        raise OSError(ctypes.get_errno(), "cannot create namespaces; this needs root")


def enter_private_network() -> None:
    """Gives this thread, and all it starts from now on, a host name and an empty loopback of its own."""
    unshare(0x04000000 | 0x40000000)  # CLONE_NEWUTS, CLONE_NEWNET
    socket.sethostname("console")
    run("ip", "link", "set", "lo", "up")


def enter_private_files() -> None:
    """Whatever this thread, and all it starts, writes below /etc, /run, /usr and /var is seen by them only.

    It is gone when they have ended, and whoever enters once more finds nothing of it.
    """
    unshare(0x00020000)  # CLONE_NEWNS
    run("mount", "--make-rprivate", "/")
    if os.path.exists("/mnt/etc/upper"):
        run("umount", "--lazy", "/etc", "/usr", "/var", "/run", "/mnt")
    run("mount", "-t", "tmpfs", "layers", "/mnt")
    run("mount", "-t", "tmpfs", "-o", "mode=755", "run", "/run")
    os.mkdir("/run/lock")
    os.chmod("/run/lock", 0o1777)
    for directory in ("etc", "usr", "var"):
        upper, work = f"/mnt/{directory}/upper", f"/mnt/{directory}/work"
        os.makedirs(upper), os.makedirs(work)
        run("mount", "-t", "overlay", "-o", f"lowerdir=/{directory},upperdir={upper},workdir={work}", directory,
            f"/{directory}")
    if BUILD.exists():
        run("mount", "--bind", BUILD / "bin", PROGRAMS)


def make_directory(path: Path, owner: str, mode: int) -> None:
    """Makes a directory that the daemons take for one of their own; they refuse any other owner or mode."""
    path.mkdir(parents=True, exist_ok=True)
    shutil.chown(path, owner, "www-data")
    path.chmod(mode)


def make_certificate() -> None:
    """A new one for the API daemon, made more quickly than its own, which takes seconds of computing."""
    run("openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
        "/CN=console", "-keyout", CONFIG / "auth/api.key", "-out", CONFIG / "auth/api.pem")
    for name in ("api.key", "api.pem"):
        shutil.chown(CONFIG / "auth" / name, "root", "www-data")
        (CONFIG / "auth" / name).chmod(0o640)


def clear() -> None:
    """Removes all that the system ever wrote. The nightly job counts as done, or it would start within a minute."""
    for directory in (CONFIG, RUN, STATE, CACHE, LOGS):
        shutil.rmtree(directory, ignore_errors=True)
    make_directory(CONFIG, "www-data", 0o1770)
    make_directory(CONFIG / "auth", "root", 0o750)
    make_certificate()
    make_directory(STATE, "www-data", 0o755)
    make_directory(NIGHTLY_JOB.parent, "www-data", 0o750)
    upid = f"UPID:console:00000001:00000001:00000000:{int(time.time()):08X}:logrotate::root@pam:"
    NIGHTLY_JOB.write_text(json.dumps({"started": {"upid": upid}}))


def stand_in(program: str, script: str) -> None:
    """The daemons run this shell script in place of a program of the system."""
    path = Path("/usr/sbin", program)
    path.write_text(f"#!/bin/sh\n{script}\n")
    path.chmod(0o755)


class Console:
    """The two daemons. Their output goes to a file, or to where this process writes its own."""

    def __init__(self, output=None):
        for page in map(Path, PAGES):
            page.parent.mkdir(parents=True, exist_ok=True)
            page.write_text("<html>{{ UserName }}</html>")
        shutil.copy(Path(__file__).parent.parent / "packaging/zek-auth.pam", "/etc/pam.d/zek-auth")
        for place in f"libexec/{NAME}/termproxy", f"libexec/{NAME}/quorvex-logcat", "bin/zek-admin":
            link = Path("/usr", place)
            link.parent.mkdir(exist_ok=True)
            link.unlink(missing_ok=True)
            link.symlink_to(PROGRAMS / link.name)
        stand_in("systemctl", 'echo "$@" >> /run/systemctl')  # nobody must switch this machine off
        self._output = output
        ctypes.CDLL(None).prctl(36, 1, 0, 0, 0)  # PR_SET_CHILD_SUBREAPER: reloaded daemons become our children, too
        run(PROGRAMS / "zek-privd", "setup")

    def start(self, **environment: str) -> None:
        """Starts both daemons and waits until they answer."""
        as_service = ["prlimit", "--nofile=1024:", "env", "NO_COLOR=1",
                      *(f"{name}={value}" for name, value in environment.items())]
        as_api_user = ["setpriv", "--reuid", "www-data", "--regid", "www-data", "--init-groups"]
        output = self._output.fileno() if self._output else 2
        files = [(os.POSIX_SPAWN_DUP2, output, 1), (os.POSIX_SPAWN_DUP2, output, 2),
                 (os.POSIX_SPAWN_OPEN, 0, "/dev/null", os.O_RDONLY, 0)]
        for command, ready in (([*as_service, str(PROGRAMS / "zek-privd")], self._listens),
                               ([*as_api_user, *as_service, str(PROGRAMS / "zek-apid")], self._answers)):
            pid = os.posix_spawnp(command[0], command, os.environ, file_actions=files, setsid=True)
            wait_for(lambda: ready() or self.ended(pid), 30)
            assert ready(), f"{command[-1]} ended at its start:\n{self.output}"

    def stop(self) -> None:
        """Asks the daemons to stop, as the service manager does; they must end well."""
        for name in ("api", "priv"):
            pid = self.pid(name)
            os.kill(pid, signal.SIGINT)
            try:
                wait_for(lambda: self.ended(pid), 20)
            except AssertionError:
                with contextlib.suppress(ProcessLookupError):  # it ended, though not well
                    os.kill(pid, signal.SIGKILL)
                raise

    def ended(self, pid: int) -> bool:
        """Whether this process of a daemon has ended; it must have ended well."""
        ended, status = os.waitpid(pid, os.WNOHANG)
        assert status == 0, f"a daemon ended with wait status {status}:\n{self.output}"
        return ended != 0

    def pid(self, name: str) -> int:
        """The process that now is the daemon "api" or "priv"."""
        return int((RUN / f"{name}.pid").read_text())

    def run_job(self, name: str) -> None:
        """One pass of a background job, which need not be due on the clock; returns when it has ended."""
        answer = self.command("api", "run-job", name)
        assert answer.startswith("OK"), answer

    def command(self, name: str, command: str, args=None) -> str:
        """The answer of a daemon to a command on its control socket."""
        with socket.socket(socket.AF_UNIX) as control:
            control.connect(f"\0/run/quorvex-backup/control-{self.pid(name)}.sock")
            control.sendall(json.dumps({"command": command, "args": args}).encode() + b"\n")
            return control.makefile().readline()

    @property
    def output(self) -> str:
        """What the daemons wrote; without a journal they log to standard error."""
        if not self._output:
            return ""
        file = self._output.fileno()  # whose position belongs to the daemons, too
        return os.pread(file, os.fstat(file).st_size, 0).decode(errors="replace")

    def _listens(self) -> bool:
        """Whether the privileged daemon does, whose socket stays when it stops."""
        with socket.socket(socket.AF_UNIX) as caller:
            return caller.connect_ex(str(RUN / "priv.sock")) == 0

    def _answers(self) -> bool:
        try:
            return self.client(None).request("GET", "ping").status == 200
        except OSError:
            return False

    def client(self, user: str | None = "root@pam", **options) -> Client:
        """A client that is logged in as this user."""
        return Client("127.0.0.1", 8443, login_headers(user) if user else {}, **options)


def sign_ticket(fields: str, bound: str = "") -> str:
    """A ticket with these fields; what is bound to it is signed along."""
    with tempfile.NamedTemporaryFile("w") as text:
        text.write(f"{fields}{bound and ':'}{bound}")
        text.flush()
        signature = subprocess.run(["openssl", "pkeyutl", "-sign", "-rawin", "-inkey", CONFIG / "auth/authkey.key",
                                    "-in", text.name], check=True, capture_output=True).stdout
    return f"{fields}::{_base64(signature)}"


def session_salt(user: str) -> str:
    """What this user's tickets are signed with besides; who never got a salt of his own has that of the file."""
    salts = json.loads((CONFIG / "access/sessions.json").read_text())
    return salts.get(user, salts[""])


def login_headers(user: str, age: int = 0) -> dict[str, str]:
    """A ticket and a CSRF prevention token as a login gives them, signed here with the system's keys."""
    issued = f"{int(time.time()) - age:08X}"
    secret = (CONFIG / "auth/csrf.key").read_bytes()
    if not secret.endswith(b"="):  # a padded text is the secret as it stands
        secret = base64.b64decode(secret + b"==")
    token = hmac.digest(secret, f"{issued}:{user}:".encode(), "sha3_256")
    return {"Cookie": f"ZEKAuthCookie={sign_ticket(f'ZEK:{user}:{issued}', session_salt(user))}",
            "CSRFPreventionToken": f"{issued}:{_base64(token)}"}


def _base64(data: bytes) -> str:
    return base64.b64encode(data).decode().rstrip("=")
