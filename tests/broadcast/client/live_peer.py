# live_peer.py PORT DIRECTORY RATE serves the directory's transport streams over HTTP on loopback, at RATE bytes a second, as
# a broadcaster does. Who comes again gets what follows. Nothing is sent meanwhile, so that no test runs out of it.
import http.server
import pathlib
import sys
import time

rate = int(sys.argv[3])
places = {}


class Viewer(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        stream = (pathlib.Path(sys.argv[2]) / self.path[1:]).read_bytes()
        first = places.get(self.path, 0)
        start = time.monotonic()
        self.send_response(200)
        self.end_headers()
        for place in range(first, len(stream), 1316):
            time.sleep(max(0, start + (place - first) / rate - time.monotonic()))
            self.wfile.write(stream[place : place + 1316])
            places[self.path] = place + 1316


http.server.ThreadingHTTPServer(("127.0.0.1", int(sys.argv[1])), Viewer).serve_forever()
