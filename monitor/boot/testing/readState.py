"""Prints a checkpoint file: its header, then a line for each item. Fails unless every byte of every
group belongs to an item. Written from the format's tables alone (lib/checkpointdumper/dumper.h)."""
import struct
import sys

data = open(sys.argv[1], "rb").read()
magic, version, num_groups = struct.unpack_from("<III", data)
print(f"{magic:#x} version {version}")
table = 20 if version == 11 else 12
end = table + 80 * num_groups
for group, at, size in struct.iter_unpack("<64sQQ", data[table:end]):
    assert at == end, "a group begins where the one before it ends"
    end = at + size
    while tag := struct.unpack_from("<H", data, at)[0]:
        head = struct.Struct(f"<2x{tag >> 8}s{tag >> 6 & 3}i")
        name, *indices = head.unpack_from(data, at)
        at += head.size
        length = tag & 63
        if length >= 62:
            length, whole, padding = struct.unpack_from("<QQH", data, at)
            at += 18 + padding
            value = f"{whole} bytes"
        else:
            value = int.from_bytes(data[at : at + length], "little")
        at += length
        print(group.rstrip(b"\0").decode(), name.decode(), indices, value)
    assert at + 2 == end, "a group ends with its end tag"
assert data[end:] == b"\0\0", "so does the file"
