# parting_peer.py PORT serves rtsp://127.0.0.1:PORT/ without any media, and ends the connection with its reply to TEARDOWN, as many
# servers do. It writes a line for each connection and each request.
import sys

import rtsp_peer

SDP = b"v=0\r\nc=IN IP4 0.0.0.0\r\nm=audio 0 RTP/AVP 0\r\na=control:track=1\r\n"


class Client(rtsp_peer.socketserver.StreamRequestHandler):
    def handle(self):
        for request, reply in rtsp_peer.requests(self.rfile):
            method = request.split()[0]
            print(method.decode(), flush=True)
            rest = {b"DESCRIBE": rtsp_peer.description(SDP), b"SETUP": rtsp_peer.transport(0),
                    b"TEARDOWN": b"Connection: close\r\n\r\n"}
            self.wfile.write(reply.replace(b"Session: 1", b"Session: 1;timeout=1") + rest.get(method, b"\r\n"))


class Server(rtsp_peer.Server):
    def get_request(self):
        print("connection", flush=True)
        return super().get_request()


Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
