"""Strangers who know both titles, and call from another host than the archive's.
  hostile_sender.py PORT COUNT   each opens an association, announces a large file and stalls in the middle of it; prints
                                 a line when all of them have come so far, and stays
  hostile_sender.py PORT STUDY   one sends a file of that study, and prints what has become of it
  hostile_sender.py PORT endless   one after the other sends a file without end, and prints a line when it is cut off
"""
import contextlib
import socket
import struct
import sys
import time

CAPTURE, PLAIN = b"1.2.840.10008.5.1.4.1.1.7", b"1.2.840.10008.1.2"


def pdu(kind, body):
    return struct.pack(">BxI", kind, len(body)) + body


def item(kind, body):
    return struct.pack(">BxH", kind, len(body)) + body


def element(number, value, group=0):
    value = struct.pack("<H", value) if isinstance(value, int) else value + b"\0" * (len(value) % 2)
    return struct.pack("<HHI", group, number, len(value)) + value


def data(flags, body):
    return pdu(4, struct.pack(">IBB", len(body) + 2, 1, flags) + body)


request = pdu(1, struct.pack(">H2x16s16s32x", 1, b"ORVA".ljust(16), b"ARCHIVE".ljust(16))
              + item(0x10, b"1.2.840.10008.3.1.1.1")
              + item(0x20, b"\1\0\0\0" + item(0x30, CAPTURE) + item(0x40, PLAIN))
              + item(0x50, item(0x51, struct.pack(">I", 16384)) + item(0x52, b"1.2.3")))
fields = element(2, CAPTURE) + element(0x100, 1) + element(0x110, 1) + element(0x700, 0) + element(0x800, 1) + element(
    0x1000, b"1.2.3.4")
command = element(0, struct.pack("<I", len(fields))) + fields



def call():
    stranger = socket.create_connection(("127.0.0.1", int(sys.argv[1])), source_address=("127.0.0.2", 0))
    stranger.sendall(request)
    assert stranger.recv(1) == b"\2", "rejected"
    return stranger


while sys.argv[2] == "endless":
    with contextlib.suppress(OSError):
        sender = call()
        sender.sendall(data(3, command))
        while True:
            try:
                sender.sendall(data(0, bytes(16000)))
            except OSError:
                print("cut off", flush=True)
                raise
    time.sleep(0.01)
if "." in sys.argv[2]:
    sender = call()
    uids = element(0x16, CAPTURE, 8) + element(0x18, b"1.2.3.4", 8) + element(0xD, sys.argv[2].encode(), 0x20)
    pixels = element(0x10, bytes(60000), 0x7FE0)
    sender.sendall(data(3, command) + data(0, uids) + b"".join(
        data(2 * (start + 10000 >= len(pixels)), pixels[start:start + 10000]) for start in range(0, len(pixels), 10000)))
    _, *status = sender.makefile("rb").read().split(element(0x900, 0)[:8])
    print("Success" if status and status[0].startswith(b"\0\0") else "turned away", flush=True)
    sys.exit()
strangers = []
for _ in range(int(sys.argv[2])):
    strangers.append(call())
    strangers[-1].sendall(data(3, command) + struct.pack(">BxI", 4, 16000))
print("all stall", flush=True)
time.sleep(600)
