/*
 * Drives the logon sheet and the logon prompt through a scripted user instead of a real display.
 * Most tests fill a property bag with pages and descriptors, hand a script to the screen and run
 * the sheet until that script closes it. Requests from the sheet come back to the fixture, which
 * logs the message, lets the test prepare updates and returns them as the answer. What counts in
 * the end is what the controls show and what is left in the bag. The tests of the prompt start
 * from a connection info instead.
 */
#include "components/query/DataFile.h"
#include "data/DBDialogs.h"
#include "dialogs/TestScreen.h"
#include "dialogs/dblogon/DbLogonSheet.h"
#include "messages/ktlib.h"
#include "platform/com/SafeArray.h"
#include "query/QERoot.h"

namespace {

using UpdateType = logon::Update::Type;

class LogonSheet : public testing::Test {
protected:
    // A page is an entry of the edited bag. Its children are descriptors: the mark tells the kind
    // of page and whether it is shown, and the tab properties hold the fields. That inner bag is
    // returned, so fields go straight into it.
    QEPropertyBag& addPage(std::u16string_view name, std::u16string_view mark = logon::tab, bool isShown = true)
    {
        QEPropertyBag& descriptors = edited->set(name, {}).getChildren();
        descriptors.set(mark, isShown);
        return descriptors.set(logon::tabProperties, {}).getChildren();
    }
    // Only properties added here carry a control type and a request handler. Those set directly on
    // a page have neither descriptor.
    static QEProperty& add(QEPropertyBag& page, std::u16string_view name, plat::Variant value, logon::ControlType type)
    {
        QEProperty& property = page.set(name, std::move(value));
        property.getChildren().set(logon::uiControlType, static_cast<std::uint32_t>(type));
        property.getChildren().set(logon::requestHandler, 1U);
        return property;
    }
    // Collects one update in the answer to the next request. The update's value is returned so
    // that a caller can hang a whole page below it, as the replacePage test does.
    QEProperty& reply(std::u16string_view target, UpdateType type, plat::Variant value = true)
    {
        QEPropertyBag& item = answer->set(target, {}).getChildren();
        item.set(logon::updateMessageType, static_cast<std::uint32_t>(type));
        return item.set(logon::updateToValue, std::move(value));
    }
    void run(TestScreen::Script script)
    {
        // The sheet is the first dialog to appear, so its script goes before those already queued
        // for dialogs that it opens itself.
        screen.scripts.push_front(std::move(script));
        auto handle = [this](std::uint32_t, std::u16string_view message) {
            messages.emplace_back(message);
            // This must run before the exchange: updates made in onRequest belong to the request
            // being answered. The exchange leaves an empty bag, so no update is sent twice.
            onRequest();
            return std::exchange(answer, plat::makeObject<QEPropertyBag>());
        };
        DbLogonSheet(screen, *edited, handle, sharedFolder).run();
    }
    static std::u16string pageOf(const User& user) { return user.all(KTControl::Kind::heading)[0]->text; }

    TestScreen screen;
    const QERef<QEPropertyBag> edited = plat::makeObject<QEPropertyBag>();
    QERef<QEPropertyBag> answer = plat::makeObject<QEPropertyBag>();
    std::function<void()> onRequest = [] {};
    std::vector<std::u16string> messages;
    std::u16string sharedFolder;
};

TEST_F(LogonSheet, descriptorsDecideControlsLabelsAndFocus)
{
    QEPropertyBag& page = addPage(u"Main");
    // Server comes first but is read-only, so the focus is expected on Service.
    page.set(u"Server", u"alpha", qe::readOnlyProperty);
    page.set(u"Service", u"");
    page.set(u"Trusted", true).setLocalizedName(u"Доверие");
    add(page, u"Unseen", u"", logon::ControlType {2});
    QEProperty& list = add(page, u"Kind", u"B", logon::ControlType::listBox);
    // Of the four values, two are expected in the list: 7 is no string, and BETA differs from beta
    // only in case. The rest is sorted, and the value "B" selects beta.
    list.getChildren()
        .set(logon::listValues, plat::SafeArray(std::vector<plat::Variant> {u"beta", 7, u"Alpha", u"BETA"}))
        .setType(QEType::string);
    add(page, u"File", u"", logon::ControlType::fileBrowse);
    // The folder goes in and comes out: the file chooser starts in /old/, and afterwards the
    // folder of the chosen file, /new/, is stored here. The last check compares both at once as
    // "/old//new/".
    sharedFolder = u"/old/";
    screen.chosenPath = u"/new/a.db";
    run([](const User& user) {
        EXPECT_EQ(user[u"Service:"].label, u"S&ervice:");
        EXPECT_EQ(user.dialog.nextFocus, &user[u"Service:"]);
        EXPECT_TRUE(user[u"Server:"].isReadOnly);
        EXPECT_TRUE(user[u"Доверие(T):"].isChecked);
        EXPECT_THROW(user[u"Unseen:"], std::runtime_error);
        EXPECT_EQ(itemsOf(user[u"Kind:"]), "Alpha beta*");
        EXPECT_FALSE(user[u"< Back"].isEnabled || user[u"Next >"].isEnabled);
        user.click(u"...");
        user.click(u"Finish");
    });
    EXPECT_EQ(page.getText(u"File"), u"/new/a.db");
    EXPECT_EQ(screen.startPath + sharedFolder, u"/old//new/");
}

TEST_F(LogonSheet, updatesShowPagesInTheirOrder)
{
    QEPropertyBag& first = addPage(u"First");
    addPage(u"Second", logon::tab, false);
    addPage(u"Third");
    addPage(u"More", logon::advanceTab);
    add(first, u"Go", u"", logon::ControlType::pushButton);
    first.set(u"User", u"");
    run([&](const User& user) {
        user.type(u"User:", u"ann");
        // The typed text must be in the bag before the request goes out, since a handler reads it
        // there.
        onRequest = [&] { EXPECT_EQ(first.getText(u"User"), u"ann"); };
        // The target is found whatever its case: the page is called "Second".
        reply(u"SECOND", UpdateType::show);
        reply(u"User", UpdateType::enable, false);
        plat::VariantBool one;
        // A true VariantBool is -1. The 1 is expected to count as false, so Third gets hidden.
        one.value = 1;
        reply(u"Third", UpdateType::show, one);
        user.click(u"Go");
        EXPECT_FALSE(user[u"User:"].isEnabled);
        std::u16string pages;
        // The loop stops on the last page, where Next is disabled, so that page's name is added
        // after it.
        for (; user[u"Next >"].isEnabled; user.click(u"Next >"))
            pages += pageOf(user) + u" ";
        EXPECT_EQ(pages + pageOf(user), u"First Second More");
        user.click(u"Finish");
    });
    EXPECT_TRUE(edited->find(u"Second")->getChildren().getFlag(logon::tab));
    EXPECT_FALSE(edited->find(u"Third")->getChildren().getFlag(logon::tab));
}

TEST_F(LogonSheet, handlersThatAnswerThemselvesComeToAnEnd)
{
    QEPropertyBag& page = addPage(u"Main");
    add(page, u"Flag", false, logon::ControlType::checkBox);
    run([&](const User& user) {
        EXPECT_EQ(std::exchange(messages, {}).size(), 1U); // the page has reported its state
        // The answer changes the very control that was clicked. This must not count as another
        // click, so one message is expected.
        onRequest = [&] { reply(u"Flag", UpdateType::value, true); };
        user.click(u"Flag:");
        EXPECT_EQ(messages, std::vector<std::u16string> {u"UI_Message_ButtonClick"});
        // Each answer turns the flag over again. If an update led to a new request, this click
        // would never return.
        onRequest = [&] { reply(u"Flag", UpdateType::value, !page.getFlag(u"Flag")); };
        user.click(u"Flag:");
        // The page loses its controls while the click on one of them is still being handled.
        onRequest = [&] { reply(u"Main", UpdateType::forgetPage); };
        user.click(u"Flag:");
        EXPECT_TRUE(user.all(KTControl::Kind::checkBox).empty());
        user.click(u"Cancel");
    });
}

TEST_F(LogonSheet, aPageWithAHandlerIsMadeAnewAndKeepsItsSecret)
{
    addPage(u"Plain");
    addPage(u"Asked");
    edited->find(u"Asked")->getChildren().set(logon::requestHandler, 5U);
    // Pages count from zero, so the sheet opens on Asked.
    edited->set(logon::activePage, 1U);
    // Each replacement page gets this same property object, so what is typed on one page is there
    // for the next.
    const auto password = plat::makeObject<QEProperty>(u"Password", u"old", qe::secretProperty);
    onRequest = [&] {
        reply(u"Asked", UpdateType::replacePage)
            .getChildren()
            .set(logon::tabProperties, {})
            .getChildren()
            .add(password);
    };
    run([&](const User& user) {
        EXPECT_EQ(user[u"Password:"].text, u"");
        user.click(u"< Back");
        // The field showed an empty text for the secret. Leaving it untouched must not store that
        // empty text over "old".
        EXPECT_EQ(password->getText(), u"old");
        user.click(u"Next >");
        user.type(u"Password:", u"new");
        user.click(u"< Back");
        user.click(u"Next >");
        user.click(u"Finish");
    });
    EXPECT_EQ(password->getText(), u"new");
    // Asked is shown three times, at the start and after each Next, and each time sends one
    // request with an empty message.
    EXPECT_EQ(messages, std::vector<std::u16string>(3));
}

TEST_F(LogonSheet, theAdvancedPageKeepsTypesAndHidesSecrets)
{
    QEPropertyBag& page = addPage(u"More", logon::advanceTab);
    page.set(u"Port", 5432);
    page.set(u"Key", u"secret", qe::secretProperty);
    page.set(u"Old", u"x");
    // A null name leaves the Property field alone, for editing a value. An empty name is typed in,
    // and no property may come of it.
    auto enter = [](const char16_t* name, const char16_t* value) {
        return [=](const User& user) {
            if (name)
                user.type(u"Property", name);
            user.type(u"Value", value);
            user.click(u"OK");
        };
    };
    // In order: Port becomes 6000, "many" is refused because Port is a number, Mode is added, and
    // the nameless property is dropped.
    screen.scripts = {enter(nullptr, u"6000"), enter(nullptr, u"many"), enter(u"Mode", u"fast"), enter(u"", u"lost")};
    run([](const User& user) {
        KTControl& table = *user.all(KTControl::Kind::table)[0];
        user.click(u"Edit Value ...");
        user.dialog.notify(table, KTControl::Event::doubleClicked);
        user.click(u"Add Property ...");
        user.click(u"Add Property ...");
        // The rows are Port, Key, Old and Mode, so row 2 is Old.
        user.dialog.select(table, 2);
        user.click(u"Remove Property");
        EXPECT_EQ(itemsOf(table), "Port 6000 Key ******** Mode fast");
        user.click(u"Finish");
    });
    EXPECT_EQ(page.find(u"Port")->getValue().getType(), plat::vt::i4);
}

TEST(LogOnWithPrompt, asksUntilTheLogonSucceeds)
{
    const DataFile data("create table t (n integer)");
    const auto root = plat::makeObject<QERoot>();
    const DBConnectionInfo connection(root->makeConnectionInfo());
    connection.setDllName(u"sqlite");
    connection.setAttributeValue(db::databaseName, u"/no/such.db");
    // No screen exists yet, so there is nobody to ask.
    EXPECT_EQ(logOnWithPrompt(connection, nullptr).code(), codes::notImplemented);

    TestScreen screen;
    auto enter = [](std::u16string path, const char16_t* button) {
        return [=](const User& user) {
            user.dialog.type(*user.all(KTControl::Kind::edit)[0], path);
            user.click(button);
        };
    };
    screen.scripts = {enter(u"/dropped.db", u"Cancel")};
    EXPECT_EQ(logOnWithPrompt(connection, nullptr).code(), codes::userCancelled);
    // A cancelled dialog leaves the connection's location as it was.
    EXPECT_EQ(connection.getLocation(), u"/no/such.db");

    // The first path fails to log on, so the dialog comes a second time and takes the next script.
    screen.scripts = {enter(u"/no/other.db", u"Finish"), enter(KTString::fromUtf8(data.getPath()).string(), u"Finish")};
    EXPECT_TRUE(logOnWithPrompt(connection, nullptr).take());
    EXPECT_TRUE(connection.isConnected());
    EXPECT_EQ(connection.getLogonProperties().getCount(), 1U); // without the descriptors
    // Once connected, no dialog may appear: with no script left, the screen would report it as a
    // failure.
    EXPECT_FALSE(logOnWithPrompt(connection, nullptr).take());
}

TEST(LogOnWithPrompt, theOdbcPageKeepsThePassword)
{
    const auto root = plat::makeObject<QERoot>();
    const DBConnectionInfo connection(root->makeConnectionInfo());
    connection.setDllName(u"odbc");
    connection.setAttributeValue(db::password, u"kept");
    TestScreen screen;
    screen.scripts = {[](const User& user) {
        KTControl& sources = *user.all(KTControl::Kind::comboBox)[0];
        user.dialog.type(sources, u"no such source");
        // A false entry shows whether dropping the list down really fills it anew.
        sources.items = {u"stale"};
        user.dialog.notify(sources, KTControl::Event::droppedDown);
        EXPECT_THAT(sources.items, testing::Not(testing::Contains(u"stale")));
        user.click(u"Finish");
    }};
    std::u16string folder;
    EXPECT_EQ(screen.dialogs.editLogonProperties(0, connection.getConnection(), folder), plat::LogonAnswer::done);
    EXPECT_EQ(connection.getLocation(), u"no such source");
    // The user never touched the password, so the sheet must hand it back unchanged.
    EXPECT_EQ(connection.getAttributeValue(db::password), u"kept");
}

} // namespace
