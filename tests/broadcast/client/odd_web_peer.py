# odd_web_peer.py PORT DIRECTORY serves the directory over HTTP on loopback. The first part of a path names one of the
# ways in which web servers and the caches in front of them answer. A number is a ticket, and the time at which it expires.
import collections
import gzip
import http.server
import pathlib
import sys
import time
import zlib

port, directory = int(sys.argv[1]), pathlib.Path(sys.argv[2])
requests = collections.Counter()


class Client(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def answer(self, status, headers, body=b"", length=None):
        self.send_response(status)
        for name, value in {"Content-Length": length or len(body), **headers}.items():
            if value is not None:
                self.send_header(name, value)
        self.end_headers()
        self.wfile.write(body)

    def answer_part(self, body, takes_ranges):
        start = int((self.headers["Range"] or "bytes=0-")[6:].split("-")[0]) if takes_ranges else 0
        length = len(body) - start
        self.close_connection = requests[self.path] == 1  # in the middle of the first answer
        self.answer(206 if start else 200, {}, body[start : start + length // (1 + self.close_connection)], length)

    def answer_in_chunks(self, body):
        chunks = b"%x\r\n%b\r\n0\r\n\r\n" % (len(body), body)
        self.answer(200, {"Content-Length": None, "Transfer-Encoding": "chunked"}, chunks)

    def answer_to_the_end(self, body):
        self.close_connection = True
        self.answer(200, {"Content-Length": None}, body)

    def answer_as_radio(self, body):
        self.close_connection = True
        self.wfile.write(b"ICY 200 OK\r\nicy-name: Radio\r\n\r\n" + body)

    def answer_with_cookie(self, body):
        if "ticket=1" in (self.headers["Cookie"] or ""):
            return self.answer(200, {}, body)
        self.answer(302, {"Location": self.path, "Set-Cookie": "ticket=1; Path=/"})

    def do_GET(self):
        requests[self.path] += 1
        _, way, name = self.path.split("?")[0].split("/")
        body = (directory / name).read_bytes()
        {
            "plain": lambda: self.answer(200, {}, body),
            "gzip": lambda: self.answer(200, {"Content-Encoding": "gzip"}, gzip.compress(body)),
            "x-gzip": lambda: self.answer(200, {"Content-Encoding": "x-gzip"}, gzip.compress(body)),
            "deflate": lambda: self.answer(200, {"Content-Encoding": "deflate"}, zlib.compress(body)),
            "utf-8": lambda: self.answer(200, {"Content-Encoding": "utf-8"}, body),
            "aws-chunked": lambda: self.answer(200, {"Content-Encoding": "aws-chunked"}, body),
            "html": lambda: self.answer(200, {"Content-Type": "text/html", "content-encoding": "identity"}, body),
            "chunked": lambda: self.answer_in_chunks(body),
            "endless": lambda: self.answer_to_the_end(body),
            "icy": lambda: self.answer_as_radio(body),
            "moved": lambda: self.answer(301, {"Location": "../plain/" + name}),
            "elsewhere": lambda: self.answer(307, {"Location": f"http://localhost:{port}/plain/{name}?ticket=1"}),
            "cookie": lambda: self.answer_with_cookie(body),
            "cut": lambda: self.answer_part(body, takes_ranges=True),
            "cut-without-ranges": lambda: self.answer_part(body, takes_ranges=False),
            "slow": lambda: (time.sleep(0.5), self.answer(200, {}, body)),
            "ticket": lambda: self.answer(302, {"Location": f"../{int(time.time()) + 3}/{name}"}),
        }.get(way, lambda: self.answer(200 if time.time() < int(way) else 403, {}, body))()


class Server(http.server.ThreadingHTTPServer):
    request_queue_size = 128


Server(("127.0.0.1", port), Client).serve_forever()
