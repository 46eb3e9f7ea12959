// Drives each dialog once on a display of its own. DIALOG_PICTURES=folder saves their pictures.

#include "Precompiled.h" // that of the tests

#include "dialogs/dblogon/DbLogonDescriptors.h"
#include "dialogs/ui/DialogUserInterface.h"
#include "lumo/Host.h"
#include "platform/printing/TestQueues.h"
#include "query/QEConnectionInfo.h"
#include "query/QERoot.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QScreen>
#include <QTimer>
#include <QTreeWidget>
#include <QtTest/qtest_widgets.h>
#include <thread>

namespace {

// Shares one X server among the tests of the suite. A test queues its script with drive and then
// makes the call that shows the dialog and blocks until the script has closed it.
class QtDialogs : public HostTest {
protected:
    // The server ends when its last client has gone, which is when this program has ended.
    static void SetUpTestSuite()
    {
        // With this variable set, Qt could choose Wayland and ignore DISPLAY.
        unsetenv("WAYLAND_DISPLAY");
        // A display without a server comes first, to see that the failure is noticed and not
        // remembered: the same call must succeed once DISPLAY names a real one.
        setenv("DISPLAY", ":4711", 1);
        ASSERT_FALSE(DialogUserInterface::onDisplay().isAttended()) << "a display that doesn't answer";

        // The server picks a free display and writes its number to the pipe once it is ready, so
        // reading the number also waits for the start. The pipe isn't closed here, because pclose
        // would wait for the server to end.
        FILE* server = popen("exec Xvfb -displayfd 1 -terminate 3 -screen 0 1280x1024x24 2>/dev/null", "r");
        int number = 0;
        ASSERT_EQ(std::fscanf(server, "%d", &number), 1);
        setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
        ASSERT_TRUE(DialogUserInterface::onDisplay().isAttended());
    }

    static void savePicture(QWidget& window, const QString& name)
    {
        // The picture is taken from the screen, so the window must have been drawn there first.
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&window));
        if (const QString folder = qEnvironmentVariable("DIALOG_PICTURES"); !folder.isEmpty()) {
            QTest::qWait(300);
            window.screen()->grabWindow(window.winId()).save(folder + "/" + name + ".png");
        }
    }

    // Runs the script on the next window that opens.
    static void drive(const QString& name, std::function<void(QWidget&)> script)
    {
        // The timer fires in the event loop of the dialog that opens next. So drive has to come
        // before the call that shows the dialog, also inside a script that opens a second one.
        QTimer::singleShot(0, [=] {
            QWidget& window = *QApplication::activeModalWidget();
            savePicture(window, name);
            script(window);
        });
    }

    // Presses keys until the page of questions has the text as its "title" or its "selectedText". A page needs as long
    // as the machine takes, so only the time-out of the whole test ends this.
    static void waitForPage(const QWidget& window, const char* property, const QString& text, auto pressKeys)
    {
        const QList<QWidget*> widgets = window.findChildren<QWidget*>();
        // The view is found by the name of its class, so the test needs no header of the web
        // engine.
        const auto view =
            std::ranges::find_if(widgets, [](auto* widget) { return widget->inherits("QWebEngineView"); });
        ASSERT_NE(view, widgets.end());
        // The keys are pressed at least once, and again after each second in which the text hasn't
        // come.
        do
            pressKeys();
        while (!QTest::qWaitFor([&] { return (*view)->property(property) == text; }, 1000));
    }

    template <typename Widget>
    static Widget* nth(QWidget& window, int index = 0)
    {
        // Widgets on hidden pages don't count, so the index follows what the user sees. Past the
        // end, the result is null.
        QList<Widget*> widgets = window.findChildren<Widget*>();
        widgets.removeIf([](const Widget* widget) { return !widget->isVisible(); });
        return widgets.value(index);
    }

    static void press(QWidget& window, const QString& text)
    {
        const auto findButton = [&] {
            const QList<QAbstractButton*> buttons = window.findChildren<QAbstractButton*>();
            const auto found = std::ranges::find_if(buttons, [&](const QAbstractButton* button) {
                return button->isVisible() && button->text().remove('&') == text;
            });
            return found == buttons.end() ? nullptr : *found;
        };
        QAbstractButton* button = nullptr; // it may take some time to appear
        ASSERT_TRUE(QTest::qWaitFor([&] { return (button = findButton()) != nullptr; })) << text.toStdString();
        // Clicks near the left edge, because a check box or radio button may be wider than its
        // mark and text and ignores clicks beyond them.
        QTest::mouseClick(button, Qt::LeftButton, {}, {8, button->height() / 2});
    }

    DialogUserInterface& dialogs = DialogUserInterface::onDisplay();
    plat::TestQueues queues;
};

TEST_F(QtDialogs, message)
{
    drive("message", [this](QWidget& window) {
        EXPECT_TRUE(dialogs.isWindow(window.winId()));
        // Escape is expected to answer a yes-no question with no.
        QTest::keyClick(&window, Qt::Key_Escape);
    });
    EXPECT_EQ(
        dialogs.showMessage(0,
            {u"Sales", u"The table <b>orders</b> of R&D has changed. Shall the report be adapted to its new columns?",
                plat::Buttons::yesNo, plat::Icon::question}),
        plat::Answer::no);
    EXPECT_FALSE(dialogs.isWindow(12345));
    // Widgets belong to the thread of the application, so on another thread nobody can be asked.
    std::thread([this] { EXPECT_FALSE(dialogs.isAttended()); }).join();
}

TEST_F(QtDialogs, exportAndOptions)
{
    plat::ExportChoice chosen {.formats = {{u"HTML 4.0", u"The pages as documents for web browsers."}, {u"XML"}},
        .destinations = {{u"Disk file"}}};
    drive("export", [](QWidget& window) {
        // Moves from HTML, format 0, to XML, format 1.
        QTest::keyClick(nth<QComboBox>(window), Qt::Key_Down);
        QTest::keyClick(&window, Qt::Key_Return);
    });
    ASSERT_TRUE(dialogs.chooseExport(0, chosen));
    EXPECT_EQ(chosen.format, 1U);

    using enum plat::OptionForm::Field::Kind;
    plat::OptionForm form {u"Options",
        {{fileToSave, u"&File name"}, {flag, u"&Only a range of pages"}, {longText, u"&Message", 0, u"Hello"}}};
    drive("options", [](QWidget& window) {
        // Queued before the press on "...", which blocks until the file chooser is closed.
        drive("file", [](QWidget& chooser) {
            while (chooser.isVisible()) { // The first click may only close the list of suggestions.
                nth<QLineEdit>(chooser)->setText("/no-such-file.pdf");
                press(chooser, "Save");
            }
        });
        press(window, "...");
        press(window, "Only a range of pages");
        press(window, "OK");
    });
    ASSERT_TRUE(dialogs.editOptions(0, form));
    EXPECT_EQ(form.fields[0].text, u"/no-such-file.pdf");
    EXPECT_EQ(form.fields[1].number, 1U);
}

TEST_F(QtDialogs, printAndPageSetup)
{
    plat::PrintChoice choice {.printer = {u"Office"}};
    drive("print", [](QWidget& window) {
        // The text "2-5" must come back as one range whose last page is 5.
        QTest::keyClicks(nth<QLineEdit>(window), "2-5");
        press(window, "Print");
    });
    ASSERT_TRUE(dialogs.choosePrint(0, choice));
    EXPECT_EQ(choice.pages.at(0).last, 5U);

    plat::PageSetup setup {.printer = {u"Office"}, .left = 1440, .top = 720, .right = 720, .bottom = 1440};
    drive("page-setup", [](QWidget& window) {
        press(window, "Landscape");
        press(window, "OK");
    });
    ASSERT_TRUE(dialogs.choosePageSetup(0, setup));
    // The setup names no paper size, so only the relation of width to height is checked.
    EXPECT_GT(setup.paperWidth, setup.paperHeight);
}

TEST_F(QtDialogs, mapFields)
{
    // The pair {0, 0} maps id to id beforehand.
    plat::FieldMapping mapping {u"orders", u"shop.db", u"orders", {u"id", u"amount"}, {u"id", u"total", u"tax"}, true,
        [](auto...) { return true; }, {{0, 0}}};
    drive("map-fields", [](QWidget& window) {
        QTreeWidget& tree = *nth<QTreeWidget>(window, 1);
        // The report's field id is already mapped and no longer offered. That leaves total and
        // tax, so child 1 is tax.
        const QRect tax = tree.visualItemRect(tree.topLevelItem(0)->child(0)->child(1));
        // A tree gets its mouse events through the viewport, and the item's rectangle is in the
        // viewport's coordinates.
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tax.center());
        press(window, "Map");
        press(window, "OK");
    });
    ASSERT_TRUE(dialogs.mapFields(0, mapping));
    // The new pair joins field 1, amount, with field 2 of the full list, tax, although tax was
    // only the second one on show.
    EXPECT_EQ(mapping.pairs.back(), (std::pair<std::size_t, std::size_t>(1, 2)));
}

TEST_F(QtDialogs, cubeConnection)
{
    plat::CubeConnection connection {.dataSource = u"shop.db", .showHelp = [] {}};
    drive("cube", [](QWidget& window) {
        // The fifth visible line edit is the one for the description file.
        QTest::keyClicks(nth<QLineEdit>(window, 4), "sales.cube");
        press(window, "OK");
    });
    ASSERT_TRUE(dialogs.editCubeConnection(0, connection));
    EXPECT_EQ(connection.descriptionFile, u"sales.cube");
}

TEST_F(QtDialogs, logon)
{
    const QERef<QEConnectionInfo> connection = plat::makeObject<QERoot>()->makeConnectionInfo();
    connection->setDriverName(u"odbc");
    // Puts an advanced page of its own beside the driver's page, with a number that can be edited.
    QEProperty& more = connection->getLogonProperties().set(u"Advanced", {});
    more.getChildren().set(logon::advanceTab, true);
    more.getChildren().set(logon::tabProperties, {}).getChildren().set(u"Port", 5432);
    drive("logon-advanced", [](QWidget& window) {
        drive("logon-value", [](QWidget& value) { press(value, "Cancel"); });
        press(window, "Edit Value ...");
        // Goes to and fro between the pages. Deferred deletions are carried out after each step,
        // so a page that still used widgets of the one before would fail here.
        for (const char* button : {"Next >", "< Back", "Next >"}) {
            press(window, button);
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        // The page is expected to open with the focus on the server, so the keys go there without
        // a click.
        QTest::keyClicks(window.focusWidget(), "shop");
        QTest::keyClicks(nth<QLineEdit>(window, 3), "secret");
        savePicture(window, "logon");
        press(window, "Finish");
    });
    std::u16string folder;
    ASSERT_EQ(dialogs.editLogonProperties(0, *connection, folder), plat::LogonAnswer::done);
    EXPECT_EQ(connection->getLogon().server + connection->getLogon().password, u"shopsecret");
}

TEST_F(QtDialogs, progress)
{
    using Progress = plat::ProgressWindow;
    for (const Progress::Kind kind : {Progress::Kind::exporting, Progress::Kind::printing}) {
        int cancels = 0;
        const auto box = dialogs.showProgress(0, kind, [&] { ++cancels; });
        box->setText(Progress::Line::current, u"120");
        box->setText(Progress::Line::total, u"480");
        box->setText(Progress::Line::percent, u"25");
        // The window doesn't show at once. Setting the text again and again keeps it going until
        // it has appeared.
        while (!QApplication::activeModalWidget())
            box->setText(Progress::Line::status, u"Reading Records");
        QWidget& window = *QApplication::activeModalWidget();
        savePicture(window, kind == Progress::Kind::exporting ? "exporting" : "printing");
        nth<QAbstractButton>(window)->click();
        // Closing the window counts as a second cancel but must not hide it: it stays until the
        // box is destroyed.
        window.close();
        EXPECT_EQ(cancels, 2);
        EXPECT_TRUE(window.isVisible());
    }
}

TEST_F(QtDialogs, promptPagesSubmitUntilTheEngineIsContent)
{
    const std::u16string functions = u"<script>function send(v) { window.external.submit('handle', v); }"
                                     u"function leave() { send('cancel'); }</script>";
    // Three million letters, each two bytes in UTF-8, show whether a large value arrives whole.
    const std::u16string longText(3'000'000, u'ä');
    std::vector<std::u16string> values;
    plat::Prompt prompt {u"Enter Values", {functions + u"<body onload=\"send('" + longText + u"')\">"}};
    prompt.submit = [&](const plat::PromptFields& fields) -> std::optional<plat::PromptPage> {
        values.push_back(fields.at(1).second);
        // The first value is the long text, sent while its page loads. The page returned here
        // sends "shown" as soon as it loads, which brings the second call.
        if (values.size() == 1)
            return plat::PromptPage {
                functions + u"<body onload=\"send('shown')\"><h1>Region</h1><input>", u"", u"leave"};
        if (values.size() == 2) {
            // Queued only now, because the script has to meet the third page. Escape there calls
            // the page's function leave, which sends "cancel" as the third value.
            drive("prompt", [](QWidget& window) {
                waitForPage(window, "title", "Loaded", [] {});
                savePicture(window, "prompt");
                QTest::keyClick(window.focusWidget(), Qt::Key_Escape);
            });
            return plat::PromptPage {
                functions + u"<body onload=\"document.title = 'Loaded'\"><h1>Region</h1><input value=Süd>", u"",
                u"leave"};
        }
        // No further page means that the prompt is answered, so the window closes.
        return std::nullopt;
    };
    EXPECT_TRUE(dialogs.answerPrompts(0, prompt));
    ASSERT_EQ(values.size(), 3U);
    // Compared outside EXPECT_EQ, which would print millions of letters on a failure.
    EXPECT_TRUE(values[0] == longText);
    EXPECT_EQ(values[2], u"cancel");
}

TEST_F(QtDialogs, aReportAsksForItsParameter)
{
    addOrders();
    const Late least = report(u"ParameterFields")(u"Add", u"Least", std::int32_t {vxNumberField});
    least.put(u"Prompt", u"The smallest amount");
    // Both halves must hold: the 99 typed below satisfies the second, so the amount decides which
    // records count.
    report.put(u"RecordSelectionFormula", u"{orders.amount} >= 40 and {?Least} >= 9");

    drive("parameters", [](QWidget& window) {
        // The text is selected, replaced and selected again, because only a selected text shows up
        // in "selectedText".
        waitForPage(window, "selectedText", "99", [&] { // keys are lost until the page's script has chosen the field
            QTest::keyClick(window.focusWidget(), Qt::Key_A, Qt::ControlModifier);
            QTest::keyClicks(window.focusWidget(), "99");
            QTest::keyClick(window.focusWidget(), Qt::Key_A, Qt::ControlModifier);
        });
        savePicture(window, "parameters");
        QTest::keyClick(window.focusWidget(), Qt::Key_Return);
    });
    // Counting the records makes the report ask for its parameter, so the script had to be queued
    // before.
    EXPECT_EQ(countRecords(), 2);
}

} // namespace
