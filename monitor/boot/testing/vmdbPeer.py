"""A management client of a running machine that shares no code with it.

vmdbPeer.py PID USER: connects as that user, and prints whether it sees the machine's name and what
the machine answers when it writes a node.
"""

import glob
import socket
import sys

PID, USER = sys.argv[1:]
DIRECTORY = glob.glob("/var/run/zorvan/*/*_" + PID)[0]
END_OF_LINE = "\n"


def connect(name):
    peer = socket.socket(socket.AF_UNIX)
    peer.settimeout(100)
    peer.connect(f"{DIRECTORY}/{name}-fd")
    return peer


def message(*tokens):
    return b"".join(b"%x %s" % (len(t), t.encode()) for t in tokens) + b"\0"


def ask(end, *tokens, last="STATUS"):
    """Sends a message, and returns what came back up to the whole section `last`."""
    end.sendall(message(*tokens))
    answer = b""
    while last.encode() not in answer or not answer.endswith(b"\0"):
        part = end.recv(1 << 16)
        assert part, "closed"
        answer += part
    return answer.decode()


assert connect("qev-live").recv(1) == b""

service = connect("qev-vmdb")
assert int.from_bytes(service.recv(4), "little") == int(PID)
mine, passed = socket.socketpair()
mine.settimeout(100)
socket.send_fds(service, [b"x"], [passed.fileno()])
service.sendall(f"{USER}\0local\0\0\0\0\0".encode())
service.close()
passed.close()

ask(mine, "VERSION", END_OF_LINE, "1", "2", END_OF_LINE, END_OF_LINE)
tree = ask(mine, "SUBSCRIBE", END_OF_LINE, "/vm/#_QEV/qev/cfgState/val/name/", END_OF_LINE,
           END_OF_LINE, last="PUBLISH")
node = f"vm/#_QEV/qev/autodetect/#{USER}/hostdev/"
status = ask(mine, "TUPLES", "/", END_OF_LINE, "1", "0", node, "1", "x", END_OF_LINE, END_OF_LINE)
print("sees it," if "Mine" in tree else "sees nothing,",
      "may write" if "STATUS1 0" in status else "may not write" if "STATUS3 -37" in status else status)
