#!/usr/bin/env bash
# Builds and runs the benchmarks; the figures only mean something on a quiet machine.
#   bench/run.sh [load | primitives | overlay | audio | recording | device | desktop | broadcast | client | ndi | editing |
#                 dicom | player ...]
set -euo pipefail
cd "$(dirname "$0")/.."
source scripts/setup.sh

need_packages library benchmarks
(($#)) || set -- load primitives overlay audio recording device desktop broadcast client ndi editing dicom player
options=()
[[ -e build/build.ninja ]] || options=(-DORVA_TESTS=OFF)
build build "${options[@]}" -DORVA_BENCH=ON -- "${@/%/_bench}"
for name; do
  echo "== $name"
  with_network_rights build/bench/*/"${name}_bench"
done
