#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/drawing/LogicalFont.h"
#include "reportdef/format/RDHighlightedFormat.h"

class FontManager;

// A font of the report's font manager, and a colour. These are either the plain values or the results of formulas for
// one record.
struct RDFontColourInstance {
    static constexpr std::uint32_t keepsDefault = 0x02000000; // special colours of highlighting
    static constexpr std::uint32_t noColour = 0x04000000;
    enum Change : std::uint32_t { colourChanged = 0x1, fontChanged = 0x2 };

    LogicalFont* font = nullptr;
    std::uint32_t colour = 0; // 0x00BBGGRR
    std::uint32_t changedByFormulas = 0;

    std::uint32_t getStyleNumber() const; // 0 regular, 1 bold, 2 italic, 3 bold italic
    bool isSameFontColour(const RDFontColourInstance&) const;

    static KTRecordLayout pageLayout();

private:
    const KTFontDesc& getDescription() const; // an empty one without a font
    std::uint32_t getMask() const { return getDescription().mask | KTFontDesc::characters; }
    KTString getFace() const { return getDescription().face; }
    std::uint8_t getCharacterSet() const; // the Japanese one in a Japanese report, unless the font has its own
    std::uint32_t getCarriedValue() const { return getDescription().value; }
    Twips getSize() const { return getDescription().size; }
    std::uint32_t getStyle() const { return getDescription().style; }
    std::int32_t getWeight() const { return getDescription().weight; }
    bool isVertical() const { return getDescription().isVertical(); }
};

// The attributes of a font that formulas can change. Their table of properties drives the evaluation.
struct RDFontAttributes {
    static constexpr const char16_t* defaultFont = u"DefaultFont";

    KTString name = defaultFont;
    double size = 0; // hundredths of a point
    bool strikeOut = false;
    bool underline = false;
    std::uint32_t style = 0; // as getStyleNumber
    std::uint32_t colour = 0;

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout(); // stores the colour; the font has a record of its own
};

// Font and colour of whatever draws text.
class RDFontColour final : public RDHighlightedFormat<RDFormatOptionsBase> {
public:
    using Values = std::shared_ptr<const RDFontColourInstance>;

    explicit RDFontColour(LogicalFont* font = nullptr, std::uint32_t colour = 0);
    RDFontColour(const RDFontColour&); // clones the formulas, except those of the highlighting
    RDFontColour& operator=(const RDFontColour&);

    const RDFontColourInstance& get() const { return *m_values; }
    const Values& getValues() const { return m_values; }
    LogicalFont* getFont() const { return m_values->font; }
    std::uint32_t getColour() const { return m_values->colour; }
    void setFont(LogicalFont*);
    void setColour(std::uint32_t);

    // Returns the values for one record. The name of an unknown font is ignored.
    KTResult<Values> evaluateConditionFormulas(const RDEvaluation&, FontManager&) const;

    KTCode buildHighlightingFormulas(RDFieldManager&, std::span<const std::unique_ptr<HighlightingItem>>,
        KTObject* owner, RDFieldDefinition* shownField);

    // Writes three records: the format, the font and an end mark.
    KTCode store(KTRecordArchive&) const override;
    KTCode load(KTRecordArchive&) override;
    void dump(KTString& out) const override;

    const void* getPlainValues() const override { return &m_attributes; }
    void* changePlainValues() override { return &m_attributes; }

private:
    RDFontColourInstance& changeValues();
    Values makeValues(const RDFontAttributes&, FontManager&) const;

    Values m_values;
    RDFontAttributes m_attributes; // the plain values as formulas see them
};
