# endless_peer.py PORT is a hostile server on loopback: what a client asks for never ends.
#   rtsp://127.0.0.1:PORT/description   the DESCRIBE reply announces 2 GB
#   rtsp://127.0.0.1:PORT/frame         a frame of video has no last packet
#   http://127.0.0.1:PORT/list.m3u8     a playlist
import socketserver
import struct
import sys

import rtsp_peer

SDP = b"v=0\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=control:0\r\n"
FRAGMENT_START, FRAGMENT = b"\x7c\x85", b"\x7c\x05"  # of a key frame in H.264


def rtp(number, payload):
    packet = struct.pack(">BBHII", 0x80, 96, number & 0xFFFF, 1, 1) + payload
    return b"$\0" + struct.pack(">H", len(packet)) + packet


class Client(socketserver.StreamRequestHandler):
    def send_without_end(self, bytes):
        while True:
            self.wfile.write(bytes)

    def send_frame(self):
        self.wfile.write(rtp(0, FRAGMENT_START + bytes(60000)))
        number = 0
        while True:
            number += 1
            self.wfile.write(rtp(number, FRAGMENT + bytes(60000)))

    def handle(self):
        for request, reply in rtsp_peer.requests(self.rfile):
            if request.startswith(b"GET"):
                self.wfile.write(b"HTTP/1.0 200 OK\r\n\r\n#EXTM3U\n#EXT-X-TARGETDURATION:1\n")
                self.send_without_end(b"#EXTINF:1,\nsegment.ts\n" * 1000)
            if request.startswith(b"DESCRIBE") and b"/description" in request:
                self.wfile.write(reply + b"Content-Length: 2000000000\r\n\r\n")
                self.send_without_end(bytes(100000))
            if request.startswith(b"DESCRIBE"):
                reply += rtsp_peer.description(SDP)
            elif request.startswith(b"SETUP"):
                reply += rtsp_peer.transport(0)
            else:
                reply += b"\r\n"
            self.wfile.write(reply)
            if request.startswith(b"PLAY"):
                self.send_frame()


rtsp_peer.Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
