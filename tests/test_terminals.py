"""Terminals on the console's host and on nodes of its remotes, through a websocket client that shares no code with it."""

import asyncio
import os
import signal
import socket
import ssl
import struct
import time
from contextlib import asynccontextmanager, suppress
from pathlib import Path
from urllib.parse import quote, urlencode

import pytest
from websockets.client import connect
from websockets.exceptions import ConnectionClosed, InvalidStatusCode

from tests.console import login_headers, sign_ticket, stand_in, wait_for

LOCAL = "nodes/localhost"
WINDOWS = struct.Struct(">BHHH")


@pytest.fixture(scope="module")
def paths(console, simulation):
    """Every node that a terminal can be opened on."""
    client = console.client()
    for remote in simulation.cluster("east", nodes=2), simulation.backup_server("vault"):
        client.post("remotes/remote", **remote.registration())
    # As Debian has it: "localhost" is the IPv6 address first.
    Path("/etc/hosts").write_text("127.0.0.1 localhost\n::1 localhost\n")
    # A login needs accounts and a session of the system; what counts here is that it gets a terminal.
    stand_in("login", "echo arguments:$*:; exec env PS1=ready: sh -i")
    return [LOCAL, "vxq/remotes/east/nodes/node2", "dqz/remotes/vault/nodes/localhost"]


class Terminal:
    def __init__(self, websocket):
        self.websocket = websocket

    async def type(self, keys: str) -> None:
        await self.websocket.send(struct.pack(">BH", 0, len(keys)) + keys.encode())

    async def resize(self, columns: int, rows: int) -> None:
        await self.websocket.send(WINDOWS.pack(1, 4, columns, rows))

    async def read_until(self, text: str) -> str:
        output = ""
        while text not in output:
            output += (await asyncio.wait_for(self.websocket.recv(), 20)).decode(errors="replace")
        return output


def websocket(path: str, port: int, ticket: str, user: str = "root@pam"):
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
    context.check_hostname, context.verify_mode = False, ssl.CERT_NONE
    query = urlencode({"port": port, "vncticket": ticket}, quote_via=quote)
    return connect(f"wss://localhost:8443/api2/json/{path}/vncwebsocket?{query}", ssl=context, max_size=None,
                   extra_headers={"Cookie": login_headers(user)["Cookie"]})


@asynccontextmanager
async def terminal(console, path: str, user: str = "root@pam"):
    started = console.client(user).post(f"{path}/termproxy")
    async with websocket(path, started["port"], started["ticket"], user) as connection:
        opened = Terminal(connection)
        if path == LOCAL:
            await connection.send(f"{started['user']}:{started['ticket']}\n")
            opened.upid = started["upid"]
        yield opened


def refusal(path: str, port: int, ticket: str, user: str = "root@pam") -> int:
    async def attempt():
        async with websocket(path, port, ticket, user):
            return 101
    try:
        return asyncio.run(attempt())
    except InvalidStatusCode as error:
        return error.status_code


def running(console) -> list[str]:
    return [task["upid"] for task in console.client().get(f"{LOCAL}/tasks", running=1)]


def test_a_reload_keeps_terminals_and_a_stop_ends_them(console, paths):
    async def use() -> None:
        async with terminal(console, LOCAL) as shell:
            await shell.read_until("ready:")
            for name in "priv", "api":
                before = console.pid(name)
                os.kill(before, signal.SIGHUP)
                wait_for(lambda: console.pid(name) != before, 20)
            await asyncio.sleep(6)  # the processes before leave after 5 s, unless a terminal needs them
            await shell.type("echo $((6 * 7))\n")
            await shell.read_until("42")
        async with terminal(console, LOCAL) as shell:
            await shell.read_until("ready:")
            start = time.monotonic()
            await asyncio.to_thread(console.stop)
            await shell.websocket.wait_closed()
            assert time.monotonic() - start < 10
    try:
        asyncio.run(use())
    finally:
        console.start()


def test_shells_take_keys_and_sizes_and_end_from_either_side(console, paths):
    async def use(path: str) -> None:
        async with terminal(console, path) as shell:
            await shell.resize(132, 43)
            await shell.type("stty size\n")
            await shell.read_until("43 132")
            await shell.type("exit\n")
            await asyncio.wait_for(shell.websocket.wait_closed(), 10)
            assert shell.websocket.close_code == 1000
        async with terminal(console, path) as shell:
            pid = await process_of(shell)
            os.kill(pid, 0)
        wait_for(lambda: not Path(f"/proc/{pid}").exists())

    for path in paths:
        asyncio.run(use(path))
    wait_for(lambda: not running(console))


def test_only_root_needs_no_password(console, client, paths):
    async def arguments_of_login(user: str) -> str:
        async with terminal(console, LOCAL, user) as shell:
            return (await shell.read_until("ready:")).split(":")[1]

    client.post("access/users", userid="ben@pam")
    client.put("access/acl", **{"auth-id": "ben@pam", "path": "/", "role": "Administrator"})
    assert [asyncio.run(arguments_of_login(user)) for user in ("root@pam", "ben@pam")] == ["-f root", ""]
    assert console.client("ben@pam").refusal("POST", f"{LOCAL}/termproxy", cmd="upgrade") == \
        "400 only root@pam can upgrade"


def test_a_terminal_ends_with_its_users_right(console, client, paths):
    async def lose(path: str, user: str, change) -> None:
        client.put("access/acl", **{"auth-id": user, "path": "/", "role": "Administrator"})
        async with terminal(console, path, user) as shell:
            await process_of(shell)
            change(user)
            await asyncio.wait_for(shell.websocket.wait_closed(), 20)

    async def lose_all() -> None:
        def withdraw(user):
            client.put("access/acl", **{"auth-id": user, "path": "/", "role": "Administrator", "delete": True})
        def disable_for_a_moment(user):
            for enable in False, True:
                client.put(f"access/users/{user}", enable=enable)
        changes = withdraw, disable_for_a_moment, lambda user: client.delete(f"access/users/{user}")
        await asyncio.gather(*(lose(path, f"user{i}@pam", change)
                               for i, (path, change) in enumerate(zip(paths, changes))))

    for i in range(len(paths)):
        client.post("access/users", userid=f"user{i}@pam")
    asyncio.run(lose_all())


def test_a_terminal_goes_to_nobody_else_who_listens(console, paths):
    async def use() -> None:
        started = console.client().post(f"{LOCAL}/termproxy")
        with socket.create_server(("::1", started["port"]), family=socket.AF_INET6) as thief:
            thief.setblocking(False)
            async with websocket(LOCAL, started["port"], started["ticket"]) as connection:
                await connection.send(f"{started['user']}:{started['ticket']}\n")
                await Terminal(connection).read_until("ready:")
            with pytest.raises(BlockingIOError):
                thief.accept()
        started = console.client().post(f"{LOCAL}/termproxy")
        console.client().delete(f"{LOCAL}/tasks/{quote(started['upid'], safe='')}")
        wait_for(lambda: not running(console))
        with socket.create_server(("127.0.0.1", started["port"])) as thief:
            os.fchown(thief.fileno(), 65534, 65534)  # as if that user had opened it
            async with websocket(LOCAL, started["port"], started["ticket"]) as connection:
                with suppress(ConnectionClosed):  # the daemon may hang up first
                    await connection.send(f"{started['user']}:{started['ticket']}\n")
                await asyncio.wait_for(connection.wait_closed(), 10)
            assert thief.accept()[0].recv(1) == b""
    asyncio.run(use())


def test_a_ticket_opens_one_terminal_for_its_user(client, paths):
    client.post("access/users", userid="ann@zek", password="secret-ann")
    client.put("access/acl", **{"auth-id": "ann@zek", "path": "/", "role": "Administrator"})
    for path in paths:
        started = client.post(f"{path}/termproxy")
        port, ticket = started["port"], started["ticket"]
        prefix, signature = ticket.rsplit("::", 1)
        time_of = prefix.rsplit(":", 1)[1]
        assert refusal(path, port, ticket, "ann@zek") == 400
        assert refusal(path, port, f"{prefix[:-len(time_of)]}{int(time_of, 16) - 1:08X}::{signature}") == 400
        for other in paths:
            if other != path:
                assert refusal(other, port, ticket) == 400
        if path == LOCAL:
            assert refusal(path, port + 1, ticket) == 400
            expired = sign_ticket(f"ZEKTERM::{int(time.time()) - 7300:08X}", f"root@pam/system{port}")
            assert refusal(path, port, expired) == 400
            asyncio.run(use_up(port, ticket, started["user"]))
    assert client.request("POST", f"{LOCAL}/termproxy", {}, headers=login_headers("ann@zek")).json["message"] == \
        "only pam users can use the console"


async def process_of(shell: Terminal) -> int:
    """The shell's process id; what was typed comes back, too."""
    await shell.type("echo pid $$ end$((6 * 7))\n")
    return int((await shell.read_until(" end42")).rsplit("pid ", 1)[1].split()[0])


async def use_up(port: int, ticket: str, user: str) -> None:
    """Those who come without the right ticket are sent away, and the first who has it is the last."""
    earlier = sign_ticket(f"ZEKTERM::{int(time.time()) - 60:08X}", f"ben@pam/system{port}")  # of his own, at this port
    for wrong in b"nobody\n", f"{user}:{ticket[:-4]}AAAA\n".encode(), f"ben@pam:{earlier}\n".encode():
        reader, writer = await asyncio.open_connection("127.0.0.1", port)
        writer.write(wrong)
        assert await asyncio.wait_for(reader.read(), 20) == b""
    reader, writer = await asyncio.open_connection("127.0.0.1", port)
    writer.write(f"{user}:{ticket}\n".encode())
    assert await asyncio.wait_for(reader.readuntil(b"ready:"), 20)
    with pytest.raises(ConnectionRefusedError):
        await asyncio.open_connection("127.0.0.1", port)
    writer.close()
