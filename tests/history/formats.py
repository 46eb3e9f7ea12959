"""formats.py FOLDER: prints the words and numbers that report.pdf shows, and another document of the folder lacks."""
import glob
import html
import re
import sys

sys.path.insert(0, "../examples")
from compare import find_words
from read import READERS, read_plain_xml, read_text, run

READERS |= {
    "xml": read_plain_xml,
    "view": lambda path: html.unescape(re.sub("<[^>]*>", " ", read_text(path))),
    "pdf": lambda path: run("pdftotext", "-raw", path, "-"),  # the usual order mixes texts that lie over each other
}


def is_too_long(word):
    return word[-1].isdigit() and abs(float(word)) > 5_764_607_523_034_234


def has(found, word):
    """Pages round halves up, and show 15 digits. Where a frame cuts a word, others may have a letter less, or all."""
    if not word[-1].isdigit():
        return word[:-1] in found or any(other.startswith(word) for other in found)
    tolerance = max(0.011, abs(float(word)) * 1e-15)
    return any(other[-1].isdigit() and abs(float(other) - float(word)) < tolerance for other in found)


def main(folder):
    words = {path: find_words(READERS[path.rpartition(".")[2]](path)) for path in glob.glob(folder + "report.*")}
    # Other formats write yes and no in their own ways, and no format promises longer numbers.
    expected = {word for word in words[folder + "report.pdf"] if word not in ("True", "False") and not is_too_long(word)}
    for path, found in sorted(words.items()):
        if missing := [word for word in expected if not has(found, word)]:
            print(path.rpartition(".")[2], "lacks", *sorted(missing))


main(sys.argv[1])
