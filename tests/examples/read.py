"""read.py FILE...: prints a line with the name and the text of each exported document. Fails if one is malformed."""
import csv
import datetime
import html
import re
import subprocess
import sys
import xml.etree.ElementTree

import xlrd


def run(*command):
    return subprocess.run(command, check=True, stdout=subprocess.PIPE, encoding="utf-8").stdout


def read_text(path):
    with open(path, encoding="utf-8-sig", newline="") as file:
        return file.read()


def show_date(day):
    return f"{day:%d %b %Y}"


def read_pdf(path):
    run("qpdf", "--check", path)
    return run("pdftotext", "-layout", path, "-")


def read_html(path):
    run("tidy", "-quiet", "-errors", path)
    return html.unescape(re.sub("<[^>]*>", " ", read_text(path)))


def read_rtf(path):
    text = re.sub(r"\\[\\{}]", "", read_text(path))
    assert text.isascii() and text.startswith(r"{\rtf1") and text.count("{") == text.count("}")
    text = re.sub(r"{\\pict[^}]*}", "", text)
    text = re.sub(r"\\u(-?\d+) ?\?", lambda match: chr(int(match[1]) % 0x10000), text)
    return re.sub(r"\\[a-z]+-?\d* ?|[{}]", " ", text)


def read_workbook(path):
    book = xlrd.open_workbook(path, formatting_info=True)

    def show(cell):
        if cell.ctype == xlrd.XL_CELL_DATE:
            return show_date(xlrd.xldate_as_datetime(cell.value, book.datemode))
        if cell.ctype == xlrd.XL_CELL_NUMBER:
            return f"{cell.value} {100 * cell.value:.1f}"  # it may be shown as a percentage
        return str(cell.value)
    return " ".join(show(cell) for sheet in book.sheets() for row in sheet.get_rows() for cell in row)


def read_separated(path, delimiter):
    with open(path, encoding="utf-8-sig", newline="") as file:
        rows = list(csv.reader(file, delimiter=delimiter, strict=True))
    text = " ".join(cell for row in rows for cell in row)
    return re.sub(r"\d{4}-\d\d-\d\d", lambda day: show_date(datetime.date.fromisoformat(day[0])), text)


def read_plain_xml(path):
    return " ".join(xml.etree.ElementTree.parse(path).getroot().itertext())


def read_xml(path):
    run("xmllint", "--quiet", "--noout", "--schema", path.removesuffix(".xml") + ".xsd", path)
    return read_plain_xml(path)


READERS = {
    "pdf": read_pdf,
    "html": read_html,
    "rtf": read_rtf,
    "xls": read_workbook,
    "csv": lambda path: read_separated(path, ","),
    "tsv": lambda path: read_separated(path, "\t"),
    "ssv": lambda path: read_separated(path, ";"),
    "xml": read_xml,
    "txt": read_text,
}

if __name__ == "__main__":
    for name in sys.argv[1:]:
        print(name, *READERS[name.rpartition(".")[2]](name).split())
