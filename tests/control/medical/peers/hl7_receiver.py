"""hl7_receiver.py PORT BEHAVIOUR: an MLLP receiver on python-hl7. Prints every field that it gets, unescaped, as lines
such as PID-5.2=Jane (in a later segment of that name: OBX2-5.1=), and then answers as BEHAVIOUR says."""
import collections
import socket
import sys
import time

import hl7

# What MSH-18 names, with a patient in it. In some of these sets, the second byte of a character looks like a separator.
CHARACTER_SETS = {
    "8859/2": ("iso-8859-2", "Dvořák^Jiří"),
    "ISO-8859-2": ("iso-8859-2", "Dvořák^Jiří"),
    "GB 18030-2000": ("gb18030", "東^榺方"),
    "BIG-5": ("big5", "四^吾方"),
    "KS X 1001": ("euc_kr", "홍^길동"),
    "ISO IR144": ("iso-8859-5", "Люк^ербек"),
    "~ISO IR87": ("iso2022_jp", "万田^亨五"),
}


def show(message):
    seen = collections.Counter()
    for segment in message:
        name = str(segment[0])
        seen[name] += 1
        for number in range(3 if name == "MSH" else 1, len(segment)):
            for index, component in enumerate(str(segment[number]).split("^"), 1):
                if component:
                    label = name + (str(seen[name]) if seen[name] > 1 else "")
                    print(f"{label}-{number}.{index}={message.unescape(component)}")
    print("segments=" + " ".join(str(segment[0]) for segment in message), flush=True)


def frame(text, encoding="utf-8"):
    return b"\x0b" + text.encode(encoding) + b"\x1c\r"


def answer(message, code="AA", state=None, character_set="", name="Dvořák^Jiří"):
    text = str(message.create_ack(code)).rstrip("\r") + "\r"
    if str(message["MSH.F9.R1.C1"]) != "QBP":
        return text
    is_known = message["QPD.F3.R1.C2"] == "4711"
    text = text.replace("\r", "||||||" + character_set + "\r", 1)
    text += f"QAK|{message['QPD.F2']}|{state or ('OK' if is_known else 'NF')}\r{message.segment('QPD')}\r"
    return text + (f"PID|1||4711||{name}\r" if is_known else "")


# Receivers that these describe leave the connection open.
HABITS = {
    "no carriage return": lambda good, id: good[:-1],
    "no start": lambda good, id: good[1:],
    "no frame": lambda good, id: good[1:-2],
    "byte order mark": lambda good, id: b"\x0b\xef\xbb\xbf" + good[1:],
    "no last separator": lambda good, id: good[:-3] + b"\x1c",
    "line feeds as separators": lambda good, id: good[:-2].replace(b"\r", b"\n") + b"\x1c\r",
    "line feed behind the frame": lambda good, id: good[:-1] + b"\n",
    "no id": lambda good, id: good.replace(b"|" + id, b"", 1),
    "padded fields": lambda good, id: good.replace(b"|AA|" + id, b"|AA |" + id.ljust(50), 1),
    "a byte that commits": lambda good, id: b"\x0b\x06\x1c\r" + good,
    "an empty frame first": lambda good, id: b"\x0b\x1c\r" + good,
    "its own greeting": lambda good, id: b"\x0bMSH|^~\\&|HIS\r\x1c\r" + good,
    "twice": lambda good, id: good + good,
}


def pieces(message, behaviour):
    good = frame(answer(message))
    if behaviour in HABITS:
        return [HABITS[behaviour](good, str(message["MSH.F10"]).encode())]
    if behaviour == "split":
        return [b"\r\n" + good[:1], good[1:20], good[20:-1], good[-1:]]
    if behaviour == "trickle":
        return [good[:-2]] + [b" "] * 100000
    if behaviour == "commit first":
        return [frame(str(message.create_ack("CA"))), good]
    if behaviour in CHARACTER_SETS:
        encoding, name = CHARACTER_SETS[behaviour]
        return [frame(answer(message, character_set=behaviour, name=name), encoding)]
    return [{
        "accept": good,
        "other delimiters": good.replace(b"|", b"#").replace(b"\rMSA", b"\r\nMSA"),
        "error": frame(answer(message, "AE")),
        "reject": frame(answer(message, "AR")),
        "query error": frame(answer(message, state="AE")),
        "bare acknowledgement": frame(str(message.create_ack())),
        "mismatch": good.replace(str(message["MSH.F10"]).encode(), b"1"),
        "echo": frame(str(message)),
        "empty": frame(""),
        "header only": frame("MSH|"),
        "no frame, closed": good[1:-2],
        "no end": good[:-2],
        "cut": good[:good.index(b"MSA")],
        "flood": b"\x0b" + b"x" * 6000000,
        "line feeds": frame("MSH|^~\\&|" + "\n" * 4000000),
        "changing sets": frame("MSH|^~\\&" + "|" * 16 + "~ISO IR87\r" + "".join(
            "\x1b" + name + "a" for name in ("$)A", "$)C", "-B", "-F", "-G", "-H", "-L", ")I")) * 120000),
        "stall": b"",
    }[behaviour]]


server = socket.create_server(("127.0.0.1", int(sys.argv[1])))
kept = []
while True:
    connection, _ = server.accept()
    connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    data = b""
    while not data.endswith(b"\x1c\r"):
        data += connection.recv(1 << 20) or sys.exit("the message has no end")
    assert data[0] == 0x0B and b"\x0b" not in data[1:] and b"\x1c" not in data[:-2] and b"\n" not in data
    received = hl7.parse(data[1:-2].decode("utf-8"))
    show(received)
    try:
        for piece in pieces(received, sys.argv[2]):
            connection.sendall(piece)
            time.sleep(0.02)
    except OSError:
        pass
    kept.append(connection) if sys.argv[2] in ("stall", *HABITS) else connection.close()
