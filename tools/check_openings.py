#!/usr/bin/env python3
"""Fails when a source file opens something by a name and doesn't ask the gate, plat::refuseOutside, which says what a
report file may name. A file that opens only what the host, the machine or the engine itself has named is listed here."""

import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent

OPENS = re.compile(
    r"\b(?:dlopen|posix_spawnp?|execv\w*|execl\w*|popen|std::system|fopen|readFile|httpConnect2|loadFromSystem"
    r"|sqlite3_open\w*|SQLDriverConnectW?|SQLConnectW?|curl_easy_perform)\("
    r"|std::i?fstream\b|[^\w.>]::open\(|\bKTFile \w+;|\bsockaddr\*>"
)
GATE = '#include "platform/system/OutsideNames.h"'

# Who names what they open.
BY_HOST = {
    "src/ktlib/pictures/KTOleItem.cpp",  # a picture to insert
    "src/lumo/CMApplication.cpp",  # a report
    "src/reportdef/containers/document/RDReportDocumentOpen.cpp",
    "src/reportdef/designers/editing/CRichTextEditCtrl.cpp",
    "src/values/designers/CPickListFile.cpp",
    "src/formulas/console/program/Main.cpp",
    "src/formulas/console/program/Reference.cpp",
    "plugins/destination/Program.cpp",  # the destination of an export
    "plugins/html/DocumentFiles.cpp",
    "plugins/odbc/OdbcTable.cpp",
}
BY_MACHINE = {
    "components/map/MapLayer.cpp",  # a file of the folder with maps, by its list
    "src/main/LogonText.cpp",
    "src/platform/locale/Clock.cpp",
    "src/platform/printing/PrintQueues.cpp",
    "src/platform/printing/cups/CupsQueues.cpp",
    "src/dialogs/qt/QtScreen.cpp",
}
BY_ENGINE = {
    "components/query/drivers/QEODBCDriver.cpp",  # with the text that QEODBCWriteConnectionText has made
    "plugins/translator/Translator.cpp",
    "src/main/TempFile.cpp",
    "src/platform/pictures/Tiff.cpp",
    "src/platform/system/Crypto.cpp",
    "src/platform/system/Library.cpp",  # what findLibrary has found among the installed ones
    "src/platform/system/Log.cpp",
    "src/platform/system/System.cpp",
    "src/platform/threads/ConnectionHold.cpp",
    "src/platform/threads/ServerWait.cpp",
}
LISTED = BY_HOST | BY_MACHINE | BY_ENGINE
BELOW = ("src/platform/files/", "src/platform/storage/", "src/ktlib/files/")  # which do the opening for all


def main():
    faults = []
    opening = set()
    for top in ("src", "components", "plugins"):
        for path in sorted((ROOT / top).rglob("*.cpp")):
            name = str(path.relative_to(ROOT))
            text = path.read_text()
            match = None if name.startswith(BELOW) else OPENS.search(text)
            if not match:
                continue
            opening.add(name)
            if GATE not in text and name not in LISTED:
                line = text.count("\n", 0, match.start()) + 1
                faults.append(f"{name}:{line}: {match[0].strip()}… opens something without plat::refuseOutside.")
    faults += [f"{name} opens nothing any more. Remove it from the list." for name in sorted(LISTED - opening)]
    print("\n".join(faults) or f"{len(opening)} files open something; all names are accounted for.")
    return 1 if faults else 0


if __name__ == "__main__":
    sys.exit(main())
