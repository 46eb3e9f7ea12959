/*
 * Checks exports that go to a mail program, to an application or to groupware. The fixture puts
 * its own sendmail and xdg-open first in PATH; they record what they are given, and fail while a
 * file named refuse exists. A test chooses a destination, exports, and reads the records or the
 * error. PATH belongs to the whole process, so the destructor restores it.
 */
#include "plugins/records/ItemsReport.h"

#include <csignal>
#include <sys/wait.h>

namespace {

using testing::HasSubstr;

// Puts scripts in the place of the system's programs. They write down their arguments and their input.
class Destinations : public ItemsReport {
protected:
    Destinations()
    {
        for (const char* program : {"sendmail", "xdg-open"}) {
            // The script's last command decides its exit status, so it fails if refuse exists. The
            // temporary stream closes with this statement, before anything can run the file.
            std::ofstream(folder / program)
                << "#!/bin/sh\ncd " << folder.getPath() << "\necho \"$@\" > arguments\ncat > input\ntest ! -e refuse\n";
            std::filesystem::permissions(folder / program, std::filesystem::perms::owner_all);
        }
        // The old path stays behind the folder, since the scripts need cat.
        setenv("PATH", (folder.getPath() + ":" + m_path).c_str(), 1);
    }
    ~Destinations() override { setenv("PATH", m_path.c_str(), 1); }

    void choose(VXExportDestinationType type) const { options.put(u"DestinationType", std::int32_t {type}); }
    std::string arguments() const { return contentOf(folder / "arguments"); }

private:
    const std::string m_path = std::getenv("PATH");
};

TEST_F(Destinations, mailCarriesTheDocument)
{
    // This export writes the file out, with which the Python script compares the attachment.
    exportAs(vxEFTCommaSeparatedValues);
    // The semicolon separates the addresses, while the comma within the quoted name must not.
    options.put(u"MailToList", u"a@x.org; \"B, b\" <b@x.org>");
    options.put(u"MailCcList", u"c@x.org");
    options.put(u"MailBccList", u"hidden@x.org");
    // The line break must stay part of the subject and not begin a Bcc header.
    options.put(u"MailSubject", u"Grüße\nBcc: thief@x.org");
    // A line with a single dot would end the message for sendmail, were it not for -oi.
    options.put(u"MailMessage", u"Hello\n.\nbye");
    options.put(u"DiskFileName", text(folder / "invoice 17.csv"));
    for (VXExportDestinationType type : {vxEDTEMailMAPI, vxEDTEMailVIM}) {
        choose(type);
        exportAs(vxEFTCommaSeparatedValues);
        // The two dashes end the options. Hidden recipients are passed for vxEDTEMailVIM alone,
        // and in neither case does the mail have a Bcc header.
        EXPECT_EQ(arguments(),
            "-oi -- a@x.org b@x.org c@x.org" + std::string(type == vxEDTEMailVIM ? " hidden@x.org\n" : "\n"));
        EXPECT_EQ(python(R"(import email, email.policy
mail = email.message_from_binary_file(open('input', 'rb'), policy=email.policy.default)
body, file = mail.iter_parts()
print([str(mail[name]) for name in ('To', 'Cc', 'Bcc', 'Subject')], [body.get_content()], file.get_filename(),
      file['Content-Type'], file.get_payload(decode=True) == open('out', 'rb').read()))"),
            R"(['a@x.org, b@x.org', 'c@x.org', 'None', 'Grüße\nBcc: thief@x.org'] ['Hello\n.\nbye'] invoice 17.csv )"
            R"(text/csv; charset="UTF-8" True)"
            "\n");
    }

    std::ofstream(folder / "refuse").flush();
    EXPECT_THAT(errorOfExport(vxEFTText), HasSubstr("sendmail reported a failure"));
    // Half of a surrogate pair is no character and has no form in UTF-8.
    const std::u16string half = u"a" + std::u16string(1, 0xD83D) + u"@x.org";
    for (const char16_t* address :
        {u"-C/tmp/x", u"|program", u"/etc/file", u"a@x.org\nX: y", u"\"open", half.c_str()}) {
        // The file refuse still exists, so this message shows that the address was turned down
        // rather than the mail.
        options.put(u"MailToList", address);
        EXPECT_THAT(errorOfExport(vxEFTText), HasSubstr("no mail address"));
    }
}

TEST_F(Destinations, aRefusedMailIsAFailureAlsoIfTheHostCollectsAllChildren)
{
    choose(vxEDTEMailMAPI);
    options.put(u"MailToList", u"a@x.org");
    // Collects every child that has ended, and so may take the exit status before the export asks
    // for it. With SIG_IGN the system discards the status itself.
    auto collectAll = [](int) {
        while (waitpid(-1, nullptr, WNOHANG) > 0) { }
    };
    // The plus turns the lambda into a plain function pointer, the type that SIG_IGN has.
    for (void (*handler)(int) : {SIG_IGN, +collectAll}) {
        const auto before = std::signal(SIGCHLD, handler);
        // Who collects the child first is a matter of timing, so success and failure alternate ten
        // times.
        for (int i = 0; i < 10; ++i) {
            std::filesystem::remove(folder / "refuse");
            exportAs(vxEFTText);
            std::ofstream(folder / "refuse").flush();
            EXPECT_THAT(errorOfExport(vxEFTText), HasSubstr("sendmail reported a failure"));
        }
        std::signal(SIGCHLD, before);
    }
    std::filesystem::remove(folder / "sendmail");
    setenv("PATH", folder.getPath().c_str(), 1);
    // Where the system has a sendmail in these directories, the export might find it, so the
    // failure is expected only without one.
    if (runCommand("/bin/sh -c 'PATH=/usr/sbin:/sbin command -v sendmail'").status != 0) {
        EXPECT_THAT(errorOfExport(vxEFTText), HasSubstr("sendmail could not be started"));
    }
}

TEST_F(Destinations, mailCarriesEveryFileOfAnHtmlDocument)
{
    choose(vxEDTEMailMAPI);
    options.put(u"MailToList", u"a@x.org");
    options.put(u"HTMLFileName", text(folder / "items.html"));
    options.put(u"HTMLEnableSeparatedPages", true);
    // A page for each item gives the document several files.
    details().put(u"NewPageAfter", true);
    exportAs(vxEFTHTML40);
    EXPECT_THAT(contentOf(folder / "input"),
        testing::AllOf(HasSubstr("filename=items.html"), HasSubstr("filename=items.page3.html")));
}

// Servers often leave their signals to one thread, and block them in all others.
TEST_F(Destinations, theMailProgramGetsTheSignalsThatTheHostBlocks)
{
    // A blocked signal stays blocked across fork and exec. If the script inherited that, it would
    // survive its own kill and report success.
    std::ofstream(folder / "sendmail") << "#!/bin/sh\nkill -TERM $$\n";
    choose(vxEDTEMailMAPI);
    options.put(u"MailToList", u"a@x.org");
    sigset_t blocked;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &blocked, nullptr);
    EXPECT_THAT(errorOfExport(vxEFTText), HasSubstr("sendmail reported a failure"));
    pthread_sigmask(SIG_UNBLOCK, &blocked, nullptr);
}

// It may wait for a mail server that stays silent, and need not end when it is told to.
TEST_F(Destinations, aCancelEndsTheWaitForTheMailProgram)
{
    // An ignored signal stays ignored after exec, so sleep doesn't react to TERM either and would
    // last its 30 seconds.
    std::ofstream(folder / "sendmail") << "#!/bin/sh\ntrap '' TERM\necho > " << folder / "started"
                                       << "\nexec sleep 30 > /dev/null 2>&1\n";
    choose(vxEDTEMailMAPI);
    options.put(u"MailToList", u"a@x.org");
    options.put(u"FormatType", std::int32_t {vxEFTText});
    const Ref<IReport> typed = report.as<IReport>();
    std::chrono::steady_clock::time_point cancelled;
    std::jthread watch([&] {
        // Cancels only once the script runs, so that the export is already waiting for it.
        while (!std::filesystem::exists(folder / "started"))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        cancelled = std::chrono::steady_clock::now();
        EXPECT_EQ(typed->CancelPrinting(), plat::S_OK);
    });
    EXPECT_EQ(typed->Export(false), plat::S_OK);
    // The join must come before cancelled is read, as the other thread writes it.
    watch.join();
    // 15 seconds are well below the 30 of the script, so a wait for its normal end would fail
    // here.
    EXPECT_LT(std::chrono::steady_clock::now() - cancelled, std::chrono::seconds(15));
    EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingCancelled);
}

TEST_F(Destinations, theOpenerGetsAFileThatStays)
{
    const std::string expected = exportAs(vxEFTText);
    choose(vxEDTApplication);
    exportAs(vxEFTText);
    // The script's echo adds a newline, which is cut off here.
    const std::filesystem::path opened = arguments().substr(0, arguments().size() - 1);
    ASSERT_EQ(opened.filename(), "out.txt");
    EXPECT_EQ(contentOf(opened), expected);
    std::filesystem::remove(opened);
    // A directory can be removed this way only when it is empty, so the document was alone in it.
    std::filesystem::remove(opened.parent_path());

    std::ofstream(folder / "refuse").flush();
    EXPECT_THAT(errorOfExport(vxEFTText), HasSubstr("xdg-open reported a failure"));
    // After a failure nobody will open the file, so its directory must be gone too.
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(arguments()).parent_path()));
    std::filesystem::remove(folder / "refuse");

    // A name chosen by the caller is used as it is, and its space and semicolon must reach the
    // opener unchanged.
    options.put(u"ApplicationFileName", text(folder / "a b;c.txt"));
    exportAs(vxEFTText);
    EXPECT_EQ(arguments(), folder / "a b;c.txt\n");
    EXPECT_EQ(contentOf(folder / "a b;c.txt"), expected);
}

TEST_F(Destinations, groupwareIsMissing)
{
    for (VXExportDestinationType type : {vxEDTMicrosoftExchange, vxEDTLotusDomino}) {
        choose(type);
        EXPECT_THAT(errorOfExport(vxEFTText), HasSubstr("Missing or out-of-date export DLL"));
    }
}

} // namespace
