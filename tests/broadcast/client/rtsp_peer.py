# What the scripted RTSP servers share.
import socketserver


def requests(stream):
    """Yields the head of each request, with the start of a reply to it."""
    while request := stream.readline():
        number = b"1"
        while line := stream.readline().strip():
            request += line + b"\r\n"
            if line.lower().startswith(b"cseq:"):
                number = line[5:].strip()
        yield request, b"RTSP/1.0 200 OK\r\nCSeq: " + number + b"\r\nSession: 1\r\n"


def description(sdp):
    return b"Content-Type: application/sdp\r\nContent-Length: %d\r\n\r\n" % len(sdp) + sdp


def transport(medium):
    return b"Transport: RTP/AVP/TCP;unicast;interleaved=%d-%d\r\n\r\n" % (2 * medium, 2 * medium + 1)


class Server(socketserver.ThreadingTCPServer):
    allow_reuse_address = True
    daemon_threads = True

    def handle_error(self, request, client_address):
        pass  # the client has left, or has had enough
