/*
 * Takes text objects, fonts and field formats into an object model reached through IDispatch and
 * back again, and compares what returns. Outside plays the objects of that model: the fixture
 * registers it under the model's class ids, so objects created by those ids are Outside too and
 * hang below `model` as a tree. A test exports into `model`, looks at the tree or spoils it
 * through operator[] and `values`, then imports from it. The tree keeps what was written, so a
 * second export or import in a test works on what the earlier ones left.
 */
#include "platform/com/Components.h"
#include "reportdef/TestReport.h"
#include "reportdef/designers/interchange/RDInterchange.h"
#include "reportdef/designers/interchange/RDModelObject.h"

namespace {

// Stands for every class of the outside model: it has any property, and is a collection too.
class Outside final : public plat::Implements<plat::Object, plat::IDispatch> {
public:
    // Properties by name. A child object is held as an IDispatch reference, which is what makes a
    // tree of these maps.
    std::map<std::u16string, plat::Variant> values;
    std::map<std::int32_t, plat::Variant> items;
    std::u16string refused; // calls of this member fail
    std::u16string unknown;

    // Steps down to a child object. It must have been written before: at() throws for a missing
    // name, and the test fails.
    Outside& operator[](const std::u16string& name) { return in(values.at(name)); }
    Outside& operator[](std::int32_t index) { return in(items.at(index)); }
    template <typename T>
    T get(const std::u16string& name)
    {
        // T has to be the type that the Variant holds, as the result of getIf is used unchecked.
        return *values.at(name).getIf<T>();
    }

    plat::HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t*) override
    {
        // No id is handed out, and invoke ignores the one it gets. The name remembered here tells
        // the next invoke which member is meant, so a name has to be looked up right before its
        // call.
        m_member = names[0];
        return m_member == unknown ? plat::DISP_E_UNKNOWNNAME : plat::S_OK;
    }
    plat::HResult invoke(std::int32_t, plat::CallKind kind, const plat::DispatchArguments& given, plat::Variant* result,
        plat::ExceptionInfo*, std::uint32_t*) override
    {
        // Taken before the call can add anything, so Add uses it as the new index: the first
        // object goes to 0, the second to 1.
        const auto count = static_cast<std::int32_t>(items.size());
        if (m_member == refused)
            return plat::E_ACCESSDENIED;
        values[u"Count"] = count;
        // Reading an absent item succeeds and leaves the result untouched. The lookup below would
        // insert an empty item instead, and the collection would grow by being read.
        if (m_member == u"Item" && kind == plat::CallKind::get && !items.contains(indexIn(given)))
            return plat::S_OK;
        plat::Variant& slot = m_member == u"Add" ? items[count]
            : m_member == u"Item"                ? items[indexIn(given)]
                                                 : values[m_member];
        // Whatever isn't a read stores its value, Add included. IDispatch passes arguments in
        // reverse order, so values[0] is the last argument, the new value.
        if (kind == plat::CallKind::get)
            *result = slot;
        else
            slot = given.values[0];
        return plat::S_OK;
    }

private:
    static Outside& in(const plat::Variant& value)
    {
        return static_cast<Outside&>(*value.getIf<plat::Ref<plat::IDispatch>>()->get());
    }
    static std::int32_t indexIn(const plat::DispatchArguments& given)
    {
        // The index is the first argument and therefore stands at the back. On an indexed put the
        // new value is in front of it; on a read with one argument front and back are the same.
        return *given.values.back().getIf<std::int32_t>();
    }

    std::u16string m_member;
};

class Interchange : public testing::Test {
protected:
    Interchange()
    {
        using namespace modelClasses;
        for (const plat::Guid& id : {font, conditionFormulas, conditionFormula, fontColour, objectFormat, commonFormat,
                 booleanFormat, numberFormat, dateFormat, timeFormat, dateTimeFormat, stringFormat, textOptions,
                 paragraphs, paragraph, paragraphFormat, elements, textElement, tabStops, tabStop})
            plat::registerComponents(std::array {plat::Component {id, plat::createComponent<Outside>}});
    }

    TestReport report;
    const plat::Ref<Outside> model = plat::makeObject<Outside>();
};

TEST_F(Interchange, aTextComesBackAsItWas)
{
    RDTextObject& source = report.addText(report.details(), u"one\ntwo", {100, 0, 2100, 500});
    source.setTextColour(0x123456);
    source.setMaxNumberOfLines(3);
    source.dropBlankFieldParagraphs = true;
    source.getContent().getParagraphs()[1]->format = {
        {10, 20, 30}, vxRightAlign, {vxMultipleSpacing, 0x18000}, 1, {{500, 2}, {900, 3}}};
    RDReportObjectFormat format = source.getObjectFormat();
    format.change().textRotation = 270;
    format.change().visible = false;
    format.setFormula(
        &report.condition(RDFormattingKind::toolTipText, RDResultKind::text, u"'tip'"), RDFormattingKind::toolTipText);
    source.setObjectFormat(format);

    ASSERT_EQ(exportToObjectModel(source, model.get()), plat::S_OK);
    // Add counts from 0, so index 1 is the paragraph "two". Its spacing 0x18000 arrives as the
    // double 98304.
    EXPECT_EQ((*model)[u"Paragraphs"][1][u"Format"].get<double>(u"LineSpacing"), 98304.0);
    // The model numbers the rotations: 270 is written as 2.
    EXPECT_EQ((*model)[u"Format"].get<std::int32_t>(u"Rotation"), 2);
    EXPECT_EQ((*model)[u"Format"][u"ConditionFormulas"][5].get<std::int32_t>(u"Syntax"), 1);

    // The source has two paragraphs. A copy that starts with one needs another, and a copy that
    // starts with three has to lose one.
    for (const char16_t* before : {u"x", u"x\ny\nz"}) {
        RDTextObject& copy = report.addText(report.details(), before);
        ASSERT_EQ(importFromObjectModel(copy, model.get()), plat::S_OK);
        EXPECT_EQ(copy.getText(true), source.getText(true));
        EXPECT_EQ(copy.getContent().getParagraphs()[1]->format, source.getContent().getParagraphs()[1]->format);
        EXPECT_EQ(copy.getFont()->getSizeValue(), source.getFont()->getSizeValue());
        EXPECT_EQ(copy.getTextColour(), 0x123456U);
        EXPECT_EQ(copy.getRect(), source.getRect());
        EXPECT_EQ(copy.getObjectFormat().get(), source.getObjectFormat().get());
        EXPECT_EQ(copy.getConditionFormula(RDFormattingKind::toolTipText)->getText(), u"'tip'");
        EXPECT_TRUE(copy.getMaxNumberOfLines() == 3 && copy.dropBlankFieldParagraphs);
    }
}

TEST_F(Interchange, fieldsAreSkippedAndStayInPlace)
{
    RDTextObject& text = report.addText(report.details(), u"abc");
    text.addFieldElement(report.formula(u"Net", u"1"), RDFontColour(report.getFont(), 0), 2);
    text.dropBlankFieldParagraphs = true;
    ASSERT_EQ(exportToObjectModel(text, model.get()), plat::S_OK);
    // The field isn't exported. The two elements are the texts around it, "ab" and "c".
    EXPECT_EQ((*model)[u"Paragraphs"][0][u"Elements"].items.size(), 2U);

    (*model)[u"TextOptions"].values[u"DropBlankFieldParagraphs"].getIf<plat::VariantBool>()->value = 1;
    // A VariantBool is true as -1. The 1 that has just replaced the exported value is read as
    // false, as the last check shows.
    ASSERT_EQ(importFromObjectModel(text, model.get()), plat::S_OK);
    EXPECT_EQ(text.getText(), u"ab[]c");
    EXPECT_FALSE(text.dropBlankFieldParagraphs);
}

TEST_F(Interchange, theFirstFailureEndsIt)
{
    RDTextObject& text = report.addText(report.details(), u"kept");
    ASSERT_EQ(exportToObjectModel(text, model.get()), plat::S_OK);
    model->refused = u"Paragraphs";
    // Erased to see how far the next export gets: it ends at Paragraphs and doesn't write
    // TextOptions again.
    model->values.erase(u"TextOptions");
    EXPECT_EQ(exportToObjectModel(text, model.get()), plat::E_ACCESSDENIED);
    EXPECT_FALSE(model->values.contains(u"TextOptions"));
    EXPECT_EQ(importFromObjectModel(text, model.get()), plat::E_ACCESSDENIED);
    EXPECT_EQ(text.getText(), u"kept");

    // An unknown name already fails in getIDsOfNames, so the refusal in invoke isn't reached. The
    // export passes over such a member, but the import can't do without the paragraphs.
    model->unknown = u"Paragraphs";
    EXPECT_EQ(exportToObjectModel(text, model.get()), plat::S_OK);
    EXPECT_EQ(importFromObjectModel(text, model.get()), plat::E_NOINTERFACE);
    EXPECT_EQ(importFromObjectModel(text, nullptr), plat::E_INVALIDARG);
    RDFontColour fontColour;
    // The model was filled from a text object, and reading it as a font with its colour fails.
    EXPECT_EQ(importFromFontColorObject(fontColour, model.get(), report.fonts), plat::E_FAIL);
}

TEST_F(Interchange, anImportedFontKeepsTheChosenAttributes)
{
    ASSERT_EQ(
        exportToFontColorObject(
            RDFontColour(report.fonts.findFont(u"Courier", 0, 0, 480, KTFontDesc::italic, KTFontDesc::boldWeight), 7),
            model.get()),
        plat::S_OK);
    RDFontColour target(report.getFont(), 1);
    // These arguments name what the target keeps: its own size and its colour 1. Face, weight and
    // italic style come from the model.
    ASSERT_EQ(importFromFontColorObject(target, model.get(), report.fonts, KTFontDesc::fontSize, RDImportColour::no),
        plat::S_OK);
    const KTFontDesc& font = target.getFont()->getFontDesc();
    EXPECT_TRUE(font.face == u"Courier" && font.isBold() && (font.style & KTFontDesc::italic));
    EXPECT_EQ(font.size, report.getFont()->getSizeValue());
    EXPECT_EQ(target.getColour(), 1U);
}

TEST_F(Interchange, aFieldFormatWritesThePartsOfItsType)
{
    RDFieldFormat source;
    // One value is set in the common part and in each of the six typed parts, so the comparison at
    // the end covers them all.
    source.common.change().suppressIfDuplicated = true;
    source.number.change().currencySymbol = u"€";
    source.boolean.change().booleanOutputType = vxYesOrNo;
    source.date.change().firstSeparator = u".";
    source.time.change().pmString = u"p";
    source.dateTime.change().dateTimeSeparator = u"T";
    source.string.change().maxNumberOfLines = 4;
    ASSERT_EQ(saveToObjectModel(source, RDValueType::dateTime, model.get()), plat::S_OK);
    // A dateTime field has its own part and writes none for date or time alone.
    EXPECT_FALSE(model->values.contains(u"DateFormat") || model->values.contains(u"TimeFormat"));

    using enum RDValueType;
    // The same model collects the parts of the remaining types, so one load can bring back the
    // whole format.
    for (const RDValueType type : {number, boolean, date, time, string})
        ASSERT_EQ(saveToObjectModel(source, type, model.get()), plat::S_OK);
    RDFieldFormat copy;
    ASSERT_EQ(loadFromObjectModel(copy, model.get()), plat::S_OK);
    EXPECT_EQ(copy.get(), source.get());
}

TEST(ObjectModel, translatesAlignments)
{
    std::string written;
    std::string read;
    // Each value gives one digit, so the first digit belongs to -1 and the ninth to 7. Values 1 to
    // 4 pass unchanged both ways; 7 is written as 2 but read as 0, and the others become 0.
    for (std::int32_t alignment = -1; alignment <= 9; ++alignment) {
        written += std::to_string(horizontalAlignmentToObjectModel(alignment));
        read += std::to_string(horizontalAlignmentFromObjectModel(alignment));
    }
    EXPECT_EQ(written, "00123400200");
    EXPECT_EQ(read, "00123400000");
}

} // namespace
