#include "print/format/PFFormattedFieldObject.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/pages.h"
#include "print/datasource/DSDataContext.h"
#include "print/format/PFFormattedSection.h"
#include "print/format/PFPageStartInfo.h"
#include "print/records/DSDataValue.h"
#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/report/RDReport.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "text/RDScriptTextLayout.h"
#include "text/RDTextInterpretation.h"

using ValueRule = PFReportObjectInfo::ValueRule;

// --- Values

KTResult<const void*> getShownValue(DSDataContext& context, const DSBoundField& field, ValueRule rule)
{
    static constexpr std::uint32_t firstHorizontalPage = 1;
    static constexpr double firstHorizontalPageInHundredths = 100;
    if (!field || rule == ValueRule::password)
        return nullptr;
    if (rule == ValueRule::plain)
        return context.getValueBytes(field);
    const bool isInteger = isIntegerType(field->getValueType());
    if (rule == ValueRule::horizontalPageNumber)
        return isInteger ? static_cast<const void*>(&firstHorizontalPage) : &firstHorizontalPageInHundredths;
    const void* total = TRY(context.getValueBytes(field));
    return total && isInteger && readValue<std::uint32_t>(total) == DSDataContext::unknownPageCount ? nullptr : total;
}

bool interpretMarkup(
    RDTextContent& content, std::u16string_view text, VXTextFormat format, RDReport& report, LogicalFont* font)
{
    if (format != vxRTFText && format != vxHTMLText)
        return false;
    KTCode code = format == vxRTFText ? interpretRtfText(report.getFontManager(), content, text)
                                      : interpretHtmlText(report.getFontManager(), content, text, font);
    if (code.failed())
        KTRIgnoreError();
    return code.succeeded();
}

const PFFormattedFieldObject* PFFormattedFieldObject::of(const PFFormattedReportObject& object)
{
    return dynamic_cast<const PFFormattedFieldObject*>(&object);
}

static bool showsDisplayString(const PFReportObjectInfo& info)
{
    return info.hasConditionFormulas && info.reportObject.getObjectFormat().hasFormula(RDFormattingKind::displayString);
}

// A line under or through blanks can be seen.
static bool isWhiteSpace(const void* value, const LogicalFont& font)
{
    const char16_t first = *static_cast<const char16_t*>(value);
    constexpr char16_t firstNonAscii = 0x80;
    return (first <= u' ' || first >= firstNonAscii) && IsWhiteString(textOfValue(value))
        && !(font.getFontDesc().style & (KTFontDesc::underline | KTFontDesc::strikeOut));
}

KTResult<const void*> PFFormattedFieldObject::fetchValue(
    const PFFormattedReportObject& object, PFObjectRequest& request)
{
    const PFReportObjectInfo& info = object.getInfo();
    const PFObjectLook& look = object.getLook();
    if (!info.field || !look.format->visible || !look.fontColour->font)
        return nullptr;
    if (look.fieldFormat->common.suppressIfDuplicated && !request.showsDuplicates
        && TRY(request.context.isDuplicateOfPrevious(*info.field.get())))
        return nullptr;
    const void* value =
        request.gridValue ? request.gridValue->bytes : TRY(getShownValue(request.context, info.field, info.valueRule));
    if (!value)
        return nullptr;
    m_isWhiteSpace = isTextType(info.valueType) && isWhiteSpace(value, *look.fontColour->font);
    if (request.includesFieldValues) {
        const std::size_t length = getValueLength(info.valueType, value);
        m_value = std::memcpy(request.memory.allocate(length + 1, alignof(double)), value, length);
    }
    return value;
}

bool PFFormattedFieldObject::isDrillable(const PFReportObjectInfo& info, const PFFormattedSection& section)
{
    const RDFieldDefinition* field = info.field.get();
    return (section.isGroupSection() || section.getInfo().kind == RDAreaPairKind::report) && field
        && (field->isDatabaseField() || field->isFormulaField() || field->isSummaryField()
            || field->isGroupNameField());
}

// --- Values of one line

KTCode PFFormattedOtherFieldObject::format(PFObjectRequest& request)
{
    KTResult<const void*> value = fetchValue(*this, request);
    KTCode code = value.code();
    m_hasContent = code.succeeded() && *value;
    if (m_hasContent && !continuedFromPreviousPage) // its one line was shown on the page before
        code = formatValue(*value, request);
    return code.failed() ? KTRStoreError(codes::fieldObjectFormattingFailed, code) : success;
}

// Returns the first line of a string as a field of one line shows it.
static std::u16string_view getFirstLine(std::u16string_view text)
{
    auto end = std::ranges::find_if(text, [](char16_t unit) { return unit == u'\r' || unit == u'\n'; });
    while (end != text.begin() && (end[-1] == u' ' || end[-1] == u'\t'))
        --end;
    constexpr std::size_t longest = 32766;
    text = {text.begin(), end};
    return text.size() > longest ? KTUTF16SafeLeft(text, longest) : text;
}

KTCode PFFormattedOtherFieldObject::formatValue(const void* value, PFObjectRequest& request)
{
    const PFObjectLook& look = getLook();
    const RDValueType type = m_info.valueType;
    VXAlignment alignment = look.format->horizontalAlignment;
    if (alignment == vxDefaultAlign)
        alignment = isNumericType(type) ? vxRightAlign : vxLeftAlign;

    PFValueParts parts;
    parts.alignment = alignment;
    m_isString = type == RDValueType::string;
    if (showsDisplayString(m_info)) {
        parts.mainText = getFirstLine(look.format->displayString);
    } else if (m_isString) {
        parts.mainText = getFirstLine(textOfValue(value));
    } else {
        PFFormattedValue& scratch = request.scratchValue;
        scratch.layout = {.alignment = alignment, .showsCurrencySymbol = request.isFirstOnPage};
        TRY(scratch.format(type, value, *look.fieldFormat));
        parts = scratch.getParts();
    }
    const LogicalFont& font = *look.fontColour->font;
    if (request.truncatesClippedText && !isNumericType(type) && !canGrow() && !isRotated())
        parts.clipToWidth(font, getTextRect(getContentRect()).width());
    keepParts(parts, request.memory);
    if (canGrow())
        height = std::max(height, font.getHeight() + getVerticalInsets());
    return success;
}

void PFFormattedOtherFieldObject::keepParts(const PFValueParts& parts, std::pmr::memory_resource& memory)
{
    m_parts = parts;
    const std::array texts {&m_parts.mainText, &m_parts.fixedLeading.layout, &m_parts.fixedLeading.shown,
        &m_parts.floatingLeading.layout, &m_parts.floatingLeading.shown, &m_parts.floatingTrailing.layout,
        &m_parts.floatingTrailing.shown, &m_parts.fixedTrailing.layout, &m_parts.fixedTrailing.shown};
    for (std::u16string_view* text : texts) {
        if (text->empty())
            continue;
        auto* copy = static_cast<char16_t*>(memory.allocate(text->size() * sizeof(char16_t), alignof(char16_t)));
        std::ranges::replace_copy(*text, copy, u'\t', u' ');
        *text = {copy, text->size()};
    }
}

KTResult<bool> PFFormattedOtherFieldObject::fitAtPageBreak(PFObjectRequest& request)
{
    if (isVisible() && isRotated())
        return true;
    const Twips lineHeight = isVisible() && !continuedFromPreviousPage ? getLook().fontColour->font->getHeight() : 0;
    const Twips needed = std::min(lineHeight + m_info.insets.top, height);
    if (getSpaceBeforeCut(request) >= needed)
        return PFFormattedReportObject::fitAtPageBreak(request);
    if (beginsPage(request))
        cut(request, needed, {});
    return beginsPage(request);
}

TwipRect PFFormattedOtherFieldObject::getTextRect(const TwipRect& content) const
{
    if (!m_isString)
        return content;
    const RDStringFieldFormatInstance& text = getLook().fieldFormat->string;
    return {content.left + text.firstLineIndent, content.top, content.right - text.rightIndent, content.bottom};
}

void PFFormattedOtherFieldObject::shrinkToContent()
{
    if (!isVisible() || isRotated() || m_parts.alignment == vxJustified || m_parts.alignment == vxDefaultAlign)
        return;
    const TwipRect content = getContentRect();
    const TwipRect text = getTextRect(content);
    TwipRect used = m_parts.getUsedRect(*getLook().fontColour->font, text, 0);
    used.left -= text.left - content.left;
    used.right += content.right - text.right;
    narrowTo(used);
}

void PFFormattedOtherFieldObject::setHorizontalPageNumber(
    std::uint32_t number, std::uint32_t count, std::pmr::memory_resource& memory)
{
    const RDNumericFieldFormatInstance& format = getLook().fieldFormat->number;
    if (count < 2 && format.suppressIfZero) {
        m_hasContent = false;
    } else if (number > 1 && isVisible()) {
        PFFormattedValue value({.alignment = m_parts.alignment});
        value.formatInteger(number, format);
        keepParts(value.getParts(), memory);
        if (m_value)
            m_value = new (memory.allocate(sizeof number, alignof(std::uint32_t))) std::uint32_t(number);
    }
}

KTString PFFormattedOtherFieldObject::getDisplayText() const
{
    KTString text = m_parts.getText();
    text.replace(u"\u00A0", u" ");
    return text;
}

void PFFormattedOtherFieldObject::draw(KTPort& port, const TwipRect& content) const
{
    const PFObjectLook& look = getLook();
    m_parts.draw(
        port, *look.fontColour->font, look.fontColour->colour, getTextRect(content), look.format->textRotation);
}

void PFFormattedOtherFieldObject::dumpContent(KTString& out, TwipPoint, std::size_t) const
{
    if (m_parts.alignment == vxRightAlign || m_parts.alignment == vxHorCenterAlign)
        out += m_parts.alignment == vxRightAlign ? u" right" : u" centred";
    out += u" \"" + getDisplayText() + u"\"\n";
}

// --- Strings in lines

KTCode PFFormattedStringFieldObject::format(PFObjectRequest& request)
{
    const std::int32_t maxLines = getLook().fieldFormat->string.maxNumberOfLines;
    if (resumeLines(request, maxLines))
        return success;
    KTResult<const void*> value = fetchValue(*this, request);
    if (value.failed())
        return KTRStoreError(codes::fieldObjectFormattingFailed, value.code());
    m_hasContent = *value != nullptr;
    if (!m_hasContent)
        return success;
    auto layout = std::make_shared<RDScriptTextLayout>();
    buildLayout(*layout, showsDisplayString(m_info) ? getObjectFormat().displayString.view() : textOfValue(*value));
    fillSingleLine(*layout, maxLines);
    showLines(std::move(layout), maxLines);
    return success;
}

void PFFormattedStringFieldObject::buildLayout(RDScriptTextLayout& layout, std::u16string_view text) const
{
    const PFObjectLook& look = getLook();
    const RDStringFieldFormatInstance& format = look.fieldFormat->string;
    if (format.textInterpretation != vxStandardText) {
        RDTextContent content;
        if (interpretMarkup(
                content, text, format.textInterpretation, *getReportObject().getReport(), look.fontColour->font))
            return layout.format(content, getLineWidth());
    }
    RDParagraphFormat paragraph;
    paragraph.indents = {format.leftIndent, format.rightIndent, format.firstLineIndent};
    if (look.format->horizontalAlignment != vxDefaultAlign)
        paragraph.alignment = look.format->horizontalAlignment;
    paragraph.lineSpacing = {format.lineSpacingType, format.lineSpacing};
    paragraph.readingOrder = static_cast<std::int32_t>(format.readingOrder);
    layout.format(text, {*look.fontColour, format.characterSpacing}, paragraph, getLineWidth());
}
