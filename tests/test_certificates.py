"""The certificate of the API daemon: never without a pair that fits."""

import shutil
import ssl

from tests.console import CONFIG, PROGRAMS, make_certificate, run

AUTH = CONFIG / "auth"
CUSTOM = "nodes/localhost/certificates/custom"


def pair() -> tuple[str, str]:
    return (AUTH / "api.key").read_text(), (AUTH / "api.pem").read_text()


def test_an_interrupted_replacement_is_finished_or_undone(console):
    old = pair()
    make_certificate()
    new = pair()
    cases = {"only prepared": (old[0], old[1], new[0], new[1], old),
             "key in place": (new[0], old[1], None, new[1], new),
             "only a key prepared": (old[0], old[1], new[0], None, old)}
    for name, (key, certificate, next_key, next_certificate, expected) in cases.items():
        for file, content in (("api.key", key), ("api.pem", certificate), ("api.key.new", next_key),
                              ("api.pem.new", next_certificate)):
            if content:
                (AUTH / file).write_text(content)
                shutil.chown(AUTH / file, "root", "www-data")
        run(PROGRAMS / "zek-privd", "setup")
        assert pair() == expected, name
        assert not list(AUTH.glob("api.*.new")), name


def test_an_uploaded_pair_is_served_at_once_if_it_fits(client):
    def served() -> str:
        return ssl.get_server_certificate(("127.0.0.1", 8443))

    def make(name: str, kind: str = "rsa:2048", *options: str) -> tuple[str, str]:
        text = run("openssl", "req", "-x509", "-newkey", kind, *options, "-nodes", "-subj", f"/CN={name}", "-keyout",
                   "-").stdout
        key, certificate = text.split("-----BEGIN CERT", 1)
        return key, f"-----BEGIN CERT{certificate}"

    (key, own), (_, other), (weak_key, weak) = make("own"), make("other"), make("weak", "rsa:1024")
    exotic_key, exotic = make("exotic", "ec", "-pkeyopt", "ec_paramgen_curve:brainpoolP256r1")
    before = pair(), served()
    for given, message in (({"certificates": other, "key": key}, "the private key does not belong to the certificate"),
                           ({"certificates": own}, "the private key does not belong to the certificate"),
                           ({"certificates": "", "key": key}, "failed to decode certificate chain"),
                           ({"certificates": own.replace("MII", "!!!"), "key": key}, "failed to decode certificate"),
                           ({"certificates": own, "key": "secret"}, "failed to parse private key"),
                           ({"certificates": weak, "key": weak_key}, "the API daemon can't serve with this"),
                           ({"certificates": exotic, "key": exotic_key}, "the API daemon can't serve with this")):
        answer = client.request("POST", CUSTOM, given).json
        assert not answer["success"] and answer["message"].startswith(message), answer
        assert (pair(), served()) == before

    for extra in {"key": key}, {}:  # then the stored key serves again
        [info] = client.post(CUSTOM, certificates=own + other, **extra)
        assert (info["filename"], info["subject"], info["pem"]) == ("proxy.pem", "CN = own", f"{own}\n{other}")
        assert served() == own
    assert client.get("nodes/localhost/certificates/info") == [info]

    client.delete(CUSTOM)
    assert "O = Quorvex Fleet Console" in client.get("nodes/localhost/certificates/info")[0]["subject"]
    new, kept = served(), pair()
    (AUTH / "api.pem").rename(AUTH / "gone")
    assert client.request("DELETE", CUSTOM).json["message"].startswith("failed to unlink")
    (AUTH / "gone").rename(AUTH / "api.pem")
    assert (served(), pair()) == (new, kept)
