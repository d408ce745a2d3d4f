#!/usr/bin/env bash
# The scripts of the fuzzers source this. It needs the packages of the group "fuzzers" and a finished build, the one in
# ORVA_BUILD_DIRECTORY or build/. Each fuzzer works in build-fuzz/NAME, where a failing input is left.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/../.."
source scripts/setup.sh
need_packages library tests fuzzers

# build_fuzzer <name> <sources ...> compiles these with libFuzzer's coverage and the sanitizers. All else comes from the
# build, and the linker drops what is not reached.
build_fuzzer() {
  local out=build-fuzz/$1 build=${ORVA_BUILD_DIRECTORY:-build}
  local compiler=$(compgen -c clang++- | sort -V | tail -n 1) headers="pugixml libopenjp2 sofia-sip-ua gstreamer-rtp-1.0"
  # These are the ones that liborva.so needs.
  local libraries=$(sed -n '/^build liborva\.so/,/^$/s/^ *LINK_LIBRARIES = //p' "$build/build.ninja" | tr ' ' '\n' |
    grep -E '\.so|^-l' | tr '\n' ' ')
  local flags="-std=c++20 -O1 -g1 -ffunction-sections -I. -Iinclude -fsanitize=address,undefined
    -fno-sanitize-recover=all $(pkg-config --cflags $headers | tr '\n' ' ')"
  mkdir -p "$out/corpus"
  rm -f "$out"/*.o "$out/library.a"
  printf '%s\n' "${@:2}" |
    xargs -P "${JOBS:-$(nproc)}" -I{} sh -c "ccache $compiler $(echo $flags) -fsanitize=fuzzer-no-link -c {} -o $out/\$(echo {} | tr / _).o"
  find "$build"/{engine,companions,core,platform,primitives,tests/support} -name '*.o' | xargs ar rcsT "$out/library.a"
  $compiler $flags -fsanitize=fuzzer "$out"/*.o "$out/library.a" $libraries \
    -Wl,--gc-sections,--as-needed -o "$out/fuzzer"
}

# fuzz <name> [seconds] [corpus]
fuzz() { (cd "build-fuzz/$1" && ./fuzzer corpus ${3:+"$3"} -max_len=4096 -max_total_time="${2:-120}"); }
