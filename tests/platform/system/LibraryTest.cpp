#include "platform/system/Library.h"

#include "platform/files/FileError.h"
#include "platform/files/NoMoreFiles.h"
#include "platform/system/Resources.h"
#include "platform/system/System.h"

using namespace plat;

TEST(Library, storedNamesFindTheirFileAndNothingElse)
{
    const std::u16string folders[] = {u"/no/such/folder", PLUGIN_FOLDER};
    const std::u16string plugin = std::u16string(PLUGIN_FOLDER) + u"/vxdb_sample.so";
    struct {
        const char16_t* storedName;
        std::u16string path;
    } const cases[] = {
        {u"vxdb_sample.dll", plugin},
        {u"VXDB_Sample.DLL", plugin},
        {u"vxdb_sample", plugin},
        {u"C:\\Program Files\\Common\\vxdb_sample.dll", plugin},
        {u"vxdb_other.dll", u""},
        {u"vxdb_*.dll", u""}, // a pattern names no library
        {u"", u""},
        {u"..", u""},
    };
    for (const auto& [storedName, path] : cases)
        EXPECT_EQ(findLibrary(storedName, folders), path) << testing::PrintToString(storedName);

    // However a report names it, only the folders are searched.
    const std::u16string elsewhere[] = {u"/usr/lib"};
    EXPECT_EQ(findLibrary(plugin, elsewhere), u"");
    EXPECT_EQ(findLibrary(u"../../" + plugin, elsewhere), u"");

    EXPECT_EQ(findLibraries(u"VXDB_*.dll", folders), std::vector {plugin});
    EXPECT_TRUE(findLibraries(u"eqf*.dll", folders).empty());
    EXPECT_THROW(throw FileException(), FileException); // A sanitizer needs a file for its first check of a type.
    const NoMoreFiles limit;
    EXPECT_THROW(findLibraries(u"VXDB_*.dll", folders), FileException); // An empty list would be kept.
}

TEST(Library, givesItsFunctionsWhileItIsLoaded)
{
    Library library;
    EXPECT_FALSE(library.load(u"vxdb_sample.so")); // no folder
    EXPECT_EQ(library.symbol("answer"), nullptr);
    ASSERT_TRUE(library.load(std::u16string(PLUGIN_FOLDER) + u"/vxdb_sample.so"));
    auto answer = reinterpret_cast<int (*)()>(library.symbol("answer"));
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer(), 42);
    EXPECT_EQ(library.symbol("question"), nullptr);
}

TEST(Resources, areFoundByName)
{
    const std::string_view pngMark("\x89PNG\r\n\x1a\n");
    auto plus = findResource("16936.png");
    ASSERT_GT(plus.size(), pngMark.size());
    EXPECT_EQ(std::memcmp(plus.data(), pngMark.data(), pngMark.size()), 0);
    EXPECT_NE(plus.data(), findResource("16937.png").data());
    EXPECT_TRUE(findResource("1").empty());
}

TEST(System, knowsItsPlace)
{
    EXPECT_TRUE(modulePath().ends_with(u"/test-platform-system")) << testing::PrintToString(modulePath());
    EXPECT_EQ(modulePath(), moduleFolder() + u"test-platform-system");
}
