#include "SampleReport.h"

namespace {

struct Language {
    const char* name;
    std::u16string_view address; // of four lines
    std::u16string_view title;
    std::u16string_view headings[3];
    std::string items[3];
    std::string note; // of three lines
};

const Language languages[] = {
    {"English", u"Harbour & Sons Ltd\n12 Quay Street\nBristol BS1 4QA\nUnited Kingdom", u"Statement of income – 2026",
        {u"Item", u"Note", u"Amount"}, {"Revenue", "Services and rent", "Returns and allowances"},
        "Paid in March,\nbooked in April.\nSee page 3."},
    {"German", u"Überseehandel Größe GmbH\nHafenstraße 12\n20457 Hamburg\nDeutschland", u"Gewinn- und Verlustrechnung",
        {u"Posten", u"Bemerkung", u"Betrag"}, {"Umsatzerlöse", "Dienstleistungen und Miete", "Retouren und Nachlässe"},
        "Im März bezahlt,\nim April gebucht.\nSiehe Seite 3."},
    {"Japanese", u"海直商事株式会社\n東京都千代田区丸の内1-2-3\n電話 03-1234-5678\n日本", u"損益計算書 2026年",
        {u"項目", u"備考", u"金額"}, {"売上高", "サービスと賃貸料", "返品および値引き"},
        "三月に支払い済み。\n最小注文数：2箱。\n3ページを参照。"},
    // Its words have no ligature of lam and alef, which comes out of LibreOffice's PDF in the wrong order.
    {"Arabic", u"شركة الميناء للتجارة\nشارع البحر ١٢\nالقاهرة 11511\nمصر", u"قائمة الدخل لعام 2026",
        {u"البند", u"بيان", u"المبلغ"}, {"المبيعات", "خدمات وتأجير", "المرتجعات والخصومات"},
        "دفعت في مارس\nسجلت في أبريل\nانظر الصفحة 3"},
    {"Thai", u"บริษัท ท่าเรือการค้า จำกัด\n12 ถนนเจริญกรุง\nกรุงเทพฯ 10500\nประเทศไทย", u"งบกำไรขาดทุน 2026",
        {u"รายการ", u"หมายเหตุ", u"จำนวนเงิน"}, {"รายได้", "ค่าบริการและค่าเช่า", "รับคืนและส่วนลด"},
        "ชำระแล้วในเดือนมีนาคม\nบันทึกในเดือนเมษายน\nดูหน้า 3"},
};

// A statement of three pages: an address beside single lines, headings on a colour that begin at the edge, indented
// rows whose frames overlap, notes of several lines and figures with a border.
class Office : public HostTest {
protected:
    void design(const Language& language)
    {
        std::string sql = "drop table if exists lines; create table lines (id integer, item varchar(80), note "
                          "varchar(200), amount double);";
        for (int id = 1; id <= 66; ++id) {
            const bool hasNote = id % 11 == 0;
            sql += "insert into lines values (" + std::to_string(id) + ", '" + language.items[id % 3] + "', "
                + (hasNote ? "'" + language.note + "'" : "null") + ", " + std::to_string(id * 1234) + ".5);";
        }
        data.run(sql.c_str());
        report = Late(application(u"NewReport"));
        report(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"lines");

        section(u"RH").put(u"Height", 1500);
        add(u"RH", u"AddTextObject", language.address, {0, 0, 3600, 960});
        std::size_t start = 0;
        for (Twips top = 0; top < 1200; top += 300) {
            const std::size_t end = std::min(language.address.find(u'\n', start), language.address.size());
            add(u"RH", u"AddTextObject", language.address.substr(start, end - start), {6000, top, 9000, top + 240});
            start = end + 1;
        }
        section(u"PH").put(u"Height", 700);
        add(u"PH", u"AddTextObject", language.title, {0, 0, 6000, 300})(u"Font").put(u"Bold", true);
        const Late headings = report(u"Areas")[u"PH"](u"Sections")(u"Add", u"Headings");
        headings.put(u"Height", 260);
        headings.put(u"BackColor", 0x704020);
        for (int i = 0; const Twips left : {0, 3000, 8000}) {
            const Late heading = headings(u"AddTextObject", language.headings[i++], left, 0);
            heading.put(u"Width", 1500);
            heading.put(u"Height", 240);
            heading.put(u"TextColor", 0xFFFFFF);
            heading.put(u"HorAlignment", std::int32_t {left == 8000 ? vxRightAlign : vxLeftAlign});
        }

        section(u"D").put(u"Height", 400);
        const Late item = add(u"D", u"AddFieldObject", u"{lines.item}", {0, 40, 3300, 280});
        EXPECT_EQ(item.invoke(u"ConditionFormula", CallKind::put,
                          {std::int32_t {vxDeltaXConditionFormulaType}, u"({lines.id} mod 3) * 240"})
                      .result,
            plat::S_OK);
        add(u"D", u"AddFieldObject", u"{lines.note}", {3000, 40, 6500, 280}).put(u"CanGrow", true);
        add(u"D", u"AddFieldObject", u"{lines.amount}", {6000, 40, 7800, 280});
        const Late framed = add(u"D", u"AddFieldObject", u"{lines.id}", {8000, 40, 9500, 280});
        for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
            framed.put(side, std::int32_t {vxLSSingleLine});
        section(u"PF").put(u"Height", 300);
        section(u"PF")(u"AddSpecialVarFieldObject", std::int32_t {vxSVTPageNofM}, 0, 0).put(u"Width", 3000);
    }

    Late section(std::u16string_view code) const { return report(u"Sections")[code]; }
    Late add(
        std::u16string_view code, std::u16string_view call, std::u16string_view content, const TwipRect& rect) const
    {
        const Late object = section(code)(call, content, rect.left, rect.top);
        object.put(u"Width", rect.width());
        object.put(u"Height", rect.height());
        return object;
    }

    void exportAs(VXExportFormatType type, const std::string& path) const
    {
        const Late options = report(u"ExportOptions");
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"FormatType", std::int32_t {type});
        options.put(u"DiskFileName", text(path));
        options.put(u"ExcelExportPageAreaPair", std::int32_t {vxExportPageAreaPairForEachPage});
        report(u"Export", false);
    }
};

// Without the marks of directions
std::string readPdf(const std::string& path)
{
    return outputOf("pdftotext " + path + " - | LC_ALL=C sed 's/\\xE2\\x80[\\xAA-\\xAE]//g'");
}

std::string withoutBlanks(std::string text)
{
    std::erase_if(text, [](char c) { return c == ' ' || c == '\n' || c == '\f'; });
    return text;
}

TEST_F(Office, documentsHaveThePagesAndTheTextsOfThePdf)
{
    if (runCommand("command -v soffice").status != 0)
        GTEST_SKIP() << "LibreOffice isn't installed.";
    const char* wanted = std::getenv("OFFICE_PAGES");
    const std::string place = wanted ? wanted : folder.getPath();
    for (const Language& language : languages) {
        design(language);
        const std::string path = place + "/" + language.name;
        exportAs(vxEFTPortableDocFormat, path + ".pdf");
        exportAs(vxEFTExactRichText, path + "-exact.rtf");
        exportAs(vxEFTEditableRichText, path + "-editable.rtf");
        exportAs(vxEFTExcel97, path + "-sheet.xls");
    }
    outputOf("cd " + place + " && soffice -env:UserInstallation=file://" + folder.getPath()
        + "/profile --headless --convert-to pdf *.rtf *.xls 2>&1");

    auto countPages = [](const std::string& pdf) { return outputOf("pdfinfo " + pdf + " | grep Pages"); };
    for (const Language& language : languages) {
        const std::string path = place + "/" + language.name;
        const std::string expected = readPdf(path + ".pdf");
        for (const char* form : {"-exact.pdf", "-editable.pdf", "-sheet.pdf"}) {
            SCOPED_TRACE(path + form);
            EXPECT_EQ(countPages(path + form), countPages(path + ".pdf"));
            const std::string shown = withoutBlanks(readPdf(path + form)); // which stand at other places
            std::istringstream words(expected);
            for (std::string word; words >> word;)
                EXPECT_THAT(shown, testing::HasSubstr(word));
            for (const std::string& item : language.items)
                EXPECT_EQ(countOf(shown, withoutBlanks(item)), countOf(withoutBlanks(expected), withoutBlanks(item)));
        }
    }
}

} // namespace
