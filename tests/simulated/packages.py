"""The packages of one node of a simulated remote."""


def package(name: str, version: str, installed: str | None = None) -> dict:
    """One package as lists show it: the version that an upgrade would install, and the one that is installed."""
    entry = {"Package": name, "Title": f"The package {name}", "Arch": "amd64", "Description": f"All about {name}",
             "Version": version, "Origin": "Quorvex", "Priority": "optional", "Section": "admin",
             "CurrentState": "Installed" if installed else "NotInstalled"}
    return entry | ({"OldVersion": installed} if installed else {})


class Packages:
    """`repositories` says of each standard repository in use whether it is enabled."""

    def __init__(self, product: str):
        self.updates = [package("openssl", "3.5.4", "3.5.1"), package(product, "9.1.5", "9.1.4")]
        self.versions = [package(product, "9.1.5", "9.1.4"), package("unrelated", "1")]
        self.repositories = {"enterprise": False, "no-subscription": True}
        self.errors: list[dict] = []
        self.subscription = {"status": "notfound", "message": "There is no key"}

    def repository_list(self) -> dict:
        standard = [{"handle": handle, "status": enabled, "name": handle, "description": f"The {handle} repository"}
                    for handle, enabled in self.repositories.items()]
        return {"errors": self.errors, "standard-repos": standard, "infos": [], "files": [], "digest": "0" * 64}


# For both kinds of remote.
package_calls = {
    "GET nodes/{node}/apt/changelog": lambda remote, q: f"{q['name']} ({q.get('version', 'newest')}) stable\n",
    "GET nodes/{node}/apt/repositories": lambda remote, q: remote.packages[q["node"]].repository_list(),
    "GET nodes/{node}/apt/update": lambda remote, q: remote.packages[q["node"]].updates,
    "POST nodes/{node}/apt/update": lambda remote, q: remote.start_task(q["node"], "aptupdate", "", q.user),
    "GET nodes/{node}/apt/versions": lambda remote, q: remote.packages[q["node"]].versions,
    "GET nodes/{node}/subscription": lambda remote, q: remote.packages[q["node"]].subscription,
}
