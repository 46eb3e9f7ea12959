/*
 * Implements the report object that shows one field's value, and its variant inside a cross-tab.
 * The field decides which formats fit, and its change notices arrive in dependeeChanged, which
 * updates the highlighting items, refits the format, attaches formulas again and only then sends
 * hints to the report. The highlighting items are the source of formulas built into m_fontColour
 * and m_adornment, so a change to the items has to be followed by rebuildHighlighting. Formats
 * exist as designed values and as overrides for a run; the getters prefer an override while there
 * is one. Deleting the field deletes the object, and listeners may do so too, so members are off
 * limits after such calls unless a LifeWatch says otherwise.
 */
#include "reportdef/reportobj/RDFieldObject.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/paragraphs/RDParagraphElement.h"
#include "reportdef/reportobj/RDObjectNames.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "values/PFFormattedValue.h"
#include "values/RDDefaultFieldFormats.h"

// Formatting-formula kinds

RDFieldObject::RDFieldObject() = default;

// With all three formats null the object counts as new, not as a copy, so it takes the default
// formats of its field.
RDFieldObject::RDFieldObject(RDSection& section, RDFieldDefinition& field, LogicalFont* font, std::uint32_t colour)
    : RDFieldObject(section, field, nullptr, nullptr, nullptr, font, colour)
{
}

RDFieldObject::RDFieldObject(RDSection& section, RDFieldDefinition& field, const RDReportObjectFormat* objectFormat,
    const RDAdornmentType* adornment, const RDFieldFormat* fieldFormat, LogicalFont* font, std::uint32_t colour,
    bool hasName)
    : RDReportObject(&section, objectFormat, adornment)
    , m_fontColour(font, colour)
{
    // The field has to be set before the formats, since applyDefaultFormats does nothing while
    // m_field is null.
    m_field.set(&field);
    if (fieldFormat)
        m_fieldFormat = *fieldFormat;
    else
        RDFieldObject::applyDefaultFormats();
    // One given format is enough to make this a copy. A copied memo field may then grow, whatever
    // the given object format says; the cross-tab constructor runs later and switches that off
    // again.
    const bool isCopy = objectFormat || adornment || fieldFormat;
    if (isCopy && isMemoType(field.getValueType()))
        m_objectFormat.change().canGrow = true;
    (void)attachAllFormulas(); // a formula that doesn't compile is kept
    if (hasName)
        getName(); // assigns the default name now
}

// Gives back the registrations made by followFieldsOf, so that no field keeps a dependent that is
// gone.
RDFieldObject::~RDFieldObject() { leaveFieldsOf(m_highlighting); }

KTString RDFieldObject::getKindName() const { return makeNameFromField(m_field.get()); }

// --- The field

KTCode RDFieldObject::setFieldDefinition(RDFieldDefinition* field)
{
    // Any assignment ends the unresolved state, even one of null or of the same field. The stored
    // reference to the missing field is lost with it.
    m_unresolved.reset();
    const bool isOther = field != m_field.get();
    m_field.set(field);
    if (!field)
        return success;
    // fitFormat reads m_field without testing it, so this must stay below the return for a null
    // field.
    if (isOther)
        fitFormat();
    if (isOther && !m_highlighting.empty()) {
        // Presents the new field to the items as if its type had just changed. The result isn't
        // needed, because the formulas are rebuilt in either case.
        updateHighlighting(*field, KTChange::valueTypeChanged); // drops what doesn't fit the type
        rebuildHighlighting();
    }
    // A failure here doesn't undo the assignment: the new field and the fitted format stay.
    return attachAllFormulas();
}

KTCode RDFieldObject::attachAllFormulas()
{
    // One failure doesn't stop the others. If the formulas of both m_fontColour and m_objectFormat
    // fail, all four formats are still tried and the code of m_objectFormat, the later one, is
    // returned.
    KTCode last;
    auto attach = [&](auto& format) {
        if (const KTCode code = attachFormulas(format); code.failed())
            last = code;
    };
    attach(m_fontColour);
    attach(m_fieldFormat);
    attach(m_objectFormat);
    attach(m_adornment);
    // Whatever comes of the hyperlink's formulas has no part in the returned code.
    if (RDHyperlinkInfo* link = getHyperlinkInfo())
        link->attachFormulas();
    return last;
}

KTCode RDFieldObject::setSection(RDSection* section)
{
    if (section == getSection())
        return success;
    TRY(RDReportObject::setSection(section));

    // An unresolved object must not go on to setFieldDefinition, which would discard the reference
    // that has to be stored again.
    if (!section || !m_field || !isResolved())
        return success;
    // The new area pair may call for a different field than the one shown. If it is the same one,
    // formats and formulas are left alone.
    RDFieldDefinition* field = TRY(findFieldForAreaPair(*m_field, section->getAreaPair()));
    return field == m_field.get() ? success : setFieldDefinition(field);
}

namespace {

// Detects whether an object is destroyed while its listeners are notified.
class LifeWatch final : public KTObject {
public:
    // The watch is an object apart from the one it watches, so it can still be asked after that
    // one is destroyed.
    explicit LifeWatch(KTObjectWithDependencies& object) { object.addDependent(*this); }
    void dependeeChanged(KTObject&, const KTChange& change) override { m_isGone |= change.code == KTChange::goingAway; }
    bool isGone() const { return m_isGone; }

private:
    bool m_isGone = false;
};

} // namespace

void RDFieldObject::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDReportObject::dependeeChanged(sender, change);
    auto* field = castTo<RDFieldDefinition>(&sender);
    if (!field)
        return;
    // The sender may be the shown field, a field that only highlighting items refer to, or both,
    // so the two roles are judged separately.
    const bool isShown = field == m_field.get();
    const bool hasOtherHighlighting = updateHighlighting(*field, change.code);
    if (isShown && (change.code == KTChange::goingAway || change.code == KTChange::fieldRemoved)) {
        // The field is let go before deleteWithField, which may destroy this object. Nothing after
        // that call may touch a member, hence the immediate return.
        m_field.set(nullptr);
        deleteWithField();
        return;
    }

    const bool isOfOtherType = isShown && change.code == KTChange::valueTypeChanged;
    // The kinds of change differ in what they cause. A new value type refits the format, attaches
    // the formulas and sends objectChanged; a new size or prompting does the same without the
    // refit; a changed total only refits the format.
    const bool looksOther = isOfOtherType
        || (isShown && (change.code == KTChange::valueSizeChanged || change.code == KTChange::promptingChanged));
    if (isOfOtherType || (isShown && change.code == KTChange::totalChanged))
        fitFormat();
    if (hasOtherHighlighting || (isOfOtherType && !m_highlighting.empty())) // whose values are of the new type now
        rebuildHighlighting();
    if (looksOther)
        (void)attachAllFormulas(); // a formula that doesn't compile is kept

    RDReportDefinition* report = getReport();
    if (!report)
        return;
    // From here on a listener may delete this object. The second hint therefore depends on the
    // watch, and uses only locals until the watch has answered.
    const LifeWatch watch(*this);
    if (hasOtherHighlighting)
        report->sendChangeHint(RDChange::conditionalFormats, {.object = this});
    if (looksOther && !watch.isGone())
        report->sendChangeHint(RDChange::objectChanged, {.object = this});
}

void RDFieldObject::deleteWithField()
{
    RDReportDefinition* report = getReport();
    if (!report)
        return;
    const LifeWatch watch(*this);
    // getName would give an unnamed object a default name, so an empty one is passed instead. The
    // heading is looked up first, while this object still exists to supply its name.
    if (RDReportObject* heading = findHeadingFor(*report, isNamed({}) ? KTString() : getName()))
        report->deleteObject(*heading);
    // Deleting the heading notifies listeners, which may already have deleted this object.
    if (!watch.isGone())
        report->deleteObject(*this);
}

// --- Highlighting

static std::vector<std::unique_ptr<HighlightingItem>> cloneItems(
    std::span<const std::unique_ptr<HighlightingItem>> items)
{
    std::vector<std::unique_ptr<HighlightingItem>> clones;
    clones.reserve(items.size());
    for (const std::unique_ptr<HighlightingItem>& item : items)
        clones.push_back(item->clone());
    return clones;
}

void RDFieldObject::followFieldsOf(HighlightingItems items)
{
    // Counts the items registered so far, so that an exception gives back exactly those. If the
    // third item fails, count is 2 and the first two are released.
    std::size_t count = 0;
    KTAtEnd undo([&] { leaveFieldsOf(items.first(count)); });
    for (; count < items.size(); ++count) {
        if (items[count]->field)
            items[count]->field->addDependent(*this);
    }
    undo.dismiss();
}

void RDFieldObject::leaveFieldsOf(HighlightingItems items)
{
    for (const std::unique_ptr<HighlightingItem>& item : items) {
        if (item->field)
            item->field->removeDependent(*this);
    }
}

bool RDFieldObject::updateHighlighting(const RDFieldDefinition& changed, KTChange::Code code)
{
    bool isOther = false;
    // The index moves on only past items that stay. If B is dropped from A, B, C, the index
    // remains 1 and C is examined next. The size is read anew in each round because the list may
    // shrink.
    for (std::size_t i = 0; i < m_highlighting.size();) { // releasing a field may remove further items
        const HighlightingItem::Reaction reaction = m_highlighting[i]->onFieldChanged(changed, code, m_field.get());
        isOther |= reaction != HighlightingItem::Reaction::keep;
        if (reaction != HighlightingItem::Reaction::drop) {
            ++i;
            continue;
        }
        // The item leaves the list before its field is released, so a nested call caused by the
        // release finds a consistent list without it.
        const std::unique_ptr<HighlightingItem> dropped = std::move(m_highlighting[i]); // may hold fields as the last
        m_highlighting.erase(m_highlighting.begin() + static_cast<std::ptrdiff_t>(i));
        leaveFieldsOf({&dropped, 1});
    }
    return isOther;
}

// Compiling the formulas compiles those that they refer to. One of these may take another type, of which this object is
// notified: then its items change, and the formulas are made once more.
void RDFieldObject::rebuildHighlighting()
{
    // A call that arrives during a build only marks the result as outdated; the loop of the outer
    // call then builds again. This avoids building recursively while formulas are half made.
    if (m_highlightingState != HighlightingState::ready) {
        m_highlightingState = HighlightingState::outdated;
        return;
    }
    // Restores the ready state even if a build throws. Otherwise later calls would only mark the
    // state and never build.
    const KTAtEnd end([this] { m_highlightingState = HighlightingState::ready; });
    do {
        m_highlightingState = HighlightingState::inWork;
        buildHighlighting();
    } while (m_highlightingState == HighlightingState::outdated);
}

void RDFieldObject::buildHighlighting()
{
    RDReportDefinition* report = getReport();
    // Formulas left from earlier items have to be cleared here, or they would stay in effect after
    // the last item is gone.
    if (m_highlighting.empty() || !report) {
        m_fontColour.clearHighlightingFormulas();
        m_adornment.clearHighlightingFormulas();
        return;
    }
    std::vector<std::unique_ptr<HighlightingItem>> items = cloneItems(m_highlighting); // as its own may change
    RDFieldManager& manager = report->getFieldManager();
    RDReportObject* owner = this;
    const KTCode font = m_fontColour.buildHighlightingFormulas(manager, items, owner, m_field.get());
    const KTCode border = m_adornment.buildHighlightingFormulas(manager, items, owner, m_field.get());
    // Both sets are built even if the first fails, but one failure at most is reported, the font's
    // before the border's.
    if (font.failed() || border.failed())
        report->reportError(font.failed() ? font : border);
}

void RDFieldObject::setHighlightingItems(std::span<const std::unique_ptr<HighlightingItem>> items)
{
    // The order lets the caller pass the object's own list and leaves that list unchanged if
    // memory runs out while copying or registering. After the swap, clones holds the old items,
    // whose registrations are then given back. A field used by old and new items stays followed
    // throughout.
    std::vector<std::unique_ptr<HighlightingItem>> clones = cloneItems(items);
    followFieldsOf(clones);
    m_highlighting.swap(clones);
    leaveFieldsOf(clones);
    rebuildHighlighting();
}

// --- Formats

const RDFontColour* RDFieldObject::getFontColour() const
{
    return m_formattingFontColour ? m_formattingFontColour.get() : &m_fontColour;
}

const RDFieldFormat* RDFieldObject::getFieldFormat() const
{
    return m_formattingFieldFormat ? m_formattingFieldFormat.get() : &m_fieldFormat;
}

KTCode RDFieldObject::setFontColour(const RDFontColour& fontColour)
{
    // An object outside any section refuses new formats and changes nothing; setFieldFormat keeps
    // the same rule.
    if (!getSection())
        return KTRStoreError(codes::notSupported);
    applyFormat(fontColour, m_fontColour, m_formattingFontColour);
    return success;
}

KTCode RDFieldObject::setFieldFormat(const RDFieldFormat& format)
{
    if (!getSection())
        return KTRStoreError(codes::notSupported);
    // Copied before anything is written, since the argument may be the object's own format and the
    // system format may replace these values below.
    const RDNumericFieldFormatInstance given = format.number.get();
    applyFormat(format, m_fieldFormat, m_formattingFieldFormat);

    // It may come from a field of another type. Hosts may give a number a symbol of their own all the same.
    RDFieldFormat& target = isFormatting() ? *m_formattingFieldFormat : m_fieldFormat;
    if (m_field)
        target.fitTo(getFormatBasis());
    // Only the three symbol settings return to what the caller gave; the other number settings
    // remain those of the system format.
    if (followSystemFormat(target)) {
        RDNumericFieldFormatInstance& number = target.number.change();
        number.currencySymbolType = given.currencySymbolType;
        number.currencySymbol = given.currencySymbol;
        number.currencyPosition = given.currencyPosition;
    }
    return success;
}

void RDFieldObject::beginFormatForRun(RDFormatFamily family)
{
    RDReportObject::beginFormatForRun(family);
    // The first change in a run starts from a copy of the designed format. An existing override is
    // kept, so a second call doesn't discard earlier changes. The test below relies on the order
    // of RDFormatFamily: every value from common onwards is treated as part of the field's format.
    if (family == RDFormatFamily::fontColour && !m_formattingFontColour)
        (void)setFontColour(m_fontColour);
    else if (family >= RDFormatFamily::common && !m_formattingFieldFormat) // a part of the field's format
        (void)setFieldFormat(m_fieldFormat);
}

void RDFieldObject::clearRuntimeOverrides()
{
    // Without overrides the getters return the designed formats again.
    RDReportObject::clearRuntimeOverrides();
    m_formattingFontColour.reset();
    m_formattingFieldFormat.reset();
}

bool RDFieldObject::hasRuntimeState() const
{
    return RDReportObject::hasRuntimeState() || m_formattingFontColour || m_formattingFieldFormat;
}

// --- Formats that come by themselves

// The option is only stored; it changes nothing that is shown. Files have one value for default formats and another for
// the objects made from them.
static void raiseAuxiliaryOptions(RDFieldFormat& format)
{
    // Only 1 becomes 2, in the number and currency parts alike; other values stay, so a second
    // pass changes nothing. The value is read first so that change is called only where there is
    // something to write.
    constexpr std::uint16_t ofDefaultFormat = 1, ofObject = 2;
    for (RDNumericFieldFormat* part : {&format.number, &format.currency}) {
        if (part->get().auxiliaryOption == ofDefaultFormat)
            part->change().auxiliaryOption = ofObject;
    }
}

void RDFieldObject::applyDefaultFormats()
{
    if (!m_field)
        return;
    m_fieldFormat.applyDefault(getFormatBasis());
    raiseAuxiliaryOptions(m_fieldFormat);
}

void RDFieldObject::fitFormat()
{
    // Needs a field, which both callers ensure: setFieldDefinition has returned for null, and
    // dependeeChanged comes here only if the sender is the shown field. The format of a template
    // field is left as it is.
    if (m_field->isTemplateField())
        return;
    m_fieldFormat.fitTo(getFormatBasis());
    raiseAuxiliaryOptions(m_fieldFormat);
}

bool RDFieldObject::followSystemFormat(RDFieldFormat& format) const
{
    // The result tells whether the format was overwritten. setFieldFormat depends on this to know
    // when to put the caller's currency symbol back.
    if (!m_field || !format.common->useSystemDefaults)
        return false;
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    const RDValueType type = m_field->getSourceValueType();
    if (!defaults.getFieldFormatForValueType(type))
        return false;
    defaults.applyUserDefaultFormat(format.change(), type);
    raiseAuxiliaryOptions(format);
    return true;
}

KTCode RDFieldObject::finishLoading()
{
    // The result is ignored, since false just means that there is no field, that the format
    // doesn't follow the system or that its type has no system default.
    followSystemFormat(m_fieldFormat);
    rebuildHighlighting();
    return RDReportObject::finishLoading();
}

void RDFieldObject::applySystemDefaultFormats()
{
    if (m_field && m_fieldFormat.common->useSystemDefaults) {
        const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
        const RDValueType type = m_field->getValueType();
        const RDValueType sourceType = m_field->getSourceValueType();
        // The value type's format is applied first and the source type's over it, so the latter
        // wins where both set the same thing.
        defaults.applyUserDefaultFormat(m_fieldFormat.change(), type);
        if (sourceType != type)
            defaults.applyUserDefaultFormat(m_fieldFormat.change(), sourceType);
    }
    // The hint is sent even if no format was applied.
    if (RDReportDefinition* report = getReport())
        report->sendChangeHint(RDChange::objectChanged, {.object = this});
}

// --- What it shows

bool RDFieldObject::supportsCanGrow() const { return m_field && isTextType(m_field->getValueType()); }

bool RDFieldObject::hasInterpretedText() const
{
    if (!supportsCanGrow())
        return false;
    const RDStringFieldFormat& format = getFieldFormat()->string;
    // A formula for the interpretation is enough, as it may yield RTF or HTML whatever the fixed
    // setting says.
    return format->textInterpretation == vxRTFText || format->textInterpretation == vxHTMLText
        || format.getFormulas().get(RDFormattingKind::textInterpretation);
}

TwipSize measureField(const RDFieldDefinition& field, const RDFieldFormatInstance& format, const LogicalFont& font)
{
    constexpr std::uint32_t longestText = 41;
    constexpr std::uint32_t memoSample = 21;
    constexpr float roomForConstants = 1.35F;
    constexpr Twips ofNoSample = 1440;
    const RDValueType type = field.getValueType();
    // Memos are tested first, as they may count as text too. A string field of size 255 is
    // measured as 41, one of size 12 as 12, and any memo as 21.
    const std::uint32_t valueSize = isMemoType(type) ? memoSample
        : isTextType(type)                           ? std::min(field.getValueSize(), longestText)
                                                     : field.getValueSize();
    // A width of 0 means that there was nothing to measure, and is replaced by 1440 twips, which
    // is one inch.
    Twips width = measureWidestValue(isTextType(type) ? RDValueType::string : type, valueSize, format, font);
    if (width == 0)
        width = ofNoSample;
    // Constants get 35 percent more, so 1000 twips become 1350. The replacement width is stretched
    // as well, from 1440 to 1944.
    if (field.isConstant())
        width = toTwips(static_cast<std::int64_t>(static_cast<float>(width) * roomForConstants));
    return {width, font.getHeight()};
}

std::optional<TwipSize> RDFieldObject::getFittingSize() const
{
    // Measures with the designed font and format, even while overrides exist. Without a font or a
    // field there is no size.
    const LogicalFont* font = m_fontColour.getFont();
    return font && m_field ? std::optional(measureField(*m_field, m_fieldFormat.get(), *font)) : std::nullopt;
}

// The size fits a typical value. Long texts break.
std::optional<TwipSize> RDFieldObject::getPreferredSize() const
{
    LogicalFont* font = m_fontColour.getFont();
    if (!font)
        return {};
    auto widthOf = [&](const char16_t* value) { return TwipSize {font->getWidth(value), font->getHeight()}; };
    // An object without a field is sized like a string.
    const RDValueType type = m_field ? m_field->getValueType() : RDValueType::string;
    switch (type) {
    case RDValueType::int8s:
    case RDValueType::int8u:
        return widthOf(u"-555");
    case RDValueType::int16s:
    case RDValueType::int16u:
        return widthOf(u"-55,555");
    case RDValueType::int32s:
    case RDValueType::int32u:
        return widthOf(u"-5,555,555,555");
    case RDValueType::number:
        return widthOf(u"-55,555,555.56");
    case RDValueType::currency:
        return widthOf(u"($55,555,555.56)");
    case RDValueType::boolean:
        return widthOf(u"False");
    case RDValueType::date:
        return widthOf(u"12/30/1999");
    case RDValueType::time:
        return widthOf(u"12:55:55 AM");
    case RDValueType::dateTime:
        return widthOf(u"12/30/1999  12:55:55 AM");
    default:
        break;
    }
    // For a string the value size is in bytes. A size of 60 gives 30 characters; a size of 200
    // gives 100, cut to 40, or to 12 in a cross-tab. Memos, and objects without a field, take the
    // full limit.
    const std::uint32_t mostCharacters = isInCrossTab() ? 12 : 40;
    std::uint32_t characters = mostCharacters;
    if (m_field && type == RDValueType::string)
        characters = std::min<std::uint32_t>(m_field->getValueSize() / sizeof(char16_t), mostCharacters);
    return TwipSize {font->getAverageWidth() * static_cast<Twips>(characters), font->getHeight()};
}

std::optional<Twips> RDFieldObject::getBaseline() const
{
    LogicalFont* font = m_fontColour.getFont();
    return font ? std::optional(font->getAscent()) : std::nullopt;
}

void RDFieldObject::raiseMinimumExtent(Twips& width, Twips& height) const
{
    if (!supportsCanGrow())
        return;
    // The extent has to hold at least the indents. They are added in 64 bits so that the sum can't
    // overflow, and a negative right indent counts as 0: with -200 for the first line, 500 left
    // and -100 right, the result is 300.
    const RDStringFieldFormatInstance& format = getFieldFormat()->string.get();
    const std::int64_t indents =
        std::int64_t {format.firstLineIndent} + format.leftIndent + std::max(format.rightIndent, 0);
    // Rotated text runs along the height, so the indents limit that instead. The other extent is
    // left alone, and neither is ever reduced.
    Twips& extent = getObjectFormat()->textRotation != 0 ? height : width;
    extent = std::max(extent, toTwips(indents));
}

static KTCode typeText(RDValueType type)
{
    using enum RDValueType;
    // Currency comes before the numeric test so that it gets its own text even if it counts as a
    // number.
    if (type == currency)
        return codes::typeCurrency;
    if (isNumericType(type))
        return codes::typeNumber;
    if (isMemoType(type))
        return codes::typeMemo;
    switch (type) {
    case boolean:
        return codes::typeBoolean;
    case date:
        return codes::typeDate;
    case time:
        return codes::typeTime;
    case string:
        return codes::typeString;
    case dateTime:
        return codes::typeDateTime;
    default:
        return success;
    }
}

KTString RDFieldObject::getDefaultToolTip() const
{
    KTString name, type;
    // An unresolved object holds only a placeholder, whose name would mislead, so a general text
    // is used.
    if (m_field && isResolved())
        name = m_field->getDisplayName();
    else
        name.loadString(codes::unknownFieldObject);
    // A failed code is no error here: it means that typeText found a text to load. For a type
    // without one, the brackets stay empty.
    if (const KTCode text = typeText(m_field ? m_field->getValueType() : RDValueType::string); text.failed())
        type.loadString(text);
    return name + u" (" + type + u")";
}

void RDFieldObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    // Visits the formulas of the designed formats, not those of overrides, and then what the field
    // itself refers to.
    RDReportObject::visitConditionFormulas(visit);
    m_fontColour.visitConditionFormulas(visit);
    m_fieldFormat.visitConditionFormulas(visit);
    if (m_field)
        m_field->visitFields(visit);
}

bool RDFieldObject::isSingleUseField() const { return m_field && m_field->isSingleUseField(); }

// --- In a cross-tab

RDFieldObjectInCrossTab::RDFieldObjectInCrossTab(RDReportObject& grid)
    : m_grid(grid)
{
}

RDFieldObjectInCrossTab::RDFieldObjectInCrossTab(RDReportObject& grid, RDSection& section, RDFieldDefinition& field,
    const RDReportObjectFormat* objectFormat, const RDAdornmentType* adornment, const RDFieldFormat* fieldFormat,
    LogicalFont* font, std::uint32_t colour)
    : RDFieldObject(section, field, objectFormat, adornment, fieldFormat, font, colour, false)
    , m_grid(grid)
{
    // The base constructor may have allowed growth for a copied memo field. Cells don't grow by
    // themselves, so this must come after it.
    m_objectFormat.change().canGrow = false;
}

void RDFieldObjectInCrossTab::setSize(TwipSize size)
{
    // The grid is asked first and may take over the resizing; if it declines, the object sets its
    // own size. While formatting, the grid isn't asked.
    if (isFormatting() || !m_grid.resizeObject(*this, size))
        RDFieldObject::setSize(size);
}

void RDFieldObjectInCrossTab::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The grid checks its references first, because the base class sends hints whose listeners may
    // destroy this object.
    if (&sender == getFieldDefinition() && change.code == KTChange::valueTypeChanged)
        m_grid.validateGroupReferences();
    RDFieldObject::dependeeChanged(sender, change);
}

void RDFieldObjectInCrossTab::deleteWithField()
{
    // The whole grid goes, not just this cell, and no heading is looked for. This object may be
    // gone when the call returns.
    if (RDReportDefinition* report = m_grid.getReport())
        report->deleteObject(m_grid);
}
