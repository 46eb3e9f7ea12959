#!/usr/bin/env python3
"""Turns message files into names for the code and one table of texts.

    generate_messages.py OUTPUT_FOLDER FILE.en.txt...

Each FILE.en.txt gives FILE.h with a constant for each row; all of them together give English.cpp.
A row is a number, a name and a text in double quotes, in which \\n, \\r, \\t, \\" and \\\\ stand for themselves.
An empty text gives the name alone.
"""

import pathlib
import re
import sys

ROW = re.compile(r'(\d+)\s+(\w+)\s+"((?:[^"\\]|\\[nrt"\\])*)"$')


def read_rows(path):
    for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
        if not line.strip() or line.startswith("#"):
            continue
        match = ROW.match(line.rstrip())
        if not match:
            sys.exit(f"{path}:{number}: expected: number name \"text\"")
        yield int(match[1]), match[2], match[3]


def write_if_changed(path, text):
    if not path.exists() or path.read_text(encoding="utf-8") != text:
        path.write_text(text, encoding="utf-8")


def main():
    output = pathlib.Path(sys.argv[1])
    output.mkdir(parents=True, exist_ok=True)
    texts, names = {}, {}
    for path in map(pathlib.Path, sys.argv[2:]):
        subsystem = path.name.split(".")[0]
        constants = []
        for number, name, text in read_rows(path):
            if number in texts or name in names:
                sys.exit(f"{path}: {number} {name} is there already")
            texts[number], names[name] = text, number
            constants.append(f"inline constexpr KTCode {name} {{{number}}};\n")
        write_if_changed(
            output / f"{subsystem}.h",
            f"// Made from {path.name}.\n#pragma once\n\n#include \"ktlib/base/KTCode.h\"\n\n"
            f"namespace codes {{\n{''.join(constants)}}}\n",
        )
    rows = "".join(f'    {{{number}, u"{texts[number]}"}},\n' for number in sorted(texts) if texts[number])
    write_if_changed(
        output / "English.cpp",
        '#include "ktlib/base/KTMessages.h"\n\n'
        f"static constexpr KTMessage rows[] = {{\n{rows}}};\n\n"
        "std::span<const KTMessage> getEnglishMessages() { return rows; }\n",
    )


if __name__ == "__main__":
    main()
