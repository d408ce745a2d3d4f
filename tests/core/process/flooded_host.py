"""Ends while eight timers call it: flooded_host.py <library>"""
import ctypes
import gc
import sys
import time

TICK = ctypes.CFUNCTYPE(None, ctypes.c_void_p, ctypes.c_double, ctypes.c_double, ctypes.c_void_p)
orva = ctypes.CDLL(sys.argv[1])
assert not gc.callbacks, "the library may take the interpreter's lock only for a callback"
ticks = []
on_tick = TICK(lambda timer, *times: ticks.append(timer))
for _ in range(8):
    timer = ctypes.c_void_p()
    assert orva.ORVA_CREATE_MEDIA_TIMER(1, 20000, ctypes.byref(timer)) == 0
    assert orva.ORVA_REGISTER_MEDIA_TIMER_CALLBACK(timer, on_tick, None) == 0
    assert orva.ORVA_START_MEDIA_TIMER(timer) == 0
while len(ticks) < 1000:
    time.sleep(0.01)
