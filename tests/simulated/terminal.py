"""A terminal of a simulated remote: a websocket to a shell.

Its client begins with "token:ticket" and a line feed. What follows are messages: a byte for the kind, two for the
length, and the data; kind 0 are keys and kind 1 columns and rows.
"""

import asyncio
import fcntl
import os
import pty
import struct
import termios

from websockets.frames import Opcode
from websockets.server import ServerConnection


class Terminal:
    """What a remote answers with to a request for a websocket: it takes the connection over."""

    def __init__(self, introduction: str):
        self.introduction = introduction.encode()

    async def serve(self, head: bytes, reader: asyncio.StreamReader, writer: asyncio.StreamWriter) -> None:
        websocket = ServerConnection(max_size=None)
        websocket.receive_data(head)
        websocket.send_response(websocket.accept(websocket.events_received()[0]))
        shell, terminal = None, -1
        typed = b""

        def send() -> None:
            writer.write(b"".join(websocket.data_to_send()))

        def forward() -> None:
            try:
                output = os.read(terminal, 65536)
            except OSError:  # the shell has ended
                output = b""
            if output:
                websocket.send_binary(output)
                send()
            else:
                asyncio.get_running_loop().remove_reader(terminal)
                writer.close()

        send()
        try:
            while data := await reader.read(65536):
                websocket.receive_data(data)
                for frame in websocket.events_received():
                    typed += frame.data if frame.opcode in (Opcode.BINARY, Opcode.TEXT, Opcode.CONT) else b""
                send()
                if shell is None and b"\n" in typed:
                    introduction, typed = typed.split(b"\n", 1)
                    if introduction != self.introduction:
                        return
                    shell, terminal = pty.fork()
                    if shell == 0:
                        os.execlp("sh", "sh")
                    os.set_inheritable(terminal, False)  # the next shell would keep this one from hanging up
                    asyncio.get_running_loop().add_reader(terminal, forward)
                while shell and len(typed) >= 3 and len(typed) >= 3 + (size := int.from_bytes(typed[1:3], "big")):
                    kind, message, typed = typed[0], typed[3:3 + size], typed[3 + size:]
                    if kind == 0:
                        os.write(terminal, message)
                    elif kind == 1:
                        columns, rows = struct.unpack(">HH", message)
                        fcntl.ioctl(terminal, termios.TIOCSWINSZ, struct.pack("HHHH", rows, columns, 0, 0))
        finally:
            if shell:
                asyncio.get_running_loop().remove_reader(terminal)
                os.close(terminal)
                os.waitpid(shell, 0)
