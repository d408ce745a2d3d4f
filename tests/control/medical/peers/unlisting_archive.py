"""unlisting_archive.py PORT ARCHIVE: passes all on to the archive at that port of this host, but whoever asks for
single images asks for something that no archive knows."""
import contextlib
import socket
import sys
import threading


def copy(source, sink, change=lambda body: body):
    with contextlib.suppress(OSError):
        stream = source.makefile("rb")
        while header := stream.read(6):
            sink.sendall(header + change(stream.read(int.from_bytes(header[2:], "big"))))
        sink.shutdown(socket.SHUT_WR)


def hide_images(body):
    return body.replace(b"IMAGE", b"OTHER")


server = socket.create_server(("127.0.0.1", int(sys.argv[1])))
while True:
    client = server.accept()[0]
    archive = socket.create_connection(("127.0.0.1", int(sys.argv[2])))
    threading.Thread(target=copy, args=(client, archive, hide_images)).start()
    threading.Thread(target=copy, args=(archive, client)).start()
