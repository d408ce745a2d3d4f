"""Ends while eight timers and a device call it: flooded_host.py <library>"""
import ctypes
import gc
import os
import sys
import time

TICK = ctypes.CFUNCTYPE(None, ctypes.c_void_p, ctypes.c_double, ctypes.c_double, ctypes.c_void_p)
FRAME = ctypes.CFUNCTYPE(ctypes.c_uint32, ctypes.c_void_p, ctypes.c_double, ctypes.c_void_p, ctypes.c_uint32,
                         ctypes.c_void_p)
os.environ["ORVA_SIMULATED_DEVICES"] = "GU3925 PCI=format 320x240 60,speed max"
orva = ctypes.CDLL(sys.argv[1])
assert not gc.callbacks, "the library may take the interpreter's lock only for a callback"
ticks = []
on_tick = TICK(lambda timer, *times: ticks.append(timer))
for _ in range(8):
    timer = ctypes.c_void_p()
    assert orva.ORVA_CREATE_MEDIA_TIMER(1, 20000, ctypes.byref(timer)) == 0
    assert orva.ORVA_REGISTER_MEDIA_TIMER_CALLBACK(timer, on_tick, None) == 0
    assert orva.ORVA_START_MEDIA_TIMER(timer) == 0
device, frames = ctypes.c_void_p(), []
on_frame = FRAME(lambda device, *frame: frames.append(device) or 0)
assert orva.ORVA_CREATE(b"GU3925 PCI", 0, None, ctypes.byref(device), 0, 0) == 0
assert orva.ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(device, on_frame, None) == 0
assert orva.ORVA_RUN(device) == 0
while len(ticks) < 1000 or len(frames) < 100:
    time.sleep(0.01)
