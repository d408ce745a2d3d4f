#!/usr/bin/env bash
# Sets everything up on a fresh Debian 12 or 13 machine, builds and records a five-second video with audio.
#   ./demo.sh [FILE]           moving frames of its own
#   ./demo.sh desktop          the desktop (a virtual one where there is none)
#   ./demo.sh edit             the moving frames, then cut, joined, transcoded and played
#   ./demo.sh stream           ten seconds served over RTSP on loopback, and recorded by a client
#   ./demo.sh call [SECONDS]   a WebRTC room to call from a browser; with SECONDS, or without a terminal, it calls itself
# ORVA_BUILD_DIRECTORY names another directory than build.
set -euo pipefail
cd "$(dirname "$0")"
source scripts/setup.sh

need_packages library
[[ ${1:-} != desktop || -n ${DISPLAY:-} ]] || need_packages display

directory=$(realpath -m "${ORVA_BUILD_DIRECTORY:-build}")
options=()
[[ -e $directory/build.ninja ]] || options=(-DORVA_TESTS=OFF) # one that has the tests keeps them
build "$directory" "${options[@]}" -- examples/all

examples=$directory/examples
case ${1:-} in
  desktop) examples/desktop.sh "$directory" ;;
  edit)
    "$examples/record_demo" "$directory/orva-demo.mp4"
    "$examples/edit_demo" "$directory/orva-demo.mp4" "$directory"
    ;;
  stream) "$examples/stream_demo" "$directory/orva-stream.mp4" ;;
  call)
    need_packages page
    python3 -m http.server --bind 127.0.0.1 --directory examples 8087 &> /dev/null & # a room lets in no local file
    trap "kill $!" EXIT
    "$examples/call_demo" http://127.0.0.1:8087/call.html "${@:2}"
    ;;
  *) "$examples/record_demo" "${1:-$directory/orva-demo.mp4}" ;;
esac
