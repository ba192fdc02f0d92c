"""What a cluster and a backup server have in common: nodes, users, tokens, tasks and the dispatch of calls."""

import asyncio
import fnmatch
import json
import secrets
import time
from collections import defaultdict, deque
from functools import partial
from urllib.parse import unquote

from tests.simulated.packages import Packages, package_calls
from tests.simulated.server import Answer, Request, serve_connection
from tests.simulated.terminal import Terminal


class Refused(Exception):
    """The remote refuses a call; it answers with this status, message and errors by parameter name."""

    def __init__(self, status: int, message: str, **errors: str):
        super().__init__(message)
        self.status = status
        self.errors = errors


class Parameters(dict):
    """The parameters of one call: those in its path, its query and its body."""

    def __init__(self, values: dict, user: str | None, request: Request):
        super().__init__(values)
        self.user = user
        self.request = request

    def __missing__(self, name: str):
        raise Refused(400, "Parameter verification failed.", **{name: "property is missing and it is not optional"})


class Json(bytes):
    """Data that is JSON text already."""


def calls(table: dict) -> dict:
    """Prepares a table "METHOD path/with/{names}" -> function(remote, parameters) for dispatching."""
    prepared = {}
    for line, function in table.items():
        method, template = line.split(" ")
        segments = template.split("/")
        prepared.setdefault((method, len(segments)), []).append((segments, function))
    return prepared


class Task:
    def __init__(self, remote: "Remote", node: str, kind: str, worker: str, user: str, effect=None):
        self.node, self.type, self.id, self.user = node, kind, worker, user
        self.starttime = int(time.time())
        self.endtime = self.status = None
        self.pid, self.pstart = remote.next_number(), 0x1000
        self.log = [f"starting {kind} {worker}".rstrip()]
        self._effect = effect
        self.upid = remote.upid(self)

    def end(self, status: str = "OK") -> None:
        """Ends a running task; what it was started for happens now, unless it failed."""
        if self.endtime is not None:
            return
        if self._effect and status == "OK":
            self._effect()
        self.log.append("TASK OK" if status == "OK" else f"TASK ERROR: {status}")
        self.endtime, self.status = int(time.time()), status


class Node:
    """One address of a remote. It serves, refuses connections, or accepts them and never says a word."""

    def __init__(self, remote: "Remote", name: str, host: str, certificate, run):
        self.name, self.host, self.port = name, host, remote.port
        self._remote, self._run = remote, run  # `run` awaits a coroutine on the simulation's loop
        self._server = self._serve = None
        self._connections = set()
        self.certificate = certificate
        self.serve()

    @property
    def url(self) -> str:
        """The node as it stands in the configuration of a remote."""
        return f"{self.host},fingerprint={self.certificate.fingerprint}"

    def serve(self, certificate=None) -> None:
        """Serves from now on, with another certificate if one is given."""
        self.certificate = certificate or self.certificate
        self._run(self._listen(
            lambda reader, writer: serve_connection(reader, writer, self.name, self._remote.handle),
            self.certificate.server_context()))

    def refuse(self) -> None:
        """Drops all connections and refuses new ones."""
        self._run(self._close())

    def freeze(self) -> None:
        """Drops all connections; new ones are accepted, but not even the TLS handshake is answered."""
        self._run(self._listen(lambda reader, writer: asyncio.Event().wait(), None))

    async def _listen(self, serve, context) -> None:
        async def connection(reader, writer):
            if self._serve is not serve:  # its TLS handshake took until now
                return writer.transport.abort()
            self._connections.add(asyncio.current_task())
            try:
                await serve(reader, writer)
            except asyncio.CancelledError:
                pass  # dropped by _close
            finally:
                self._connections.discard(asyncio.current_task())
                writer.transport.abort()

        await self._close()
        self._serve = serve
        self._server = await asyncio.start_server(connection, self.host, self.port, ssl=context, backlog=1024,
                                                  limit=1 << 20)

    async def _close(self) -> None:
        if self._server:
            self._server.close()
            self._server = self._serve = None
        while self._connections:
            for connection in list(self._connections):
                connection.cancel()
            await asyncio.sleep(0)


class Remote:
    """A simulated remote.

    Its state stands in plain members that tests may read and change. `requests` holds what came in, oldest first.
    `faults` maps a pattern of "NODE METHOD path" (such as "node1 *" or "* GET nodes/*/status") to a fault.
    """

    port: int
    product: str  # begins tickets, cookies and token headers
    token_separator: str
    token_member: str  # names the token's id in the answer to its creation
    main_package: str
    calls: dict
    public = {"access/ticket", "access/domains"}

    def __init__(self, name: str):
        self.name = name
        self.nodes: list[Node] = []
        self.users = {"root@pam": "secret"}
        self.tokens = {"root@pam!fleet": "5ec4e700-0000-4000-8000-000000000001"}
        self.tickets: dict[str, tuple[str, str]] = {}  # ticket -> user, CSRF token
        self.acl: list[dict] = []
        self.terminals: dict[str, Terminal] = {}  # started and not yet opened, by ticket
        self.tasks: list[Task] = []
        self.task_seconds = 0.5
        self.packages: dict[str, Packages] = defaultdict(partial(Packages, self.main_package))  # by node
        self.requests: deque[Request] = deque(maxlen=10_000)
        self.faults: dict = {}
        self._numbers = 1000

    def registration(self) -> dict:
        """The parameters that add this remote with its existing token."""
        token, secret = next(iter(self.tokens.items()))
        return {"id": self.name, "type": self.product.lower(), "nodes": [node.url for node in self.nodes],
                "authid": token, "token": secret}

    def requested(self, pattern: str = "*") -> list[Request]:
        """The recorded requests that match a pattern of "NODE METHOD path"."""
        return [request for request in list(self.requests) if fnmatch.fnmatchcase(str(request), pattern)]

    def next_number(self) -> int:
        self._numbers += 1
        return self._numbers

    def upid(self, task: Task) -> str:
        raise NotImplementedError

    def start_task(self, node: str, kind: str, worker: str, user: str, effect=None) -> str:
        task = Task(self, node, kind, worker, user, effect)
        self.tasks.append(task)
        asyncio.get_running_loop().call_later(self.task_seconds, task.end)
        return task.upid

    # One request, from the bytes to the envelope.

    async def handle(self, request: Request) -> Answer | bytes:
        self.requests.append(request)
        if self.faults:
            text = str(request)
            for pattern, fault in list(self.faults.items()):
                if fnmatch.fnmatchcase(text, pattern):
                    return await fault(request, lambda: self.answer(request))
        return self.answer(request)

    def answer(self, request: Request) -> Answer:
        try:
            user = self._authenticate(request)
            if user is None and request.path not in self.public:
                return Answer(b"", 401)
            data = self._call(request, user)
        except Refused as refusal:
            envelope = {"data": None, "message": str(refusal), "success": 0, "status": refusal.status}
            if refusal.errors:
                envelope["errors"] = refusal.errors
            status = 200 if request.target.startswith("/api2/extjs/") else refusal.status
            return Answer(json.dumps(envelope).encode(), status)
        if isinstance(data, (Answer, Terminal)):
            return data
        if not isinstance(data, Json):
            data = json.dumps(data).encode()
        return Answer(b'{"success":1,"data":' + data + b"}")

    def _call(self, request: Request, user: str | None):
        path = [unquote(segment) for segment in request.path.split("/")]
        for template, function in self.calls.get((request.method, len(path)), ()):
            named = {}
            for expected, segment in zip(template, path):
                if expected[0] == "{":
                    named[expected[1:-1]] = segment
                elif expected != segment:
                    break
            else:
                return function(self, Parameters(request.parameters | named, user, request))
        raise Refused(501, f"Method '{request.method} /{request.path}' not implemented")

    def _authenticate(self, request: Request) -> str | None:
        scheme, _, value = request.headers.get("authorization", "").partition("=")
        if scheme == f"{self.product}APIToken":
            token, _, secret = value.partition(self.token_separator)
            return token if secret and self.tokens.get(token) == secret else None
        cookie = request.headers.get("cookie", "").removeprefix(f"{self.product}AuthCookie=")
        user, csrf = self.tickets.get(cookie, (None, None))
        if request.method != "GET" and request.headers.get("csrfpreventiontoken") != csrf:
            return None
        return user

    # Calls that both kinds know.

    def create_ticket(self, q: Parameters) -> dict:
        user = q["username"]
        if q.get("password") is None or self.users.get(user) != q["password"]:
            return Answer(b"", 401)
        ticket = f"{self.product}:{user}:{int(time.time()):08X}::{secrets.token_hex(32)}"
        csrf = f"{int(time.time()):08X}:{secrets.token_hex(16)}"
        self.tickets[ticket] = user, csrf
        return {"username": user, "ticket": ticket, "CSRFPreventionToken": csrf, "clustername": self.name}

    def create_token(self, q: Parameters) -> dict:
        token = f"{q['userid']}!{q['tokenid']}"
        if token in self.tokens:
            raise Refused(400, "Parameter verification failed.", tokenid="Token already exists.")
        self.tokens[token] = secrets.token_hex(16)
        return {self.token_member: token, "value": self.tokens[token], "info": {"privsep": 0}}

    def delete_token(self, q: Parameters) -> None:
        if self.tokens.pop(f"{q['userid']}!{q['tokenid']}", None) is None:
            raise Refused(400, "no such token")

    def task(self, q: Parameters) -> Task:
        for task in self.tasks:
            if task.upid == q["upid"]:
                return task
        raise Refused(500, "no such task")

    def task_list(self, q: Parameters) -> list[dict]:
        """Newest first, as the parameters choose."""
        source = q.get("source", self.default_task_source)
        since, until = int(q.get("since", 0)), int(q.get("until", 1 << 40))
        chosen = [
            task for task in reversed(self.tasks)
            if q.get("node", task.node) in ("localhost", task.node) and since <= task.starttime <= until
            and source in ("all", "archive" if task.endtime else "active")
            and q.get("typefilter", "") in task.type and q.get("userfilter", "") in task.user
            and q.get("vmid", task.id) == task.id and not (q.get("errors") == "1" and task.status in (None, "OK"))
        ]
        start = int(q.get("start", 0))
        return [self.task_entry(task) for task in chosen[start:start + int(q.get("limit", 50))]]

    default_task_source = "all"

    def task_entry(self, task: Task) -> dict:
        raise NotImplementedError

    def task_log(self, q: Parameters) -> list[dict]:
        start = int(q.get("start", 0))
        lines = [{"n": number, "t": text} for number, text in enumerate(self.task(q).log, 1)]
        return lines[start:start + int(q.get("limit", 50))]

    def task_status(self, q: Parameters) -> dict:
        task = self.task(q)
        status = {name: getattr(task, name) for name in
                  ("upid", "node", "pid", "pstart", "starttime", "type", "id", "user")}
        status["status"] = "stopped" if task.endtime else "running"
        return status | ({"exitstatus": task.status} if task.endtime else {})

    def metrics(self, q: Parameters) -> dict:
        """One point a minute since the start time, ten at most; without history the newest only."""
        now = int(time.time()) // 60 * 60
        times = range(max(int(q.get("start-time", 0)) // 60 * 60 + 60, now - 540), now + 1, 60)
        if q.get("history", "0") in ("0", "false"):
            times = times[-1:]
        return {"data": [
            {"id": id, "metric": metric, "timestamp": at, "value": value,
             "type": "derive" if metric.startswith(("net_", "disk_read", "disk_write")) else "gauge"}
            for id, values in self.metric_values() for metric, value in values.items() for at in times]}

    def metric_values(self):
        """Pairs of an id and its current values by metric."""
        raise NotImplementedError

    def start_terminal(self, q: Parameters) -> dict:
        ticket = f"{self.product}TERM:{self.next_number():08X}::secret+/="
        self.terminals[ticket] = Terminal(f"{q.user}:{ticket}")
        return {"port": 5900 + len(self.terminals), "ticket": ticket, "user": q.user,
                "upid": self.start_task(q["node"], "termproxy", "", q.user)}

    def open_terminal(self, q: Parameters) -> Terminal:
        if q["vncticket"] not in self.terminals:
            raise Refused(401, "permission denied - invalid ticket")
        return self.terminals.pop(q["vncticket"])

    common_calls = package_calls | {
        "GET access/domains": lambda remote, q: remote.realms,
        "POST access/ticket": create_ticket,
        "POST access/users/{userid}/token/{tokenid}": create_token,
        "DELETE access/users/{userid}/token/{tokenid}": delete_token,
        "GET version": lambda remote, q: remote.version,
        "POST nodes/{node}/termproxy": start_terminal,
        "GET nodes/{node}/vncwebsocket": open_terminal,
        "GET nodes/{node}/tasks": task_list,
        "GET nodes/{node}/tasks/{upid}/log": task_log,
        "GET nodes/{node}/tasks/{upid}/status": task_status,
        "DELETE nodes/{node}/tasks/{upid}": lambda remote, q: remote.task(q).end("interrupted by signal"),
    }
