#!/usr/bin/env bash
# Compiles all fuzzers against a finished build, and runs each for some seconds.
#   scripts/fuzz.sh [SECONDS]
set -euo pipefail
cd "$(dirname "$0")/../tests"
seconds=${1:-10}
for target in server av1 properties rtp ndi room digest; do engine/network/fuzz/run.sh "$target" "$seconds"; done
companions/onvif/fuzz.sh "$seconds"
for target in hl7 dicom; do control/medical/fuzz.sh "$target" "$seconds"; done
for target in notes jux clip edl frames structure; do files/fuzz/run.sh "$target" "$seconds"; done
