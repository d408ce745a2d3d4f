#!/usr/bin/env bash
# Sets everything up on a fresh Debian 12 machine, builds and runs the tests.
#   ./test.sh [build directory] [cmake options ...]
# The tests that take long by nature: ctest --test-dir build -L long
set -euo pipefail
cd "$(dirname "$0")"
source scripts/setup.sh
source scripts/sanitizers.sh

directory=${1:-build}
build "$directory" "${@:2}" --
ctest --test-dir "$directory" --output-on-failure --no-tests=error -j "$(nproc)" -LE long
