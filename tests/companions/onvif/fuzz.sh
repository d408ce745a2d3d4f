#!/usr/bin/env bash
# fuzz.sh CORPUS [SECONDS] fuzzes the SOAP readers with clang's libFuzzer. For a first corpus, run the ONVIF tests with
# ORVA_TEST_SOAP_DIRECTORY=CORPUS. What it finds belongs in the tests as a case.
set -euo pipefail
corpus=$(realpath "$1")
cd "$(dirname "$0")/../../.."
mkdir -p build
clang++ -std=c++20 -O1 -g -fsanitize=fuzzer,address,undefined -fno-sanitize-recover=all -I. -o build/soap_fuzzer \
  tests/companions/onvif/soap_fuzzer.cpp companions/onvif/{schema,security,soap,xml,discovery/messages}.cpp \
  companions/onvif/server/{device*,media*,ptz*}.cpp companions/net/{adapters,authentication,encoding,http_message,url}.cpp \
  -lpugixml -lavutil -lhttp_parser
build/soap_fuzzer -max_total_time="${2:-120}" -max_len=4096 -artifact_prefix=build/ "$corpus"
