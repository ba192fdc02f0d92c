"""What the scripts of the Debian package do on a host; the tools of the service manager only note what they are asked."""

import subprocess
from pathlib import Path

from tests.console import CONFIG, LOGS, STATE, stand_in

SCRIPTS = Path(__file__).parent.parent / "packaging/debian"
ASKED = Path("/run/asked")


def start_and_reload(*steps: str) -> list[str]:
    """What is started and reloaded while the package manager runs these scripts with their arguments."""
    ASKED.write_text("")
    for step in steps:
        script, *arguments = step.split(" ")
        subprocess.run([SCRIPTS / script, *arguments], check=True)
    return ASKED.read_text().splitlines()


def test_only_an_installation_starts_the_daemons():
    Path("/run/systemd/system").mkdir(parents=True)
    stand_in("deb-systemd-helper", "exit 1")
    stand_in("deb-systemd-invoke", f'echo "$1 $2" >>{ASKED}; exit 1')
    stand_in("systemctl", f'[ "$1" != reload ] || echo "$*" >>{ASKED}')
    started, reloaded = ["start zek-privd.service"], ["reload zek-privd.service", "reload zek-apid.service"]
    assert start_and_reload("preinst install", "postinst configure ") == started
    assert start_and_reload("prerm upgrade 2", "preinst upgrade 1", "postrm upgrade 2", "postinst configure 1") == reloaded
    assert start_and_reload("postinst triggered /usr/lib/security") == ["reload zek-privd.service"]
    stand_in("systemctl", f'case "$*" in *is-active*) exit 1 ;; start*) echo "$*" >>{ASKED} ;; esac')
    assert start_and_reload("postinst configure 1") == ["start zek-privd.service", "start zek-apid.service"]  # had failed
    start_and_reload("prerm remove", "postrm remove")
    assert start_and_reload("preinst install 2", "postinst configure 2") == started

    stand_in("systemctl", "exit 1")  # as in a container: nothing runs, and nothing can be started
    assert start_and_reload("preinst upgrade 2", "postinst configure 2", "prerm remove", "postrm remove") == \
        ["stop zek-daily-update.timer"]


def test_a_purge_leaves_no_secrets():
    for directory in CONFIG, LOGS, STATE:
        (directory / "auth").mkdir(parents=True)
    start_and_reload("postrm remove")
    assert CONFIG.exists()
    start_and_reload("postrm purge")
    assert not any(directory.exists() for directory in (CONFIG, LOGS, STATE))
