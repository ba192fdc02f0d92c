"""The certificate of the API daemon: never without a pair that fits."""

import shutil

from tests.console import CONFIG, PROGRAMS, clear, make_certificate, run

AUTH = CONFIG / "auth"


def pair() -> tuple[str, str]:
    return (AUTH / "api.key").read_text(), (AUTH / "api.pem").read_text()


def test_an_interrupted_replacement_is_finished_or_undone():
    clear()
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
