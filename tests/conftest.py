import tempfile

import pytest

from tests.console import Console, clear, enter_private_files, enter_private_network
from tests.simulated import Simulation


@pytest.fixture(scope="module", autouse=True)
def private_system():
    """Whatever a module does to the system, the next one finds it as it was."""
    enter_private_network()
    enter_private_files()


@pytest.fixture(scope="module")
def simulation():
    """Makes simulated remotes; see tests/simulated."""
    with Simulation() as simulation:
        yield simulation


@pytest.fixture(scope="module")
def console():
    """Both daemons, running, with an empty configuration at the start of each module."""
    clear()
    console = Console(tempfile.TemporaryFile())
    console.start()
    yield console
    console.stop()


@pytest.fixture
def client(console):
    """A client that is logged in as root@pam."""
    client = console.client()
    yield client
    client.close()  # the daemon's stop would wait for it


@pytest.hookimpl(hookwrapper=True)
def pytest_runtest_makereport(item, call):
    """Shows what the daemons logged with each test that failed."""
    report = (yield).get_result()
    if report.failed and "console" in getattr(item, "funcargs", {}):
        report.sections.append(("Output of the daemons", item.funcargs["console"].output[-20_000:]))
