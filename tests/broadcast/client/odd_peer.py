# odd_peer.py PORT CLIP.ts SECONDS serves rtsp://127.0.0.1:PORT/ with what real servers do beside the usual: it redirects the
# client, names a base for its media, has a transport stream beside other media and one that nobody knows, tells neither a
# range nor timestamps, asks the client something, and drops a session that isn't kept alive for 2 s.
import struct
import sys
import threading
import time

import rtsp_peer

CLIP = open(sys.argv[2], "rb").read()
SECONDS = float(sys.argv[3])
ADDRESS = b"rtsp://127.0.0.1:" + sys.argv[1].encode()
SDP = (b"v=0\r\nc=IN IP4 0.0.0.0\r\na=control:*\r\n"
       b"m=application 0 RTP/AVP 98\r\na=rtpmap:98 x-nobody-knows/1000\r\na=control:track=9\r\n"
       b"m=video 0 MP2T/AVP 33\r\na=control:/track=1\r\n"
       b"m=audio 0 RTP/AVP 0\r\na=control:" + ADDRESS + b"/base/track=2\r\n"
       b"m=video 0 RTP/AVP 97\r\na=rtpmap:97 x-nobody-knows-either/90000\r\na=control:track=3\r\n")
CHUNK, BLOCK = 7 * 188, 160
SESSION_TIMEOUT = 2


class Client(rtsp_peer.socketserver.StreamRequestHandler):
    def send_media(self, channels):
        begun = time.monotonic()
        position = block = 0
        while position < len(CLIP):
            elapsed = time.monotonic() - begun
            if time.monotonic() - self.last_request > SESSION_TIMEOUT:
                return self.connection.shutdown(2)
            while position < elapsed / SECONDS * len(CLIP):
                header = struct.pack(">BBHII", 0x80, 33, position // CHUNK & 0xFFFF, int(elapsed * 90000), 1)
                self.send(channels[b"1"], header + CLIP[position:position + CHUNK])
                position += CHUNK
            while block * 0.02 < elapsed:
                self.send(channels[b"2"], struct.pack(">BBHII", 0x80, 0, block & 0xFFFF, block * BLOCK, 2) + b"\x7f" * BLOCK)
                block += 1
            time.sleep(0.01)

    def send(self, channel, packet):
        self.wfile.write(b"$" + bytes([channel]) + struct.pack(">H", len(packet)) + packet)

    def handle(self):
        channels = {}
        for request, reply in rtsp_peer.requests(self.rfile):
            self.last_request = time.monotonic()
            method, url = request.split()[:2]
            if method == b"DESCRIBE" and b"/base" not in url:
                reply = reply.replace(b"200 OK", b"302 Found") + b"Location: " + ADDRESS + b"/base?x=1\r\n\r\n"
            elif method == b"DESCRIBE":
                reply += b"Content-Base: " + ADDRESS + b"/base\r\n" + rtsp_peer.description(SDP)
            elif method == b"SETUP" and url.startswith(ADDRESS + b"/base/track=") and url[-1:] in b"12":
                channels[url[-1:]] = 2 * len(channels)
                reply = reply.replace(b"Session: 1", b"Session: 1;timeout=%d" % SESSION_TIMEOUT) + rtsp_peer.transport(len(channels) - 1)
            elif method == b"SETUP":
                reply = reply.replace(b"200 OK", b"404 Not Found") + b"\r\n"
            else:
                reply += b"\r\n"
            self.wfile.write(reply)
            if method == b"PLAY":
                self.wfile.write(b"OPTIONS * RTSP/1.0\r\nCSeq: 1\r\n\r\n")
                threading.Thread(target=self.send_media, args=(channels,), daemon=True).start()


rtsp_peer.Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
