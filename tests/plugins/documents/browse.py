"""browse.py VIEWER REPORT PROFILE_FOLDER: clicks through the sample report in headless Chromium."""

import json
import os
import subprocess
import sys
import time
import urllib.error
import urllib.request


class Browser:
    """Speaks the DevTools protocol over the descriptors 3 and 4 of the browser."""

    def __init__(self, profile):
        options = ["--headless", "--no-sandbox", "--disable-gpu", "--disable-background-networking",
                   "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1", "--remote-debugging-pipe",
                   "--user-data-dir=" + profile]
        self.process = subprocess.Popen(["sh", "-c", 'exec chromium "$@" 3<&0 4>&1 >/dev/null 2>&1', "sh", *options],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.count, self.received, self.session = 0, b"", {}
        target = self.call("Target.createTarget", url="about:blank")
        self.session = self.call("Target.attachToTarget", flatten=True, **target)

    def call(self, method, **params):
        self.count += 1
        message = {"id": self.count, "method": method, "params": params, **self.session}
        self.process.stdin.write(json.dumps(message).encode() + b"\0")
        self.process.stdin.flush()
        while True:
            while b"\0" not in self.received:
                self.received += os.read(self.process.stdout.fileno(), 65536) or sys.exit("the browser has ended")
            text, self.received = self.received.split(b"\0", 1)
            if (answer := json.loads(text)).get("id") == self.count:
                return answer.get("result", {})

    def wait_for(self, script):
        """Repeats a script until its value is true. It sees the documents of the two frames as `tree` and `page`."""
        script = f"(() => {{ const tree = frames[0].document, page = frames[1].document; return {script}; }})()"
        for _ in range(1200):
            answer = self.call("Runtime.evaluate", expression=script, returnByValue=True)
            if value := answer.get("result", {}).get("value"):
                return value
            time.sleep(0.05)
        shown = self.call("Runtime.evaluate", expression="frames[1].document.body.innerText")
        sys.exit(f"never true: {script}\nthe page shows: {shown}")

    def click(self, frame, text, which=""):
        link = f"[...{frame}.links].find(link => link.innerText.trim() == {json.dumps(text)}){which}"
        self.wait_for(f"({link}.click(), true)")

    def click_chart(self, across, down):
        """Clicks with the mouse, at a point that is given in fractions of the chart's size."""
        x, y = self.wait_for(f"""(() => {{
            const frame = frames[1].frameElement.getBoundingClientRect(), chart = page.querySelector('a[onclick]');
            chart.scrollIntoView();
            const box = chart.getBoundingClientRect();
            return [frame.left + box.left + box.width * {across}, frame.top + box.top + box.height * {down}]; }})()""")
        for kind in "mousePressed", "mouseReleased":
            self.call("Input.dispatchMouseEvent", type=kind, x=x, y=y, button="left", clickCount=1)

    def expect(self, shown, hidden):
        self.wait_for(f"page.readyState == 'complete' && page.body.innerText.includes({json.dumps(shown)})"
                      f" && !page.body.innerText.includes({json.dumps(hidden)})")

    def search(self, text):
        self.wait_for(f"(page.forms[0].search.value = {json.dumps(text)}, page.forms[0].requestSubmit(), true)")

    def search_by_hand(self, text):
        x, y = self.wait_for("""(() => {
            const frame = frames[1].frameElement.getBoundingClientRect(), box = page.forms[0].search;
            box.value = "";
            return [frame.left + box.getBoundingClientRect().left + 9, frame.top + box.getBoundingClientRect().top + 9];
            })()""")
        for kind in "mousePressed", "mouseReleased":
            self.call("Input.dispatchMouseEvent", type=kind, x=x, y=y, button="left", clickCount=1)
        self.call("Input.insertText", text=text)
        for kind in "keyDown", "keyUp":
            self.call("Input.dispatchKeyEvent", type=kind, key="Enter", windowsVirtualKeyCode=13, text="\r")

    def close(self):
        self.process.stdin.close()  # the browser ends with its pipe
        self.process.wait()


def browse(browser, address):
    browser.call("Page.navigate", url=address)
    browser.expect("Ames", "Bode")
    browser.wait_for("[...page.images].some(image => image.naturalWidth == 8)")

    browser.click_chart(0.3, 0.4)  # above the first bar
    browser.wait_for("page.location.search.includes('x=')")
    browser.expect("Ames", "Bode")
    browser.click_chart(0.7, 0.6)  # on the last one
    browser.expect("Whisk", "Ames")
    browser.click("page", "Whole report")
    browser.expect("Page 3 of 3", "Ames")
    browser.click("page", "First")
    browser.expect("Ames", "Bode")

    for link, shown, hidden in [("Next", "Bode", "Ames"), ("Last", "Cruz", "Bode"), ("First", "Ames", "Cruz")]:
        browser.click("page", link)
        browser.expect(shown, hidden)

    browser.search("Kettle")  # it is on the first and the last page
    browser.expect("Cruz", "Ames")
    browser.search("kettle")
    browser.expect("Ames", "Cruz")
    browser.wait_for("[...page.querySelectorAll('mark')].some(mark => mark.innerText == 'Kettle')")
    browser.search("no <b>such</b> text")
    browser.expect('does not contain "no <b>such</b> text"', "Cruz")
    browser.expect("Ames", "Cruz")

    browser.click("page", "York")
    browser.expect("Ladle", "Kettle")
    browser.click("page", "Whole report")
    browser.expect("Kettle", "Cruz")
    browser.click("page", "Inner note")
    browser.expect("Inner note", "Ames")
    browser.click("page", "Refresh")
    browser.wait_for("page.location.search.includes('refresh')")
    browser.expect("Inner note", "Ames")
    browser.click("page", "Back to the main report")
    browser.expect("Ames", "Bode")

    browser.click("tree", "Cruz", ".previousElementSibling")
    browser.click("tree", "Quito")
    browser.expect("Whisk", "Ames")
    browser.click("tree", "Quito", ".nextElementSibling")
    browser.expect("Quito", "Whisk")

    browser.call("Emulation.setDeviceMetricsOverride", width=900, height=150, deviceScaleFactor=1, mobile=False)
    browser.search_by_hand("Quito")
    browser.wait_for("page.querySelector('mark') && frames[1].scrollY > 0")


def status_of(request):
    try:
        return urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request).status
    except urllib.error.HTTPError as error:
        return error.code


def main(viewer, report, profile):
    host = subprocess.Popen([viewer, report], stdout=subprocess.PIPE, text=True)
    try:
        address = host.stdout.readline().strip()
        assert status_of(urllib.request.Request(address, headers={"Host": "example.org"})) == 403
        for query in ["page=99", "page=x", "group=7-7", "subreport=1", "x=a&y=1"]:
            assert status_of(address + "?" + query) == 400, query
        browser = Browser(profile)
        try:
            browse(browser, address)
        finally:
            browser.close()
    finally:
        host.terminate()


if __name__ == "__main__":
    main(*sys.argv[1:])
