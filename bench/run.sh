#!/usr/bin/env bash
# Builds and runs the benchmarks; the figures only mean something on a quiet machine.
#   bench/run.sh [primitives | overlay | recording | device | desktop | broadcast | client | ndi | editing | dicom ...]
set -euo pipefail
cd "$(dirname "$0")/.."
source scripts/setup.sh

(($#)) || set -- primitives overlay recording device desktop broadcast client ndi editing dicom player
build build -DORVA_BENCH=ON -- "${@/%/_bench}"
for name; do
  echo "== $name"
  build/bench/*/"${name}_bench"
done
