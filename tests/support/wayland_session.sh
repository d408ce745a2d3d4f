#!/usr/bin/env bash
# Runs a Wayland desktop without a screen until it is ended: a compositor, a bus, PipeWire and a portal.
#   wayland_session.sh sway    its portal asks nobody
#   wayland_session.sh gnome   has its user's dialog, lock and monitors, which gnome_user.py operates
# Prints the environment of its programs, and "ready". It needs neither a GPU nor a login, and several may run at once.
set -u
here=$(dirname "$(readlink -f "$0")")
directory=$(mktemp -d)
groups=()
start() { # in a process group of its own, so that what it starts ends with it
  set -m
  setpriv --pdeathsig KILL ${as:-} "$@" >>"$directory/log" 2>&1 &
  set +m
  groups+=("-$!")
}
finish() {
  kill -KILL -- "${groups[@]}"
  wait
  rm -rf "$directory"
} 2>/dev/null
trap finish EXIT
trap exit TERM

export XDG_RUNTIME_DIR=$directory XDG_CONFIG_HOME=$directory XDG_DATA_HOME=$directory XDG_STATE_HOME=$directory
export XDG_CACHE_HOME=$directory DBUS_SESSION_BUS_ADDRESS=unix:path=$directory/bus XDG_SESSION_TYPE=wayland
case $1 in # the services that the bus starts need it, too
sway) export XDG_CURRENT_DESKTOP=sway WAYLAND_DISPLAY=$directory/sway/wayland-1 SWAYSOCK=$directory/sway/control ;;
gnome) export XDG_CURRENT_DESKTOP=GNOME WAYLAND_DISPLAY=$directory/wayland-0 GSETTINGS_BACKEND=keyfile ;;
esac
unset DISPLAY PIPEWIRE_REMOTE
mkdir -p "$directory/dbus-1/services"
service() { printf '[D-BUS Service]\nName=%s\nExec=%s\n' "$1" "$2" >"$directory/dbus-1/services/$1.service"; }
# The real one would mount a file system. Without any, the portal of Debian 13 doesn't start.
service org.freedesktop.portal.Documents "/usr/bin/python3 $directory/documents.py"
cat >"$directory/documents.py" <<'END'
from gi.repository import Gio, GLib

XML = """<node><interface name='org.freedesktop.portal.Documents'>
  <method name='GetMountPoint'><arg type='ay' direction='out'/></method></interface></node>"""
bus = Gio.bus_get_sync(Gio.BusType.SESSION)
bus.register_object('/org/freedesktop/portal/documents', Gio.DBusNodeInfo.new_for_xml(XML).interfaces[0],
                    lambda *call: call[-1].return_value(GLib.Variant('(ay)', [b'/nowhere\0'])))
Gio.bus_own_name_on_connection(bus, 'org.freedesktop.portal.Documents', Gio.BusNameOwnerFlags.NONE)
GLib.MainLoop().run()
END

start_sway() {
  mkdir -p "$directory"/{sway,xdg-desktop-portal-wlr}
  # Debian 12's portal for this compositor refuses screens without DMA-BUF, which it then doesn't use: it is told a format.
  cc -shared -fPIC -o "$directory/portal.so" -xc - <<'END' || exit
#define _GNU_SOURCE
#include <dlfcn.h>
#include <string.h>
const char* wl_proxy_get_class(void*);
int wl_proxy_add_listener(void* proxy, void (**events)(), void* data) {
  int (*next)(void*, void (**)(), void*) = dlsym(RTLD_NEXT, "wl_proxy_add_listener");
  if (!strcmp(wl_proxy_get_class(proxy), "zwlr_screencopy_frame_v1")) events[5](data, proxy, 0x34325258 /* XR24 */, 0, 0);
  return next(proxy, events, data);
}
END
  printf '[screencast]\nchooser_type=none\n' >"$directory/xdg-desktop-portal-wlr/config"
  service org.freedesktop.impl.portal.desktop.wlr \
    "/usr/bin/env LD_PRELOAD=$directory/portal.so /usr/libexec/xdg-desktop-portal-wlr"
  printf '%s\n' 'output HEADLESS-1 resolution 1280x720' 'default_border none' 'xwayland disable' >"$directory/sway/config"
  if ((EUID == 0)); then # the compositor refuses to run as root
    chmod 711 "$directory"
    chown -R nobody "$directory/sway"
    as='--reuid=nobody --regid=nogroup --clear-groups'
  fi
  start env -u WAYLAND_DISPLAY XDG_RUNTIME_DIR="$directory/sway" WLR_BACKENDS=headless WLR_RENDERER=pixman \
    sway -c "$directory/sway/config"
  as=
}

start_gnome() {
  # An empty system bus will do, in place of that of the machine.
  export DBUS_SYSTEM_BUS_ADDRESS=unix:path=$directory/system-bus
  start dbus-daemon --session --nofork --nopidfile --address="$DBUS_SYSTEM_BUS_ADDRESS"
  local extension=$directory/gnome-shell/extensions/session@test
  mkdir -p "$extension" "$directory/glib-2.0/settings"
  printf '%s\n' '[org/gnome/shell]' "enabled-extensions=['session@test']" "welcome-dialog-last-shown-version='99'" \
    '[org/gnome/desktop/notifications]' 'show-banners=false' \
    '[org/gnome/mutter]' "experimental-features=['scale-monitor-framebuffer']" >"$directory/glib-2.0/settings/keyfile"
  # The scripts of gnome_user.py need the shell's unsafe mode, which an extension can switch on. Without a login GNOME
  # has no lock screen, so the extension tells programs of the lock.
  printf '{"uuid": "session@test", "name": "Session", "description": "For tests", "shell-version": ["43", "48"], %s}' \
    '"session-modes": ["user", "unlock-dialog"]' >"$extension/metadata.json"
  local uses provides # from version 45 on, extensions are modules
  if [[ $(gnome-shell --version) == *' 4'[0-4].* ]]; then
    uses='const Main = imports.ui.main, {EventEmitter} = imports.misc.signals, {ScreenSaverDBus} = imports.ui.shellDBus;'
    provides='function init() { return new Session(); }'
  else
    uses="import * as Main from 'resource:///org/gnome/shell/ui/main.js';
      import {EventEmitter} from 'resource:///org/gnome/shell/misc/signals.js';
      import {ScreenSaverDBus} from 'resource:///org/gnome/shell/ui/shellDBus.js';"
    provides='export default Session;'
  fi
  cat >"$extension/extension.js" <<END
$uses
class Session {
  constructor() {
    Main.sessionMode.hasOverview = false;
    global.lockScreen = Object.assign(new EventEmitter(), {active: false});
    global.lockScreen.bus = new ScreenSaverDBus(global.lockScreen);
  }
  enable() { global.context.unsafe_mode = true; }
  disable() {}
}
$provides
END
  # Without a display GNOME keeps the monitor that it starts with. Preloaded, this takes it away while there is a file.
  cc -shared -fPIC -o "$directory/monitor.so" -xc - <<'END' || exit
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdlib.h>
#include <unistd.h>
void meta_monitor_manager_reload(void* manager);
void g_object_unref(void* object);
unsigned g_timeout_add(unsigned milliseconds, int (*function)(void*), void* data);

static void *manager, *description, *monitor, *(*create)(void* manager, void* description, void* error);

static int follow(void* file) {
  int is_unplugged = !access(file, F_OK);
  if (is_unplugged == !monitor) return 1; // call again
  if (is_unplugged) g_object_unref(monitor);
  monitor = is_unplugged ? NULL : create(manager, description, NULL);
  meta_monitor_manager_reload(manager);
  return 1;
}
void* meta_monitor_manager_create_virtual_monitor(void* its_manager, void* its_description, void* error) {
  create = dlsym(RTLD_NEXT, "meta_monitor_manager_create_virtual_monitor");
  manager = its_manager, description = its_description;
  g_timeout_add(50, follow, getenv("UNPLUGGED"));
  return monitor = create(manager, description, error);
}
void meta_virtual_monitor_info_free(void* its_description) {} // it is needed again
END
  start env -u WAYLAND_DISPLAY UNPLUGGED="$directory/unplugged" LD_PRELOAD="$directory/monitor.so" gnome-shell --headless --no-x11 --wayland-display wayland-0 --virtual-monitor 1280x720
}

start dbus-daemon --session --nofork --nopidfile --address="$DBUS_SESSION_BUS_ADDRESS"
start pipewire
until [[ -S $directory/bus && -S $directory/pipewire-0 ]]; do sleep 0.02; done
# The full one ends where there is no login. Version 0.5 has profiles.
if wireplumber --help | grep -q profile; then start wireplumber -p policy; else start wireplumber -c policy.conf; fi
"start_$1"
until [[ -S $WAYLAND_DISPLAY ]]; do sleep 0.02; done
[[ $1 != gnome ]] || until "$here/gnome_user.py" eval 1 &>>"$directory/log"; do sleep 0.1; done
env | grep -E '^(XDG_|DBUS_|WAYLAND_|SWAYSOCK|GSETTINGS_)'
echo ready
wait
