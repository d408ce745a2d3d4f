# live_peer.py PORT DIRECTORY RATE serves the directory's transport streams over HTTP on loopback, at RATE bytes a second
# from the first request on, as a broadcaster does. Who comes later, or again, joins at the current place.
import http.server
import pathlib
import sys
import time

rate = int(sys.argv[3])
begun = {}


class Viewer(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        stream = (pathlib.Path(sys.argv[2]) / self.path[1:]).read_bytes()
        start = begun.setdefault(self.path, time.monotonic())
        place = int((time.monotonic() - start) * rate) // 188 * 188
        self.send_response(200)
        self.end_headers()
        for place in range(place, len(stream), 1316):
            time.sleep(max(0, start + place / rate - time.monotonic()))
            self.wfile.write(stream[place : place + 1316])


http.server.ThreadingHTTPServer(("127.0.0.1", int(sys.argv[1])), Viewer).serve_forever()
