#!/usr/bin/env bash
# fuzz.sh [SECONDS] [CORPUS] fuzzes the SOAP readers. For a first corpus, run the ONVIF tests with
# ORVA_TEST_SOAP_DIRECTORY=CORPUS. What it finds belongs in the tests as a case.
corpus=${2:+$(realpath "$2")}
source "$(dirname "$0")/../../support/fuzzing.sh"
build_fuzzer soap tests/companions/onvif/soap_fuzzer.cpp companions/onvif/{schema,security,soap,xml,discovery/messages}.cpp
fuzz soap "${1:-}" "$corpus"
