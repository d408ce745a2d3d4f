#!/usr/bin/env bash
# Runs the tests of a build, lists those that were skipped with the reason, and says last why tests have failed.
#   scripts/run_tests.sh <build directory> [ctest options ...]
# With CI=true a skip is a failure. So that one unsteady test doesn't hold up all others, up to four that fail are tried
# again there, alone and twice at most. unsteady.txt in the build directory then has what they printed the first time.
set -euo pipefail
source "$(dirname "$0")/setup.sh"
source "$root/scripts/sanitizers.sh"
directory=$(realpath "$1")

# The machine's own sound cards and sound server stay out of the tests. A mere name would be asked of a DNS server.
export ALSA_CONFIG_PATH=/dev/null PIPEWIRE_REMOTE=none PULSE_SERVER=unix:/dev/null GTEST_COLOR=no

# run_ctest <results> [ctest options ...]
run_ctest() {
  with_network_rights ctest --test-dir "$directory" --output-on-failure --no-tests=error --output-junit "$@"
}
report() { python3 "$root/scripts/report_tests.py" "$@"; }

status=0 results=$directory/results.xml
rm -f "$results"
run_ctest "$results" -j "$(nproc)" "${@:2}" || status=$?
[[ -e $results ]] || exit "$status"
skipped=$(report skipped "$results")

if ((status)) && [[ ${CI:-} == true ]] && (($(wc -l <"$directory/Testing/Temporary/LastTestsFailed.log") <= 4)); then
  report failed "$results" >>"$directory/unsteady.txt"
  printf '\nOnce more, alone:\n'
  failed=$(report pattern "$results")
  status=0 results=$directory/results-again.xml
  run_ctest "$results" -R "$failed" --repeat until-pass:2 || status=$?
fi

if [[ -n $skipped ]]; then
  printf '\nNot run:\n%s\n' "$skipped"
  [[ ${CI:-} != true ]] || { echo "In CI every test must run." >&2; status=1; }
fi
((!status)) || report failed "$results"
exit "$status"
