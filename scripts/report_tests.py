#!/usr/bin/env python3
"""Tells from the results of ctest what its own list leaves out.
  report_tests.py skipped RESULTS.xml    the tests that were skipped, and why
  report_tests.py failed RESULTS.xml     the tests that failed, each with the last lines that it printed
  report_tests.py pattern RESULTS.xml    what finds these with ctest -R, whose numbers change with its other options
"""
import re
import sys
from xml.etree import ElementTree

LAST_LINES = 30


def lines_of(test):
    return [line for line in (test.findtext("system-out") or "").splitlines() if line.strip()]


def reason_of_skip(test):
    """GoogleTest prints it after a line that ends in "Skipped"; of other tests the last line is taken."""
    lines = lines_of(test)
    marked = [after for line, after in zip(lines, lines[1:]) if line.endswith(": Skipped")]
    return (marked or lines[-1:] or [""])[0].strip()


wanted, results = sys.argv[1:]
tests = list(ElementTree.parse(results).iter("testcase"))
if wanted == "pattern":
    failed = [re.sub(r"([][().*+?^$|\\])", r"\\\1", test.get("name")) for test in tests if test.get("status") == "fail"]
    print(f"^({'|'.join(failed)})$")
for test in tests:
    status = test.get("status")
    if wanted == "skipped" and status in ("notrun", "disabled"):
        print(f"  {test.get('name')}: {reason_of_skip(test)}")
    elif wanted == "failed" and status == "fail":
        print(f"\nFailed after {float(test.get('time')):.0f} s: {test.get('name')}")
        print("\n".join(f"  {line}" for line in lines_of(test)[-LAST_LINES:]))
