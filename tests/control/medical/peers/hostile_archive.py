"""hostile_archive.py PORT BEHAVIOUR: speaks just enough DICOM to misbehave in the way that BEHAVIOUR names."""
import socket
import struct
import sys
import time

BEHAVIOUR = sys.argv[2]
IMPLICIT = b"1.2.840.10008.1.2"
CAPTURE = b"1.2.840.10008.5.1.4.1.1.7"
BREAKS = BEHAVIOUR[len("break at "):].split() if BEHAVIOUR.startswith("break at ") else []
STORE, GET, FIND, MOVE, RESPONSE = 0x01, 0x10, 0x20, 0x21, 0x8000
NO_DATASET, PENDING, DUPLICATE = 0x101, 0xFF00, 0x111


def pdu(kind, body):
    return struct.pack(">BxI", kind, len(body)) + body


def item(kind, body):
    return struct.pack(">BxH", kind, len(body)) + body


def items(body):
    while body:
        kind, length = struct.unpack(">BxH", body[:4])
        yield kind, body[4:4 + length]
        body = body[4 + length:]


def element(group, number, value):
    value = struct.pack("<H", value) if isinstance(value, int) else value + b"\0" * (len(value) % 2)
    return struct.pack("<HHI", group, number, len(value)) + value


def nesting(levels):
    return struct.pack("<HHIHHI", 0x0008, 0x1110, 0xFFFFFFFF, 0xFFFE, 0xE000, 0xFFFFFFFF) * levels


class Peer:
    stores = 0

    def __init__(self, connection):
        self.connection, self.input, self.contexts = connection, connection.makefile("rb"), {}

    def read(self):
        time.sleep(0.05 if BEHAVIOUR == "slow" else 0)
        kind, length = struct.unpack(">BxI", self.input.read(6))
        return kind, self.input.read(length)

    def write(self, data):
        step = 7 if BEHAVIOUR == "split" else len(data)
        for start in range(0, len(data), step):
            self.connection.sendall(data[start:start + step])
            time.sleep(0.001 if BEHAVIOUR == "split" else 0)

    def accept(self):
        _, request = self.read()
        if BEHAVIOUR == "reject":
            return self.write(pdu(3, b"\0\1\1\7"))
        if BEHAVIOUR == "garbage":
            return self.write(b"HTTP/1.1 400 Bad Request\r\n\r\n")
        if BEHAVIOUR == "silent":
            time.sleep(600)
        answer = request[:68] + item(0x10, b"1.2.840.10008.3.1.1.1")
        for body in (body for kind, body in items(request[68:]) if kind == 0x20):
            syntaxes = [value for _, value in items(body[4:])]
            self.contexts.setdefault(syntaxes[0], body[0])
            answer += item(0x21, bytes([body[0], 0, 0 if IMPLICIT in syntaxes else 4, 0]) + item(0x40, IMPLICIT))
        self.write(pdu(2, answer + item(0x50, item(0x51, struct.pack(">I", 16384)) + item(0x52, b"1.2.3"))))

    def send(self, context, data, is_command, is_last=True):
        for start in range(0, len(data), 16000):
            flags = is_command | (is_last and start + 16000 >= len(data)) << 1
            part = data[start:start + 16000]
            self.write(pdu(4, struct.pack(">IBB", len(part) + 2, context, flags) + part))

    def command(self, context, fields, dataset=None):
        fields = {**fields, 0x0800: 1 if dataset else NO_DATASET}
        body = b"".join(element(0, number, fields[number]) for number in sorted(fields))
        self.send(context, element(0, 0, struct.pack("<I", len(body))) + body, True)
        if dataset:
            self.send(context, dataset, False)

    def receive(self):
        """The next message: its context and the fields of its command. Each PDU of ours holds one value."""
        fields = {}
        while True:
            kind, body = self.read()
            if kind != 4:
                self.write(pdu(6, bytes(4)))
                raise EOFError
            context, flags, data = body[4], body[5], body[6:]
            while flags & 1 and data:
                _, number, length = struct.unpack("<HHI", data[:8])
                fields[number], data = int.from_bytes(data[8:8 + length], "little"), data[8 + length:]
            if flags & 2 and (not flags & 1 or fields[0x0800] == NO_DATASET):
                return context, fields

    def serve(self):
        context, request = self.receive()
        print("request", flush=True)
        kind = request[0x0100]
        response = {0x0100: kind | RESPONSE, 0x0120: request[0x0110] + (BEHAVIOUR == "mismatch")}
        match = element(0x0010, 0x0010, b"A\nPatientID=forged") + element(0x0020, 0x000D, b"1.2") + element(0x0020, 0x1208, b"3 " if BEHAVIOUR == "fewer" else b"1 ")
        if BEHAVIOUR == "abort":
            return self.write(pdu(7, bytes(4)))
        Peer.stores += kind == STORE
        if BEHAVIOUR == "close" or (kind == STORE and str(Peer.stores) in BREAKS):
            raise EOFError
        if BEHAVIOUR == "stall" or (BEHAVIOUR == "stalled move" and kind == MOVE):
            time.sleep(600)
        if BEHAVIOUR == "trickle":
            self.write(struct.pack(">BxI", 4, 16000))
            while True:
                self.write(b"\0")
                time.sleep(0.1)
        if BEHAVIOUR == "nested command":
            return self.send(context, nesting(200000), True)
        if kind == FIND:
            self.command(context, {**response, 0x0900: PENDING}, nesting(200000) if BEHAVIOUR == "nested" else match)
        if kind == GET and BEHAVIOUR in ("path in UID", "fewer"):
            store = {0x0002: CAPTURE, 0x0100: STORE, 0x0110: 1, 0x0700: 0, 0x1000: b"../escaped"}
            self.command(self.contexts[CAPTURE], store, match)
            self.receive()
        status = {"failure": 0xA700, "warning": 0xB000 if kind == STORE else 0}.get(BEHAVIOUR, 0)
        if str(Peer.stores - 1) in BREAKS:
            status = DUPLICATE
        self.command(context, {**response, 0x0900: status, **({0x1021: 1} if kind in (GET, MOVE) else {})})


server = socket.create_server(("127.0.0.1", int(sys.argv[1])))
if BEHAVIOUR == "slow":
    server.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 16384)
while True:
    with server.accept()[0] as accepted:
        accepted.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        peer = Peer(accepted)
        try:
            peer.accept()
            while True:
                peer.serve()
        except (EOFError, OSError, struct.error):
            peer.input.close()
