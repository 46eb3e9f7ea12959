#!/usr/bin/env python3
"""Fails when a folder includes a header of a library that its CMakeLists.txt doesn't name, directly or through others,
when libraries use each other in a cycle, or when a folder directly below src/ includes one that isn't on a lower floor.
A Forward.h only declares classes, so it may be included from any library, but not from a lower floor.

It also fails when a using directive stands at the level of a file. The sources of a folder are compiled as one unit, so
its names would reach the files after it, and hide there what they lack when they are compiled alone."""

import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
INCLUDE_ROOTS = [ROOT / "src", ROOT / "components", ROOT]

# From the ground up. Folders on one floor don't include each other.
FLOORS = [
    ["platform"],
    ["ktlib"],
    ["values", "main", "components"],
    ["formulas"],
    ["reportdef"],
    ["charts", "data", "dialogs"],
    ["maps"],
    ["print", "older"],
    ["export"],
    ["job", "plugins"],
    ["automation"],
    ["lumo"],
]
FLOOR_OF = {folder: number for number, folders in enumerate(FLOORS) for folder in folders}


def library_name(folder):
    return str(folder.relative_to(ROOT)).removeprefix("src/").replace("/", "-")


def library_folder(file):
    """A folder without a CMakeLists.txt is part of the library above it."""
    return next(folder for folder in file.parents if (folder / "CMakeLists.txt").exists())


def read_libraries():
    """Maps the folder of each library and plug-in to the names of the libraries that it uses."""
    libraries = {}
    for top in ("src", "components", "plugins"):
        for lists in (ROOT / top).rglob("CMakeLists.txt"):
            if call := re.search(r"^(?:library|plugin)\(([^)]*)\)", lists.read_text(), re.MULTILINE):
                libraries[lists.parent] = call[1].partition("SYSTEM")[0].partition("USES")[2].split()
    return libraries


def reachable(name, uses):
    found, waiting = set(), list(uses[name])
    while waiting:
        if (other := waiting.pop()) not in found:
            found.add(other)
            waiting += uses.get(other, [])
    return found


def top_folder(path):
    """The folder directly below src/, or "components" or "plugins"."""
    parts = path.relative_to(ROOT).parts
    return parts[1] if parts[0] == "src" else parts[0]


def included_files(source):
    for header in re.findall(r'^#include "([^"]+)"', source.read_text(), re.MULTILINE):
        if path := next((root / header for root in INCLUDE_ROOTS if (root / header).exists()), None):
            yield header, path


def find_open_directives(source):
    """A directive may be the first line of a named namespace, which is then its own."""
    for before, directive in re.findall(r"^(.*)\n(using (?:namespace|enum) .*);", source.read_text(), re.MULTILINE):
        if not re.match(r"namespace \w", before):
            yield directive


def find_faults():
    libraries = read_libraries()
    uses = {library_name(folder): names for folder, names in libraries.items()}
    for folder in sorted(libraries):
        name = library_name(folder)
        allowed = reachable(name, uses)
        if name in allowed:
            yield f"{folder.relative_to(ROOT)}/CMakeLists.txt: {name} uses itself through other libraries"
        files = [*folder.rglob("*.h"), *folder.rglob("*.cpp")]
        for source in sorted(file for file in files if library_folder(file) == folder):
            for directive in find_open_directives(source):
                yield f"{source.relative_to(ROOT)}: put `{directive}` into a function, a class or a namespace of its own"
            for header, path in included_files(source):
                here, there = top_folder(source), top_folder(path)
                if here != there and FLOOR_OF[there] >= FLOOR_OF[here]:
                    yield f"{source.relative_to(ROOT)}: includes {header}, but {there} isn't on a lower floor than {here}"
                if path.name == "Forward.h" or library_folder(path) == folder:
                    continue
                if (other := library_name(library_folder(path))) not in allowed:
                    yield f"{source.relative_to(ROOT)}: includes {header}, but {name} doesn't use {other}"


if __name__ == "__main__":
    faults = list(find_faults())
    print(*faults, sep="\n", end="\n" if faults else "", file=sys.stderr)
    sys.exit(1 if faults else 0)
