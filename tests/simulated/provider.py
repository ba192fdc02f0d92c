"""A small OpenID provider, which can lie."""

import base64
import contextlib
import hashlib
import hmac
import json
import secrets
import subprocess
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path
from threading import Thread
from urllib.parse import parse_qs, urlsplit

CLIENT, SECRET = "console", "secret-of-the-console"


def encode(data: bytes) -> str:
    return base64.urlsafe_b64encode(data).decode().rstrip("=")


class Provider:
    """Knows one person, whose claims are in `person`. A code that comes twice ends the login that it belongs to.

    Lies replace parts of its answers: those in `lies` of what it says about itself, those of a login what belongs to it.
    """

    def __init__(self, home: Path, port: int = 9400):
        self.url = f"http://127.0.0.1:{port}"
        self.person = {"sub": "4711", "preferred_username": "ann", "given_name": "Ann", "family_name": "x" * 65}
        self.lies: dict = {}
        self._logins: dict[str, dict] = {}
        self.key, self.other_key = home / "key.pem", home / "other.pem"
        for key in (self.key, self.other_key):
            subprocess.run(["openssl", "genrsa", "-out", key, "2048"], check=True, capture_output=True)
        modulus = subprocess.run(["openssl", "rsa", "-in", self.key, "-noout", "-modulus"], check=True,
                                 capture_output=True, text=True).stdout.strip().partition("=")[2]
        self.public_key = subprocess.run(["openssl", "rsa", "-in", self.key, "-pubout"], check=True,
                                         capture_output=True).stdout
        self._jwk = {"kty": "RSA", "e": "AQAB", "n": encode(bytes.fromhex(modulus))}
        provider = self

        class Handler(BaseHTTPRequestHandler):
            def do_GET(self):
                provider.answer(self, b"")

            def do_POST(self):
                provider.answer(self, self.rfile.read(int(self.headers["Content-Length"])))

            def log_message(self, *_):
                pass

        self._server = ThreadingHTTPServer(("127.0.0.1", port), Handler)
        self._server.daemon_threads = True
        Thread(target=self._server.serve_forever, daemon=True).start()

    def stop(self) -> None:
        self._server.shutdown()

    def authorize(self, url: str, **lies) -> dict[str, str]:
        """The person logs in at this URL: what the browser then brings back."""
        assert url.startswith(f"{self.url}/authorize?")
        request = {name: value for name, (value,) in parse_qs(urlsplit(url).query).items()}
        code = secrets.token_hex(8)
        self._logins[code] = request | {"lies": lies, "exchanges": 0}
        return {"code": code, "state": request["state"], "redirect-url": request["redirect_uri"]}

    def sign(self, claims: dict, algorithm: str, key: Path) -> str:
        text = ".".join(encode(json.dumps(part).encode()) for part in ({"alg": algorithm}, claims))
        if algorithm == "none":
            return text + "."
        if algorithm == "HS256":  # as if the public key were a secret that both share
            return f"{text}.{encode(hmac.digest(self.public_key, text.encode(), 'sha256'))}"
        signature = subprocess.run(["openssl", "dgst", "-sha256", "-sign", key],
                                   input=text.encode(), check=True, capture_output=True).stdout
        return f"{text}.{encode(signature)}"

    def answer(self, request: BaseHTTPRequestHandler, body: bytes) -> None:
        path = request.path.removeprefix("/")
        content = getattr(self, "_" + path.replace(".well-known/openid-configuration", "configuration"))(request, body)
        is_endless = content.pop("endless", False)
        request.send_response(200 if "error" not in content else 400)
        request.send_header("Content-Type", "application/json")
        request.end_headers()
        request.wfile.write(json.dumps(content).encode())
        with contextlib.suppress(OSError):
            while is_endless:
                request.wfile.write(b" " * 65536)

    def _configuration(self, *_) -> dict:
        return {"issuer": self.url, "authorization_endpoint": f"{self.url}/authorize", "jwks_uri": f"{self.url}/keys",
                "token_endpoint": f"{self.url}/token", "userinfo_endpoint": f"{self.url}/person",
                "response_types_supported": ["code"], "subject_types_supported": ["public"],
                "id_token_signing_alg_values_supported": ["RS256"]} | self.lies.get("configuration", {})

    def _keys(self, *_) -> dict:
        return {"keys": [{"kty": "unheard-of"}, self._jwk]} | self.lies.get("keys", {})

    def _token(self, request: BaseHTTPRequestHandler, body: bytes) -> dict:
        form = {name: value for name, (value,) in parse_qs(body.decode()).items()}
        login = self._logins.get(form["code"])
        authorization = "Basic " + base64.b64encode(f"{CLIENT}:{SECRET}".encode()).decode()
        if request.headers["Authorization"] != authorization:
            return {"error": "invalid_client"}
        if (not login or form["redirect_uri"] != login["redirect_uri"]
                or encode(hashlib.sha256(form["code_verifier"].encode()).digest()) != login["code_challenge"]):
            return {"error": "invalid_grant"}
        login["exchanges"] += 1
        if login["exchanges"] > 1:
            return {"error": "invalid_grant"}
        lies = login["lies"]
        claims = {"iss": self.url, "aud": CLIENT, "exp": time.time() + 60, "nonce": login["nonce"],
                  "sub": self.person["sub"]} | lies.get("claims", {})
        token = self.sign(claims, lies.get("alg", "RS256"), lies.get("key", self.key))
        return {"access_token": form["code"], "token_type": "Bearer", "id_token": token} | lies.get("token", {})

    def _person(self, request: BaseHTTPRequestHandler, _) -> dict:
        login = self._logins[request.headers["Authorization"].removeprefix("Bearer ")]
        if login["exchanges"] > 1:
            return {"error": "invalid_token"}
        return self.person | login["lies"].get("person", {})
