// The fields, the formats, and the exchange with paragraphs.

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/FontManager.h"
#include "messages/ktlib.h"
#include "reportdef/designers/editing/CRichTextEditCtrl.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/text/RDTextInterpretation.h"

#include <ranges>

static constexpr double twipsPerPoint = 20;

// Changes only the attributes named in the mask, so that a partial description leaves the others
// as they are.
static void applyFont(KTCharFormat& format, const KTFontDesc& font)
{
    constexpr std::int32_t longestFace = 31;
    if (font.mask & KTFontDesc::faceName)
        format.face = font.face.left(longestFace);
    // The division is done in floating point, so half points survive: 210 twips become 10.5
    // points.
    if (font.mask & KTFontDesc::fontSize)
        format.size = font.size / twipsPerPoint;
    if (font.mask & KTFontDesc::bold)
        format.weight = static_cast<std::uint16_t>(font.weight);
    // Each flag uses the same bit in the mask and in the style. Set in the mask but not in the
    // style, it switches the attribute off.
    for (const auto& [bit, member] : {std::pair {KTFontDesc::italic, &KTCharFormat::italic},
             {KTFontDesc::underline, &KTCharFormat::underline}, {KTFontDesc::strikeOut, &KTCharFormat::strikeout}}) {
        if (font.mask & bit)
            format.*member = font.style & bit;
    }
}

// An element without a font keeps the default face, size and weight of KTCharFormat.
static KTCharFormat toCharFormat(const RDParagraphElement& element)
{
    KTCharFormat format {.colour = element.fontColour.getColour(), .spacing = element.characterSpacing};
    if (const LogicalFont* font = element.fontColour.getFont())
        applyFont(format, font->getFontDesc());
    return format;
}

static void applyProperties(KTParagraphFormat& format, const RDParagraphProperties& properties)
{
    // An empty optional compares less than any value, so a missing alignment fails the first test
    // and is skipped like one out of range. The cast relies on both enumerations numbering these
    // alignments alike.
    if (properties.alignment >= vxLeftAlign && properties.alignment <= vxJustified)
        format.alignment = static_cast<KTTextAlignment>(*properties.alignment);
    if (properties.readingOrder)
        format.rightToLeft = *properties.readingOrder != 0;
    if (const auto& indents = properties.indents) {
        format.leftIndent = indents->left / twipsPerPoint;
        format.rightIndent = indents->right / twipsPerPoint;
        format.firstLineIndent = indents->firstLine / twipsPerPoint;
    }
    if (const auto& spacing = properties.lineSpacing) {
        // Exact spacing is a height in twips. Other spacing is taken relative to the default value
        // of RDLineSpacing, so that default gives 1.0 and twice as much gives 2.0.
        format.lineSpacing = spacing->type == vxExactSpacing
            ? KTLineSpacing {KTLineSpacing::Rule::exactly, spacing->value / twipsPerPoint}
            : KTLineSpacing {KTLineSpacing::Rule::multiple, double(spacing->value) / RDLineSpacing().value};
    }
}

static KTParagraphFormat toRichFormat(const RDParagraphFormat& source)
{
    using enum KTTextAlignment;
    KTParagraphFormat format;
    applyProperties(format, RDParagraphProperties::of(source));
    for (const RDTabStop& stop : source.tabStops) {
        const auto given = static_cast<KTTextAlignment>(stop.alignment);
        // Any other alignment of a tab stop, including a justified one, becomes left.
        const bool isKnown = given == centre || given == right || given == decimal;
        format.tabStops.push_back({stop.position / twipsPerPoint, isKnown ? given : left});
    }
    return format;
}

// --- Fields

std::vector<CRichTextEditCtrl::Marker> CRichTextEditCtrl::findMarkers(const KTRichEditCtrl& richText) const
{
    // Finds "{", a run of hidden characters and the closing "}". The markers come in ascending
    // order and never overlap, which readParagraphs() and adoptPastedFields() depend on. Keys
    // needn't be registered here, so pasted text can be searched too.
    const std::u16string& text = richText.getText();
    std::vector<Marker> markers;
    for (std::size_t start = text.find(u'{'); start != text.npos; start = text.find(u'{', start + 1)) {
        KTTextRange key {start + 1, start + 1};
        while (key.end < text.size() && richText.getCharFormat(key.end).hidden)
            ++key.end;
        std::size_t nameEnd = key.end;
        // For a registered key the known name is skipped before the search for the end. With key
        // "1" and name "a}b", the text "{1a}b}" is one marker from 0 to 6; otherwise it would end
        // at the first "}". If the name doesn't follow the key, the first "}" counts.
        if (const auto entry = m_registry.find(richText.getText(key));
            entry != m_registry.end() && entry->second.field) {
            const std::u16string name = entry->second.field->getName().string(); // which may hold a '}'
            if (text.compare(key.end, name.size(), name) == 0)
                nameEnd += name.size();
        }
        // A "{" without hidden characters behind it is ordinary text. After a marker the search
        // goes on behind its "}", so a brace within a name can't begin another one.
        if (const std::size_t last = text.find(u'}', nameEnd); !key.isEmpty() && last != text.npos) {
            markers.push_back({{start, last + 1}, key});
            start = last;
        }
    }
    return markers;
}

std::vector<CRichTextEditCtrl::Marker> CRichTextEditCtrl::getFields() const
{
    std::vector<Marker> markers = findMarkers(m_text);
    // Callers look up these keys without a check, so unregistered ones have to go here.
    std::erase_if(markers, [this](const Marker& marker) { return !m_registry.contains(m_text.getText(marker.key)); });
    return markers;
}

std::u16string CRichTextEditCtrl::registerField(
    RDFieldDefinition* field, const RDFieldFormat& format, const RDFontColour& fontColour)
{
    // Keys are consecutive numbers, starting with "1". They are unique only because entries are
    // never removed; if one were, the size would lead to a key that is still in use.
    const std::u16string key = KTString::fromUtf8(std::to_string(m_registry.size() + 1)).string();
    m_registry.emplace(key, FieldEntry {RDFieldUse<>(field), format, fontColour});
    return key;
}

// A field that was cut keeps its key, a copy gets a new one, and an unknown field becomes plain text.
void CRichTextEditCtrl::adoptPastedFields(KTRichEditCtrl& pasted)
{
    std::vector<std::u16string> presentKeys;
    for (const Marker& field : getFields())
        presentKeys.emplace_back(m_text.getText(field.key));

    const std::vector<Marker> markers = findMarkers(pasted);
    // Goes from the last marker to the first, because a new key may have another length and would
    // shift the positions of the markers behind it.
    for (const Marker& marker : std::views::reverse(markers)) {
        const std::u16string key(pasted.getText(marker.key));
        auto hasName = [name = pasted.getText(marker.getName())](
                           const auto& entry) { return entry.second.field->getName().view() == name; };
        auto entry = m_registry.find(key);
        // A key alone proves little, since the text may come from another editor where the same
        // number stands for another field. The name must match too; if it doesn't, a registered
        // field with that name is used.
        if (entry == m_registry.end() || !hasName(*entry)) {
            // The key belongs to a matching field but isn't in the text, so the field was cut.
            // Noting the key as present makes a second occurrence in the same paste get a new one.
            entry = std::ranges::find_if(m_registry, hasName);
        } else if (std::ranges::count(presentKeys, key) == 0) {
            presentKeys.push_back(key);
            continue;
        }
        std::u16string newKey;
        // The arguments refer to an entry of the map that registerField() extends, which is fine
        // because a map's entries don't move.
        if (entry != m_registry.end())
            newKey = registerField(entry->second.field.get(), entry->second.fieldFormat, entry->second.fontColour);
        // With an empty new key the braces and the name remain, but findMarkers() no longer sees a
        // field in them. Otherwise the old key's format keeps the new one hidden.
        pasted.replace(marker.key, newKey, KTCharFormat(pasted.getCharFormat(marker.key.start)));
    }
}

// --- Paragraphs

KTCode CRichTextEditCtrl::writeParagraphsTo(KTRichEditCtrl& text, const RDTextContent& content)
{
    for (const auto& paragraph : content.getParagraphs()) {
        // Paragraph marks only separate, so the first paragraph of the content continues the last
        // one already in the text.
        if (paragraph != content.getParagraphs().front())
            text.append(u"\r", KTCharFormat(text.getCharFormat(text.getText().size())));
        for (const auto& element : paragraph->getElements()) {
            const KTCharFormat format = toCharFormat(*element);
            // An empty element appends no characters, so its format is set on the end of the text,
            // where the next paragraph mark picks it up.
            text.setEndFormat(format);
            if (isA<RDTextElement>(*element)) {
                text.append(element->getText(), format);
                continue;
            }
            const auto* field = dynamic_cast<const RDFieldElement*>(element.get());
            // Ends with an error for any element that is neither text nor a field with a
            // definition. What was appended before stays in the text passed in.
            if (!field || !field->getField())
                return KTRStoreError(codes::notSupported);
            // Only the key is hidden. The visible name directly behind it is what ends the key for
            // findMarkers().
            KTCharFormat hidden = format;
            hidden.hidden = true;
            text.append(u"{", format);
            text.append(registerField(field->getField(), field->fieldFormat, field->fontColour), hidden);
            text.append(field->getField()->getName() + u"}", format);
        }
        const std::size_t end = text.getText().size();
        // The empty range at the end addresses the paragraph just written. For the first one this
        // also changes the format of the paragraph it continues.
        text.changeParagraphFormat({end, end}, [&](auto& format) { format = toRichFormat(paragraph->format); });
    }
    return success;
}

KTCode CRichTextEditCtrl::writeParagraphs(const RDTextContent& content)
{
    // Earlier states lack the appended content, so going back to one would remove it.
    m_undo.clear();
    return writeParagraphsTo(m_text, content);
}

KTCode CRichTextEditCtrl::readParagraphs(RDTextContent& content) const
{
    // The paragraphs are collected apart and handed over at the end, so a failure leaves the
    // caller's content unchanged.
    RDTextContent result;
    auto appendText = [&](KTTextRange range) -> KTCode {
        for (const KTRichEditCtrl::Run& run : m_text.getRuns(range)) {
            std::u16string piece(m_text.getText(run.range));
            std::ranges::replace_if(
                piece, [](char16_t c) { return c == u'\v' || c == u'\f'; }, u'\n');
            TRY(result.appendText(piece, toFontColour(m_fonts, run.format), run.format.spacing));
        }
        return success;
    };

    const std::vector<Marker> fields = getFields();
    // One iterator serves all paragraphs, as fields and paragraphs both come in text order.
    auto field = fields.begin();
    for (std::size_t index = 0; index < m_text.getParagraphCount(); ++index) {
        const KTRichEditCtrl::Paragraph source = m_text.getParagraph(index);
        result.insertParagraph(std::make_unique<RDParagraph>()).format = toParagraphFormat(source.format);
        std::size_t position = source.range.start;
        for (; field != fields.end() && field->extent.start < source.range.end; ++field) {
            if (position < field->extent.start)
                TRY(appendText({position, field->extent.start}));
            const FieldEntry& entry = getEntry(*field);
            auto element = std::make_unique<RDFieldElement>(entry.field.get(), entry.fontColour, entry.fieldFormat);
            // The registry doesn't hold the spacing, so it is read from the field's opening brace.
            element->characterSpacing = m_text.getCharFormat(field->extent.start).spacing;
            TRY(result.appendElement(std::move(element)));
            position = field->extent.end;
        }
        // No empty piece is added behind a field that ends its paragraph, but an empty paragraph
        // still passes on its empty range.
        if (position < source.range.end || source.range.isEmpty())
            TRY(appendText({position, source.range.end}));
    }
    content.takeParagraphs(result);
    return success;
}

// --- Formats of the selection

std::vector<KTCharFormat> CRichTextEditCtrl::getSelectedFormats() const
{
    // An empty selection gives one format, so that callers can rely on a first element.
    if (getSelection().isEmpty())
        return {getTypingFormat()};
    std::vector<KTCharFormat> formats;
    for (const KTRichEditCtrl::Run& run : m_text.getRuns(getSelection()))
        formats.push_back(run.format);
    return formats;
}

// Returns the value that all formats share, or nothing if one differs. The list must not be empty.
template <typename Get>
static auto findCommon(const std::vector<KTCharFormat>& formats, Get get)
{
    const auto first = get(formats.front());
    const bool isCommon =
        std::ranges::all_of(formats, [&](const KTCharFormat& format) { return get(format) == first; });
    return isCommon ? std::optional(first) : std::nullopt;
}

KTFontDesc CRichTextEditCtrl::getSelectionFontDesc() const
{
    const std::vector<KTCharFormat> formats = getSelectedFormats();
    KTFontDesc common = toFontColour(m_fonts, formats.front()).getFont()->getFontDesc();
    // Starts from the first font and drops whatever another run doesn't share. Comparing the first
    // with itself does no harm.
    for (const KTCharFormat& format : formats)
        common.intersectWith(toFontColour(m_fonts, format).getFont()->getFontDesc());
    return common;
}

std::optional<std::uint32_t> CRichTextEditCtrl::getSelectionColour() const
{
    // Text without a colour counts as colour 0, so the two don't make the result differ.
    return findCommon(getSelectedFormats(), [](const KTCharFormat& format) { return format.colour.value_or(0); });
}

std::optional<Twips> CRichTextEditCtrl::getSelectionSpacing() const
{
    return findCommon(getSelectedFormats(), [](const KTCharFormat& format) { return format.spacing; });
}

bool CRichTextEditCtrl::applyFontToFields(const KTFontDesc& font, std::optional<std::uint32_t> colour)
{
    bool hasField = false;
    for (const Marker& field : getFields()) {
        // Only fields that lie wholly within the selection are changed.
        if (field.extent.start < getSelection().start || field.extent.end > getSelection().end)
            continue;
        RDFontColour& fontColour = m_registry.find(m_text.getText(field.key))->second.fontColour;
        // The description may hold only some attributes, so the field's present font is passed
        // along with it.
        fontColour.setFont(m_fonts.findFont(font, fontColour.getFont()));
        fontColour.setColour(colour.value_or(fontColour.getColour()));
        hasField = true;
    }
    return hasField;
}

void CRichTextEditCtrl::setSelectionFormat(
    const KTFontDesc& font, std::optional<std::uint32_t> colour, std::optional<Twips> spacing)
{
    auto change = [&](KTCharFormat& format) {
        applyFont(format, font);
        format.colour = colour ? colour : format.colour;
        format.spacing = spacing.value_or(format.spacing);
    };
    // The text doesn't change here, so there is no undo step; the next typed text uses the format.
    // Since getTypingFormat() returns one chosen before, bold followed by italic gives both.
    if (getSelection().isEmpty())
        return change(m_typingFormat.emplace(getTypingFormat()));
    rememberForUndo();
    m_text.changeCharFormat(getSelection(), change);
    // Undo states hold the text but not the registry, so going back would leave the fields with
    // the new font or colour. A change of spacing alone lives in the text and stays undoable.
    if ((font.mask != 0 || colour) && applyFontToFields(font, colour))
        m_undo.clear();
}

RDParagraphProperties CRichTextEditCtrl::getSelectionParagraphFormat() const
{
    auto propertiesOf = [this](std::size_t index) {
        return RDParagraphProperties::of(toParagraphFormat(m_text.getParagraph(index).format));
    };
    const KTTextRange selection = getSelection();
    const std::size_t first = m_text.findParagraph(selection.start);
    // A selection that ends at the start of a paragraph doesn't include it. In "ab\rcd" the range
    // 0 to 3 ends behind the mark, and position 2 still belongs to the first paragraph.
    const std::size_t last = m_text.findParagraph(selection.end - !selection.isEmpty());
    RDParagraphProperties common = propertiesOf(first);
    for (std::size_t index = first + 1; index <= last; ++index)
        common.keepCommon(propertiesOf(index));
    return common;
}

void CRichTextEditCtrl::setSelectionParagraphFormat(const RDParagraphProperties& properties)
{
    rememberForUndo();
    // Missing properties are skipped, so paragraphs that differ in them keep their own values.
    m_text.changeParagraphFormat(
        getSelection(), [&](KTParagraphFormat& format) { applyProperties(format, properties); });
}
