# endless_peer.py PORT is a hostile server on loopback: what a client asks for never ends.
#   rtsp://127.0.0.1:PORT/description   the DESCRIBE reply announces 2 GB
#   rtsp://127.0.0.1:PORT/frame         a frame of video has no last packet
#   http://127.0.0.1:PORT/list.m3u8     a playlist
import socketserver
import struct
import sys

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
        while request := self.rfile.readline():
            number = b"1"
            while (line := self.rfile.readline().strip()):
                if line.lower().startswith(b"cseq:"):
                    number = line[5:].strip()
            if request.startswith(b"GET"):
                self.wfile.write(b"HTTP/1.0 200 OK\r\n\r\n#EXTM3U\n#EXT-X-TARGETDURATION:1\n")
                self.send_without_end(b"#EXTINF:1,\nsegment.ts\n" * 1000)
            reply = b"RTSP/1.0 200 OK\r\nCSeq: " + number + b"\r\nSession: 1\r\n"
            if request.startswith(b"DESCRIBE") and b"/description" in request:
                self.wfile.write(reply + b"Content-Length: 2000000000\r\n\r\n")
                self.send_without_end(bytes(100000))
            if request.startswith(b"DESCRIBE"):
                reply += b"Content-Type: application/sdp\r\nContent-Length: %d\r\n\r\n" % len(SDP) + SDP
            elif request.startswith(b"SETUP"):
                reply += b"Transport: RTP/AVP/TCP;unicast;interleaved=0-1\r\n\r\n"
            else:
                reply += b"\r\n"
            self.wfile.write(reply)
            if request.startswith(b"PLAY"):
                self.send_frame()


class Server(socketserver.ThreadingTCPServer):
    allow_reuse_address = True
    daemon_threads = True

    def handle_error(self, request, client_address):
        pass  # the client has had enough


Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
