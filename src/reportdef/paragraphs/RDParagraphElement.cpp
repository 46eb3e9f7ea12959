/*
 * Implements the runs that a paragraph is made of: texts, embedded fields and the tags around
 * field values. The kinds that are stored describe their records through getLayout(), and storing,
 * loading and dumping all work from that one table. Loading has a fixed order: header, an element
 * of the matching kind, its record, the scaling of its font and then onLoaded(). A field element
 * fits its format to the field's value type and unit and attaches its condition formulas again
 * whenever the field or the kind of its values changes.
 */
#include "reportdef/paragraphs/RDParagraphElement.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/drawing/FontManager.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/report/RDRecordFields.h"
#include "values/RDDefaultFieldFormats.h"

RDParagraphElement::RDParagraphElement(const RDFontColour& fontColour, Twips characterSpacing)
    : fontColour(fontColour)
    , characterSpacing(characterSpacing)
{
}

// Tags have no characters either, so the count alone would take them for empty texts.
static bool isEmptyText(const RDParagraphElement& element)
{
    return isA<RDTextElement>(element) && element.getCharCount() == 0;
}

// Fields and tags can't merge with a neighbour, so an empty text is the one thing that they make
// redundant.
bool RDParagraphElement::absorbs(RDParagraphElement& next) { return isEmptyText(next); }

void RDParagraphElement::visitFields(RDFieldVisit& visit) const { fontColour.visitConditionFormulas(visit); }

// --- Text

RDTextElement::RDTextElement(KTString text, const RDFontColour& fontColour, Twips characterSpacing)
    : RDParagraphElement(fontColour, characterSpacing)
    , text(std::move(text))
{
}

// Runs that formulas colour stay apart, as one of them would lose its own.
static bool looksAlike(const RDParagraphElement& a, const RDParagraphElement& b)
{
    // Fonts are compared as pointers: two descriptions that happen to be equal count as alike only
    // if they share one font object.
    return a.fontColour.getFont() == b.fontColour.getFont() && a.fontColour.getColour() == b.fontColour.getColour()
        && a.characterSpacing == b.characterSpacing && a.fontColour.getFormulas().isEmpty()
        && b.fontColour.getFormulas().isEmpty();
}

bool RDTextElement::absorbs(RDParagraphElement& next)
{
    // The order of the cases matters. An empty follower is redundant whatever its look, and an
    // empty text here gives up its own look, so only two texts with characters have to look alike.
    // For example, an empty red text followed by a blue "ab" becomes a blue "ab", while a red "x"
    // refuses it.
    const auto* nextText = castTo<RDTextElement>(&next);
    if (!nextText)
        return false;
    if (nextText->text.isEmpty())
        return true;
    if (text.isEmpty()) {
        // The whole look has to move together with the characters, as `next` is removed once this
        // returns true.
        fontColour.setFont(next.fontColour.getFont());
        fontColour.setColour(next.fontColour.getColour());
        fontColour.takeFormulas(next.fontColour); // no clones, as formulas aren't removed while a report is loaded
        characterSpacing = next.characterSpacing;
    } else if (!looksAlike(*this, next)) {
        return false;
    }
    text += nextText->text;
    return true;
}

std::unique_ptr<RDParagraphElement> RDTextElement::clone() const
{
    return std::make_unique<RDTextElement>(text, fontColour, characterSpacing);
}

static bool isLineBreak(char16_t unit) { return unit == u'\r' || unit == u'\n'; }

// Line breaks become blanks, but for a single character at the end.
void RDTextElement::onLoaded()
{
    // This is a view into `text`, so `text` may only be replaced after the loop is done with it.
    const std::u16string_view stored = text.view();
    if (std::ranges::none_of(stored, &isLineBreak))
        return;
    std::u16string joined;
    for (std::size_t i = 0; i < stored.size(); ++i) {
        if (!isLineBreak(stored[i])) {
            joined += stored[i];
        } else if (i + 1 < stored.size()) {
            joined += u' ';
            // Two different break characters in a row are a pair, two equal ones are two breaks.
            // "a\r\nb" becomes "a b", but "a\n\nb" gets two blanks. At the end, "a\n" loses its
            // break, while "a\r\n" becomes "a" and a blank.
            if (isLineBreak(stored[i + 1]) && stored[i + 1] != stored[i])
                ++i; // both are one break
        }
    }
    text = KTString(joined);
}

// --- Fields

RDFieldElement::RDFieldElement()
    : RDParagraphElement(RDFontColour(), 0)
{
}

// Names of groups are texts here.
static RDFormatBasis basisOf(const RDFieldDefinition& field) { return {field.getValueType(), field.getUnit()}; }

static RDFieldFormat getDefaultFormat(const RDFieldDefinition* field)
{
    // Without a field there is no value type to choose a default for, so the format stays as
    // constructed.
    RDFieldFormat format;
    if (field)
        format.applyDefault(basisOf(*field));
    return format;
}

RDFieldElement::RDFieldElement(RDFieldDefinition* field, const RDFontColour& fontColour)
    : RDFieldElement(field, fontColour, getDefaultFormat(field))
{
}

// The copied format goes through setField(), which fits it to the field before the conditions are
// attached. Spacing starts at 0 and has to be set afterwards if another is wanted.
RDFieldElement::RDFieldElement(
    RDFieldDefinition* field, const RDFontColour& fontColour, const RDFieldFormat& fieldFormat)
    : RDParagraphElement(fontColour, 0)
    , fieldFormat(fieldFormat)
{
    (void)setField(field); // conditions that don't compile are kept
}

// The field is bound first because attachFormulas() reads it from m_field. A failure concerns only
// the conditions: the new field stays set and the format stays fitted. With null, the format is
// left as it is.
KTCode RDFieldElement::setField(RDFieldDefinition* field)
{
    m_field.set(field);
    if (field)
        fieldFormat.fitTo(basisOf(*field));
    return attachFormulas();
}

KTCode RDFieldElement::attachFormulas()
{
    // Both sets of conditions are attached even if the first fails. When both fail, the error of
    // the format is the one returned.
    const KTCode ofFont = fontColour.attachConditionFormulas(m_field.get());
    const KTCode ofFormat = fieldFormat.attachConditionFormulas(m_field.get());
    return ofFormat.failed() ? ofFormat : ofFont;
}

bool RDFieldElement::applySystemDefaultFormat()
{
    // The default is looked up by value type, so an element without a field can't have one.
    if (!m_field || !fieldFormat.common->useSystemDefaults)
        return false;
    RDDefaultFieldFormats::getInstance().applyUserDefaultFormat(fieldFormat.change(), m_field->getValueType());
    return true;
}

void RDFieldElement::visitFields(RDFieldVisit& visit) const
{
    // The conditions are visited even when the field is gone, as they may use fields of their own.
    RDParagraphElement::visitFields(visit);
    fieldFormat.visitConditionFormulas(visit);
    if (m_field)
        m_field->visitFields(visit);
}

std::unique_ptr<RDParagraphElement> RDFieldElement::clone() const
{
    auto copy = std::make_unique<RDFieldElement>(m_field.get(), fontColour, fieldFormat);
    // The constructor sets the spacing to 0, so it has to be carried over by hand.
    copy->characterSpacing = characterSpacing;
    return copy;
}

void RDFieldElement::dependeeChanged(KTObject& sender, const KTChange& change)
{
    const bool hasOtherValues = change.code == KTChange::valueTypeChanged || change.code == KTChange::valueSizeChanged
        || change.code == KTChange::totalChanged;
    // The binding is cleared only if the sender is the bound field. It happens before the change
    // is forwarded, so whoever is notified already gets null from getField().
    if (change.code == KTChange::goingAway && &sender == m_field.get()) {
        m_field.set(nullptr);
    } else if (hasOtherValues && m_field) {
        fieldFormat.fitTo(basisOf(*m_field));
        (void)attachFormulas(); // they may ask for the value
    }
    // Keep this as the last statement, and touch no member after it.
    changed(change); // the text may remove this element
}

KTResult<RDFieldDefinition*> findFieldForAreaPair(RDFieldDefinition& field, RDAreaPair& pair)
{
    auto* summary = castTo<RDSummaryFieldDefinition>(&field);
    // A total qualifies only if it has both a group and a summarised field. Other fields, and
    // sections without a group level, get back the field that was passed in.
    const bool isOfGroup = summary && summary->getGroup() && summary->getSettings().field;
    if (!isOfGroup || pair.getGroupLevel() == RDAreaPair::noLevel)
        return &field;
    RDReportDefinition* report = &pair.getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    // Only the group is replaced in this copy, so the total found or created shares all other
    // settings, and the original total keeps its group.
    RDSummarySettings settings = summary->getSettings();
    settings.group = &pair;
    return &report->getFieldManager().getOrCreateSummaryField(settings);
}

KTCode RDFieldElement::moveToAreaPair(RDAreaPair& pair)
{
    if (!m_field)
        return success;
    RDFieldDefinition* field = TRY(findFieldForAreaPair(*m_field, pair));
    // An unchanged field is not set again, which spares its format another fitting and its
    // conditions another attaching.
    return field == m_field.get() ? success : setField(field);
}

// --- Tags

RDTagElement::RDTagElement(Kind kind, const RDFieldElement& field)
    : RDParagraphElement(field.fontColour, field.characterSpacing)
    , kind(kind)
    , field(field)
{
}

// The copy refers to the same field element as this tag, so that element has to outlive both.
std::unique_ptr<RDParagraphElement> RDTagElement::clone() const { return std::make_unique<RDTagElement>(kind, field); }

// --- Records

// A format that stores and shows itself.
template <typename Format>
static constexpr KTRecordKind formatKind {
    [](KTRecordArchive& archive, const void* format) { return static_cast<const Format*>(format)->store(archive); },
    [](KTRecordArchive& archive, void* format) { return static_cast<Format*>(format)->load(archive); },
    [](KTString& out, const void* format) {
        out += u'\n';
        static_cast<const Format*>(format)->dump(out);
    },
};
template <auto member>
static constexpr KTRecordField format(const char* name)
{
    // Describes a member that brings its own store, load and dump, so that it can be listed among
    // the parts of a layout.
    return {name, &formatKind<KTMemberType<member>>, &findMember<member>};
}

std::optional<KTRecordLayout> RDTextElement::getLayout() const
{
    static constexpr KTRecordField fields[] = {
        stored<&RDTextElement::text>("text"),
        stored<&RDTextElement::characterSpacing>("characterSpacing"),
    };
    static constexpr KTRecordField parts[] = {format<&RDTextElement::fontColour>("font")};
    return KTRecordLayout {.type = RecordType::textElement,
        .level = 4,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfTextElement};
}

std::optional<KTRecordLayout> RDFieldElement::getLayout() const
{
    // "fieldAgain" has to come after "field": loadField() replaces the substitute that the first
    // reference may have set.
    static constexpr KTRecordField fields[] = {
        fieldReference<&RDFieldElement::m_field>("field"),
        reserved<std::int32_t {0}>(),
        stored<&RDFieldElement::characterSpacing>("characterSpacing"),
        byHand<&RDFieldElement::storeField, &RDFieldElement::loadField>("fieldAgain"),
    };
    static constexpr KTRecordField parts[] = {
        format<&RDFieldElement::fontColour>("font"), format<&RDFieldElement::fieldFormat>("format")};
    return KTRecordLayout {.type = RecordType::fieldElement,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfFieldElement};
}

KTCode storeTrueFieldPlace(KTRecordArchive& archive, const RDFieldDefinition* field)
{
    // Three values are written in every case, even for null, as loadField() reads three. A null
    // field gives false, noIndex and a default kind.
    const RDFieldManager* manager = field ? field->getFieldManager() : nullptr;
    const bool isExtended = field && RDFieldManager::isExtendedSpecialVarField(*field);
    std::uint16_t index = RDFieldManager::noIndex;
    if (manager) {
        // The file counts no such fields; every reader that knows them has them all, in the same order.
        using enum RDFieldManager::Indexing;
        index = TRY(manager->getFieldIndex(*field, isExtended ? inMemory : stored));
    }
    TRY(archive.store(isExtended));
    TRY(archive.store(index));
    return archive.storeEnum(field ? field->getFieldKindCode() : RDFieldKind());
}

KTCode RDFieldElement::storeField(KTRecordArchive& archive) const
{
    return storeTrueFieldPlace(archive, m_field.get());
}

KTCode RDFieldElement::loadField(KTRecordArchive& archive)
{
    bool counts = false;
    std::uint16_t index = RDFieldManager::noIndex;
    RDFieldKind kind {};
    // Index and kind are read even if the flag is false, as the archive has to move past them.
    TRY(archive.load(counts));
    TRY(archive.load(index));
    TRY(archive.loadEnum(kind));
    RDReportDefinition* report = counts ? RDReportDefinition::of(archive) : nullptr;
    // If nothing is found at that place, the field from the first reference stays. The binding is
    // set directly because onLoaded() fits the format and attaches the formulas later.
    if (RDFieldDefinition* field = report ? report->getFieldManager().getFieldByKindAndIndex(kind, index) : nullptr)
        m_field.set(field);
    return success;
}

void RDFieldElement::onLoaded()
{
    // The system's default comes first, as it may rewrite the format that is then fitted to the
    // field.
    applySystemDefaultFormat();
    if (m_field)
        fieldFormat.fitTo(basisOf(*m_field));
    (void)attachFormulas(); // conditions that don't compile are kept
}

KTCode RDParagraphElement::store(KTRecordArchive& archive)
{
    // An element without a layout, such as a tag, succeeds without writing anything.
    // RDParagraph::storeCounts() leaves tags out for that reason.
    const std::optional<KTRecordLayout> layout = getLayout();
    return layout ? storeRecord(archive, *layout, this) : success;
}

KTResult<std::unique_ptr<RDParagraphElement>> RDParagraphElement::loadNext(KTRecordArchive& archive)
{
    KTRecordType type;
    std::uint16_t storedVersion = 0;
    std::uint32_t length = 0;
    // The type in the header decides which class is created. A type other than the two below fails
    // the load instead of being skipped.
    TRY(archive.loadTSLVHeader(type, storedVersion, length));
    std::unique_ptr<RDParagraphElement> element;
    if (type == RecordType::textElement)
        element = std::make_unique<RDTextElement>();
    else if (type == RecordType::fieldElement)
        element = std::make_unique<RDFieldElement>();
    else
        return KTRStoreError(codes::notSupported);
    TRY(loadRecord(archive, *element->getLayout(), element.get()));
    element->finishLoading(RDReportDefinition::of(archive));
    // This check waits until the record has been read completely, so the archive is already past
    // it when a field element without a field is dropped.
    if (const auto* embedded = castTo<RDFieldElement>(element.get()); embedded && !embedded->getField())
        element.reset();
    return element;
}

void RDParagraphElement::finishLoading(RDReportDefinition* report)
{
    fitFontToFile(report);
    onLoaded();
}

void RDParagraphElement::fitFontToFile(RDReportDefinition* report)
{
    LogicalFont* font = fontColour.getFont();
    // Without a report nothing is scaled. That also means that `report` can't be null further
    // down.
    const std::int32_t percent = report ? report->getFontSizePercent() : 100;
    if (!font || percent == 100)
        return;
    KTFontDesc description = font->getFontDesc();
    // The product is formed in 64 bits so that it can't overflow, and the division drops the
    // fraction: a size of 205 at 90 percent gives 18450 / 100 = 184.
    description.size = static_cast<Twips>(std::int64_t {description.size} * percent / 100);
    // A font is looked up for the changed description instead of altering the old one, which other
    // elements may share.
    fontColour.setFont(report->getFontManager().findFont(description));
}

void RDParagraphElement::dump(KTString& out) const
{
    if (const std::optional<KTRecordLayout> layout = getLayout())
        dumpRecord(out, *layout, this);
}
