"""places.py FOLDER: shows out.doc in LibreOffice and out.html in Chromium, and compares the places of their words.

Prints each word that isn't where out.pdf has it. The words must differ."""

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


def compare(expected, found, program, across, down):
    for word, place in expected.items():
        if word not in found:
            print(f"{program} lacks {word}")
        elif (max(abs(a - b) for a, b in zip(place[:2], found[word][:2])) > across
              or abs(place[2] - found[word][2]) > down):
            print(f"{program} has {word} at {found[word]} for {place}")


def main(folder):
    folder = pathlib.Path(folder).absolute()
    expected = read_places(folder / "out.pdf")
    if "doc" in find_office_kinds():
        show_in_office([folder / "out.doc"], folder / "shown")
        # It widens only the spaces at which a justified line may break, so words within the line lie a little apart.
        compare(expected, read_places(folder / "shown/out.pdf"), "LibreOffice", 4, 3)
    if shutil.which("chromium"):
        browser = Browser(str(folder / "browser"))
        try:
            show_in_browser(browser, folder / "out.html", folder / "browser.pdf")
        finally:
            browser.close()
        compare(expected, read_places(folder / "browser.pdf"), "Chromium", 1.5, 3)


main(*sys.argv[1:])
