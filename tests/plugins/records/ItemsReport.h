/*
 * Builds a report on a small database file and exports it to one path in the test folder. The
 * constructor adds the table, sets the section heights to 0, puts three fields side by side in the
 * details and chooses a file as destination. exportAs and errorOfExport then set just the format,
 * so other options that a test has put stay in force.
 */
#pragma once

#include "lumo/Host.h"
#include "messages/output.h"

// A listing of three items whose values need care, and short calls to export it.
class ItemsReport : public HostTest {
protected:
    explicit ItemsReport(const char16_t* font = u"Arial")
        : m_font(font)
    {
        report(u"Database")(u"Tables")(u"Add", text(items.getPath()), u"items");
        for (const char16_t* code : {u"RH", u"PH", u"D", u"RF", u"PF"})
            section(code).put(u"Height", 0);
        name = place(u"D", u"{items.name}", 0);
        price = place(u"D", u"{items.price}", 1440);
        day = place(u"D", u"{items.day}", 2880);
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"DiskFileName", text(output));
    }

    Late section(const char16_t* code) const { return report(u"Sections")[code]; }

    // Objects are an inch wide.
    Late sized(const Late& object) const
    {
        object(u"Font").put(u"Name", m_font);
        object.put(u"Width", 1440);
        return object;
    }
    Late place(const char16_t* code, const char16_t* field, std::int32_t left) const
    {
        return sized(section(code)(u"AddFieldObject", field, left, 0));
    }
    Late placeText(const char16_t* code, const char16_t* content, std::int32_t left = 0) const
    {
        return sized(section(code)(u"AddTextObject", content, left, 0));
    }
    // The property takes the formula type as an argument besides its value, so both are passed
    // through invoke, with the value last.
    static void putFormula(const Late& object, std::int32_t type, const char16_t* formula)
    {
        EXPECT_EQ(object.invoke(u"ConditionFormula", CallKind::put, {type, formula}).result, plat::S_OK);
    }
    void groupByKind() const
    {
        // Collections count from 1, so field 2 is kind.
        report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[2], std::int32_t {vxGCAnyValue},
            std::int32_t {vxAscendingOrder});
        section(u"GH1").put(u"Height", 0);
        section(u"GF1").put(u"Height", 0);
    }

    std::string exportAs(VXExportFormatType format) const
    {
        options.put(u"FormatType", std::int32_t {format});
        report(u"Export", false);
        return contentOf(output);
    }
    std::string errorOfExport(VXExportFormatType format) const
    {
        options.put(u"FormatType", std::int32_t {format});
        return report.invoke(u"Export", CallKind::method, {false}).error;
    }

    std::string python(const std::string& program) const
    {
        // The temporary stream is closed at the end of this statement, so the script is complete
        // before python3 reads it.
        std::ofstream(folder / "judge.py") << program;
        return outputOf("cd " + folder.getPath() + " && python3 judge.py");
    }

    // The rows hold quotes, a separator, markup characters, a non-ASCII letter and nulls. The
    // price -0.125 is a tie when rounded to two places.
    DataFile items {R"(
        create table items (id integer primary key, kind varchar(1), name varchar(16), price double, day date);
        insert into items values (1, 'a', 'Tea; "green"', 1234.5, '2024-01-31'), (2, 'a', 'Öl & <Salz>', -0.125, null),
            (3, 'b', null, 7, '1999-12-01');)"};
    const std::string output = folder / "out";
    Late options = report(u"ExportOptions");
    Late name;
    Late price;
    Late day;

private:
    // The characters are not copied and must outlive the fixture, as those of a literal do.
    const char16_t* m_font;
};
