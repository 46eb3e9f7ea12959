/*
 * Holds the objects, ruler and options of one section of a report area, and keeps the design apart
 * from what a format event sets. The area's kind and side pick a table row with the names, record
 * types and default height. While formatting, changes of height and options go to overrides, which
 * are dropped before the next event and at the end of a run; otherwise they change the design, and
 * a new height is announced to the report. Loading takes the counts first, then options, objects
 * and ruler in the order in which storing wrote them.
 */
#include "reportdef/reportobj/sections/RDSection.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTEraseLast.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

namespace {

struct SectionKind {
    RDAreaPairKind pair;
    RDAreaSide side;
    const char16_t* kindName;
    KTCode longName;
    KTCode shortName;
    RecordType begin;
    RecordType end;
    Twips defaultHeight;
};

} // namespace

static const SectionKind& getSectionKind(const RDArea& area)
{
    using Pair = RDAreaPairKind;
    using Type = RecordType;
    using enum RDAreaSide;
    // clang-format off
    static constexpr SectionKind kinds[] = {
        {Pair::page,   header, u"PageHeaderSection",   codes::pageHeaderSectionName,   codes::pageHeaderShortName,
            Type::pageHeaderSection,   Type::endOfPageHeaderSection,   600},
        {Pair::page,   footer, u"PageFooterSection",   codes::pageFooterSectionName,   codes::pageFooterShortName,
            Type::pageFooterSection,   Type::endOfPageFooterSection,   600},
        {Pair::report, header, u"ReportHeaderSection", codes::reportHeaderSectionName, codes::reportHeaderShortName,
            Type::reportHeaderSection, Type::endOfReportHeaderSection, 600},
        {Pair::report, footer, u"ReportFooterSection", codes::reportFooterSectionName, codes::reportFooterShortName,
            Type::reportFooterSection, Type::endOfReportFooterSection, 600},
        {Pair::group,  header, u"GroupHeaderSection",  codes::groupHeaderSectionName,  codes::groupHeaderShortName,
            Type::groupHeaderSection,  Type::endOfGroupHeaderSection,  220},
        {Pair::group,  footer, u"GroupFooterSection",  codes::groupFooterSectionName,  codes::groupFooterShortName,
            Type::groupFooterSection,  Type::endOfGroupFooterSection,  220},
        {Pair::detail, header, u"DetailSection",       codes::detailSectionName,       codes::detailShortName,
            Type::detailSection,       Type::endOfDetailSection,       220},
    };
    // clang-format on
    for (const SectionKind& kind : kinds) {
        if (kind.pair == area.getKind() && kind.side == area.getSide())
            return kind;
    }
    // Catches a detail area whose side is not header. The detail row must therefore stay last in
    // the table, since a row added below it would become the fallback.
    return *std::rbegin(kinds);
}

RDSection::RDSection(RDArea& area)
    : m_area(area)
    , m_height(getSectionKind(area).defaultHeight)
    , m_options(area.getKind(), area.isHeader(), true, area.options->areaRestriction)
{
}

// The notice goes out first, while the section is still complete. In the loop an object leaves
// m_objects before it is destroyed, because removeObject hands back its owner and the erase is
// done by then; removals that its destructor sets off find a consistent list.
RDSection::~RDSection()
{
    changed(KTChange::goingAway); // lines and boxes forget it as their end section
    m_ruler.reset();
    // Destroying an object may delete others of this section.
    while (!m_objects.empty())
        removeObject(*m_objects.back());
}

plat::Guid RDSection::getCoclassID() const { return plat::Guid("{AF3768C2-6120-4E28-96DD-63FD2DC27B7A}"); }

// Details count as one level below the innermost group: with 3 groups they get 4. A group section
// has the level of its pair, and page and report sections have 0.
std::uint16_t RDSection::getGroupLevel() const
{
    if (getKind() == RDAreaPairKind::detail)
        return static_cast<std::uint16_t>(getReport()->getNGroups() + 1);
    return getAreaPair().isGroup() ? getAreaPair().getGroupLevel() : 0;
}

bool RDSection::acceptsSummaries() const { return getAreaPair().getGroupLevel() != RDAreaPair::noLevel; }

// --- Names

KTString RDSection::getKindName() const { return getSectionKind(m_area).kindName; }

// The sequence runs a to z, aa to zz, and continues with aba.
KTString RDSection::getLetters(std::size_t index, char16_t base)
{
    constexpr std::size_t letterCount = 26;
    std::u16string letters;
    // Index 26 gives "a" with 1 left over, which the last step turns into a leading "a": "aa". For
    // 701 the rest is "z" with 26 left, and the loop must stop there so that 26 becomes "z" too,
    // giving "zz". For 702, 27 is left, so the loop runs again and "aba" results.
    do {
        letters.insert(letters.begin(), static_cast<char16_t>(base + index % letterCount));
        index /= letterCount;
    } while (index > letterCount);
    if (index != 0)
        letters.insert(letters.begin(), static_cast<char16_t>(base + index - 1));
    return letters;
}

// A given suffix is used as it is, even an empty one. Without one, a section gets letters only if
// its area has several sections. Group messages take the level first and the letters second, so
// the second section of a level 2 group passes 2 and the letter for index 1.
KTString RDSection::makeName(KTCode message, const std::optional<KTString>& suffix) const
{
    const KTString letters = suffix.value_or(m_area.getSections().size() == 1 ? KTString() : getLetters(m_index));
    KTString name;
    if (getAreaPair().isGroup())
        name.loadMessage(message, {std::int64_t {getGroupLevel()}, letters.view()});
    else
        name.loadMessage(message, {letters.view()});
    return name;
}

KTString RDSection::getLongName(const std::optional<KTString>& suffix) const
{
    return getAreaPair().appendCondition(
        makeName(getSectionKind(m_area).longName, suffix), RDAreaPair::ConditionForm::formulaName);
}

KTString RDSection::getNameWithFieldLabels(const std::optional<KTString>& suffix) const
{
    return getAreaPair().appendCondition(
        makeName(getSectionKind(m_area).longName, suffix), RDAreaPair::ConditionForm::displayName);
}

KTString RDSection::getPlainName() const
{
    return getAreaPair().appendCondition(
        makeName(getSectionKind(m_area).longName, {}), RDAreaPair::ConditionForm::plain);
}

KTString RDSection::getShortName() const { return makeName(getSectionKind(m_area).shortName, {}); }

void RDSection::ensureXmlTagName()
{
    const bool wasUnnamed = ::ensureXmlTagName(*getReport(), xmlTag, u"FormattedSection", getLongName());
    // Applies only when the tag was named just now, so a section that already had a name keeps its
    // setting.
    if (wasUnnamed && (getKind() == RDAreaPairKind::page || m_area.flagsSectionTags != 0))
        xmlTag.isLeftOut = 1;
}

// --- Formatting

void RDSection::clearOverrides()
{
    m_overrideHeight.reset();
    m_overrideOptions.reset();
    for (const auto& object : m_objects)
        object->endFormatting();
}

void RDSection::endRun()
{
    m_state = State::design;
    clearOverrides();
}

void RDSection::fireFormatEvent(DSDataContext& context)
{
    // Clears what the previous event left behind. This comes before the check for listeners, so
    // that old overrides go away even when nobody listens any more.
    if (std::exchange(m_hadFormatEvent, false))
        clearOverrides();
    if (!hasFormatListeners())
        return;
    m_hadFormatEvent = true;
    beginFormatEvent();
    formatListener->fireFormat(context);
    endFormatEvent();
}

void RDSection::beginFormatEvent()
{
    clearOverrides();
    m_state = State::formatting;
}

// --- Size

void RDSection::setHeightValue(Twips height)
{
    height = limitReach(height);
    if (isFormatting())
        m_overrideHeight = height;
    else
        m_height = height;
}

// Unless forced, the height can't cut into the contents: with a minimum of 500, a request for 300
// becomes 500, and nothing is sent if the section already has that height.
void RDSection::setHeight(Twips height, Force force)
{
    if (force == Force::no)
        height = std::max(height, getMinimumHeight());
    const Twips oldHeight = getHeight();
    if (height == oldHeight)
        return;
    setHeightValue(height);
    // An override leaves the design as it was, so the report is neither told nor marked as
    // modified.
    if (isFormatting())
        return;
    RDReportDefinition& report = *getReport();
    report.sendChangeHint(RDChange::sectionHeight, {.section = this, .oldHeight = oldHeight});
    report.setModified();
}

Twips RDSection::getMinimumHeight(Guidelines which) const
{
    Twips height = 0;
    for (const auto& object : m_objects) {
        const auto* drawing = castTo<RDDrawingObject>(object.get());
        // A drawing that ends in a section counts here only with its start. Its end is counted by
        // the section that lists it in m_endingObjects: a box from 100 in this section to 50 in
        // the next needs 100 here and 50 there.
        const bool hasEnd = drawing && drawing->getEndSection();
        height = std::max(height, hasEnd ? object->getPosition().y : object->getRectWithBorder().bottom);
    }
    for (const RDDrawingObject* object : m_endingObjects)
        height = std::max(height, object->endPoint.y);
    for (const auto& guideline : getGuidelines()) {
        if (which == Guidelines::all || !guideline->getConnections().empty())
            height = std::max(height, guideline->position);
    }
    return height;
}

// --- Options

RDSectionOptions& RDSection::getOptionsToChange()
{
    // The first change during formatting copies the design options, and later ones go to the same
    // copy, so settings that the event doesn't touch keep their designed values.
    if (!isFormatting())
        return m_options;
    if (!m_overrideOptions)
        m_overrideOptions = std::make_unique<RDSectionOptions>(m_options);
    return *m_overrideOptions;
}

void RDSection::setSectionOptions(const RDSectionOptions& options)
{
    if (RDSectionOptions& target = getOptionsToChange(); &target != &options)
        target = options;
}

RDFormulaFieldDefinition* RDSection::getConditionFormula(RDFormattingKind kind) const
{
    return getSectionOptions().getConditionFormula(kind);
}

// --- Objects

std::optional<std::size_t> RDSection::indexOfObject(const RDReportObject& object) const
{
    auto found = std::ranges::find(m_objects, &object, &std::unique_ptr<RDReportObject>::get);
    return found == m_objects.end() ? std::nullopt : std::optional<std::size_t>(found - m_objects.begin());
}

RDReportObject& RDSection::addObject(std::unique_ptr<RDReportObject> object, std::size_t index)
{
    // The object learns its section before it enters the list. A failure is reported but does not
    // stop the insertion, and the section owns the object either way.
    if (object->getSection() != this) {
        if (const KTCode code = object->setSection(this); code.failed())
            getReport()->reportError(code);
    }
    auto place = m_objects.begin() + static_cast<std::ptrdiff_t>(std::min(index, m_objects.size()));
    return **m_objects.insert(place, std::move(object));
}

std::unique_ptr<RDReportObject> RDSection::removeObject(RDReportObject& object)
{
    // Searches from the back, so the destructor, which removes the last object each time, finds it
    // at once.
    auto found =
        std::find_if(m_objects.rbegin(), m_objects.rend(), [&](const auto& own) { return own.get() == &object; });
    if (found == m_objects.rend())
        return nullptr;
    std::unique_ptr<RDReportObject> removed = std::move(*found);
    // The base of a reverse iterator lies one place after its element, so it takes one more step
    // to reach the element itself.
    m_objects.erase(std::next(found).base());
    return removed;
}

// The object is already out of the list when it prepares and sends its notice, but it stays alive
// until the end of the block. An object of another section is left alone.
void RDSection::deleteObject(RDReportObject& object)
{
    if (std::unique_ptr<RDReportObject> removed = removeObject(object)) {
        KTDoIfPossible([&] { removed->prepareForRemoval(); });
        removed->changed(KTChange::goingAway);
    }
}

RDFieldObject* RDSection::findFieldObjectForField(const RDFieldDefinition& field) const
{
    for (const auto& object : m_objects) {
        if (auto* shown = castTo<RDFieldObject>(object.get()); shown && shown->getFieldDefinition() == &field)
            return shown;
    }
    return nullptr;
}

static RDSummaryFieldDefinition* getShownSummary(const RDReportObject& object)
{
    return isA<RDFieldObject>(object) ? castTo<RDSummaryFieldDefinition>(object.getFieldDefinition()) : nullptr;
}

// Compares settings, not identity, so a different summary field with the same settings matches
// too. The cast is valid because getShownSummary returns null for anything but a field object.
RDFieldObject* RDSection::findFieldObjectForSummary(const RDSummarySettings& settings) const
{
    for (const auto& object : m_objects) {
        if (const RDSummaryFieldDefinition* summary = getShownSummary(*object);
            summary && summary->getSettings().isSameAs(settings))
            return static_cast<RDFieldObject*>(object.get());
    }
    return nullptr;
}

RDTextObject* RDSection::findTextObjectByText(const KTString& text) const
{
    for (const auto& object : m_objects) {
        if (auto* found = castTo<RDTextObject>(object.get()); found && found->getText() == text)
            return found;
    }
    return nullptr;
}

void RDSection::collectSummaryFields(std::vector<RDSummaryFieldDefinition*>& summaries) const
{
    for (const auto& object : m_objects) {
        if (RDSummaryFieldDefinition* summary = getShownSummary(*object))
            summaries.push_back(summary);
    }
}

bool RDSection::hasObject(KTClassTest test) const
{
    return std::ranges::any_of(m_objects, [=](const auto& object) { return test(*object); });
}

void RDSection::enumerateFormulas(RDFieldVisit& visit) const
{
    // Reads the design options directly, so formulas set only in an override are not visited.
    m_options.visitConditionFormulas(visit);
    for (const auto& object : m_objects)
        object->visitConditionFormulas(visit);
}

// The list holds plain pointers and owns nothing. getMinimumHeight reads the end points through
// them, so a drawing has to be taken out before it is destroyed.
void RDSection::addEndingObject(RDDrawingObject& object) { m_endingObjects.push_back(&object); }

void RDSection::removeEndingObject(RDDrawingObject& object) { KTEraseLast(m_endingObjects, &object); }

// --- Storage

KTRecordLayout RDSectionId::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDSectionId::area>("area"),
        stored<&RDSectionId::sectionIndex>("sectionIndex"),
    };
    return {.type = RecordType::sectionId, .level = 1, .fields = fields};
}

KTCode RDSection::storeCounts(KTRecordArchive& archive) const
{
    TRY(archive.store(m_ruler != nullptr));
    return storeCount(archive, m_objects.size(), UINT16_MAX);
}

KTCode RDSection::loadCounts(KTRecordArchive& archive)
{
    TRY(archive.load(m_hasStoredRuler));
    return archive.loadCountOfRecords(m_objectsToLoad);
}

KTRecordLayout RDSection::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDSection::m_height>("height"),
        byHand<&RDSection::storeCounts, &RDSection::loadCounts>("counts"),
        nameField(),
        stored<&RDSection::xmlTag>("xmlTag"),
        stored<&RDSection::m_reserved>("reserved"),
    };
    return {.type = RecordType::section, .level = 4, .fields = fields};
}

KTRecordLayout RDSection::getLayout() const
{
    static constexpr KTRecordField fields[] = {innerRecord<&RDSection::layout>("section")};
    static constexpr KTRecordField parts[] = {
        byHand<&RDSection::storeComponents, &RDSection::loadComponents>("components")};
    const SectionKind& kind = getSectionKind(m_area);
    return {.type = kind.begin,
        .level = 4,
        .fields = fields,
        .parts = parts,
        .end = kind.end,
        .stopType = RecordType::endOfArea};
}

KTCode RDSection::storeComponents(KTRecordArchive& archive) const
{
    TRY(storeRecord(archive, getSectionId()));
    TRY(m_options.store(archive));
    for (const auto& object : m_objects)
        TRY(object->store(archive));
    return m_ruler ? m_ruler->store(archive) : success;
}

// The place in the file decides what a section is. Its stored identity is ignored.
KTCode RDSection::loadComponents(KTRecordArchive& archive)
{
    // A negative height from the record becomes 0.
    m_height = std::max(m_height, 0);
    RDSectionId id;
    TRY(loadRecord(archive, id));
    TRY(m_options.load(archive));
    // The stored options may name another kind of area, so these three values are set again from
    // the area that the section is in now.
    RDSectionOptionsInstance& values = m_options.change();
    values.areaKind = getKind();
    values.isHeader = isHeader();
    values.isSection = true;
    for (; m_objectsToLoad > 0; --m_objectsToLoad)
        m_objects.push_back(TRY(loadReportObject(archive, *this)));
    // The ruler comes after the objects, as in storeComponents. It is created only if loadCounts
    // found the flag for it, so a section stored without a ruler stays without one.
    return m_hasStoredRuler ? getOrCreateRuler().load(archive) : success;
}

KTCode RDSection::store(KTRecordArchive& archive) { return storeRecord(archive, getLayout(), this); }

KTCode RDSection::load(KTRecordArchive& archive)
{
    // The expected type follows from the area, so a group header record met in a page footer area
    // is refused before anything is read into the section.
    const KTRecordLayout own = getLayout();
    return archive.isTSLVRecordOfType(own.type) ? loadRecord(archive, own, this) : KTRStoreError(codes::notSupported);
}

KTCode RDSection::storeNameRecord(KTRecordArchive& archive)
{
    TRY(archive.startRecord(PageRecordType::sectionName, 0x0550, 4));
    TRY(archive.store(getName()));
    return archive.endRecord();
}

KTString RDSection::dump() const
{
    // Shows the designed height and visibility, not the overrides. An object with a field prints
    // its formula form, and only one without a field prints its text.
    KTString out = getShortName() + u" height ";
    dumpValue(out, m_height);
    out += m_options->visible ? u"\n" : u" suppressed\n";
    for (const auto& object : m_objects) {
        out += u"  " + object->getObjectKindName() + u" at ";
        dumpValue(out, object->getPosition());
        out += u" size ";
        dumpValue(out, object->getSize());
        if (const RDFieldDefinition* field = object->getFieldDefinition())
            out += u" " + field->getFormulaForm();
        else if (const auto* text = castTo<RDTextObject>(object.get()))
            out += u" \"" + text->getText() + u"\"";
        out += u'\n';
    }
    return out;
}
