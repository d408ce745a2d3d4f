#!/usr/bin/python3
"""Does what a user of GNOME does, in a session of wayland_session.sh.

gnome_user.py share              waits for the portal's dialog and shares the monitor
gnome_user.py stop               ends the sharing, as a click on its sign in the panel does
gnome_user.py enlarge PROGRAM    waits for the window of the process and has it fill the screen
gnome_user.py lock | unlock
gnome_user.py unplug | plug      the monitor
gnome_user.py scale FACTOR       takes the nearest factor that GNOME offers
gnome_user.py rotate DEGREES
gnome_user.py eval SCRIPT        runs JavaScript in the shell and prints the result"""
import json
import os
import pathlib
import sys
import time

from gi.repository import Gio, GLib

UNPLUGGED = pathlib.Path(os.environ["XDG_RUNTIME_DIR"], "unplugged")  # GNOME has no monitor while it exists


def call(name, method, signature="()", *values):
    bus = Gio.bus_get_sync(Gio.BusType.SESSION)
    arguments = GLib.Variant(signature, values)
    path = "/" + name.replace(".", "/")
    return bus.call_sync(name, path, name, method, arguments, None, Gio.DBusCallFlags.NONE, -1, None).unpack()


def evaluate(script):
    is_done, result = call("org.gnome.Shell", "Eval", "(s)", script)
    if not is_done:
        sys.exit(result)
    return json.loads(result or "null")


def wait_for(get):
    end = time.monotonic() + 30
    while not (result := get()):
        if time.monotonic() > end:
            sys.exit("nothing comes within 30 s")
        time.sleep(0.1)
    return result


def find_dialog():
    """Returns the number, left and upper edge and width of the portal's dialog, once it is shown."""
    return evaluate("""global.get_window_actors().map(actor => actor.meta_window)
        .filter(window => ['Screen Share', 'Share Screen'].includes(window.get_title()) && window.get_frame_rect().width)
        .map(window => {
            window.activate(0);
            const {x, y, width} = window.get_frame_rect();
            return [window.get_id(), x, y, width];
        })[0]""")


def click(x, y):
    evaluate("""const {Clutter, GLib} = imports.gi;
        global.pointer ??= Clutter.get_default_backend().get_default_seat()
            .create_virtual_device(Clutter.InputDeviceType.POINTER_DEVICE);
        global.pointer.notify_absolute_motion(GLib.get_monotonic_time(), %d, %d)""" % (x, y))
    for is_down in 1, 0:
        time.sleep(0.1)
        evaluate("global.pointer.notify_button(imports.gi.GLib.get_monotonic_time(), 1, %d)" % is_down)


def share():
    number, _, _, width = wait_for(find_dialog)
    monitor, button = (width / 2, 176), (width - 43, 23)  # Debian 13 has already chosen the only monitor
    while (now := find_dialog()) and now[0] == number:
        for x, y in monitor, button:
            click(now[1] + x, now[2] + y)
        time.sleep(0.3)


def enlarge(program):
    wait_for(lambda: evaluate("""global.get_window_actors().map(actor => actor.meta_window)
        .filter(window => window.get_pid() == %d)
        .map(window => { window.make_fullscreen(); return 1; })[0]""" % program))


def lock(is_locked):
    """GNOME's own lock without its curtain. Without a display it would go on sharing the screen, so that ends here."""
    evaluate("""Main.sessionMode.%sMode('unlock-dialog');
        global.backend.get_remote_access_controller().%sinhibit_remote_access();
        global.lockScreen.active = %s;
        global.lockScreen.emit('active-changed')""" % (("push", "", "true") if is_locked else ("pop", "un", "false")))


def arrange(wanted_scale=None, wanted_turn=None):
    serial, monitors, areas, _ = call("org.gnome.Mutter.DisplayConfig", "GetCurrentState")
    (connector, *_), modes, _ = monitors[0]
    mode, *_, scales, _ = next(mode for mode in modes if "is-current" in mode[6])
    _, _, scale, turn, *_ = areas[0]
    if wanted_scale:
        scale = min(scales, key=lambda offered: abs(offered - wanted_scale))
    if wanted_turn is not None:
        turn = wanted_turn
    call("org.gnome.Mutter.DisplayConfig", "ApplyMonitorsConfig", "(uua(iiduba(ssa{sv}))a{sv})", serial, 1,
         [(0, 0, scale, turn, True, [(connector, mode, {})])], {})


command, value = (sys.argv[1:] + [None, None])[:2]
if command == "share":
    share()
elif command == "stop":
    evaluate("Main.panel.statusArea.screenSharing._stopSharing()")
elif command == "enlarge":
    enlarge(int(value))
elif command in ("lock", "unlock"):
    lock(command == "lock")
elif command == "unplug":
    UNPLUGGED.touch()
elif command == "plug":
    UNPLUGGED.unlink()
elif command == "scale":
    arrange(wanted_scale=float(value))
elif command == "rotate":
    arrange(wanted_turn=int(value) // 90)
elif command == "eval":
    print(evaluate(value))
else:
    sys.exit(__doc__)
