#!/usr/bin/env bash
# fuzz.sh [SECONDS] fuzzes the HL7 reader. What it finds belongs in the tests as a case.
source "$(dirname "$0")/../../support/fuzzing.sh"
build_fuzzer hl7 tests/control/medical/hl7_fuzzer.cpp companions/medical/{hl7/reader,text}.cpp
printf '\vMSH|^~\\&|A|B|C|D|1||RSP^K22|1|P|2.5||||||8859/2\rMSA|AA|ID42\rQAK|ID42|OK\rPID|1||7||\xE1\r\x1c\r' >build-fuzz/hl7/corpus/seed
fuzz hl7 "${1:-}"
