/*
 * Checks CPickList with real files: the encodings, line ends and header lines it reads, how it
 * sorts, and that it can read what it writes. Each test works on one temporary path; load()
 * replaces the file there and returns the list read from it, and describe() joins the entries for
 * comparison.
 */
#include "platform/files/File.h"
#include "values/designers/CPickList.h"

#include <gtest/gtest.h>
#include <unistd.h>

using namespace std::string_literals;

namespace {

class PickList : public testing::Test {
protected:
    ~PickList() override { (void)plat::removeFile(path); }

    CPickList load(RDValueType type, std::string_view content)
    {
        CPickList list;
        // Has to come before loading, because entries that don't fit the type are dropped, such as
        // "nine" among numbers.
        list.valueType = type;
        (void)plat::replaceFile(path, content);
        EXPECT_EQ(list.loadFromPath(path), success);
        return list;
    }
    static std::string describe(const CPickList& list)
    {
        std::string text;
        for (const CPromptValueData& entry : list.getEntries())
            text += entry.getDisplayText().toUtf8() + "|";
        return text;
    }

    // The process id keeps test runs at the same time from sharing a file.
    const KTString path = KTString::fromUtf8(testing::TempDir() + "picklist-" + std::to_string(getpid()));
};

TEST_F(PickList, readsFiles)
{
    using enum RDValueType;
    const std::string longText(3000, 'x');
    const struct {
        RDValueType type;
        std::string content;
        std::string entries;
    } cases[] = {
        {string, "b\tfirst\r\n\r\na\tskipped\tlast\nb\tsecond", "a - last|b - second|"},
        {string, "%%%%sORT:\tAD\na\nc\nb\n", "c|b|a|"},
        {string, "b\na\n%%%%Sort\taa\r\n", "b|a|"},
        {string,
            "\xFF\xFE"
            "a\0\t\0\xAC\x20\n\0b\0"s,
            "a - €|b|"},
        {string, "\xFE\xFF\0a\0\r\0\n\x20\xAC"s, "a|€|"},
        {string, longText + "\n", longText + "|"},
        {number, "%%%%Sort\tnd\n9\nnine\n10.125\n-1\n", "10.125|9.00|-1.00|"},
        {date, "%%%%Sort\tda\nDate (2024, 10, 1)\nDate (2024, 2, 1)\n", "2/1/2024|10/1/2024|"},
    };
    for (const auto& [type, content, entries] : cases)
        EXPECT_EQ(describe(load(type, content)), entries);
}

TEST_F(PickList, sortsByDescriptionAndKeepsTheOrderOfEqualOnes)
{
    CPickList list = load(RDValueType::string, "%%%%Sort\taa\nz\tB\ny\tb\nx\tB\nw\ta\n");
    // B, b and B are equal without case, so z, y and x stay in file order.
    list.isSortedByDescription = list.ignoresCase = true;
    EXPECT_EQ(describe(list), "w - a|z - B|y - b|x - B|");
}

TEST_F(PickList, writesWhatItReads)
{
    CPickList list = load(RDValueType::string, "%%%%Sort\taa\n%%%%ShowDescOnly\t2\nb\na\tA\n");
    ASSERT_EQ(list.saveToPath(path), success);
    std::string bytes;
    (void)plat::readFile(path, bytes);
    EXPECT_EQ(describe(load(RDValueType::string, bytes)), "a - A|b|");
    // The content is ASCII in UTF-16, so without its zero bytes it can be compared as plain text.
    std::erase(bytes, '\0');
    EXPECT_EQ(bytes, "\xFF\xFE%%%%Sort\taa\r\n%%%%ShowDescOnly\t1\r\na\tA\r\nb\r\n");
    // The path is a file, so nothing can be created below it.
    EXPECT_TRUE(list.saveToPath(path + u"/below").failed());
    EXPECT_TRUE(list.loadFromPath(path + u".missing").failed());
}

} // namespace
