#!/usr/bin/env bash
# Sets everything up on a fresh Debian 12 machine, builds and records a five-second video with audio.
#   ./demo.sh             moving frames of its own
#   ./demo.sh desktop     the desktop (a virtual one where there is none)
set -euo pipefail
cd "$(dirname "$0")"
source scripts/setup.sh

build build -- record_demo desktop_demo
case ${1:-} in
  desktop) examples/desktop.sh build ;;
  *) build/examples/record_demo "${1:-$PWD/build/orva-demo.mp4}" ;;
esac
