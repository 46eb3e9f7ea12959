// The area layout of formats before qpVersion::areaRecords.

#include "charts/object/RDChartObject.h"
#include "export/records/ExportFormats.h"
#include "export/records/ExportJobContext.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

using AreaKind = QPFAreaLayoutRecord::Kind;

// Formulas and handlers of the format event may show what the design suppresses.
static bool mayBeShownAtTimes(const RDSection& section)
{
    return section.getSectionOptions()->visible || section.hasFormatListeners()
        || section.getSectionOptions().getConditionFormula(RDFormattingKind::suppressSection);
}
static bool mayBeShownAtTimes(const RDReportObject& object)
{
    // An object has no handlers of its own here. Those of its section count for it.
    return object.getObjectFormat()->visible || object.getSection()->hasFormatListeners()
        || object.getObjectFormat().hasFormula(RDFormattingKind::suppressObject);
}

// Decides which objects become layout objects instead of entries in a line. makeLayoutObjectRecord
// takes whatever it doesn't recognise for a map, so a type added here needs a kind there.
static bool isPicture(const RDReportObject& object)
{
    return isA<RDBlobFieldObject>(object) || isA<RDOleObject>(object) || isA<RDAnalysisObject>(object);
}

QPList<QPFAreaLayoutRecord> ExportJobContext::makeAreaLayoutRecords(const View& view, std::span<RDArea* const> areas)
{
    std::vector<const QPFAreaLayoutRecord*> records;
    for (RDArea* area : areas)
        records.push_back(makeAreaLayoutRecord(view, *area));
    // A subreport's list ends with a page footer and a page header that have no source. Each gets
    // a format record, so its format pointer isn't null.
    if (view.definition.getReportDocument().isSubreport()) {
        for (const AreaKind missing : {AreaKind::pageFooter, AreaKind::pageHeader}) {
            auto& placeholder = make<QPFAreaLayoutRecord>({});
            placeholder.kind = missing;
            placeholder.format = &make<QPFSectionFormatRecord>({});
            records.push_back(&placeholder);
        }
    }
    return m_arena.makeList(records, std::identity());
}

// Describes one area as lines of fields and texts plus a list of pictures. The sections that may
// be shown are stacked, so positions count from the top of the area.
const QPFAreaLayoutRecord* ExportJobContext::makeAreaLayoutRecord(const View& view, RDArea& area)
{
    auto& record = make<QPFAreaLayoutRecord>({.area = &area});
    switch (area.getKind()) {
    case RDAreaPairKind::page:
        record.kind = area.isHeader() ? AreaKind::pageHeader : AreaKind::pageFooter;
        break;
    case RDAreaPairKind::report:
        // The exchange returns the old flag and sets it, so the first report header that this
        // object describes is told from all later ones. A footer is decided before that and leaves
        // the flag alone.
        record.kind = !area.isHeader()                     ? AreaKind::reportFooter
            : std::exchange(m_hasReportHeaderLayout, true) ? AreaKind::laterReportHeader
                                                           : AreaKind::reportHeader;
        break;
    case RDAreaPairKind::group:
        record.kind = area.isHeader() ? AreaKind::groupHeader : AreaKind::groupFooter;
        record.group = makeGroupRecord(area);
        break;
    case RDAreaPairKind::detail:
        // The kind isn't set in this case, so the record keeps its initial one. The comparison
        // with AreaKind::details below depends on that.
        record.details = makeDetailsRecord(view);
        break;
    }

    const QPFSectionFormatRecord& areaFormat = makeSectionFormatRecord(view, area, nullptr);
    // A suppressed area still counts if a formula may show it, but a hidden one never does. If
    // this is false, the area gets no sections, and so no lines, pictures or height.
    const bool mayBeShown = areaFormat.isNotHidden && (areaFormat.isShown || areaFormat.suppressFormula);
    // The search covers the whole report and not just this area, so each area of a report with a
    // grid gets a record of the same grid.
    RDGridObject* grid = findFirstGridObject(view.definition);
    record.grid = grid ? makeGridRecord(*grid) : nullptr;
    std::vector<RDSection*> sections;
    std::vector<const QPFLayoutLineRecord*> lines;
    std::vector<const QPFLayoutObjectRecord*> pictures;
    Twips top = 0;
    for (const auto& section : area.getSections()) {
        if (!mayBeShown || !mayBeShownAtTimes(*section))
            continue;
        sections.push_back(section.get());
        // In a report with a grid, the detail sections still count for the format, but add no
        // lines, pictures or height.
        if (grid && record.kind == AreaKind::details)
            continue;
        addLayoutLines(*section, lines);
        for (const auto& object : section->getObjects()) {
            if (isPicture(*object))
                pictures.push_back(makeLayoutObjectRecord(*object, top));
        }
        // The sum can't pass 32,767, which the 16-bit height below needs. At 30,000, a section of
        // 5,000 adds just 2,767. The pictures above were placed with the top from before this
        // step.
        top += std::clamp<Twips>(section->getHeight(), 0, INT16_MAX - top);
    }
    // Pictures with the same left edge keep the order of the report.
    if (sortsObjects)
        std::ranges::stable_sort(pictures, {}, &QPFLayoutObjectRecord::left);
    record.height = static_cast<std::int16_t>(top);
    record.format = makeSectionListFormatRecord(area, sections);
    record.lines = m_arena.makeList(lines, std::identity());
    record.pictures = m_arena.makeList(pictures, std::identity());
    return &record;
}

// Combines the options of the area with those of its first and last section.
const QPFSectionFormatRecord* ExportJobContext::makeSectionListFormatRecord(
    RDArea& area, std::span<RDSection* const> sections)
{
    if (sections.empty())
        return &make<QPFSectionFormatRecord>({});
    // The source names the last section, whose options and formulas fill the record. The lines
    // below then work in the options of the area.
    auto& record = make<QPFSectionFormatRecord>({.area = &area, .section = sections.back(), .isAreaLayout = true});
    fillRecord(m_arena, record, sections.back()->getSectionOptions());
    const RDSectionOptionsInstance& options = area.options.get();
    // A page break before the area belongs to its first section, so this replaces the value that
    // came from the last. The options after it are true if either the last section or the area has
    // them.
    record.newPageBefore = sections.front()->getSectionOptions()->newPageBefore || options.newPageBefore;
    record.newPageAfter |= options.newPageAfter;
    record.keepTogether |= options.keepTogether;
    record.suppressIfBlank |= options.suppressIfBlank;
    record.resetPageNumberAfter |= options.resetPageNumberAfter;
    record.printAtBottomOfPage |= options.printAtBottomOfPage;
    // This depends on the area alone and replaces what the last section gave.
    record.isNotHidden = options.showArea;
    return &record;
}

namespace {

// A field or text object, with the top of its band: of the objects that stand side by side with it.
struct Banded {
    RDReportObject* object;
    Twips bandTop;
};

// Works in two passes. The first makes a band of each object that overlaps none of the bands so
// far, and the second gives each object the top of the highest band that it overlaps. With objects
// at 0 to 240, 100 to 340 and 300 to 540, the first and third become bands, and the second gets
// top 0.
std::vector<Banded> findBands(const RDSection& section)
{
    // Objects that merely touch don't overlap: one that ends at 240 and one that starts at 240 are
    // in different bands.
    auto overlap = [](const TwipRect& a, const TwipRect& b) { return a.top < b.bottom && b.top < a.bottom; };
    std::vector<Banded> objects;
    std::vector<TwipRect> bands;
    for (const auto& object : section.getObjects()) {
        if (!isA<RDFieldObject>(*object) && !isA<RDTextObject>(*object))
            continue;
        const TwipRect rect = object->getRect();
        // An object without height doesn't even overlap itself, so it may find no band below. It
        // then keeps its own top from here.
        objects.push_back({object.get(), rect.top});
        if (std::ranges::none_of(bands, std::bind_front(overlap, rect)))
            bands.push_back(rect);
    }
    // The search below stops at the first match, so the bands must be in order from the top.
    std::ranges::stable_sort(bands, {}, &TwipRect::top);
    for (Banded& banded : objects) {
        if (auto band = std::ranges::find_if(bands, std::bind_front(overlap, banded.object->getRect()));
            band != bands.end())
            banded.bandTop = band->top;
    }
    return objects;
}

} // namespace

// Cuts the section into lines of equal height, as high as the lowest field or text in it, and
// deals the objects out to them from the top. Each object ends up in exactly one line.
void ExportJobContext::addLayoutLines(const RDSection& section, std::vector<const QPFLayoutLineRecord*>& lines)
{
    constexpr Twips standardHeight = 240;
    constexpr Twips unboundedHeight = 99999;
    constexpr Twips mostLines = 1000;

    std::vector<Banded> objects = findBands(section);
    auto pictures = std::ranges::count_if(section.getObjects(), [](const auto& object) { return isPicture(*object); });
    // The standard height is for sections that have nothing but pictures, or nothing at all.
    // Otherwise the large value gives way to the first object with a height. If there is none, the
    // division below gives 0 for ordinary sections.
    Twips height = pictures == std::ssize(section.getObjects()) ? standardHeight : unboundedHeight;
    for (const Banded& banded : objects) {
        // An object without height must not count, as the section's height is divided by the
        // result.
        if (banded.object->getHeight() > 0)
            height = std::min(height, banded.object->getHeight());
    }
    // An empty section and one with fields or texts get at least one line. One with just other
    // objects, such as drawn lines, may get none.
    const Twips fewest = section.getObjects().empty() || !objects.empty();
    // Pictures add one line. A section of 1,000 with texts of 240 has 4 lines, or 5 with a picture
    // in it.
    const Twips count = std::clamp(section.getHeight() / height + (pictures > 0), fewest, mostLines);

    for (Twips number = 1; number <= count; ++number) {
        // A line that would stay empty takes the band that begins in the first half of the next. The last takes all.
        auto takeAbove = [&](Twips limit) {
            // The objects that stay are moved to the front, and the returned range is the rest,
            // those above the limit. Both parts keep their order.
            return std::ranges::stable_partition(objects, [&](const Banded& next) { return next.bandTop >= limit; });
        };
        // The last line has no limit, so objects below the last full line aren't lost.
        auto taken = takeAbove(number == count ? INT32_MAX : number * height);
        // With a height of 240, an empty first line takes bands that begin at up to 360. The 1 is
        // there because the limit itself is excluded.
        if (taken.empty())
            taken = takeAbove(number * height + height / 2 + 1);
        if (sortsObjects)
            std::ranges::stable_sort(taken, {}, [](const Banded& banded) { return banded.object->getPosition().x; });

        auto& line = m_arena.make<QPFLayoutLineRecord>();
        line.height = line.spacing = static_cast<std::uint16_t>(height);
        line.objects = m_arena.makeList(taken, [&](const Banded& next) { return makeFieldObjectRecord(*next.object); });
        lines.push_back(&line);
        // The range points into the vector, so it may be erased only after its records are made.
        objects.erase(taken.begin(), taken.end());
    }
}

const QPFFieldObjectRecord* ExportJobContext::makeFieldObjectRecord(RDReportObject& object)
{
    const ExportSource source = describe(object);
    auto& record = make<QPFFieldObjectRecord>(source);
    record.shortLeft = static_cast<std::uint16_t>(record.left = object.getPosition().x);
    record.width = static_cast<std::uint16_t>(object.getWidth());
    // An object that a formula or handler may show isn't reported as suppressed, even if its
    // design hides it.
    record.isSuppressed = !mayBeShownAtTimes(object);
    record.border = makeBorderRecord(source);
    const RDFieldDefinition* field = object.getFieldDefinition();
    fillDisplayRecord(m_arena, record, object, field ? field->getValueType() : RDValueType::string);

    if (isA<RDFieldObject>(object)) {
        record.font = makeFontRecord(source, *object.getFontColour());
        record.suppressIfDuplicated = object.getFieldFormat()->common->suppressIfDuplicated;
        record.useSystemDefaults = object.getFieldFormat()->common->useSystemDefaults;
        record.field = getFieldRecord(field);
        return &record;
    }

    // The objects come from findBands, which lets through just fields and texts, so the cast holds
    // for whatever isn't a field.
    const auto& text = static_cast<const RDTextObject&>(object);
    KTString name;
    std::uint32_t length = 0;
    // A text is passed off as a single field. The name is that of the last element, like the font
    // below, while the length is the sum of all: 6 characters and a field of size 10 give 16.
    for (const RDParagraphElement* element : text.getContent().getElements()) {
        const auto* field = castTo<RDFieldElement>(element);
        const RDFieldDefinition* embedded = field ? field->getField() : nullptr;
        name = embedded ? embedded->getName() : element->getText();
        length += embedded ? embedded->getValueSize() : static_cast<std::uint32_t>(element->getCharCount());
    }
    const RDParagraphElement* last = text.getContent().getLastElement();
    // A text without elements has no last one to take a font from, so it gets the font for new
    // text objects.
    record.font = makeFontRecord({&object, last},
        last ? last->fontColour
             : RDFontColour(findNewObjectFont(object.getReport()->getFontManager(), RDNewObjectFont::text), 0xFFFFFF));
    record.suppressIfDuplicated = text.getSuppressIfDuplicated();
    record.field = makeTextFieldRecord(name, length);
    return &record;
}

const QPFLayoutObjectRecord* ExportJobContext::makeLayoutObjectRecord(RDReportObject& object, Twips sectionTop)
{
    using enum QPFLayoutObjectRecord::Kind;
    auto& record = make<QPFLayoutObjectRecord>(describe(object));
    // The object's position is relative to its section. The heights of the sections above make it
    // relative to the area.
    record.top = static_cast<std::uint16_t>(object.getPosition().y + sectionTop);
    record.left = static_cast<std::uint16_t>(object.getPosition().x);
    record.width = static_cast<std::uint16_t>(object.getWidth());
    record.height = static_cast<std::uint16_t>(object.getHeight());
    record.kind = isA<RDBlobFieldObject>(object) ? blobField
        : isA<RDOleObject>(object)               ? ole
        : isA<RDChartObject>(object)             ? chart
                                                 : map;
    record.empty = &m_arena.make<QPFEmptyRecord>();
    return &record;
}
