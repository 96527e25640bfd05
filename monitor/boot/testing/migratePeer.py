#!/usr/bin/python3
"""Plays one side of a migration, written from the protocol's tables alone.

    migratePeer.py destination ID MESSAGE    takes what comes, and hangs up at the first MESSAGE
    migratePeer.py taker ID MESSAGE FILE     takes the machine; answers MESSAGE when FILE is there
    migratePeer.py source ID PAGES CASE      sends a machine of so many pages, as one of CASES

The migration's secret is "ID of the test's migration". MESSAGE "ignorant" takes everything without
knowing it, and "silent" without an answer.
"""
import hashlib
import hmac
import os
import select
import socket
import struct
import sys
import time

HEADER = struct.Struct("<IIQQIIIIQI28x")
(INIT, SAVE_END, PRECOPY_START, PRECOPY_END, WRITE_DATA, WRITE_PAGE, READ_PAGE, RESTORE_START,
 RESTORE_END) = range(9)
ANSWERED = (INIT, PRECOPY_START, RESTORE_START, RESTORE_END)
LOOPBACK = struct.unpack("<I", socket.inet_aton("127.0.0.1"))[0]
TOP = 1 << 64


def receive(sock, length):
    data = bytearray()
    while len(data) < length:
        data += sock.recv(length - len(data)) or sys.exit(3)
    return bytes(data)


def prove(side, migration, hello, random):
    """That `side` knows the secret, as management/migrate/migrateWire.h has it."""
    text = side + struct.pack("<Q", migration) + hello + random
    return hmac.digest(f"{migration} of the test's migration".encode(), text, "sha256")


def pretend_destination(manner):
    """Takes port 8000 and whatever comes, like somebody who has the header from the network."""
    with socket.create_server(("127.0.0.1", 8000)) as server:
        print("listening", flush=True)
        sock = server.accept()[0]
    header = bytearray(receive(sock, HEADER.size))
    receive(sock, 32)
    header[28:32] = struct.pack("<I", 56)
    if manner == "ignorant":
        sock.sendall(header + bytes(56))
    sys.exit(4 if sock.recv(1) else 0)  # nothing more may come


def destination(migration, last, delayed=None, path=""):
    random = os.urandom(24)
    with socket.create_server(("127.0.0.1", 8000)) as server:
        print("listening", flush=True)
        sock = server.accept()[0]
    while True:
        header = receive(sock, HEADER.size)
        kind, version, _, offset, length, reply, address, _, number, _ = HEADER.unpack(header)
        assert (version, reply, address, number) == (0x20000, 0, LOOPBACK, migration)
        assert (kind in (WRITE_PAGE, WRITE_DATA, PRECOPY_START, PRECOPY_END)
                or (offset, length) == (0, 0))
        if kind == last:
            return
        data = receive(sock, length)
        if kind == PRECOPY_END:
            assert data == prove(b"S", migration, hello, random)
        if kind == delayed:
            print("delayed", flush=True)
            while not os.path.exists(path):
                time.sleep(0.1)
        if kind == PRECOPY_START:
            hello = data
            answer = random + prove(b"D", migration, hello, random)
            sock.sendall(header[:28] + struct.pack("<I", len(answer)) + header[32:] + answer)
        elif kind in ANSWERED:
            sock.sendall(header)
        if kind == RESTORE_END:
            return


class Source:
    def __init__(self, migration):
        self.migration = migration
        self.sock = socket.create_connection(("127.0.0.1", 8000))

    def send(self, kind, data=b"", offset=0, version=0x20000, length=None):
        header = HEADER.pack(kind, version, 0, offset, len(data) if length is None else length, 0,
                             LOOPBACK, 0, self.migration, 0x77)
        self.sock.sendall(header + data)
        if kind in ANSWERED:
            answer = receive(self.sock, HEADER.size)
            assert answer[:28] + answer[32:] == header[:28] + header[32:]
            return receive(self.sock, struct.unpack("<I", answer[28:32])[0])

    def start(self, pages):
        self.send(INIT)
        hello = struct.pack("<Q", pages) + os.urandom(24)
        answer = self.send(PRECOPY_START, hello)
        assert answer[24:] == prove(b"D", self.migration, hello, answer[:24])
        self.send(PRECOPY_END, prove(b"S", self.migration, hello, answer[:24]))
        self.send(WRITE_PAGE, b"\x5a" * 65536, 65536)
        self.send(WRITE_PAGE, offset=8192)

    def expect_end(self):
        self.sock.settimeout(20)
        try:
            while self.sock.recv(1 << 20):  # answers that nobody has read
                pass
        except ConnectionResetError:
            pass


def ask_without_reading(peer, _):
    """Until the answers fill the buffers on both sides, and the destination stops reading."""
    header = HEADER.pack(INIT, 0x20000, 0, 0, 0, 0, LOOPBACK, 0, peer.migration, 0)
    peer.sock.settimeout(4)  # a busy host takes its time
    try:
        while True:
            peer.sock.sendall(header * 1000)
    except TimeoutError:
        print("full", flush=True)
    end = select.poll()
    end.register(peer.sock, 0)
    assert end.poll(20000)


# What a source must not get away with. None of them may start a guest.
CASES = {
    "type": lambda peer, pages: peer.send(READ_PAGE),
    "largeType": lambda peer, pages: peer.send(40),
    "version": lambda peer, pages: peer.send(PRECOPY_END, version=0x30000),
    "pageBehindEnd": lambda peer, pages: peer.send(WRITE_PAGE, b"x" * 4096, pages * 4096),
    "pageWraps": lambda peer, pages: peer.send(WRITE_PAGE, b"x" * 4096, TOP - 4096),
    "shortPageAtEnd": lambda peer, pages: peer.send(WRITE_PAGE, b"x", pages * 4096 - 1),
    "dataWraps": lambda peer, pages: peer.send(WRITE_DATA, b"x" * 100, TOP - 50),
    "dataFarAway": lambda peer, pages: peer.send(WRITE_DATA, b"x", 1 << 40),
    "hugeBody": lambda peer, pages: peer.send(WRITE_PAGE, length=(1 << 32) - 1),
    "noCheckpoint": lambda peer, pages: peer.send(SAVE_END),
    "deaf": ask_without_reading,
    "hangUp": lambda peer, pages: peer.sock.shutdown(socket.SHUT_WR),
}


def source(migration, pages, case):
    stranger = Source(migration + 1)  # turned away, without harm to the migration
    stranger.sock.sendall(HEADER.pack(PRECOPY_END, 0x20000, 0, 0, 0, 0, LOOPBACK, 0,
                                      migration + 1, 0))
    stranger.expect_end()
    for message in (WRITE_PAGE, SAVE_END, PRECOPY_END):  # nothing before the proof, and no wrong one
        stranger = Source(migration)
        stranger.send(INIT)
        stranger.send(PRECOPY_START, struct.pack("<Q24x", pages))
        stranger.send(message, bytes(32))
        stranger.expect_end()
    for hello in (b"", struct.pack("<Q24x", TOP // 4096)):
        stranger = Source(migration)
        try:
            stranger.send(PRECOPY_START, hello)
        except SystemExit:
            continue
        sys.exit(5)
    peer = Source(migration)
    peer.start(pages)
    try:
        CASES[case](peer, pages)
    except (ConnectionError, SystemExit):
        pass
    peer.expect_end()


if sys.argv[1] == "destination" and sys.argv[3] in ("ignorant", "silent"):
    pretend_destination(sys.argv[3])
elif sys.argv[1] == "destination":
    destination(int(sys.argv[2]), globals()[sys.argv[3]])
elif sys.argv[1] == "taker":
    destination(int(sys.argv[2]), None, globals()[sys.argv[3]], sys.argv[4])
else:
    source(int(sys.argv[2]), int(sys.argv[3]), sys.argv[4])
