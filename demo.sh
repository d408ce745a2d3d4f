#!/usr/bin/env bash
# Sets everything up on a fresh Debian 12 machine, builds and records a five-second video with audio.
#   ./demo.sh             moving frames of its own
#   ./demo.sh desktop     the desktop (a virtual one where there is none)
#   ./demo.sh edit        the moving frames, then cut, joined, transcoded and played
#   ./demo.sh stream      ten seconds served over RTSP on loopback, and recorded by a client
#   ./demo.sh call [SECONDS]   a WebRTC room to call from a browser; with SECONDS, or without a terminal, it calls itself
set -euo pipefail
cd "$(dirname "$0")"
source scripts/setup.sh

build build -- record_demo desktop_demo edit_demo stream_demo call_demo
case ${1:-} in
  desktop) examples/desktop.sh build ;;
  edit) build/examples/record_demo build/orva-demo.mp4 && build/examples/edit_demo build/orva-demo.mp4 build ;;
  stream) build/examples/stream_demo "$PWD/build/orva-stream.mp4" ;;
  call) build/examples/call_demo "$PWD/examples/call.html" "${@:2}" ;;
  *) build/examples/record_demo "${1:-$PWD/build/orva-demo.mp4}" ;;
esac
