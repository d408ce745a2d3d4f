#!/usr/bin/env bash
# Takes the first programs out of README.md and the guide for Python, and runs them with an installed copy:
# document_hosts.sh <build directory>
set -euo pipefail
root=$(realpath "$(dirname "$0")/../..")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

cmake --install "$1" --prefix "$work/prefix" >/dev/null
cd "$work"
PKG_CONFIG_LIBDIR=$(dirname "$(find "$work/prefix" -name orva.pc)")
export PKG_CONFIG_LIBDIR C_INCLUDE_PATH=$work/prefix/include
LD_LIBRARY_PATH=$(pkg-config --variable=libdir orva)
export LD_LIBRARY_PATH

program_of() { awk -v start="\`\`\`$1" '/^```/ { inside = $0 == start; next } inside' "$root/$2"; }
expect_clip() {
  found=$(ffprobe -v error -count_frames -show_entries stream=codec_name,width,height,nb_read_frames -of csv=p=0 "$1" 2>&1)
  echo "$1: $found"
  [[ $found == h264,640,360,90 ]]
}

program_of c README.md >fade.c
bash -exc "$(grep '^cc fade\.c ' "$root/README.md")"
expect_clip clip.mp4
program_of python docs/guides/other_languages.md >gray.py
/usr/bin/python3 gray.py
expect_clip gray.mp4
