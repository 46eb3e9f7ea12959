#!/usr/bin/env python3
"""Turns message files into names for the code and tables of texts.

    generate_messages.py OUTPUT_FOLDER FILE.txt...

Each SUBSYSTEM.en.txt gives SUBSYSTEM.h with a constant for each row; all of them together give English.cpp.
The other files are named after a language, such as de.txt, and hold the rows of any subsystem that it translates. They
give Translations.cpp.
A row is a number, a name and a text in double quotes, in which \\n, \\r, \\t, \\" and \\\\ stand for themselves.
An empty text gives the name alone.
"""

import pathlib
import re
import sys

ROW = re.compile(r'(\d+)\s+(\w+)\s+"((?:[^"\\]|\\[nrt"\\])*)"$')
INSERT = re.compile(r"%\d+[sdl]")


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


def write_table(name, texts):
    rows = "".join(f'    {{{number}, u"{texts[number]}"}},\n' for number in sorted(texts) if texts[number])
    return f"static constexpr KTMessage {name}[] = {{\n{rows}}};\n\n"


def read_translation(path, texts, names):
    translated = {}
    for number, name, text in read_rows(path):
        if names.get(name) != number:
            sys.exit(f"{path}: {number} {name} isn't in English")
        if sorted(INSERT.findall(text)) != sorted(INSERT.findall(texts[number])):
            sys.exit(f"{path}: {name} has other inserts than in English")
        translated[number] = text
    return translated


def main():
    output = pathlib.Path(sys.argv[1])
    output.mkdir(parents=True, exist_ok=True)
    files = sorted(map(pathlib.Path, sys.argv[2:]))
    texts, names = {}, {}
    for path in files:
        if not path.name.endswith(".en.txt"):
            continue
        constants = []
        for number, name, text in read_rows(path):
            if number in texts or name in names:
                sys.exit(f"{path}: {number} {name} is there already")
            texts[number], names[name] = text, number
            constants.append(f"inline constexpr KTCode {name} {{{number}}};\n")
        write_if_changed(
            output / f"{path.name.split('.')[0]}.h",
            f"// Made from {path.name}.\n#pragma once\n\n#include \"ktlib/base/KTCode.h\"\n\n"
            f"namespace codes {{\n{''.join(constants)}}}\n",
        )
    include = '#include "ktlib/base/KTMessages.h"\n\n'
    write_if_changed(
        output / "English.cpp",
        include + write_table("rows", texts) + "std::span<const KTMessage> getEnglishMessages() { return rows; }\n",
    )

    tables, languages = "", ""
    for path in files:
        if path.name.endswith(".en.txt"):
            continue
        language = path.stem.replace("-", "_")
        tables += write_table(f"texts_{language}", read_translation(path, texts, names))
        languages += f'    {{"{language}", texts_{language}}},\n'
    write_if_changed(
        output / "Translations.cpp",
        include + tables + f"static constexpr KTTranslation translations[] = {{\n{languages}}};\n\n"
        "std::span<const KTTranslation> getTranslations() { return translations; }\n",
    )


if __name__ == "__main__":
    main()
