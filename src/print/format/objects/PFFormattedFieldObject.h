#pragma once

#include "print/format/objects/PFFormattedLinesObject.h"
#include "values/PFFormattedValue.h"

// What both kinds of formatted field have: the raw value.
class PFFormattedFieldObject {
public:
    // Returns the value's bytes if the page was asked to include field values, and otherwise null.
    const void* getValue() const { return m_value; }

protected:
    ~PFFormattedFieldObject() = default;

    // Returns null when the field shows nothing for this record.
    KTResult<const void*> fetchValue(const PFFormattedReportObject&, PFObjectRequest&);
    static bool isDrillable(const PFReportObjectInfo&, const PFFormattedSection&);

    const void* m_value = nullptr;
    bool m_isWhiteSpace = false;
};

// A value that takes one line in one font: a number, date, time or Boolean, or a string in a field of one line.
class PFFormattedOtherFieldObject final : public PFFormattedReportObject, public PFFormattedFieldObject {
public:
    using PFFormattedReportObject::PFFormattedReportObject;

    const PFValueParts& getParts() const { return m_parts; }

    KTCode format(PFObjectRequest&) override;
    KTResult<bool> fitAtPageBreak(PFObjectRequest&) override;
    bool clipAt(Twips limit) override;
    void shrinkToContent() override;
    bool lacksWidth() const override;
    void takeNeededWidth() override;
    PFObjectPtr clone(std::pmr::memory_resource& memory) const override
    {
        return makeFormattedObject<PFFormattedOtherFieldObject>(memory, *this);
    }
    void setHorizontalPageNumber(std::uint32_t number, std::uint32_t count, std::pmr::memory_resource&) override;
    bool isBlank() const override { return !isVisible() || m_isWhiteSpace; }
    KTString getDisplayText() const override;
    bool hasDrillDownGroup(const PFFormattedSection& section) const override { return isDrillable(m_info, section); }

private:
    KTCode formatValue(const void* value, PFObjectRequest&);
    void showParts(PFObjectRequest&);
    void keepTexts(std::pmr::memory_resource&); // of the parts, which point elsewhere
    TwipRect getTextRect() const override;
    void draw(KTPort&, const TwipRect& content) const override;
    void dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const override;

    PFValueParts m_parts; // the texts are in the section's memory
};

// A string or memo that is laid out in lines, and may be HTML or RTF.
class PFFormattedStringFieldObject final : public PFFormattedLinesObject, public PFFormattedFieldObject {
public:
    using PFFormattedLinesObject::PFFormattedLinesObject;

    KTCode format(PFObjectRequest&) override;
    PFObjectPtr clone(std::pmr::memory_resource& memory) const override
    {
        return makeFormattedObject<PFFormattedStringFieldObject>(memory, *this);
    }
    bool hasDrillDownGroup(const PFFormattedSection& section) const override { return isDrillable(m_info, section); }
};

bool showsDisplayString(const PFReportObjectInfo&); // a formula puts a text in place of each value
// Returns the value, or the text that a formula puts in its place.
std::u16string_view getShownText(const PFReportObjectInfo&, const PFObjectLook&, std::u16string_view value);
// Lays out a text as a field object of that look shows it.
void layOutFieldText(
    RDScriptTextLayout&, std::u16string_view text, Twips width, const PFReportObjectInfo&, const PFObjectLook&);

// Returns a field's value for the current record, or null if there is none or it must not be shown.
KTResult<const void*> getShownValue(DSDataContext&, const DSBoundField&, PFReportObjectInfo::ValueRule);

const void* copyValue(RDValueType, const void* value, std::pmr::memory_resource&);

// Interprets HTML or RTF into the content, which must be empty. Returns false for plain text and for broken markup.
bool interpretMarkup(
    RDTextContent&, std::u16string_view text, VXTextFormat, RDReportDefinition&, const RDFontColourInstance& base);
