#!/usr/bin/env bash
# Runs the tests of a build, and lists those that were skipped with the reason. With CI=true a skip is a failure.
#   scripts/run_tests.sh <build directory> [ctest options ...]
set -euo pipefail
source "$(dirname "$0")/setup.sh"
source "$root/scripts/sanitizers.sh"
directory=$(realpath "$1")

# The machine's own sound cards and sound server stay out of the tests.
export ALSA_CONFIG_PATH=/dev/null PIPEWIRE_REMOTE=none PULSE_SERVER=none

status=0
rm -f "$directory/results.xml"
with_network_rights ctest --test-dir "$directory" -j "$(nproc)" --output-on-failure --no-tests=error \
  --output-junit "$directory/results.xml" "${@:2}" || status=$?

# GoogleTest prints the reason after a line that ends in "Skipped"; of other tests the last line is taken.
skipped=$(awk '
  /<testcase / { split($0, parts, "\""); name = parts[2]; skipped = /status="(notrun|disabled)"/; reason = ""; marked = 0; next }
  /<\/testcase>/ && skipped { print "  " name ": " reason }
  { gsub(/^\t+|<\/?system-out>/, "") }
  NF && marked < 2 { reason = $0; if (marked || /: Skipped$/) marked++ }' "$directory/results.xml")
if [[ -n $skipped ]]; then
  printf '\nNot run:\n%s\n' "$skipped"
  [[ ${CI:-} != true ]] || { echo "In CI every test must run." >&2; status=1; }
fi
exit "$status"
