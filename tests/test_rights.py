"""Every method of the API refuses whoever lacks the right for it."""

import re
from concurrent.futures import ThreadPoolExecutor

from tests.console import PROGRAMS, run

# What anybody may call, beside the indexes of directories. These find out themselves what they may show or change.
OPEN = {
    "GET": """/access/acl /access/domains /access/permissions /access/roles /access/tfa /access/users /ceph/clusters
        /ceph/clusters/x/flags /ceph/clusters/x/fs /ceph/clusters/x/mds /ceph/clusters/x/mgr /ceph/clusters/x/mon
        /ceph/clusters/x/osd-tree /ceph/clusters/x/pools /ceph/clusters/x/status /ceph/clusters/x/summary
        /config/access/tfa/webauthn /config/acme/challenge-schema /config/acme/directories /config/acme/tos
        /config/views /nodes/x/certificates/info /nodes/x/tasks /nodes/x/tasks/x/log /nodes/x/tasks/x/status
        /nodes/x/time /ping /remotes/remote /remotes/tasks/list /remotes/tasks/statistics /resources/location-info
        /resources/subscription /version /vxq/firewall/status /dqz/remotes/x/tasks/x/log /dqz/remotes/x/tasks/x/status
        /vxq/remotes/x/lxc /vxq/remotes/x/qemu /vxq/remotes/x/tasks /vxq/remotes/x/tasks/x/log
        /vxq/remotes/x/tasks/x/status""",
    "PUT": "/access/acl",
    "POST": """/access/openid/auth-url /access/openid/login /access/ticket /auto-install/answer
        /auto-install/installations/x/post-hook /nodes/x/network /remotes/remote/x/probe-certificate""",
    "DELETE": "/access/ticket /nodes/x/tasks/x",
}

# What auditors may not read: secrets, and what takes more than reading.
CLOSED = """/access/tfa/x /access/tfa/x/x /config/access/ad /config/access/ldap /config/access/openid
    /config/acme/account /config/acme/account/x /config/acme/plugins /config/acme/plugins/x /dqz/realms
    /dqz/remotes /dqz/remotes/x/nodes/x/apt/changelog /dqz/remotes/x/nodes/x/apt/update
    /dqz/remotes/x/nodes/x/vncwebsocket /nodes /nodes/x/apt/changelog /nodes/x/rrddata
    /nodes/x/sdn/vnets/x/mac-vrf /nodes/x/sdn/zones/x/ip-vrf /nodes/x/vncwebsocket
    /remotes/metric-collection/status /remotes/remote/x/rrddata /remotes/updates/summary /vxq/realms
    /vxq/remotes /vxq/remotes/x/nodes/x/apt/changelog /vxq/remotes/x/nodes/x/apt/update
    /vxq/remotes/x/nodes/x/sdn/vnets/x/mac-vrf /vxq/remotes/x/nodes/x/sdn/zones/x/ip-vrf
    /vxq/remotes/x/nodes/x/vncwebsocket /vxq/remotes/x/qemu/x/migrate"""


def test_all_methods_need_their_rights(console):
    """Whoever has no right sees nothing, and an auditor changes nothing."""
    root = console.client()
    for name in ("stranger", "auditor"):
        root.post("access/users", userid=f"{name}@zek")
    root.put("access/acl", **{"auth-id": "auditor@zek", "path": "/", "role": "Auditor"})

    def answered(user: str, methods: list[tuple[str, str]]) -> set[tuple[str, str]]:
        def status(method: tuple[str, str]) -> int:
            client = console.client(f"{user}@zek")
            answer = client.request(method[0], f"/api2/json{method[1]}")
            client.close()
            return answer.status

        with ThreadPoolExecutor(50) as pool:  # each refusal takes half a second
            return {method for method, found in zip(methods, pool.map(status, methods)) if found != 403}

    routes = [line.split("\t") for line in run(PROGRAMS / "list-routes").stdout.splitlines()]
    methods = [(verb, re.sub("{.*?}", "x", url)) for verb, url, *_, text in routes if text != '"Directory index."']
    reading = [method for method in methods if method[0] == "GET"]
    changing = [method for method in methods if method[0] != "GET"]
    assert answered("stranger", reading) | answered("auditor", changing) == {
        (verb, url) for verb, urls in OPEN.items() for url in urls.split()}
    assert set(reading) - answered("auditor", reading) == {("GET", url) for url in CLOSED.split()}
