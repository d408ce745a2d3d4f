#!/usr/bin/env bash
# Sets everything up on a fresh Debian 12 or 13 machine, builds and runs the tests.
#   ./test.sh [build directory] [cmake options ...]
# The tests that take long by nature: scripts/run_tests.sh build -L long
# Those with the kernel's virtual devices, in a virtual machine: scripts/run_tests.sh build -L kernel
set -euo pipefail
cd "$(dirname "$0")"
source scripts/setup.sh

need_packages library tests
directory=${1:-build}
build "$directory" -DORVA_TESTS=ON "${@:2}" --
scripts/run_tests.sh "$directory" -LE "long|kernel"
