"""A small HTTPS client of the tests' own; it shares no code with what it tests."""

import http.client
import json
import ssl
import time
from dataclasses import dataclass
from urllib.parse import quote, urlencode


def wait_for(condition, seconds: float = 30):
    """Waits until the condition gives something true, and returns that."""
    end = time.monotonic() + seconds
    while not (result := condition()):
        assert time.monotonic() < end, f"waited in vain for {seconds} s"
        time.sleep(0.01)
    return result


def task_path(upid: str) -> str:
    """Where the console shows one of its own tasks, and stops it."""
    return f"nodes/localhost/tasks/{quote(upid, safe='')}"


@dataclass
class Response:
    status: int
    headers: http.client.HTTPMessage
    body: bytes

    @property
    def json(self):
        return json.loads(self.body)

    @property
    def data(self):
        """The result of a call that must have succeeded."""
        assert self.status == 200, f"status {self.status}: {self.body.decode(errors='replace')}"
        assert self.json.get("success", True), self.json
        return self.json["data"]


class Client:
    """Calls one server over a kept connection, with the headers given."""

    def __init__(self, host: str, port: int, headers: dict[str, str] | None = None, timeout: float = 120):
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
        context.check_hostname, context.verify_mode = False, ssl.CERT_NONE
        self.headers = headers or {}
        self._connection = http.client.HTTPSConnection(host, port, timeout=timeout, context=context)

    def close(self) -> None:
        self._connection.close()

    def request(self, method: str, path: str, /, body=None, headers: dict[str, str] | None = None, **query) -> Response:
        """Sends JSON unless the body is bytes; paths without a leading slash are below /api2/extjs/."""
        headers = self.headers | (headers or {})
        if body is not None and not isinstance(body, bytes):
            body, headers = json.dumps(body).encode(), {"Content-Type": "application/json"} | headers
        target = path if path.startswith("/") else f"/api2/extjs/{path}"
        if query:
            target += "?" + urlencode(query, doseq=True, quote_via=quote)
        try:
            self._connection.request(method, target, body, headers)
            response = self._connection.getresponse()
            return Response(response.status, response.headers, response.read())
        except BaseException:
            self._connection.close()
            raise

    def refusal(self, method: str, path: str, /, **parameters) -> str:
        """The status and why a call is refused: "404 no such view 'none'", "400 layout: …" for a wrong parameter."""
        in_url = method in ("GET", "DELETE")
        answer = self.request(method, path, None if in_url else parameters, **parameters if in_url else {}).json
        assert not answer["success"], answer
        wrong = ", ".join(f"{name}: {error}" for name, error in answer["errors"].items())
        return f"{answer['status']} {wrong or answer['message']}"

    def end_of(self, task: str) -> str:
        """Waits until one of the console's own tasks has ended, and returns how it did."""
        return wait_for(lambda: self.get(f"{task_path(task)}/status").get("exitstatus"), 60)

    def log_of(self, task: str) -> list[str]:
        """What one of the console's own tasks has logged, without the times."""
        return [line["t"].partition(": ")[2] for line in self.get(f"{task_path(task)}/log", limit=0)]

    def get(self, path: str, /, **query):
        return self.request("GET", path, **query).data

    def post(self, path: str, /, **body):
        return self.request("POST", path, body).data

    def put(self, path: str, /, **body):
        return self.request("PUT", path, body).data

    def delete(self, path: str, /, **query):
        return self.request("DELETE", path, **query).data
