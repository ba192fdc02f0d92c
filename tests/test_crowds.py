"""Thousands of idle clients, slow ones and such that send nonsense: others are served beside them without delay."""

import os
import resource
import socket
import ssl
import threading
import time
from collections import deque
from concurrent.futures import ThreadPoolExecutor
from contextlib import ExitStack, suppress
from pathlib import Path

import pytest

from tests.console import SANITIZED, run

IDLE, SLOW = 2000, 300
MOST_BYTES_EACH = 100_000


@pytest.fixture
def crowd():
    """Opens connections and closes all of them at the end."""
    most = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
    resource.setrlimit(resource.RLIMIT_NOFILE, (most, most))
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
    context.check_hostname, context.verify_mode = False, ssl.CERT_NONE

    with ExitStack() as opened:
        def connect(first_bytes: bytes = b"", tls: bool = True, address: str = "127.0.0.1"):
            connection = socket.create_connection(("127.0.0.1", 8443), 30, (address, 0))
            if tls:
                connection = context.wrap_socket(connection)
            opened.enter_context(connection)
            connection.sendall(first_bytes)
            return connection

        yield connect


def memory_of(pid: int) -> int:
    status = Path(f"/proc/{pid}/status").read_text()
    return int(status.split("RssAnon:")[1].split()[0]) * 1024


def test_others_are_served_beside_a_crowd(console, crowd):
    client, pid = console.client(None), console.pid("api")
    client.get("ping")
    before = memory_of(pid)
    with ThreadPoolExecutor(8) as pool:
        list(pool.map(lambda _: crowd(), range(IDLE)))
    if not SANITIZED:
        assert (memory_of(pid) - before) / IDLE < MOST_BYTES_EACH

    half_open = [crowd(b"\x16\x03\x01\x02\x00\x01", tls=False) for _ in range(SLOW)]
    half_request = [crowd(b"GET /api2/json/ping HTTP/1.1\r\nHost") for _ in range(SLOW)]
    for connection in half_open + half_request:
        connection.sendall(b"s")
    assert crowd(b"GET / HTTP/1.1\r\nX: " + b"x" * 70_000).recv(100).startswith(b"HTTP/1.1 431 ")
    assert crowd(b"\0" * 10_000).recv(100).startswith(b"HTTP/1.1 400 ")

    for _ in range(20):
        start = time.monotonic()
        newcomer = console.client(None)
        newcomer.get("ping"), client.get("ping")
        newcomer.close()
        assert time.monotonic() - start < 2


def test_handshakes_hold_up_nobody_else(console, client):
    """With two processors and the certificate of a new host, whose key makes a signature take milliseconds."""
    client.delete("nodes/localhost/certificates/custom")
    client.close(), console.stop()
    processors = os.sched_getaffinity(0)
    os.sched_setaffinity(0, sorted(processors)[:2])
    console.start()
    os.sched_setaffinity(0, processors)

    greeting = ssl.MemoryBIO()
    with suppress(ssl.SSLWantReadError):
        ssl.create_default_context().wrap_bio(ssl.MemoryBIO(), greeting, server_hostname="console").do_handshake()
    hello, enough = greeting.read(), threading.Event()

    def greet() -> None:
        while not enough.wait(0.005):
            with suppress(OSError):
                stranger = socket.create_connection(("127.0.0.1", 8443), 5, ("127.0.0.2", 0))
                strangers.append(stranger)
                stranger.sendall(hello)

    strangers = deque(maxlen=500)
    with ThreadPoolExecutor(4) as pool:
        for _ in range(4):
            pool.submit(greet)
        try:
            time.sleep(2)
            for _ in range(10):
                start = time.monotonic()
                newcomer = console.client(None)
                newcomer.get("ping")
                newcomer.close()
                assert time.monotonic() - start < 1
        finally:
            enough.set()


def test_silent_connections_give_way_to_newcomers(console, crowd):
    silent = [crowd(tls=False) for _ in range(1100)]
    newcomer = console.client(None)
    newcomer.get("ping")
    newcomer.close()
    assert silent[0].recv(1) == b""


@pytest.mark.skipif(SANITIZED, reason="the sanitizers look at new objects through descriptors")
def test_idle_connections_give_way_when_descriptors_run_short(console, crowd):
    def limit_descriptors(most: int) -> None:
        run("setpriv", "--reuid", "www-data", "--regid", "www-data", "--clear-groups", "prlimit", "--pid",
            console.pid("api"), f"--nofile={most}:")

    guest = crowd(address="127.0.0.2")
    limit_descriptors(400)
    try:
        with ThreadPoolExecutor(8) as pool:
            idle = list(pool.map(lambda _: crowd(), range(1000)))
        for _ in range(20):
            newcomer = console.client(None)
            newcomer.get("ping")
            newcomer.close()
        assert idle[0].recv(1) == b""
        guest.sendall(b"GET /api2/json/ping HTTP/1.1\r\nHost: console\r\n\r\n")
        assert guest.recv(100).startswith(b"HTTP/1.1 200 ")
    finally:
        limit_descriptors(4096)
