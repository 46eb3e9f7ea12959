"""Shows documents as their receivers see them: as the PDF that LibreOffice or Chromium makes of them."""

import base64
import pathlib
import shutil
import subprocess
import time


def find_office_kinds():
    """LibreOffice can be installed without the part for texts or for worksheets, each of which is a library."""
    program = shutil.which("soffice")
    folder = pathlib.Path(program or "").resolve().parent
    parts = {"rtf": "libswlo.so", "doc": "libswlo.so", "xls": "libsclo.so"}
    return [kind for kind in parts if program and (folder / parts[kind]).exists()]


def show_in_office(files, folder):
    """Takes all files at once, so their names must differ."""
    subprocess.run(["soffice", f"-env:UserInstallation=file://{folder}/profile", "--headless", "--convert-to", "pdf",
                    "--outdir", folder, *files], check=True, capture_output=True)


def show_in_browser(browser, html, shown):
    browser.call("Page.navigate", url=html.as_uri())
    for _ in range(600):
        state = browser.call("Runtime.evaluate", expression="document.readyState + location.protocol")
        if state["result"]["value"] == "completefile:":
            break
        time.sleep(0.05)
    shown.write_bytes(base64.b64decode(browser.call("Page.printToPDF", preferCSSPageSize=True)["data"]))
