# moved_peer.py PORT ADDRESS redirects rtsp://.../ to rtsp://ADDRESS:PORT/moved, which wants a Basic login, and writes what is
# asked there.
import sys

import rtsp_peer

PORT, ADDRESS = sys.argv[1:]


class Client(rtsp_peer.socketserver.StreamRequestHandler):
    def handle(self):
        while request := self.rfile.readline():
            fields = list(iter(lambda: self.rfile.readline().strip(), b""))
            reply = b"RTSP/1.0 200 OK\r\n"
            if b"/moved" in request:
                print("asked", [field for field in fields if field.startswith(b"Authorization")], flush=True)
                reply = b'RTSP/1.0 401 Unauthorized\r\nWWW-Authenticate: Basic realm="x"\r\n'
            elif request.startswith(b"DESCRIBE"):
                reply = f"RTSP/1.0 302 Found\r\nLocation: rtsp://{ADDRESS}:{PORT}/moved\r\n".encode()
            self.wfile.write(reply + next(field for field in fields if field.startswith(b"CSeq")) + b"\r\n\r\n")


rtsp_peer.Server(("", int(PORT)), Client).serve_forever()
