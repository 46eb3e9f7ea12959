/*
 * Keeps a font and a colour in two forms and works out how formulas change them for one record.
 * The shared RDFontColourInstance is what callers and page records get; RDFontAttributes holds the
 * same choice as numbers and flags that formula results can be compared with. setFont and
 * setColour write both forms, so changes should go through them. Only if evaluation changed
 * something does makeValues turn the attributes back into a font of the font manager. Storing
 * writes the colour with the formulas, then the font, and loading rebuilds both forms in that
 * order.
 */
#include "reportdef/format/RDFontColour.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/drawing/FontManager.h"
#include "messages/ktlib.h"
#include "platform/drawing/ScriptText.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/format/RDHighlightingFormulas.h"
#include "reportdef/report/RDRecordFields.h"
#include "values/RDFormatProperty.h"

using Kind = RDFormattingKind;

using Attributes = RDFontAttributes;

static constexpr std::uint32_t boldStyle = 1; // bits of the style number
static constexpr std::uint32_t italicStyle = 2;
static constexpr std::uint32_t styleCount = 4;

// --- Plain values

const KTFontDesc& RDFontColourInstance::getDescription() const
{
    static const KTFontDesc none;
    return font ? font->getFontDesc() : none;
}

std::uint8_t RDFontColourInstance::getCharacterSet() const
{
    const std::uint8_t own = getDescription().characterSet;
    // The default number and those below it count as no choice of the font, so only they give way
    // to the Japanese set.
    return own <= plat::defaultCharacterSet && plat::drawsJapaneseForms() ? plat::japaneseCharacterSet : own;
}

std::uint32_t RDFontColourInstance::getStyleNumber() const
{
    const KTFontDesc& description = getDescription();
    return (description.isBold() ? boldStyle : 0) | ((description.style & KTFontDesc::italic) != 0 ? italicStyle : 0);
}

bool RDFontColourInstance::isSameFontColour(const RDFontColourInstance& other) const
{
    // Fonts at different addresses still match when their descriptions are equal. A difference in
    // changedByFormulas alone keeps two instances apart, since pageLayout writes it too.
    return colour == other.colour && changedByFormulas == other.changedByFormulas
        && (font == other.font || getDescription() == other.getDescription());
}

KTRecordLayout RDFontColourInstance::pageLayout()
{
    using Font = RDFontColourInstance;
    static constexpr KTRecordField fields[] = {
        written<&Font::getMask>("mask"),
        written<&Font::getFace>("face"),
        reservedText(),
        reserved<std::uint8_t {1}>(),
        written<&Font::getCharacterSet>("characterSet"),
        written<&Font::getCarriedValue>("value"),
        writtenCompressed<&Font::getSize>("size"),
        writtenCompressed<&Font::getSize>("sizeValue"),
        written<&Font::getStyle>("style"),
        written<&Font::getWeight>("weight"),
        stored<&Font::colour>("colour"),
        flagBits<Font, &Font::isVertical>("flags"),
        stored<&Font::changedByFormulas>("changedByFormulas"),
    };
    return {.type = PageRecordType::fontColour, .version = 0x0550, .level = 2, .fields = fields};
}

// --- What formulas may change

// In the order in which the formulas are evaluated.
static constexpr RDFormatProperty fontProperties[] = {
    property<&Attributes::colour>("colour", 0, {Kind::fontColour, 0x200000, 0, UINT32_MAX}),
    property<&Attributes::size>("size", 0, {Kind::fontSize, 0x10000}),
    property<&Attributes::strikeOut>("strikeOut", 0, flagCondition(Kind::fontStrikeOut, 0x20000)),
    property<&Attributes::underline>("underline", 0, flagCondition(Kind::fontUnderline, 0x40000)),
    property<&Attributes::style>("style", 0, {Kind::fontStyle, 0x80000, 0, UINT32_MAX}),
    property<&Attributes::name>("name", 0, textCondition(Kind::fontName, 0x100000)),
};

std::span<const RDFormatProperty> Attributes::getProperties() { return fontProperties; }

KTRecordLayout Attributes::layout()
{
    // Size, style, strikeout and underline are not here: load gets them back by passing the stored
    // font to setFont. The name is not stored at all.
    static constexpr KTRecordField fields[] = {stored<&Attributes::colour>("colour")};
    return {.type = RecordType::fontColourValues, .level = 1, .fields = fields};
}

// References are stored and loaded in this order, and older records may end early, so a new kind
// can only be added at the end.
static constexpr RDFormattingKind fontReferences[] = {
    Kind::fontColour, Kind::fontSize, Kind::fontStrikeOut, Kind::fontUnderline, Kind::fontStyle, Kind::fontName};
static constexpr RDFormatRecord fontRecord {RecordType::fontColour, 1, &Attributes::layout, fontReferences};
static constexpr KTRecordLayout closingRecord {.type = RecordType::endOfFontColour, .level = 0};

// --- The format

RDFontColour::RDFontColour(LogicalFont* font, std::uint32_t colour)
    : RDHighlightedFormat(fontProperties, RDFormatFamily::fontColour, fontProperties, fontRecord)
    , m_values(std::make_shared<RDFontColourInstance>())
{
    setFont(font);
    setColour(colour);
}

RDFontColour::RDFontColour(const RDFontColour& other)
    : RDHighlightedFormat(fontProperties, RDFormatFamily::fontColour, fontProperties, fontRecord)
    , m_values(other.m_values)
    , m_attributes(other.m_attributes)
{
    copyFormulas(other);
}

RDFontColour& RDFontColour::operator=(const RDFontColour& other)
{
    m_values = other.m_values;
    m_attributes = other.m_attributes;
    copyFormulas(other);
    return *this;
}

RDFontColourInstance& RDFontColour::changeValues()
{
    // Values handed out by getValues or evaluateConditionFormulas may still be in use. They must
    // not change under their holder, so a shared instance is first replaced by a copy.
    if (m_values.use_count() > 1)
        m_values = std::make_shared<RDFontColourInstance>(*m_values);
    return const_cast<RDFontColourInstance&>(*m_values); // created non-const, and no longer shared
}

void RDFontColour::setFont(LogicalFont* font)
{
    changeValues().font = font;
    m_attributes.style = m_values->getStyleNumber();
    // Formulas count in hundredths of a point, hence 100 / 20 = 5: a font of 240 twips gives 1200,
    // which is 12 points.
    m_attributes.size = font ? font->getFontDesc().size * 5.0 : 0; // a twip is 1/20 of a point
    m_attributes.strikeOut = font && (font->getFontDesc().style & KTFontDesc::strikeOut) != 0;
    m_attributes.underline = font && (font->getFontDesc().style & KTFontDesc::underline) != 0;
}

void RDFontColour::setColour(std::uint32_t colour)
{
    changeValues().colour = colour;
    m_attributes.colour = colour;
}

// --- Formulas

KTResult<RDFontColour::Values> RDFontColour::evaluateConditionFormulas(
    const RDEvaluation& evaluation, FontManager& fonts) const
{
    std::shared_ptr<Attributes> changed;
    TRY(evaluateFormulas({&m_formulas, &m_highlighting}, evaluation, m_attributes, changed));
    // Without a change the format's own instance is shared, not copied, so the same pointer means
    // that nothing differs.
    return changed ? makeValues(*changed, fonts) : m_values;
}

// Finds a font by its exact name; null when there is none.
static const KTFontDesc* findFace(const KTString& name)
{
    // Built at the first call and kept: later calls see the faces as they were listed then, and
    // the returned pointers stay valid.
    static const std::unordered_map<KTString, KTFontDesc> faces = [] {
        std::unordered_map<KTString, KTFontDesc> result;
        for (KTFontDesc& face : listFontFaces())
            result.emplace(face.face, std::move(face));
        return result;
    }();
    auto found = faces.find(name);
    return found == faces.end() ? nullptr : &found->second;
}

RDFontColour::Values RDFontColour::makeValues(const Attributes& wanted, FontManager& fonts) const
{
    auto result = std::make_shared<RDFontColourInstance>(*m_values);
    result->colour = wanted.colour;

    KTFontDesc difference;
    // Compares with the attribute, not with the face of the font. setFont leaves the name alone,
    // so a difference here means that a formula gave one.
    if (wanted.name != m_attributes.name) {
        if (const KTFontDesc* face = findFace(wanted.name))
            difference.merge(*face, KTFontDesc::faceName | KTFontDesc::characters);
    }
    if (wanted.size != m_attributes.size) {
        constexpr double smallest = 20;
        constexpr double largest = 0x7FF8;
        difference.mask |= KTFontDesc::fontSize;
        // Back from hundredths of a point to twips, kept between 1 and 1638 points: 1050 becomes
        // 210, 0 becomes 20, and fractions of a twip are dropped.
        difference.size = static_cast<Twips>(std::clamp(wanted.size / 5, smallest, largest));
    }
    auto setStyle = [&](std::uint32_t bit, bool isOn) {
        // The mask takes the bit even when the style is switched off; otherwise removing it would
        // look like leaving it alone.
        difference.mask |= bit;
        difference.style |= isOn ? bit : 0;
    };
    if (wanted.strikeOut != m_attributes.strikeOut)
        setStyle(KTFontDesc::strikeOut, wanted.strikeOut);
    if (wanted.underline != m_attributes.underline)
        setStyle(KTFontDesc::underline, wanted.underline);
    // Numbers beyond the four styles leave the style as it is. For 2, italic is switched on, bold
    // off, and the weight becomes normal.
    if (wanted.style != m_attributes.style && wanted.style < styleCount) {
        setStyle(KTFontDesc::italic, (wanted.style & italicStyle) != 0);
        setStyle(KTFontDesc::bold, (wanted.style & boldStyle) != 0);
        difference.weight = (wanted.style & boldStyle) != 0 ? KTFontDesc::boldWeight : KTFontDesc::normalWeight;
    }
    // Without a font there is nothing to derive from, so only the colour can change.
    if (result->font && difference.mask != 0)
        result->font = fonts.findFont(difference, result->font);

    // The flags compare results, not requests: a formula that gives the colour already in use sets
    // no flag for it.
    if (result->colour != m_values->colour)
        result->changedByFormulas |= RDFontColourInstance::colourChanged;
    if (result->font != m_values->font)
        result->changedByFormulas |= RDFontColourInstance::fontChanged;
    return result;
}

static std::optional<KTString> getHighlightedStyle(const HighlightingItem& item)
{
    // The order differs from the style number: here 2 is italic and 3 is bold, whereas
    // getStyleNumber gives 1 for bold and 2 for italic. Item style 4 takes the last text; 0 and
    // anything above 4 give none.
    static constexpr const char16_t* styles[] = {u"vxRegular", u"vxItalic", u"vxBold", u"vxBoldItalic"};
    const bool isKnown = item.fontStyle >= 1 && item.fontStyle <= std::ssize(styles); // 0 keeps the default
    return isKnown ? std::optional<KTString>(styles[item.fontStyle - 1]) : std::nullopt;
}

KTCode RDFontColour::buildHighlightingFormulas(RDFieldManager& manager,
    std::span<const std::unique_ptr<HighlightingItem>> items, KTObject* owner, RDFieldDefinition* shownField)
{
    static constexpr RDHighlightedPart parts[] = {
        {Kind::fontColour, RDResultKind::colour,
            [](const HighlightingItem& item) { return colourToFormulaText(item.fontColour); }},
        {Kind::fontStyle, RDResultKind::fontStyle, &getHighlightedStyle},
    };
    // Fills m_highlighting and not m_formulas, so formulas set for the format itself are kept
    // apart from those made from highlighting items.
    return RDHighlightingFormulas {manager, items, owner, shownField}.build(m_highlighting, parts);
}

// --- Storage

KTCode RDFontColour::store(KTRecordArchive& archive) const
{
    RDReportDefinition* report = RDReportDefinition::of(archive);
    if (!report)
        return KTRStoreError(codes::notSupported);
    TRY(RDFormatOptionsBase::store(archive));
    TRY(report->getFontManager().storeFont(archive, getFont()));
    return storeRecord(archive, closingRecord, this);
}

KTCode RDFontColour::load(KTRecordArchive& archive)
{
    RDReportDefinition* report = RDReportDefinition::of(archive);
    if (!report)
        return KTRStoreError(codes::notSupported);
    TRY(RDFormatOptionsBase::load(archive));
    // The base has loaded the colour straight into m_attributes. Setting it again brings it to
    // m_values, which still has the former one.
    setColour(m_attributes.colour);
    LogicalFont* font = nullptr;
    TRY(report->getFontManager().loadFont(archive, font));
    // Fills the attributes that the first record left out; a null font gives size 0 and clears
    // strikeout and underline.
    setFont(font);
    return loadRecord(archive, closingRecord, this);
}

void RDFontColour::dump(KTString& out) const
{
    if (const LogicalFont* font = getFont()) {
        const KTFontDesc& description = font->getFontDesc();
        out += u"font: " + description.face + u", ";
        dumpValue(out, std::int64_t {description.size});
        out += u" twips, style ";
        dumpValue(out, std::int64_t {m_values->getStyleNumber()});
        out += u"\n";
    }
    RDFormatOptionsBase::dump(out);
}
