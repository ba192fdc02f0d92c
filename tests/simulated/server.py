"""A small HTTP/1.1 server on asyncio, and the ways in which an answer can go wrong."""

import asyncio
import json
import ssl
from dataclasses import dataclass, field
from http import HTTPStatus
from urllib.parse import parse_qsl, unquote

from tests.simulated.terminal import Terminal


@dataclass
class Request:
    node: str
    method: str
    target: str
    headers: dict[str, str]  # names in lower case
    body: bytes
    head: bytes  # request line and headers as they came

    @property
    def path(self) -> str:
        """The path below /api2/extjs/ or /api2/json/, still percent-encoded."""
        return self.target.partition("?")[0].removeprefix("/api2/extjs/").removeprefix("/api2/json/")

    @property
    def parameters(self) -> dict:
        """Query and JSON body together."""
        query = dict(parse_qsl(self.target.partition("?")[2], keep_blank_values=True))
        body = json.loads(self.body) if self.body else None
        return query | (body or {})

    def __str__(self) -> str:
        return f"{self.node} {self.method} {unquote(self.path)}"


@dataclass
class Answer:
    body: bytes = b""
    status: int = 200
    content_type: str | None = "application/json"
    headers: dict[str, str] = field(default_factory=dict)

    def encode(self) -> bytes:
        status = HTTPStatus(self.status)
        headers = {"Content-Length": str(len(self.body))} | self.headers
        if self.content_type:
            headers["Content-Type"] = self.content_type
        lines = "".join(f"{name}: {value}\r\n" for name, value in headers.items())
        return f"HTTP/1.1 {status.value} {status.phrase}\r\n{lines}\r\n".encode() + self.body


# A fault is a coroutine that gets the request and a function; calling the function carries the request out and gives
# its answer. A fault returns the Answer to send, or bytes after which the connection breaks off.

async def hang(request, act):
    """Never answers, and does nothing."""
    await asyncio.Event().wait()


async def act_then_hang(request, act):
    """Does what was asked, but never answers."""
    act()
    await asyncio.Event().wait()


def break_off(sent: int = 0):
    """Does what was asked and drops the connection after the first bytes of the answer."""
    async def fault(request, act):
        return act().encode()[:sent]
    return fault


def slow(seconds: float):
    async def fault(request, act):
        await asyncio.sleep(seconds)
        return act()
    return fault


def reply(body=None, status: int = 200, content_type: str | None = "application/json", **headers):
    """Answers this in place of the truth: bytes as they stand, anything else as the envelope's data."""
    if not isinstance(body, bytes):
        body = json.dumps({"success": 1, "data": body}).encode()

    async def fault(request, act):
        return Answer(body, status, content_type, headers)
    return fault


async def read_request(reader: asyncio.StreamReader, node: str) -> Request | None:
    try:
        head = await reader.readuntil(b"\r\n\r\n")
    except asyncio.IncompleteReadError as error:
        if error.partial:
            raise
        return None
    request_line, *lines = head.decode("latin-1").rstrip("\r\n").split("\r\n")
    method, target, _ = request_line.split(" ")
    headers = {}
    for line in lines:
        name, _, value = line.partition(":")
        headers[name.lower()] = value.strip()
    if headers.get("transfer-encoding") == "chunked":
        body = await _read_chunks(reader)
    else:
        body = await reader.readexactly(int(headers.get("content-length", 0)))
    return Request(node, method, target, headers, body, head)


async def _read_chunks(reader: asyncio.StreamReader) -> bytes:
    body = b""
    while size := int(await reader.readline(), 16):
        body += await reader.readexactly(size)
        await reader.readline()
    await reader.readline()
    return body


async def serve_connection(reader: asyncio.StreamReader, writer: asyncio.StreamWriter, node: str, handle) -> None:
    """Serves the requests of one connection; `handle` gives an Answer, or bytes after which the connection ends."""
    try:
        while request := await read_request(reader, node):
            answer = await handle(request)
            if isinstance(answer, bytes):
                writer.write(answer)
                await writer.drain()
                break
            if isinstance(answer, Terminal):
                await answer.serve(request.head, reader, writer)
                break
            writer.write(answer.encode())
            await writer.drain()
            if request.headers.get("connection", "").lower() == "close":
                break
    except (OSError, ssl.SSLError, asyncio.IncompleteReadError):
        pass  # the client went away
