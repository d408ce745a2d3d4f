# camera_peer.py PORT CLIP.h264 serves rtsp://127.0.0.1:PORT/HABIT as a camera with that habit does: see HABITS. Frame n is
# captured after n / rate seconds, and block n of the audio, whose samples all have the value 10 * n, after n / 50 seconds.
import re
import socketserver
import struct
import sys
import time

import rtsp_peer

START_CODE = b"\0\0\0\1"
UNITS = re.split(b"\0\0\0?\1", open(sys.argv[2], "rb").read())[1:]
SDP = (b"v=0\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=control:0\r\n"
       b"m=audio 0 RTP/AVP 97\r\na=rtpmap:97 L16/8000\r\na=control:1\r\n")
CLOCKS, FIRST_TIMESTAMPS = (90000, 8000), (4294900000, 777)  # the first wraps
BLOCK, CLIP_RATE, WALL_CLOCK = 0.02, 25, 3900000000


class Camera:
    """What a habit changes. Times are seconds since the start."""
    rate = CLIP_RATE  # frames that are sent in a second
    delays = (0.1, 0.03)  # from the capture to the sending
    reports = ()  # of which media
    wrong_report = 0.0  # of the audio

    def stamp(self, medium, moment):  # on the clock of the medium
        return moment

    def frame(self, units):  # the payloads of a frame
        return units

    def wire(self, number, framed):  # the bytes for an interleaved packet
        return framed


class SlowPicture(Camera):  # stamps 25 frames a second and sends 21, as in the dark
    rate = 21

    def stamp(self, medium, moment):
        return moment if medium else moment * self.rate / CLIP_RATE


class FastPicture(SlowPicture):
    rate = 30


class HalfPicture(SlowPicture):
    rate = 12


class SlowWithReports(SlowPicture):
    reports = (0, 1)


class Standstill(Camera):
    def stamp(self, medium, moment):
        return moment if medium else min(moment, 4) + max(moment - 7, 0)


class Leap(Camera):
    def stamp(self, medium, moment):
        return moment + (5000 if moment > 4 and not medium else 0) - (3 if moment > 7 and medium else 0)


class OtherClock(Camera):
    reports = (0, 1)
    wrong_report = 7200.0


class WrongReports(Camera):
    reports = (0, 1)
    wrong_report = 2.5


class LateSound(Camera):
    reports = (0, 1)
    delays = (0.1, 0.5)


class Twins(Camera):  # two frames have one time
    def stamp(self, medium, moment):
        return moment if medium else round(moment * CLIP_RATE) // 2 * 2 / CLIP_RATE


class StartCodes(Camera):
    def frame(self, units):
        return [START_CODE + unit for unit in units] + [START_CODE + START_CODE]


class CutFrames(Camera):
    def wire(self, number, framed):
        return framed[:len(framed) // 2] if number % 100 == 77 else framed


class StrayBytes(Camera):
    def wire(self, number, framed):
        return framed + (b"", b"\0", b"$\0\xff\xff", b"stray\n\n", bytes(range(256)))[number // 10 % 5 if number % 10 == 5 else 0]


class FrameInReply(Camera):
    def wire(self, number, framed):
        reply = b"RTSP/1.0 200 OK\r\nCSeq: 99\r\nSession: 1\r\n\r\n"
        return reply[:number % 40 + 1] + framed + reply[number % 40 + 1:] if number % 10 == 5 else framed


class ReplyInFrame(Camera):
    def wire(self, number, framed):
        return framed[:50] + b"RTSP/1.0 200 OK\r\nCSeq: 99\r\n\r\n" + framed[50:] if number % 100 == 77 else framed


HABITS = {name.encode(): each for name, each in globals().items() if isinstance(each, type) and issubclass(each, Camera)}


class Client(socketserver.StreamRequestHandler):
    def send(self, medium, moment, payload, is_last=True):
        self.counts[medium] += 1
        stamp = round(FIRST_TIMESTAMPS[medium] + self.camera.stamp(medium, moment) * CLOCKS[medium]) & 0xFFFFFFFF
        packet = struct.pack(">BBHII", 0x80, 96 + medium | is_last << 7, self.counts[medium] & 0xFFFF, stamp, medium + 5) + payload
        self.wfile.write(self.camera.wire(sum(self.counts), b"$" + bytes([2 * medium]) + struct.pack(">H", len(packet)) + packet))

    def report(self, medium, moment):
        ntp = int((WALL_CLOCK + moment + self.camera.wrong_report * medium) * 2**32)
        stamp = round(FIRST_TIMESTAMPS[medium] + self.camera.stamp(medium, moment) * CLOCKS[medium]) & 0xFFFFFFFF
        self.wfile.write(b"$" + bytes([2 * medium + 1, 0, 28]) + struct.pack(">BBHIQIII", 0x80, 200, 6, medium + 5, ntp, stamp, 0, 0))

    def send_media(self):
        camera, self.counts = self.camera, [0, 0]
        begun, units, frame, block, reports = time.monotonic(), iter(UNITS), 0, 0, 0
        while True:
            now = time.monotonic() - begun
            for medium in camera.reports if now > reports else ():
                self.report(medium, now)
            reports += 2 * (now > reports)
            if frame / camera.rate + camera.delays[0] < now:
                access_unit = []
                for unit in units:
                    access_unit.append(unit)
                    if unit[0] & 31 in (1, 5):
                        break
                payloads = camera.frame(access_unit)
                for payload in payloads:
                    self.send(0, frame / camera.rate, payload, payload is payloads[-1])
                frame += 1
            if block * BLOCK + camera.delays[1] < now:
                self.send(1, block * BLOCK, struct.pack(">h", 10 * block) * round(BLOCK * CLOCKS[1]))
                block += 1
            due = min(frame / camera.rate + camera.delays[0], block * BLOCK + camera.delays[1])
            time.sleep(max(0, begun + due - time.monotonic()))

    def handle(self):
        for request, reply in rtsp_peer.requests(self.rfile):
            url = request.split()[1].rstrip(b"/")
            if b"User-Agent:" not in request:
                reply = reply.replace(b"200 OK", b"401 Unauthorized") + b"\r\n"
            elif request.startswith(b"DESCRIBE"):
                reply += rtsp_peer.description(SDP)
            elif request.startswith(b"SETUP"):
                reply += rtsp_peer.transport(int(url[-1:]))
            else:
                reply += b"\r\n"
            self.wfile.write(reply)
            if request.startswith(b"PLAY"):
                self.camera = HABITS[url.split(b"/")[3]]()
                self.send_media()


rtsp_peer.Server(("127.0.0.1", int(sys.argv[1])), Client).serve_forever()
