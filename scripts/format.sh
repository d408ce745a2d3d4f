#!/usr/bin/env bash
# Formats all sources; with --check only reports where the formatting is off.
set -euo pipefail
cd "$(dirname "$0")/.."
source scripts/setup.sh
need_packages format

options=(-i)
[[ ${1:-} != --check ]] || options=(--dry-run --Werror)
git ls-files -z '*.c' '*.cpp' '*.h' | xargs -0 -n 32 -P "$(nproc)" clang-format "${options[@]}"
