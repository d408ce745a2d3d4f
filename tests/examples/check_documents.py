#!/usr/bin/env python3
"""Finds what README.md and docs/ point to in vain: links, their anchors, and ORVA_ names that the code doesn't have."""
import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]
CODE = "include platform companions core broadcast CMakeLists.txt demo.sh".split()
NAME = re.compile(r"\bORVA_\w+")


def names_in_code():
    files = [file for top in CODE for file in [ROOT / top, *(ROOT / top).rglob("*")] if file.is_file()]
    return {name for file in files for name in NAME.findall(file.read_text(errors="replace"))}


def anchors(page):
    headings = re.findall(r"^#+ (.*)", page.read_text(), re.MULTILINE)
    return {re.sub(r"[^\w -]", "", heading.lower()).replace(" ", "-") for heading in headings}


def faults(page, known):
    text = page.read_text()
    for link in re.findall(r"\]\((?!https?:)([^)\s]+)\)", text):
        path, _, anchor = link.partition("#")
        target = page.parent / path if path else page
        if not target.exists() or anchor and anchor not in anchors(target):
            yield link
    for name in set(NAME.findall(text)) - known:
        if not (name.endswith("_") and any(other.startswith(name) for other in known)):  # a family
            yield name


known = names_in_code()
pages = [ROOT / "README.md", *(ROOT / "docs").rglob("*.md")]
found = [f"{page.relative_to(ROOT)}: {fault}" for page in pages for fault in faults(page, known)]
sys.exit("\n".join(found) or None)
