#include "ktlib/base/KTMessages.h"

#include "ktlib/base/KTString.h"
#include "messages/ktlib.h"

#include <filesystem>
#include <fstream>

namespace {

// A folder of texts in other languages, used for one test.
class KTMessagesTest : public testing::Test {
protected:
    KTMessagesTest()
    {
        std::filesystem::create_directory(m_folder);
        write("ktlib.de.txt",
            "# German\n"
            "14542 diskFull \"%2l von %1s: \\\"voll\\\" %% %x %1s%9s\"\n"
            "14543 damaged\n"
            "14531 fileNotFound \"Datei nicht gefunden.\"\n");
        write("ktlib.de-AT.txt", "14531 fileNotFound \"Datei ned gfunden.\"\n");
        SetMessageFolder(KTString::fromUtf8(m_folder.string()));
    }
    ~KTMessagesTest() override
    {
        SetMessageFolder({});
        SetMessageLocale(0);
        std::filesystem::remove_all(m_folder);
    }

    static KTString text(KTCode id, std::uint32_t localeId = 0)
    {
        KTString result;
        result.loadString(id, localeId);
        return result;
    }

    static constexpr std::uint32_t german = 1031;
    static constexpr std::uint32_t austrian = 3079;
    static constexpr std::uint32_t french = 1036;

private:
    void write(const char* name, const char* text) { std::ofstream(m_folder / name) << text; }

    std::filesystem::path m_folder = testing::TempDir() + "messages" + std::to_string(getpid());
};

} // namespace

TEST_F(KTMessagesTest, comeInTheLanguageAskedForElseInEnglish)
{
    EXPECT_EQ(text(codes::fileNotFound), u"File not found.");
    EXPECT_EQ(text(codes::fileNotFound, german), u"Datei nicht gefunden.");
    EXPECT_EQ(text(codes::fileNotFound, austrian), u"Datei ned gfunden.");
    EXPECT_EQ(text(codes::fileNotFound, french), u"File not found.");
    EXPECT_EQ(text(codes::endOfFile, german), u"End of file reached.");
    SetMessageLocale(german);
    EXPECT_EQ(text(codes::fileNotFound), u"Datei nicht gefunden.");
    EXPECT_FALSE(KTString().loadString(codes::pluginStartFailed)); // a code without a text
}

TEST_F(KTMessagesTest, fillInsertsInAnyOrder)
{
    KTString message;
    message.loadMessage(codes::diskFull, {u"100%1s", 4000000000}, german);
    EXPECT_EQ(message, u"4000000000 von 100%1s: \"voll\" % %x 100%1s");
}
