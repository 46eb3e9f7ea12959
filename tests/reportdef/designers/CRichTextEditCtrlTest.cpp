#include "reportdef/designers/editing/CRichTextEditCtrl.h"

#include "Commands.h"
#include "reportdef/TestReport.h"

namespace {

using Key = CRichTextEditCtrl::Key;
using Modifier = CRichTextEditCtrl::Modifier;
using Clipboard = CRichTextEditCtrl::ClipboardFormat;

// Starts with "ab", the field Net and "c".
class RichTextEdit : public testing::Test {
protected:
    RichTextEdit()
    {
        RDTextObject& text = report.addText(report.details(), u"abc");
        text.addFieldElement(net, RDFontColour(report.getFont(), 0), 2);
        EXPECT_EQ(editor.writeParagraphs(text.getContent()), success);
    }

    // The text, with brackets around the selection.
    std::string shown() const
    {
        std::u16string text = editor.getRichText().getText();
        text.insert(editor.getSelection().end, u"]").insert(editor.getSelection().start, u"[");
        return KTString(text).toUtf8();
    }

    TestReport report;
    RDFieldDefinition& net = report.formula(u"Net", u"1");
    int controlEnters = 0;
    CRichTextEditCtrl editor {report.fonts, {.onControlEnter = [this] { ++controlEnters; }}};
};

TEST_F(RichTextEdit, aFieldIsOneCharacter)
{
    const struct {
        std::size_t caret;
        Key key;
        Modifier modifier;
        const char* result;
    } cases[] = {
        {2, Key::right, Modifier::none, "ab{1Net}[]c"},
        {8, Key::left, Modifier::none, "ab[]{1Net}c"},
        {8, Key::left, Modifier::shift, "ab[{1Net}]c"},
        {8, Key::backspace, Modifier::none, "ab[]c"},
        {2, Key::del, Modifier::none, "ab[]c"},
        {8, Key::backspace, Modifier::control, "ab{1Net}[]c"},
        {0, Key::backspace, Modifier::none, "[]ab{1Net}c"},
        {4, Key::tab, Modifier::none, "ab\t[]c"},
        {9, Key::enter, Modifier::control, "ab{1Net}c[]"},
    };
    for (const auto& [caret, key, modifier, result] : cases) {
        editor.setSelection(caret, caret);
        editor.onKeyDown(key, modifier);
        EXPECT_EQ(shown(), result);
        editor.undo();
    }
    EXPECT_EQ(controlEnters, 1);
    EXPECT_EQ(editor.snapToField(4), 2U);
    EXPECT_EQ(editor.snapToField(7), 8U);
}

TEST_F(RichTextEdit, pastedFieldsKeepOrGetTheirKeys)
{
    editor.setSelection(3, 4);
    const std::string copied = editor.copySelection();
    editor.onKeyDown(Key::del);
    ASSERT_EQ(editor.pasteClipboard(Clipboard::rtf, copied), success);
    ASSERT_EQ(editor.pasteClipboard(Clipboard::rtf, copied), success);
    ASSERT_EQ(editor.pasteClipboard(Clipboard::rtf, R"({\rtf1 \{{\v 1}Other\}})"), success);
    editor.setSelection(3, 3);
    editor.moveSelection(0);
    EXPECT_EQ(shown(), "[{1Net}]ab{2Net}{Other}c");
    EXPECT_EQ(editor.getSelectedField()->field.get(), &net);

    RDTextContent content;
    ASSERT_EQ(editor.readParagraphs(content), success);
    EXPECT_EQ(content.getText(true), u"[]ab[]{Other}c");
}

TEST_F(RichTextEdit, fieldsMayHaveBracketsInTheirNames)
{
    RDTextObject& text = report.addText(report.details(), u"abc");
    text.addFieldElement(report.formula(u"N{e}t 2", u"1"), RDFontColour(report.getFont(), 0), 2);
    ASSERT_EQ(editor.writeParagraphs(text.getContent()), success);
    RDTextContent content;
    ASSERT_EQ(editor.readParagraphs(content), success);
    EXPECT_EQ(content.getText(true), u"ab[]cab[]c"); // behind the text that was there
}

TEST_F(RichTextEdit, formatsReachFieldsAndParagraphs)
{
    KTFontDesc bold;
    bold.mask = bold.style = KTFontDesc::bold;
    bold.weight = KTFontDesc::boldWeight;
    editor.setSelection(1, 8);
    editor.setSelectionFormat(bold, 0xFF, 40);
    EXPECT_FALSE(editor.undo());
    EXPECT_EQ(editor.getSelectionSpacing(), 40);
    editor.setSelection(0, 8);
    EXPECT_FALSE(editor.getSelectionColour());
    EXPECT_EQ(editor.getSelectionFontDesc().mask & (KTFontDesc::bold | KTFontDesc::fontSize), KTFontDesc::fontSize);

    editor.setSelection(9, 9);
    editor.replaceSelection(u"\nd");
    const RDParagraphProperties wanted {vxRightAlign, RDIndents {720, 360, -180}, 1, {{vxMultipleSpacing, 0x18000}}};
    editor.setSelectionParagraphFormat(wanted);
    EXPECT_EQ(editor.getSelectionParagraphFormat(), wanted);
    editor.setSelection(0, 11);
    EXPECT_FALSE(editor.getSelectionAlignment() || editor.getSelectionRtl());

    RDTextContent content;
    ASSERT_EQ(editor.readParagraphs(content), success);
    const RDParagraphElement& field = *content.getElements().at(2);
    EXPECT_TRUE(isA<RDFieldElement>(field) && field.fontColour.getFont()->getFontDesc().isBold());
    EXPECT_EQ(field.fontColour.getColour(), 0xFFU);
}

TEST_F(RichTextEdit, insertsHtmlFromTheClipboardAndFilesOfBothKinds)
{
    const ScratchFolder folder;
    std::ofstream(folder / "a") << "<html><b>H</b></html>";
    std::ofstream(folder / "b") << R"({\rtf1 R})";
    std::ofstream(folder / "c") << "plain";
    editor.setSelection(0, 9);
    ASSERT_EQ(editor.pasteClipboard(Clipboard::html, "Version:0.9\r\nStart:5\r\n<html>C</html>"), success);
    ASSERT_EQ(editor.insertFile(KTString::fromUtf8(folder / "a")), success);
    ASSERT_EQ(editor.insertFile(KTString::fromUtf8(folder / "b")), success);
    EXPECT_TRUE(editor.insertFile(KTString::fromUtf8(folder / "c")).failed());
    EXPECT_EQ(shown(), "CHR[]");
    EXPECT_EQ(editor.getRichText().getCharFormat(1).weight, 700);
}

} // namespace
