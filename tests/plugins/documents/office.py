"""office.py EXAMPLE_DOCUMENTS FOLDER: has the example write its documents, and LibreOffice and Chromium show them.

Each document is written in one language, or in all if the variable EVERY_LANGUAGE is set. Prints what is shown on
other pages than in the PDF, or isn't shown at all."""

import collections
import os
import pathlib
import re
import shutil
import subprocess
import sys
import unicodedata

from browse import Browser
from receivers import find_office_kinds, show_in_browser, show_in_office

DOCUMENTS = {"invoice": "ar", "delivery-note": "th", "price-list": "ja", "letter": "de", "income-statement": "ar",
             "timetable": "th", "dashboard": "de", "listing": "en"}
CHARTS = "-f 1 -l 1 -x 0 -y 188 -W 595 -H 385".split()  # where those of the dashboard are, in points
MARKS_OF_DIRECTION = "\u200e\u200f\u202a-\u202e\u2066-\u2069"


def run(*command):
    return subprocess.run(command, check=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, encoding="utf-8").stdout


def read_pages(pdf, *area):
    """The letters of each page, without their order: LibreOffice writes some Arabic ones in another."""
    text = unicodedata.normalize("NFKC", run("pdftotext", *area, pdf, "-")).replace(",", ".")  # as the locale wants it
    return [collections.Counter(re.sub(rf"[\s{MARKS_OF_DIRECTION}]", "", page)) for page in text.split("\f")[:-1]]


def write_documents(program, folder):
    every_language = "EVERY_LANGUAGE" in os.environ
    for language in "en", "de", "ja", "ar", "th":
        names = [name for name in DOCUMENTS if every_language or DOCUMENTS[name] == language]
        run(program, folder / language, language, *names)
        for name in names:
            yield folder / language / (name + ".pdf")


def open_in_office(documents, folder):
    shown = {}
    for pdf in documents:
        for kind in find_office_kinds():
            copy = folder / f"{pdf.parent.name}-{pdf.stem}-{kind}.{kind}"
            shutil.copy(pdf.with_suffix("." + kind), copy)
            shown[copy] = (pdf, kind, copy.with_suffix(".pdf"))
    if shown:
        show_in_office(shown, folder)
    return shown.values()


def open_in_browser(documents, folder):
    browser = Browser(str(folder / "browser"))
    try:
        for pdf in documents:
            shown = folder / f"{pdf.parent.name}-{pdf.stem}-html.pdf"
            show_in_browser(browser, pdf.with_suffix(".html"), shown)
            yield pdf, "html", shown
    finally:
        browser.close()


def compare(pdf, kind, shown):
    expected, found = read_pages(pdf), read_pages(shown)
    if pdf.stem == "dashboard":
        expected[0] -= read_pages(pdf, *CHARTS)[0]  # they are pictures
    if len(found) != len(expected):
        print(f"{shown.stem}: {len(found)} pages for {len(expected)}")
    expected, found = sum(expected, collections.Counter()), sum(found, collections.Counter())
    if lost := expected - found:
        print(f"{shown.stem} lacks {lost}")
    # LibreOffice stretches some Arabic words by a line that reads as a letter.
    if (more := found - expected).total() > 2:
        print(f"{shown.stem} repeats {more}")


def main(program, folder):
    folder = pathlib.Path(folder).absolute()
    documents = list(write_documents(program, folder))
    shown = folder / "shown"
    shown.mkdir(exist_ok=True)
    for result in open_in_office(documents, shown):
        compare(*result)
    if shutil.which("chromium"):
        for result in open_in_browser(documents, shown):
            compare(*result)


main(*sys.argv[1:])
