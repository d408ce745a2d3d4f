#!/usr/bin/env bash
# Runs the tests of a build, and lists those that were skipped with the reason. With CI=true a skip is a failure.
#   scripts/run_tests.sh <build directory> [ctest options ...]
set -euo pipefail
source "$(dirname "$0")/setup.sh"
source "$root/scripts/sanitizers.sh"
directory=$(realpath "$1")

# The machine's own sound cards and sound server stay out of the tests.
export ALSA_CONFIG_PATH=/dev/null PIPEWIRE_REMOTE=none PULSE_SERVER=none

run() { with_network_rights ctest --test-dir "$directory" --output-on-failure --no-tests=error "$@"; }

status=0
rm -f "$directory/results.xml"
run -j "$(nproc)" --output-junit "$directory/results.xml" "${@:2}" || status=$?

# Where hundreds of tests with live peers share the machine, one may get too little of it for its seconds. In CI a few
# that failed are tried again alone. What passes only then is named, and is a fault to be found all the same.
readonly MostUnsteady=4 TestsFailed=8
if [[ ${CI:-} == true && $status == "$TestsFailed" ]]; then
  unsteady=$(sed 's/^[0-9]*:/  /' "$directory/Testing/Temporary/LastTestsFailed.log")
  # By their names, since the numbers that --rerun-failed goes by depend on the options.
  names=$(sed -E 's/^  //; s/[][().*+?^$|\\]/\\&/g' <<<"$unsteady" | paste -sd '|')
  if (($(wc -l <<<"$unsteady") <= MostUnsteady)) && run -j 1 -R "^($names)\$"; then
    printf '\nPassed only when they ran alone:\n%s\n' "$unsteady" >&2
    status=0
  fi
fi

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
