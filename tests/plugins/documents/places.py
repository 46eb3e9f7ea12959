"""places.py FOLDER words|lines|levels: compares out.doc in LibreOffice and out.html in Chromium with out.pdf.

Prints each word that has another place, each line that has other letters, or each row whose words aren't level. The
words must differ."""

import collections
import math
import pathlib
import re
import shutil
import subprocess
import sys

from browse import Browser
from receivers import find_office_kinds, show_in_browser, show_in_office

WORD = re.compile(r'<word xMin="([\d.]+)" yMin="([\d.]+)" xMax="([\d.]+)" yMax="([\d.]+)">(.*?)</word>')


def read_places(pdf):
    """The left edge, the right edge and the middle of the line, by word."""
    text = subprocess.run(["pdftotext", "-bbox", pdf, "-"], check=True, capture_output=True, encoding="utf-8").stdout
    return {word: (float(left), float(right), (float(top) + float(bottom)) / 2)
            for left, top, right, bottom, word in WORD.findall(text)}


def read_lines(pdf):
    text = subprocess.run(["pdftotext", "-layout", pdf, "-"], check=True, capture_output=True, encoding="utf-8").stdout
    return [line for line in re.sub(r"[^\S\n]", "", text).split("\n") if line]


def compare_lines(expected, found, program):
    if found != expected:
        print(f"{program} has {found} for {expected}")


def compare_words(expected, found, program, across, down):
    for word, place in expected.items():
        if word not in found:
            print(f"{program} lacks {word}")
        elif (max(abs(a - b) for a, b in zip(place[:2], found[word][:2])) > across
              or abs(place[2] - found[word][2]) > down):
            print(f"{program} has {word} at {found[word]} for {place}")


def compare_levels(expected, found, program):
    rows = collections.defaultdict(dict)
    for word, place in expected.items():
        rows[round(place[2])][word] = found[word][2] if word in found else math.inf
    for row in rows.values():
        if max(row.values()) - min(row.values()) > 0.3:
            print(f"{program} has {row}")


def main(folder, what):
    folder = pathlib.Path(folder).absolute()

    def compare(shown, program, across, down):
        if what == "lines":
            compare_lines(read_lines(folder / "out.pdf"), read_lines(shown), program)
        elif what == "levels":
            compare_levels(read_places(folder / "out.pdf"), read_places(shown), program)
        else:
            compare_words(read_places(folder / "out.pdf"), read_places(shown), program, across, down)

    if "doc" in find_office_kinds():
        show_in_office([folder / "out.doc"], folder / "shown")
        # It widens only the spaces at which a justified line may break, so words within the line lie a little apart.
        compare(folder / "shown/out.pdf", "LibreOffice", 4, 3)
    if shutil.which("chromium"):
        browser = Browser(str(folder / "browser"))
        try:
            show_in_browser(browser, folder / "out.html", folder / "browser.pdf")
        finally:
            browser.close()
        compare(folder / "browser.pdf", "Chromium", 1.5, 3)


main(*sys.argv[1:])
