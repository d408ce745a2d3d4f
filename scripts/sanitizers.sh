#!/usr/bin/env bash
# These options let programs built with ORVA_SANITIZE report well. Source this before running tests by hand.
suppressions=$(cd "$(dirname "${BASH_SOURCE[0]}")/../tests" && pwd)
export UBSAN_OPTIONS=print_stacktrace=1
export LSAN_OPTIONS=suppressions=$suppressions/leaks.supp:print_suppressions=0
# The library handles no signals. What a host does in its handlers, as some of the tests do, is not ours.
export TSAN_OPTIONS=suppressions=$suppressions/threads.supp:halt_on_error=1:second_deadlock_stack=1:report_signal_unsafe=0
# The thread sanitizer gives up when a library that threads.supp says to ignore is unloaded.
export NSS_DISABLE_UNLOAD=1
