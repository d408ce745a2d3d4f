"""Is interrupted with Ctrl-C while it records 60 frames: interrupted_host.py <library> <file>"""
import ctypes
import os
import signal
import sys
import time

YV12, KEEP, FLAGS = 0x32315659, 0xFFFFFFFF, 0x2013  # a file, encoded on the feeding thread, without audio
WIDTH, HEIGHT = 320, 240
orva = ctypes.CDLL(sys.argv[1])
rate, zero, keep = ctypes.c_double(30), ctypes.c_double(0), ctypes.c_uint32(KEEP)
frame = bytes(WIDTH * HEIGHT * 3 // 2)
orva.ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(0, 0, 0, YV12, WIDTH, HEIGHT, rate, keep, keep, keep, keep, 0, 0, 0, 0, 0)
assert orva.ORVA_START_SHARE_RECORD(0, sys.argv[2].encode(), FLAGS, zero, zero, zero, 0, None) == 0
for number in range(60):
    assert orva.ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(0, YV12, WIDTH, HEIGHT, frame, len(frame),
                                                                 ctypes.c_double(number / 30)) == 0
os.kill(os.getpid(), signal.SIGINT)
time.sleep(60)
