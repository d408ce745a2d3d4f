# endless_peer.py PORT is a hostile server on loopback: what a client asks for never ends.
#   rtsp://127.0.0.1:PORT/description   the DESCRIBE reply announces 2 GB
#   rtsp://127.0.0.1:PORT/setup         media come in place of the reply to the second SETUP
#   rtsp://127.0.0.1:PORT/frame/CODEC   a frame of the second track has no last packet
#   http://127.0.0.1:PORT/list.m3u8     a playlist
import itertools
import socketserver
import struct
import sys

import rtsp_peer

SDP = (b"v=0\r\nm=audio 0 RTP/AVP 0\r\na=control:0\r\n"
       b"m=video 0 RTP/AVP 96\r\na=rtpmap:96 %s/90000\r\na=control:1\r\n")
# What a payload begins with: the first of a frame, and the others.
STARTS = {b"H264": (b"\x7c\x85", b"\x7c\x05"), b"AV1": (b"\x58", b"\xd0"), b"VP9": (b"\x08", b"\0")}


def rtp(track, payload_type, number, payload):
    packet = struct.pack(">BBHII", 0x80, payload_type, number & 0xFFFF, 1, 1) + payload
    return b"$" + bytes([2 * track]) + struct.pack(">H", len(packet)) + packet


class Client(socketserver.StreamRequestHandler):
    def send_without_end(self, bytes):
        while True:
            self.wfile.write(bytes)

    def send_audio(self):
        for number in itertools.count():
            self.wfile.write(rtp(0, 0, number, bytes(60000)))

    def send_frame(self, codec):
        for number in itertools.count():
            self.wfile.write(rtp(1, 96, number, STARTS[codec][number > 0] + bytes(60000)))

    def handle(self):
        codec = b"H264"
        for request, reply in rtsp_peer.requests(self.rfile):
            if request.startswith(b"GET"):
                self.wfile.write(b"HTTP/1.0 200 OK\r\n\r\n#EXTM3U\n#EXT-X-TARGETDURATION:1\n")
                self.send_without_end(b"#EXTINF:1,\nsegment.ts\n" * 1000)
            if request.startswith(b"DESCRIBE") and b"/description" in request:
                self.wfile.write(reply + b"Content-Length: 2000000000\r\n\r\n")
                self.send_without_end(bytes(100000))
            if request.startswith(b"DESCRIBE"):
                codec = next((each for each in STARTS if each in request), codec)
                reply += rtsp_peer.description(SDP % codec)
            elif request.startswith(b"SETUP") and b"/setup/1" in request:
                self.send_audio()
            elif request.startswith(b"SETUP"):
                reply += rtsp_peer.transport(int(request.split()[1][-1:]))
            else:
                reply += b"\r\n"
            self.wfile.write(reply)
            if request.startswith(b"PLAY"):
                self.send_frame(codec)


rtsp_peer.Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
