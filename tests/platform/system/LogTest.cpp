#include "platform/system/Log.h"

#include "platform/files/File.h"
#include "platform/files/Text.h"
#include "platform/system/UserInterface.h"

#include <unistd.h>

using namespace plat;

TEST(Log, holdsNoSecretsAndNoForgedLines)
{
    struct {
        const char16_t* text;
        const char* clean;
    } const cases[] = {
        {u"DSN=sales;UID=ann;PWD=a&b =c;Port=1", "DSN=sales;UID=ann;PWD=***;Port=1"},
        {u"Database Password = \"x;\"\"y\"; Port=1", "Database Password = ***; Port=1"},
        {u"pwd={a;}}b};Port=1", "pwd=***;Port=1"},
        {u"{\"userPassword\": \"abc\", \"port\": 1}", "{\"userPassword\": ***, \"port\": 1}"},
        {u"Password:open sesame", "Password:***"},
        {u"password='never closed; Port=1", "password=***"},
        {u"password=", "password="},
        {u"Wrong password.", "Wrong password."},
        {u"get http://ann:p:w@d@host/a.png now", "get http://ann:***@host/a.png now"},
        {u"get http://host:80/a@b", "get http://host:80/a@b"},
        {u"first\r\n09:00 second", "first  09:00 second"},
    };
    for (const auto& [text, clean] : cases)
        EXPECT_EQ(toUtf8(cleanLogText(text)), clean);
}

TEST(LogFile, beginsAnewWhenSomebodyHasRemovedIt)
{
    LogFile log;
    log.setPlace(fromUtf8(testing::TempDir()), "removed", "header\n");
    const std::string path = testing::TempDir() + "removed-" + std::to_string(getpid()) + ".log";
    std::string content;
    for (const char* line : {"one\n", "two\n"}) {
        log.write(line);
        EXPECT_FALSE(readFile(fromUtf8(path), content).failed());
        EXPECT_EQ(content, std::string("header\n") + line);
        EXPECT_FALSE(removeFile(fromUtf8(path)).failed());
    }
}

TEST(UserInterface, unattendedAnswersAreThoseOfTheCaller)
{
    const MessageBox question {u"Save", u"Save changes?", Buttons::yesNoCancel, Icon::question, Answer::no};
    EXPECT_EQ(userInterface().showMessage(0, question), Answer::no);
    EXPECT_NE(userInterface().showProgress(0, ProgressWindow::Kind::printing, {}), nullptr);

    struct : UserInterface {
        Answer showMessage(WindowNumber, const MessageBox&) override { return Answer::cancel; }
    } person;
    setUserInterface(&person);
    EXPECT_EQ(userInterface().showMessage(0, {}), Answer::cancel);
    setUserInterface(nullptr);
    EXPECT_EQ(userInterface().showMessage(0, {}), Answer::ok);
}
