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
    r"|std::i?fstream\b|[^\w.>]::open\(|\b(?:KTFile|plat::File) \w+;|\bsockaddr\*>"
    r"|KTStgOpenStorage\(|plat::(?:openStorage|copyFile)\("
)
GATE = '#include "platform/system/OutsideNames.h"'

# Who names what they open.
BY_HOST = {
    "src/ktlib/pictures/KTOleItem.cpp",  # a picture to insert
    "src/lumo/CMApplication.cpp",  # a report
    "src/reportdef/containers/document/RDReportDocumentOpen.cpp",
    "src/reportdef/designers/editing/CRichTextEditCtrl.cpp",
    "src/values/designers/CPickListFile.cpp",
    "src/older/tagged/RDOldReportFile.cpp",
    "src/formulas/console/program/Main.cpp",
    "src/formulas/console/program/Reference.cpp",
    "src/export/ExportOutputFile.cpp",  # the destination of an export, as the rest
    "plugins/application/ApplicationDestination.cpp",
    "plugins/destination/Program.cpp",
    "plugins/html/DocumentFiles.cpp",
    "plugins/odbc/OdbcTable.cpp",
}
BY_MACHINE = {
    "components/map/MapLayer.cpp",  # a file of the folder with maps, by its list
    "src/main/LogonText.cpp",
    "src/platform/drawing/FontDirectory.cpp",  # the fonts that fontconfig lists
    "src/platform/locale/Clock.cpp",
    "src/platform/printing/PrintQueues.cpp",
    "src/platform/printing/cups/CupsQueues.cpp",
    "src/dialogs/qt/QtScreen.cpp",
}
BY_ENGINE = {
    "components/query/drivers/QEODBCDriver.cpp",  # with the text that QEODBCWriteConnectionText has made
    "plugins/mail/MailJob.cpp",
    "plugins/rtfwriter/RtfJob.cpp",
    "plugins/translator/Translator.cpp",
    "src/export/ExportRouter.cpp",
    "src/ktlib/documents/KTOleStreamFile.cpp",  # for those who open reports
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
# A report may hold such a name, and it is only looked up in a list of what is installed. So nobody else opens these.
INSTALLED = {
    "library": (
        r"(?:[lL]ibrary|probe)\.load\(",
        {
            "src/export/libraries/ExportRegistry.cpp",  # from findLibraries
            "src/export/libraries/PageTranslator.cpp",  # from findLibrary, as the next two
            "src/formulas/userfunctions/UdfHost.cpp",
            "src/ktlib/module/KTDLL.cpp",
            "src/platform/com/Components.cpp",  # by the class, from the machine's list
            "src/platform/printing/PrintQueues.cpp",  # the engine's own, as the next
            "src/dialogs/ui/DialogUserInterface.cpp",
        },
    ),
    "font": (
        r"hb_blob_create_from_file|FT_New_Face\(|FcConfigAppFont|FcFontMatch|FcNameParse",
        {"src/platform/drawing/FontDirectory.cpp"},  # from fontconfig's list
    ),
    "printer": (r"\bcups[A-Z]\w+\(", {"src/platform/printing/cups/CupsQueues.cpp"}),  # findPrinter has found it
}
BELOW = ("src/platform/files/", "src/platform/storage/", "src/ktlib/files/")  # which do the opening for all


def main():
    faults = []
    opening = set()
    for top in ("src", "components", "plugins"):
        for path in sorted((ROOT / top).rglob("*.cpp")):
            name = str(path.relative_to(ROOT))
            text = path.read_text()
            for kind, (pattern, files) in INSTALLED.items():
                if name not in files and re.search(pattern, text):
                    faults.append(f"{name} opens a {kind} that may not come from the list of installed ones.")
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
