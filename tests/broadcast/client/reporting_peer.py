# reporting_peer.py PORT CLIP.h264 FALSE_REPORTS serves rtsp://127.0.0.1:PORT/clip: the clip, and a tone that begins after
# 1.6 s. Its sound is sent late, so arrival doesn't tell what belongs together.
# With FALSE_REPORTS 1 the reply to PLAY tells it, and the first sender report of the sound is off, as if its pipeline had
# only just started. With 0 only the reports tell it.
import math
import re
import socketserver
import struct
import sys
import time

import rtsp_peer

CLIP = open(sys.argv[2], "rb").read()
HAS_FALSE_REPORTS = sys.argv[3] == "1"
SDP = (b"v=0\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=control:0\r\n"
       b"m=audio 0 RTP/AVP 97\r\na=rtpmap:97 L16/48000/2\r\na=control:1\r\n")
FRAME_RATE, TONE_START, BLOCK, LATE, ERROR = 25, 1.6, 0.02, 0.4, 1.2  # seconds
CLOCKS, FIRST_TIMESTAMPS = (90000, 48000), (4294900000, 777)  # the first wraps


def timestamp(medium, moment):
    return round(FIRST_TIMESTAMPS[medium] + moment * CLOCKS[medium]) & 0xFFFFFFFF


def framed(channel, packet):
    return b"$" + bytes([channel]) + struct.pack(">H", len(packet)) + packet


def report(medium, moment, error=0.0):
    ntp = int((3900000000 + moment + error) * 2**32)
    return framed(2 * medium + 1, struct.pack(">BBHIQIII", 0x80, 200, 6, medium, ntp, timestamp(medium, moment), 0, 0))


class Client(socketserver.StreamRequestHandler):
    counts = [0, 0]

    def send(self, medium, moment, payload, is_last=True):
        self.counts[medium] = self.counts[medium] + 1 & 0xFFFF
        self.wfile.write(framed(2 * medium, struct.pack(">BBHII", 0x80, 96 + medium | is_last << 7,
                                                        self.counts[medium], timestamp(medium, moment), medium) + payload))

    def send_sound(self, moment):
        samples = [round(16000 * math.sin(2 * math.pi * 1000 * at / 48000)) * (moment >= TONE_START)
                   for at in range(round(BLOCK * 48000))]
        self.send(1, moment, b"".join(struct.pack(">hh", sample, sample) for sample in samples))

    def send_media(self):
        units = re.split(b"\0\0\0?\1", CLIP)[1:]
        begun = time.monotonic()
        self.wfile.write(report(0, 0) + report(1, 0, ERROR * HAS_FALSE_REPORTS))
        for block in range(10**6):
            moment = block * BLOCK
            time.sleep(max(0, begun + moment - time.monotonic()))
            if block % 100 == 99:
                self.wfile.write(report(0, moment) + report(1, moment))
            while units and block % 2 == 0:  # a frame has one slice, and parameter sets may come before it
                unit = units.pop(0)
                is_slice = unit[0] & 31 in (1, 5)
                self.send(0, moment, unit, is_slice)
                if is_slice:
                    break
            if moment >= LATE:
                self.send_sound(moment - LATE)

    def handle(self):
        for request, reply in rtsp_peer.requests(self.rfile):
            url = request.split()[1].rstrip(b"/")
            if request.startswith(b"DESCRIBE"):
                reply += rtsp_peer.description(SDP)
            elif request.startswith(b"SETUP"):
                reply += rtsp_peer.transport(int(url[-1:]))
            elif request.startswith(b"PLAY") and HAS_FALSE_REPORTS:
                reply += b"RTP-Info: " + b",".join(b"url=%s/%d;seq=1;rtptime=%d" % (url, medium, timestamp(medium, 0))
                                                   for medium in (0, 1)) + b"\r\n\r\n"
            else:
                reply += b"\r\n"
            self.wfile.write(reply)
            if request.startswith(b"PLAY"):
                self.send_media()


rtsp_peer.Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
