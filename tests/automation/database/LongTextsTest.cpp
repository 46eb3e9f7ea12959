// Texts without a limit, such as notes and contracts, are printed to their last word.
#include "data/ServerShop.h"
#include "lumo/Host.h"

// The tests share one long text of ascending numbers, so a part that is lost or repeated changes
// the result. The same words are stored in different databases and compared with what the report
// prints.
class LongTexts : public HostTest {
protected:
    // As many words as fill three times what a formula can hold.
    static std::string makeWords()
    {
        // The loop gives 33000 words of five digits and a blank, 198000 characters in all. The
        // last blank is cut off, because the text is compared with the words of the page.
        std::string words;
        for (int number = 10000; number < 43000; ++number)
            words += std::to_string(number) + " ";
        return words.substr(0, words.size() - 1);
    }
    void showNotes()
    {
        const Late note = addField(u"{notes.note}");
        note.put(u"Width", 10000);
        // The text is far too long for the height of one field, so the field must be allowed to
        // grow.
        note.put(u"CanGrow", true);
    }

    const std::string words = makeWords();
};

TEST_F(LongTexts, arriveWholeFromEachDatabase)
{
    for (const char* type : {"text", "clob"}) {
        // The drop lets the second round create the table again with the other type.
        data.run((std::string("drop table if exists notes; create table notes (note ") + type
            + "); insert into notes values ('" + words + "')")
                     .c_str());
        report = application(u"NewReport");
        addTable(u"notes");
        showNotes();
        // The comparison is wrapped in EXPECT_TRUE, so a failure names the type and doesn't print
        // two texts of 197999 characters.
        EXPECT_TRUE(print() == words) << type;
        reopen();
        EXPECT_TRUE(print() == words) << type;
    }
    for (const auto& [server, type] : {std::pair(getServerShop(), "text"), {getMariaDbShop(), "longtext"}}) {
        runOn(server, {"drop table if exists notes"});
        runOn(server, {(std::string("create table notes (note ") + type + ")").c_str()});
        // The joined string is a temporary that lives until the end of the statement, so its
        // pointer is good for the duration of the call.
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
    // Eleven characters are the last two words and the blank between them. A text cut off before
    // the formula sees it would end in smaller numbers.
    report(u"FormulaFields")(u"Add", u"end", u"Right({notes.note}, 11)");
    addField(u"{@end}");
    EXPECT_EQ(print(), "42998 42999");
}

// SQLite takes longer texts than a column declares. Servers count characters, and each of these takes two units.
TEST_F(LongTexts, areWholeInShortColumns)
{
    // With the x that follows, the text has 150 characters, which just fills varchar(150), but 149
    // * 2 + 1 = 299 units.
    std::string flames;
    for (int number = 0; number < 149; ++number)
        flames += "\U0001F525";
    const std::string insert = "insert into marks values ('\U0001F525', '" + flames + "x'), ('\U0001F526', 'y')";
    constexpr const char* create = "create table marks (mark char(1), note varchar(150))";
    data.run(create);
    // The blob of 149 bytes becomes 298 zeros in hex, and each pair is replaced by two dots. With
    // the x that makes 299 characters in a column declared for 150, and 'first' has five in a
    // column for one.
    data.run("insert into marks values ('first', replace(hex(zeroblob(149)), '00', '..') || 'x'), ('second', 'y')");
    // The empty string stands for SQLite, whose table is already filled above.
    for (const KTString& server : {KTString(), getServerShop(), getMariaDbShop()}) {
        SCOPED_TRACE(server.toUtf8());
        report = application(u"NewReport");
        if (server.isEmpty()) {
            addTable(u"marks");
        } else {
            runOn(server, {"drop table if exists marks", create, insert.c_str()});
            report(u"Database")(u"Tables")(u"Add", u"marks", Variant(), server.view(), Variant(), u"odbc");
        }
        const Late formulas = report(u"FormulaFields");
        formulas(u"Add", u"note", u"Right({marks.note}, 1) + ToText(Length({marks.note}), 0)");
        formulas(u"Add", u"mark", u"ToText(Length(GroupName({marks.mark})), 0)");
        report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[1], +vxGCAnyValue, +vxAscendingOrder);
        addField(u"{@note}");
        report(u"Sections")[u"GF1"](u"AddFieldObject", u"{@mark}", 0, 0);
        // The detail line gives the last letter and the length of the note, and the group footer
        // the length of the mark. The servers are expected to give 150 and 1 for the first row, so
        // a pair of units counts as one character there.
        const std::string pages = server.isEmpty() ? "x299 5 y1 6" : "x150 1 y1 1";
        EXPECT_EQ(print(), pages);
        reopen(); // with the records
        EXPECT_EQ(print(), pages);
    }
}
