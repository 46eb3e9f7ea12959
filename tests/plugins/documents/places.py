"""places.py FOLDER: shows out.doc in LibreOffice and out.html in Chromium, and compares the places of their words.

Prints each word that isn't where out.pdf has it. The words must differ."""

import base64
import pathlib
import re
import shutil
import subprocess
import sys
import time

from browse import Browser

WORD = re.compile(r'<word xMin="([\d.]+)" yMin="([\d.]+)" xMax="([\d.]+)" yMax="([\d.]+)">(.*?)</word>')


def read_places(pdf):
    """The left edge, the right edge and the middle of the line, by word."""
    text = subprocess.run(["pdftotext", "-bbox", pdf, "-"], check=True, capture_output=True, encoding="utf-8").stdout
    return {word: (float(left), float(right), (float(top) + float(bottom)) / 2)
            for left, top, right, bottom, word in WORD.findall(text)}


def show_in_browser(html, shown):
    browser = Browser(str(html.parent / "browser"))
    try:
        browser.call("Page.navigate", url=html.as_uri())
        for _ in range(600):
            state = browser.call("Runtime.evaluate", expression="document.readyState + location.protocol")
            if state["result"]["value"] == "completefile:":
                break
            time.sleep(0.05)
        shown.write_bytes(base64.b64decode(browser.call("Page.printToPDF", preferCSSPageSize=True)["data"]))
    finally:
        browser.close()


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
    if shutil.which("soffice"):
        subprocess.run(["soffice", f"-env:UserInstallation=file://{folder}/profile", "--headless", "--convert-to", "pdf",
                        "--outdir", folder / "shown", folder / "out.doc"], check=True, capture_output=True)
        compare(expected, read_places(folder / "shown/out.pdf"), "LibreOffice", 3, 3)
    if shutil.which("chromium"):
        show_in_browser(folder / "out.html", folder / "browser.pdf")
        compare(expected, read_places(folder / "browser.pdf"), "Chromium", 1.5, 3)


main(*sys.argv[1:])
