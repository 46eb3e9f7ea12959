// Texts without a limit, such as notes and contracts, are printed to their last word.
#include "data/ServerShop.h"
#include "lumo/Host.h"

class LongTexts : public HostTest {
protected:
    // As many words as fill three times what a formula can hold.
    static std::string makeWords()
    {
        std::string words;
        for (int number = 10000; number < 43000; ++number)
            words += std::to_string(number) + " ";
        return words.substr(0, words.size() - 1);
    }
    void showNotes()
    {
        const Late note = addField(u"{notes.note}");
        note.put(u"Width", 10000);
        note.put(u"CanGrow", true);
    }

    const std::string words = makeWords();
};

TEST_F(LongTexts, arriveWholeFromEachDatabase)
{
    for (const char* type : {"text", "clob"}) {
        data.run((std::string("drop table if exists notes; create table notes (note ") + type
            + "); insert into notes values ('" + words + "')")
                     .c_str());
        report = application(u"NewReport");
        addTable(u"notes");
        showNotes();
        EXPECT_TRUE(print() == words) << type;
        reopen();
        EXPECT_TRUE(print() == words) << type;
    }
    for (const auto& [server, type] : {std::pair(getServerShop(), "text"), {getMariaDbShop(), "longtext"}}) {
        runOn(server, {"drop table if exists notes"});
        runOn(server, {(std::string("create table notes (note ") + type + ")").c_str()});
        runOn(server, {("insert into notes values ('" + words + "')").c_str()});
        report = application(u"NewReport");
        report(u"Database")(u"AddOLEDBSource", (KTString(u"Provider=MSDASQL.1;") + server).view(), u"notes");
        showNotes();
        EXPECT_TRUE(print() == words) << type;
    }
}

TEST_F(LongTexts, areWholeInFormulas)
{
    data.run(("create table notes (note text); insert into notes values ('" + words + "')").c_str());
    addTable(u"notes");
    report(u"FormulaFields")(u"Add", u"end", u"Right({notes.note}, 11)");
    addField(u"{@end}");
    EXPECT_EQ(print(), "42998 42999");
}
