# busy_peer.py PORT DIRECTORY serves the directory over HTTP on loopback, as a server does that is just restarting: it cuts
# its first answer for each playlist short, and refuses the second request.
import collections
import http.server
import sys

requests = collections.Counter()


class Client(http.server.SimpleHTTPRequestHandler):
    def __init__(self, *arguments):
        super().__init__(*arguments, directory=sys.argv[2])

    def do_GET(self):
        requests[self.path] += 1
        if not self.path.endswith(".m3u8") or requests[self.path] > 2:
            return super().do_GET()
        if requests[self.path] == 2:
            return self.send_error(503)
        self.send_response(200)
        self.send_header("Content-Length", "1000")
        self.end_headers()
        self.wfile.write(b"#EXTM3U\n#EXT-X-VERSION:3\n")


http.server.ThreadingHTTPServer(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
