# hostile_camera.py PORT CLIP.ts SECONDS serves media over UDP.
#   rtsp://127.0.0.1:PORT/strangers   the clip; others send to the same ports, before it and in its pause
#   rtsp://127.0.0.1:PORT/elsewhere   the same from another address, with the source that was agreed on
#   rtsp://127.0.0.1:PORT/fewer       video with losses, and twice audio that keeps changing; over TCP only one is left
import re
import socket
import struct
import subprocess
import sys
import threading
import time

import rtsp_peer

CLIP = open(sys.argv[2], "rb").read()
SECONDS = float(sys.argv[3])
CHUNK = 7 * 188
AGREED_SOURCE = 0xCAFE0042
CONTROL = b"a=control:track=%d\r\n"
CLIP_SDP = b"v=0\r\nm=video 0 RTP/AVP 33\r\n" + CONTROL % 0
MIXED_SDP = (b"v=0\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n" + CONTROL % 0 +
             b"m=audio 0 RTP/AVP 14\r\n" + CONTROL % 1 + b"m=audio 0 RTP/AVP 14\r\n" + CONTROL % 2)


def rtp(payload_type, number, timestamp, payload, source=1):
    return struct.pack(">BBHII", 0x80, payload_type, number & 0xFFFF, timestamp & 0xFFFFFFFF, source) + payload


def mp2(rate):
    command = f"ffmpeg -v error -f lavfi -i sine=r={rate}:d=0.1 -b:a 64k -f mp2 -"
    return subprocess.run(command.split(), stdout=subprocess.PIPE).stdout[:144 * 64000 // rate]


def bind(address, port=0):
    udp = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    udp.bind((address, port))
    return udp


def bind_pair():
    while True:
        data = bind("127.0.0.1")
        try:
            return data, bind("127.0.0.1", data.getsockname()[1] + 1)
        except (OSError, OverflowError):
            pass


class Client(rtsp_peer.socketserver.StreamRequestHandler):
    def send_clip(self):
        goodbye, report = struct.pack(">BBHI", 0x81, 203, 1, 1), struct.pack(">BBHI", 0x80, 201, 1, 1)
        other_host, other_port = bind("127.0.0.2"), bind("127.0.0.1")
        target, reports = ("127.0.0.1", self.ports[0]), ("127.0.0.1", self.ports[0] + 1)
        sender, source = (bind("127.0.0.3"), AGREED_SOURCE) if self.is_elsewhere else (self.data, 1)
        position, begun, pause = 0, time.monotonic() + 0.5, 1.5
        while position < len(CLIP):
            elapsed = time.monotonic() - begun
            for stranger in [other_host, other_port][:1 + (position > 0 and not self.is_elsewhere)]:
                stranger.sendto(rtp(33, int(elapsed * 100), 0, bytes(CHUNK)), target)
                stranger.sendto(goodbye, reports)
            if elapsed > SECONDS / 2:
                begun, pause = begun + pause, 0
            while position < elapsed / SECONDS * len(CLIP):
                self.reports.sendto(report, reports)
                payload = CLIP[position:position + CHUNK]
                sender.sendto(rtp(33, position // CHUNK, int(elapsed * 90000), payload, source), target)
                position += CHUNK
            time.sleep(0.01)

    def send_mixed(self):
        blocks = [mp2(32000), mp2(48000)]
        for number in range(10**6):
            for track in 1, 2:
                packet = rtp(14, number, number * 1800, bytes(4) + blocks[number % 2], track)
                if self.ports:
                    self.data.sendto(packet, ("127.0.0.1", self.ports[track]))
                elif track == 2:
                    self.wfile.write(b"$\0" + struct.pack(">H", len(packet)) + packet)
            if self.ports:
                has_losses = number > 100
                predicted = rtp(0x80 | 96, number << has_losses, number * 1800, b"\x41\x9a" + bytes(100), 9)
                self.data.sendto(predicted, ("127.0.0.1", self.ports[0]))
            time.sleep(0.02)

    def handle(self):
        self.ports = []
        self.data, self.reports = bind_pair()
        server_port = self.data.getsockname()[1]
        for request, reply in rtsp_peer.requests(self.rfile):
            method, url = request.split()[:2]
            client_port = re.search(rb"client_port=(\d+)", request)
            self.is_elsewhere = b"/elsewhere" in url
            if method == b"DESCRIBE":
                reply += rtsp_peer.description(MIXED_SDP if b"/fewer" in url else CLIP_SDP)
            elif method == b"SETUP" and client_port:
                self.ports.append(int(client_port[1]))
                reply += b"Transport: RTP/AVP;unicast;client_port=%d-%d;server_port=%d-%d" % (
                    self.ports[-1], self.ports[-1] + 1, server_port, server_port + 1)
                reply += (b";ssrc=%08X" % AGREED_SOURCE if self.is_elsewhere else b"") + b"\r\n\r\n"
            elif method == b"SETUP" and not url.endswith(b"2"):
                reply = reply.replace(b"200 OK", b"404 Not Found") + b"\r\n"
            elif method == b"SETUP":
                reply += rtsp_peer.transport(0)
            else:
                reply += b"\r\n"
            self.wfile.write(reply)
            if method == b"PLAY":
                send = self.send_mixed if b"/fewer" in url else self.send_clip
                threading.Thread(target=send, daemon=True).start()


rtsp_peer.Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
