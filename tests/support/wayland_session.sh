#!/usr/bin/env bash
# Runs a Wayland desktop without a screen until it is ended: a compositor, a bus, PipeWire and a portal that asks nobody.
# Prints the environment of its programs, and "ready". It needs neither a GPU nor a login, and several may run at once.
set -u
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
export DBUS_SESSION_BUS_ADDRESS=unix:path=$directory/bus XDG_SESSION_TYPE=wayland XDG_CURRENT_DESKTOP=sway
export WAYLAND_DISPLAY=$directory/sway/wayland-1 SWAYSOCK=$directory/sway/control
unset DISPLAY
mkdir -p "$directory"/{sway,dbus-1/services,xdg-desktop-portal-wlr}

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
service() { printf '[D-BUS Service]\nName=%s\nExec=%s\n' "$1" "$2" >"$directory/dbus-1/services/$1.service"; }
service org.freedesktop.impl.portal.desktop.wlr \
  "/usr/bin/env LD_PRELOAD=$directory/portal.so /usr/libexec/xdg-desktop-portal-wlr"
service org.freedesktop.portal.Documents /bin/false # it would mount a file system
start dbus-daemon --session --nofork --nopidfile --address="$DBUS_SESSION_BUS_ADDRESS"

printf '%s\n' 'output HEADLESS-1 resolution 1280x720' 'default_border none' 'xwayland disable' >"$directory/sway/config"
if ((EUID == 0)); then # the compositor refuses to run as root
  chmod 711 "$directory"
  chown -R nobody "$directory/sway"
  as='--reuid=nobody --regid=nogroup --clear-groups'
fi
start env -u WAYLAND_DISPLAY XDG_RUNTIME_DIR="$directory/sway" WLR_BACKENDS=headless WLR_RENDERER=pixman \
  sway -c "$directory/sway/config"
as=
start pipewire
until [[ -S $directory/bus && -S $directory/pipewire-0 && -S $WAYLAND_DISPLAY ]]; do sleep 0.02; done
start wireplumber -c policy.conf # the full one ends where there is no login
env | grep -E '^(XDG_|DBUS_|WAYLAND_|SWAYSOCK)'
echo ready
wait
