#!/usr/bin/env bash
# Takes the first program and its commands out of README.md and runs them against an installed copy: readme_host.sh <build directory>
set -euo pipefail
readme=$(realpath "$(dirname "$0")/../../README.md")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

cmake --install "$1" --prefix "$work/prefix" >/dev/null
cd "$work"
PKG_CONFIG_LIBDIR=$(dirname "$(find "$work/prefix" -name orva.pc)")
export PKG_CONFIG_LIBDIR
LD_LIBRARY_PATH=$(pkg-config --variable=libdir orva)
export LD_LIBRARY_PATH

awk '/^```/ { inside = $0 == "```c"; next } inside' "$readme" >fade.c
bash -exc "$(grep '^cc fade\.c ' "$readme")"
found=$(ffprobe -v error -count_frames -show_entries stream=codec_name,width,height,nb_read_frames -of csv=p=0 clip.mp4 2>&1)
echo "$found"
[[ $found == h264,640,360,90 ]]
