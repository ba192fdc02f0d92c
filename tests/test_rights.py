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


def test_all_methods_need_their_rights(console):
    """Whoever has no right sees nothing, and an auditor changes nothing."""
    root = console.client()
    for name in ("stranger", "auditor"):
        root.post("access/users", userid=f"{name}@zek")
    root.put("access/acl", **{"auth-id": "auditor@zek", "path": "/", "role": "Auditor"})

    def is_open(method: tuple[str, str]) -> bool:
        client = console.client("stranger@zek" if method[0] == "GET" else "auditor@zek")
        answer = client.request(method[0], f"/api2/json{method[1]}")
        client.close()
        return answer.status != 403

    routes = [line.split("\t") for line in run(PROGRAMS / "list-routes").stdout.splitlines()]
    methods = [(verb, re.sub("{.*?}", "x", url)) for verb, url, *_, text in routes if text != '"Directory index."']
    with ThreadPoolExecutor(50) as pool:  # each refusal takes half a second
        found = {method for method, answered in zip(methods, pool.map(is_open, methods)) if answered}
    assert found == {(verb, url) for verb, urls in OPEN.items() for url in urls.split()}
