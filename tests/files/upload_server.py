"""A resumable upload service that misbehaves on request: upload_server.py PORT DIRECTORY STEP...

Each request takes the next step: ok; an HTTP status; cut (keeps a megabyte and hangs up); half or none (keeps that much
of the chunk); stall; elsewhere (names a session at another origin). Prints a word for each request.
"""
import json
import sys
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

port, directory, steps = int(sys.argv[1]), sys.argv[2], sys.argv[3:]
stored = bytearray()


class Service(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def log_message(self, *_):
        pass

    def begin(self, word):
        assert self.headers["Authorization"] == "Bearer secret-token"
        print(word, end=" ", flush=True)
        return steps.pop(0) if steps else "ok", self.rfile.read(int(self.headers["Content-Length"]))

    def answer(self, status, **headers):
        self.send_response(status)
        for name, value in {"Content-Length": "0", **headers}.items():
            self.send_header(name, value)
        self.end_headers()

    def do_POST(self):
        step, body = self.begin("start")
        assert self.path == "/upload?uploadType=resumable&part=snippet,status"
        assert json.loads(body) == {"snippet": {"title": '"Café"\n\\'}, "status": {"privacyStatus": "private"}}
        Service.size = int(self.headers["X-Upload-Content-Length"])
        host = "localhost" if step == "elsewhere" else "127.0.0.1"
        self.answer(int(step) if step.isdigit() else 200, Location=f"http://{host}:{port}/upload?upload_id=secret-id")

    def do_PUT(self):
        span, size = self.headers["Content-Range"].removeprefix("bytes ").split("/")
        step, body = self.begin("query" if span == "*" else span.split("-")[0])
        assert self.path == "/upload?upload_id=secret-id" and int(size) == Service.size
        assert span == ("*" if not body else f"{len(stored)}-{len(stored) + len(body) - 1}")
        if step.isdigit():
            return self.answer(int(step))
        if step == "stall":
            time.sleep(600)
        stored.extend(body[: {"cut": 1 << 20, "half": len(body) // 2, "none": 0}.get(step)])
        if step == "cut":
            # Half an answer: a connection that closes in silence would make the client repeat the request.
            self.wfile.write(b"HTTP/1.1 308 Resume Incomplete\r\nContent-Length: 9\r\n\r\n")
            self.close_connection = True
        elif len(stored) < Service.size:
            self.answer(308, **({"Range": f"bytes=0-{len(stored) - 1}"} if stored else {}))
        else:
            with open(directory + "/received", "wb") as file:
                file.write(stored)
            self.answer(201)


ThreadingHTTPServer(("127.0.0.1", port), Service).serve_forever()
