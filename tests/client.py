"""A small HTTPS client of the tests' own; it shares no code with what it tests."""

import http.client
import json
import ssl
from dataclasses import dataclass
from urllib.parse import quote, urlencode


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

    def get(self, path: str, /, **query):
        return self.request("GET", path, **query).data

    def post(self, path: str, /, **body):
        return self.request("POST", path, body).data

    def put(self, path: str, /, **body):
        return self.request("PUT", path, body).data

    def delete(self, path: str, /, **query):
        return self.request("DELETE", path, **query).data
