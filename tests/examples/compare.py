"""compare.py RENDER FOLDER: exports the reports of the folder to every format, and reads the documents back.

Prints the words and numbers that the pages and the XML show but another format lacks."""
import glob
import os
import re
import subprocess
import sys

from read import READERS, read_plain_xml


GERMAN_NUMBER = r"[£$€]?-?(\d{1,3}(\.\d{3})+(,\d+)?|\d+,\d+)%?"


def find_words(text, is_german=False):
    """Numbers become equal whatever their format. Words of other scripts, which have marks of direction, are left out."""
    words = set()
    for word in re.split(r"[\s\u00a0|·]+", text):
        word = word.strip("\"'(),;:")
        if is_german and re.fullmatch(GERMAN_NUMBER, word):
            word = word.translate(str.maketrans(",.", ".,"))
        if number := re.fullmatch(r"[£$€]?(-?[\d,]*\.?\d+(e-?\d+)?)%?", word):
            words.add(str(round(float(number[1].replace(",", "")), 2)))
        elif re.fullmatch(r"[A-Za-z].*[a-z]", word):
            words.add(word)
    return words


def main(render, folder):
    readers = {kind: READERS[kind] for kind in ("pdf", "html", "rtf", "xls", "csv", "tsv", "txt")}
    readers |= {"xml": read_plain_xml, "doc": READERS["rtf"]}
    for report in sorted(glob.glob(folder + "/*.rpt")):
        words = {}
        for kind, read in readers.items():
            path = f"{report}.{kind}"
            subprocess.run([render, report, path, "--refresh"], check=True)
            words[kind] = find_words(read(path), folder.endswith("/de"))
            os.remove(path)
        expected = words["pdf"] & words["xml"]  # charts and page footers are in the pages only
        assert len(expected) > 50, report
        for kind in readers:
            if missing := expected - words[kind]:
                print(os.path.basename(report), kind, sorted(missing))


if __name__ == "__main__":
    main(*sys.argv[1:])
