#!/usr/bin/env bash
# Records the desktop: desktop.sh <build directory> [file.mp4]. A machine without a display gets a virtual one for the time.
set -euo pipefail
build=$(cd "$1" && pwd)
video=${2:-$build/orva-desktop.mp4}

if [[ -z ${DISPLAY:-} ]]; then
  echo "There is no display, so a virtual one is recorded."
  # The server writes the number that it took once it is ready. The scene ends with it.
  exec {ready}< <(exec Xvfb -displayfd 1 -screen 0 1280x720x24 -nolisten tcp -noreset 2>/dev/null)
  server=$!
  trap 'kill "$server" 2>/dev/null' EXIT
  read -r -t 60 -u "$ready" number || { echo "Xvfb did not start." >&2; exit 1; }
  export DISPLAY=:$number
  "$build/examples/desktop_scene" &
fi
"$build/examples/desktop_demo" "$video"
