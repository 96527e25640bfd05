#!/usr/bin/python3
"""A management client that talks with a program in the guest through the module VSock.

    vsockClient.py MACHINE PORT BYTES           sends so many random bytes and expects them back
    vsockClient.py MACHINE PORT BYTES connect   the same with a program that listens
"""
import os
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "../../../examples"))
import client  # noqa: E402

CHUNK = 1 << 20


def main():
    machine, port, total = sys.argv[1], int(sys.argv[2]), int(sys.argv[3])
    messages = client.load_messages("VSock")
    talk = client.Client(client.connect(machine))

    def call(operation, **arguments):
        message = getattr(messages, f"VSock_{operation}")(**arguments)
        return talk.send(client.CALL, "VSock", operation, message.SerializeToString())

    def check(request):
        status = talk.finish(request)
        if status.cmdStatus == client.Status.CMD_ERROR:
            sys.exit(str(status))
        return status

    def sockets():
        fields = check(talk.send(client.GET_FIELDS, "VSock"))
        return messages.VSock.FromString(fields.data).sockets

    if sys.argv[4:] == ["connect"]:
        check(call("Connect", port=port))
    else:
        check(call("Listen", port=port))
        print("listening", flush=True)
    connected = []
    while not connected:
        time.sleep(0.1)
        connected = [item.id for item in sockets() if item.state == 2]
    begin = time.time()
    for start in range(0, total, CHUNK):
        data = os.urandom(min(CHUNK, total - start))
        read = call("Read", id=connected[0], length=len(data))
        check(call("Write", id=connected[0], buf=data))
        check(read)
        back = next(item.recvBuf for item in sockets() if item.id == connected[0])
        if back != data:
            sys.exit(f"other bytes came back at {start}")
    print(f"the same {total} bytes, {total / (time.time() - begin) / 1e6:.1f} MB/s")


main()
