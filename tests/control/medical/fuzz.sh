#!/usr/bin/env bash
# fuzz.sh [SECONDS] fuzzes the HL7 reader with clang's libFuzzer. What it finds belongs in the tests as a case.
set -euo pipefail
cd "$(dirname "$0")/../../.."
mkdir -p build/hl7_corpus
printf '\vMSH|^~\\&|A|B|C|D|1||RSP^K22|1|P|2.5||||||8859/2\rMSA|AA|ID42\rQAK|ID42|OK\rPID|1||7||\xE1\r\x1c\r' >build/hl7_corpus/seed
clang++ -std=c++20 -O1 -g -fsanitize=fuzzer,address,undefined -fno-sanitize-recover=all -I. -o build/hl7_fuzzer \
  tests/control/medical/hl7_fuzzer.cpp companions/medical/{hl7/reader,text}.cpp platform/program.cpp
build/hl7_fuzzer -max_total_time="${1:-120}" -max_len=1024 -artifact_prefix=build/ build/hl7_corpus
