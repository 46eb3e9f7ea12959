#!/usr/bin/env python3
"""Fails when a source file opens something by a name that nobody has looked at. What a report file may name, the gate
says: plat::refuseOutside. Each file that opens something is listed here with the number of places where it does, so
that a new one is noticed also beside others."""

import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent

OPENS = re.compile(
    r"\b(?:dlm?open|posix_spawnp?|f?execv\w*|execl\w*|popen|std::system|f(?:re)?open(?:64)?|(?:open|openat|creat)64|readFile"
    r"|replaceFile|httpConnect2|socket|loadFromSystem"
    r"|getaddrinfo|sendto|opendir|wordexp|syscall|sqlite3_open\w*|SQLDriverConnectW?|SQLConnectW?|curl_easy_perform"
    r"|TIFFOpen|DGifOpenFileName|gzopen|load_file|tidyParseFile|\w+_create_from_png)\("
    r"|std::(?:w|basic_)?[io]?fstream\b|std::filebuf\b|\bsockaddr\*>"
    r"|(?<![\w:])(?:KTFile|(?:plat::)?File(?:Replacement)?)(?: \w+ ?[;{(=]|[>(])"
    r"|(?<![\w.>])::(?:open|openat|creat|connect|system)\("
    r"|(?<![\w.>])open(?:at)?\([^;]*(?:\bO_[A-Z]|, 0\))|\bconnect\([^;]*\bsizeof\b"
    r"|^\s*(?:return )?system\(|std::filesystem::(?:copy|create|remove|rename|\w*directory_iterator)"
    r"|KTStgOpenStorage\(|OpenTLVFile\(|plat::(?:openStorage|copyFile)\(",
    re.MULTILINE,
)
COMMENT = re.compile(r"(?:^|(?<=\s))//.*", re.MULTILINE)

# Who names what they open.
BY_REPORT = {  # so each place asks the gate
    "components/cube/OlapDescription.cpp": 1,
    "components/query/drivers/QEODBCConnectionText.cpp": 2,  # one is the list of the machine's drivers
    "components/query/drivers/QESQLiteDatabase.cpp": 1,
    "src/data/conversion/DBOlderQuery.cpp": 1,  # after PreQEDatabase.cpp or DBDatabaseDefinitionOlder.cpp has asked
    "src/data/older/PreQEDatabase.cpp": 1,
    "src/main/PictureFetch.cpp": 3,  # two are libraries of the system
    "src/platform/pictures/OleObject.cpp": 1,
}
BY_HOST = {
    "src/ktlib/pictures/KTOleItem.cpp": 1,  # a picture to insert
    "src/lumo/CMApplication.cpp": 1,  # a report
    "src/reportdef/containers/document/RDReportDocumentOpen.cpp": 5,
    "src/reportdef/designers/editing/CRichTextEditCtrl.cpp": 1,
    "src/values/designers/CPickListFile.cpp": 2,
    "src/older/tagged/RDOldReportFile.cpp": 2,
    "src/formulas/console/program/Main.cpp": 1,
    "src/formulas/console/program/Reference.cpp": 2,
    "src/export/ExportOutputFile.cpp": 4,  # the destination of an export, as the rest
    "plugins/application/ApplicationDestination.cpp": 1,
    "plugins/destination/Program.cpp": 1,
    "plugins/html/DocumentFiles.cpp": 4,
    "plugins/xml/XmlFormat.cpp": 2,
    "plugins/odbc/OdbcTable.cpp": 1,
}
BY_MACHINE = {
    "components/map/MapLayer.cpp": 1,  # a file of the folder with maps, by its list
    "src/main/LogonText.cpp": 2,
    "src/platform/drawing/FontDirectory.cpp": 1,  # the fonts that fontconfig lists
    "src/platform/locale/Clock.cpp": 1,
    "src/platform/printing/PrintQueues.cpp": 2,
    "src/platform/printing/cups/CupsQueues.cpp": 1,
    "src/dialogs/qt/QtScreen.cpp": 2,
}
BY_ENGINE = {
    "components/query/drivers/QEODBCDriver.cpp": 1,  # with the text that QEODBCWriteConnectionText has made
    "plugins/mail/MailJob.cpp": 2,
    "plugins/rtfwriter/RtfJob.cpp": 1,
    "plugins/translator/Translator.cpp": 2,
    "src/export/ExportRouter.cpp": 1,
    "plugins/workbook/Pictures.cpp": 1,  # only a class of that name, as in the next
    "plugins/workbook/Pictures.h": 1,
    "plugins/workbook/Workbook.h": 1,  # a scratch file, as the next three
    "src/platform/printing/PrinterPages.cpp": 3,
    "src/print/records/SRTempStorage.h": 1,
    "src/older/tagged/RDOldFormatConverter.cpp": 1,
    "src/ktlib/archive/TLVDescriptor.cpp": 2,  # for those who open reports, as the next three
    "src/ktlib/archive/TLVDescriptor.h": 1,
    "src/ktlib/documents/KTOleStreamFile.cpp": 2,
    "src/ktlib/documents/KTOleStreamFile.h": 1,
    "src/main/TempFile.cpp": 1,
    "src/main/TempFile.h": 1,
    "src/platform/pictures/Tiff.cpp": 2,
    "src/platform/system/Crypto.cpp": 1,
    "src/platform/system/Library.cpp": 3,  # what findLibrary has found among the installed ones
    "src/platform/system/Library.h": 1,
    "src/platform/system/Log.cpp": 1,
    "src/platform/system/System.cpp": 1,
    "src/platform/threads/ConnectionHold.cpp": 1,
    "src/platform/threads/ServerWait.cpp": 2,
}
LISTED = BY_REPORT | BY_HOST | BY_MACHINE | BY_ENGINE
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
    found = dict.fromkeys(LISTED, 0)
    for top in ("src", "components", "plugins"):
        for path in sorted((ROOT / top).rglob("*.[ch]*")):
            name = str(path.relative_to(ROOT))
            text = COMMENT.sub("", path.read_text())
            for kind, (pattern, files) in INSTALLED.items():
                if name not in files and re.search(pattern, text):
                    faults.append(f"{name} opens a {kind} that may not come from the list of installed ones.")
            if not name.startswith(BELOW) and (places := OPENS.findall(text)):
                found[name] = len(places)
    for name, count in found.items():
        if count != LISTED.get(name, 0):
            faults.append(
                f"{name} opens something in {count} places, and {LISTED.get(name, 0)} are known. Where a report may give "
                "the name, ask plat::refuseOutside. Then correct the number in tools/check_openings.py."
            )
    print("\n".join(faults) or f"{len(found)} files open something; all names are accounted for.")
    return 1 if faults else 0


if __name__ == "__main__":
    sys.exit(main())
