#!/usr/bin/env bash
# Installs a build into a temporary prefix, then builds and runs an example against that copy, as a host's developer
# would: check.sh <build directory> <pkg-config | find_package>
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

cmake --install "$1" --prefix "$work/prefix"
if [[ $2 == pkg-config ]]; then
  PKG_CONFIG_LIBDIR=$(dirname "$(find "$work/prefix" -name orva.pc)")
  export PKG_CONFIG_LIBDIR
  cc "$here/../../examples/record_demo.c" -o "$work/host" $(pkg-config --cflags --libs orva) -lm \
    -Wl,-rpath,"$(pkg-config --variable=libdir orva)"
else
  cmake -S "$here" -B "$work" -G Ninja -DCMAKE_PREFIX_PATH="$work/prefix"
  cmake --build "$work"
fi
ldd "$work/host" | grep -F "$work/prefix"
"$work/host" "$work/clip.mp4"
ffmpeg -v error -xerror -nostdin -i "$work/clip.mp4" -map 0:v -map 0:a -f null -
