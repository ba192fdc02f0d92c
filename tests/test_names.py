"""What members of records are called outside follows from C++, unless they are .named(). So whoever renames one changes
the API, what remotes are asked, or a stored file. `./dev names` writes the list anew when that is meant.
"""

import re
from collections import defaultdict
from pathlib import Path

from tests.console import BUILD

LIST = Path(__file__).with_name("names.txt")
NAME = re.compile(rb"name_of_member\(\) \[Member = &([^]\0]+)::([\w-]+)\]")  # the text that a name is cut from


def names() -> str:
    """All records that the programs know, one a line, with what their members are called."""
    records = defaultdict(set)
    for program in ("zek-admin", "zek-apid", "zek-privd"):
        for record, member in NAME.findall((BUILD / "bin" / program).read_bytes()):
            records[re.sub(r"\(anonymous namespace\)::|<.*", "", record.decode())].add(member.decode())
    return "".join(f"{record}: {' '.join(sorted(members))}\n" for record, members in sorted(records.items()))


def test_names_that_others_see_stay():
    assert names().splitlines() == LIST.read_text().splitlines(), "if this is meant, run ./dev names"


if __name__ == "__main__":
    LIST.write_text(names())
