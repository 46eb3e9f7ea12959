// The stored form of the labels of an OLAP grid.

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"
#include "reportdef/reportobj/RDTextObject.h"

namespace {

constexpr std::uint16_t labelsVersion = 0x0700;

// The labels follow the record.
struct StoredLabelLine {
    Twips height = 0;
    TwipPoint position;
    std::uint16_t labelCount = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&StoredLabelLine::height>("height"),
            stored<&StoredLabelLine::position>("position"),
            stored<&StoredLabelLine::labelCount>("labelCount"),
        };
        return {RecordType::olapLabelLine, labelsVersion, 1, fields};
    }
};
// This record has no fields and closes a line. storeComponents writes it behind the labels of the
// line, and loadLine expects it once it has read as many labels as labelCount says.
constexpr KTRecordLayout labelLineEnd {RecordType::endOfOlapLabelLine, labelsVersion, 0};

// Only the name and the size are fields of this record. The object format, the font colour and the
// adornment store themselves behind it.
constexpr KTRecordField labelFormatFields[] = {
    stored<&RDSectHeadDimFmtInfo::name>("name"),
    stored<&RDSectHeadDimFmtInfo::size>("size"),
};
constexpr KTRecordLayout labelFormatLayout {RecordType::olapLabelFormat, labelsVersion, 1, labelFormatFields};

} // namespace

KTCode RDSectHeadDimFmtInfo::store(KTRecordArchive& archive) const
{
    TRY(storeRecord(archive, labelFormatLayout, this));
    TRY(objectFormat.store(archive));
    TRY(fontColour.store(archive));
    return adornment.store(archive);
}

// The parts carry no mark of their own here, so they must be read in the order in which store()
// writes them.
KTCode RDSectHeadDimFmtInfo::load(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, labelFormatLayout, this));
    TRY(objectFormat.load(archive));
    TRY(fontColour.load(archive));
    return adornment.load(archive);
}

// --- The object's own record

KTRecordLayout RDOlapGridSectionHeadingObject::getLayout() const
{
    using Labels = RDOlapGridSectionHeadingObject;
    // The order is that of the record and matters for loading. "counts" comes before "wrapWidth"
    // and "hasFieldRecords" because loadCounts sets the values that these two keep if they are
    // absent, and before "captions" because it makes the elements that receive them.
    static constexpr KTRecordField fields[] = {
        baseRecord<Labels, RDReportObject>("object"),
        storedInside<&Labels::m_settings, &Settings::layoutMode>("layoutMode"),
        storedInside<&Labels::m_settings, &Settings::horizontalGap>("horizontalGap"),
        storedInside<&Labels::m_settings, &Settings::verticalGap>("verticalGap"),
        byHand<&Labels::storeCounts, &Labels::loadCounts>("counts"),
        countOf<&Labels::m_formatInfos>("formatInfos"),
        stored<&Labels::m_wrapWidth>("wrapWidth"),
        stored<&Labels::m_hasFieldRecords>("hasFieldRecords"),
        storedInside<&Labels::m_settings, &Settings::showsDimensionNames>("showsDimensionNames"),
        byHand<&Labels::storeCaptions, &Labels::loadCaptions>("captions"),
    };
    // The fields of the elements come last. By then the main record has made the elements and has
    // told whether field records exist.
    static constexpr KTRecordField parts[] = {
        componentsField(),
        byHand<&Labels::storeElementFields, &Labels::loadElementFields>("fields"),
    };
    return {RecordType::olapLabels, labelsVersion, 4, fields, parts, RecordType::endOfOlapLabels};
}

std::optional<KTRecordLayout> RDOlapGridSectionHeadingObject::getPageLayout() const
{
    using Labels = RDOlapGridSectionHeadingObject;
    static constexpr KTRecordField fields[] = {
        boundsField(),
        written<&Labels::getPageToolTip>("toolTip"),
        written<&Labels::getPageName>("name"),
    };
    return KTRecordLayout {PageRecordType::olapLabelsObject, 0x0550, 2, fields};
}

KTCode RDOlapGridSectionHeadingObject::loadIfStored(KTRecordArchive& archive)
{
    // The record is optional. If the next one is of another type, it is left for whoever reads on,
    // and the labels are hidden instead.
    if (archive.isTSLVRecordOfType(RecordType::olapLabels))
        TRY(load(archive, m_grid.getSection()));
    else
        m_settings.layoutMode = LayoutMode::hidden;
    // The grid adopts the object in both cases, but not if loading failed, as TRY has returned by
    // then.
    m_grid.adopt(*this);
    return success;
}

// An element is stored as the position of its dimension among the grid's conditions.
KTCode RDOlapGridSectionHeadingObject::storeCounts(KTRecordArchive& archive) const
{
    const auto& conditions = m_grid.getDefinition().qualifyConditions;
    TRY(storeCount(archive, m_elements.size(), UINT16_MAX));
    TRY(storeCount(archive, m_lines.size(), UINT16_MAX));
    for (const auto& element : m_elements) {
        // The search goes by name and not by address, because a loaded element holds its own copy
        // of the condition. With the conditions Region and Year, an element for Year is stored as
        // 1.
        const auto found = std::ranges::find(
            conditions, element->condition->getLookupName(), &RDOlapGridQualifyDimCondition::getLookupName);
        // An element whose dimension the grid no longer has can't be expressed as a position, so
        // storing fails as a whole.
        if (found == conditions.end())
            return KTRStoreError(codes::notSupported);
        TRY(archive.store(static_cast<std::uint16_t>(found - conditions.begin())));
    }
    return success;
}

KTCode RDOlapGridSectionHeadingObject::loadCounts(KTRecordArchive& archive)
{
    // These stay if the record is an older one, which ends here.
    m_wrapWidth = getWidth();
    // For a record without this field, false makes loadElementFields rebuild the fields instead of
    // reading them.
    m_hasFieldRecords = false;

    const auto& conditions = m_grid.getDefinition().qualifyConditions;
    std::uint16_t count = 0;
    TRY(archive.loadCount(count, sizeof(std::uint16_t)));
    // The lines come after the main record, so their number waits in a member until loadComponents
    // counts it down.
    TRY(archive.loadCountOfRecords(m_linesToLoad));
    for (; count > 0; --count) {
        std::uint16_t index = 0;
        TRY(archive.load(index));
        // With three conditions, the positions 0 to 2 are valid. The check must come before the
        // access below.
        if (index >= conditions.size())
            return KTRStoreError(codes::notSupported);
        // The element gets its condition here, its caption from loadCaptions and its label from
        // loadComponents.
        m_elements.emplace_back(std::make_unique<RDSectHeadElement>())->condition = conditions[index]->copy();
    }
    return success;
}

KTCode RDOlapGridSectionHeadingObject::storeCaptions(KTRecordArchive& archive) const
{
    // No count is written, as loadCounts has already made one element for each caption when they
    // are read.
    for (const auto& element : m_elements)
        TRY(archive.store(element->caption));
    return success;
}

KTCode RDOlapGridSectionHeadingObject::loadCaptions(KTRecordArchive& archive)
{
    for (const auto& element : m_elements)
        TRY(archive.load(element->caption));
    return success;
}

// --- The lines with their labels, and the remembered formats

KTCode RDOlapGridSectionHeadingObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDReportObject::storeComponents(archive));
    for (const RDSectHeadLine& line : m_lines) {
        const auto count = static_cast<std::uint16_t>(line.elements.size());
        TRY(storeRecord(archive, StoredLabelLine {line.height, line.position, count}));
        // The labels are stored without saying whose they are. loadLine gives them to m_elements
        // one after the other, so the lines must list the elements in that same order.
        for (const RDSectHeadElement* element : line.elements)
            TRY(element->label->store(archive));
        TRY(storeRecord(archive, labelLineEnd, this));
    }
    // No count is needed here, as the main record has it as "formatInfos".
    for (const RDSectHeadDimFmtInfo& info : m_formatInfos)
        TRY(info.store(archive));
    return success;
}

// The lines themselves are made again by the grid's layout.
KTCode RDOlapGridSectionHeadingObject::loadComponents(KTRecordArchive& archive)
{
    // A negative gap in the file, such as -20, becomes 0.
    m_settings.horizontalGap = std::max(m_settings.horizontalGap, 0);
    m_settings.verticalGap = std::max(m_settings.verticalGap, 0);
    TRY(RDReportObject::loadComponents(archive));
    // This position runs on across the lines: if the first line has two labels and the second has
    // three, they go to the elements 0 and 1, then 2 to 4.
    std::size_t next = 0;
    for (; m_linesToLoad > 0; --m_linesToLoad)
        TRY(loadLine(archive, next));
    // Elements for which the lines held no label still get one, so that later code finds a label
    // in each of them.
    for (; next < m_elements.size(); ++next)
        TRY(createLabel(*m_elements[next], {}));
    for (RDSectHeadDimFmtInfo& info : m_formatInfos)
        TRY(info.load(archive));
    return success;
}

KTCode RDOlapGridSectionHeadingObject::loadLine(KTRecordArchive& archive, std::size_t& nextElement)
{
    StoredLabelLine line;
    TRY(loadRecord(archive, line));
    // The subtraction can't wrap, as nextElement starts at 0 and grows only by counts that passed
    // this check. With five elements of which three have their label, a line of two is accepted
    // and a line of three is refused.
    if (line.labelCount > m_elements.size() - nextElement)
        return KTRStoreError(codes::invalidTaggedRecord);
    for (; line.labelCount > 0; --line.labelCount) {
        // The type is checked before the object is loaded, because takeStoredLabel treats whatever
        // is not a text as a field object.
        if (!archive.isTSLVRecordOfType(RecordType::textObject) && !archive.isTSLVRecordOfType(RecordType::fieldObject))
            return KTRStoreError(codes::invalidTaggedRecord);
        TRY(takeStoredLabel(*m_elements[nextElement++], TRY(loadReportObject(archive, *getSection()))));
    }
    return loadRecord(archive, labelLineEnd, this);
}

// Older files have a field object where the label shows the value of a field.
KTCode RDOlapGridSectionHeadingObject::takeStoredLabel(
    RDSectHeadElement& element, std::unique_ptr<RDReportObject> stored)
{
    if (isA<RDTextObject>(*stored)) {
        // The element takes over the loaded object itself, so the label keeps everything that was
        // stored with it.
        element.label.reset(static_cast<RDTextObject*>(stored.release()));
        adopt(*element.label);
        return success;
    }
    // A new text object replaces the field object. The captions came with the main record, so they
    // can be used here; an empty one gives way to the name of the dimension.
    TRY(createLabel(element, element.caption.isEmpty() ? element.condition->getDimensionName() : element.caption));
    // Size, format, font colour and adornment are carried over to the new label. The name stays
    // empty, as this value serves only to apply the look. The field object itself is destroyed on
    // return.
    const RDSectHeadDimFmtInfo look {
        {}, stored->getSize(), stored->getObjectFormat(), *stored->getFontColour(), stored->getAdornment()};
    look.applyTo(*element.label);
    return success;
}

// --- The fields of the elements

KTCode RDOlapGridSectionHeadingObject::storeElementFields(KTRecordArchive& archive) const
{
    for (const auto& element : m_elements) {
        // An element without fields gets a record too, with a count of 0, since loading expects
        // one record for each element.
        TRY(archive.startRecord(RecordType::olapLabelFields, labelsVersion, 4));
        TRY(storeCount(archive, element->fields.size(), UINT16_MAX));
        for (const RDFieldUse<>& field : element->fields)
            TRY(storeFieldRef(archive, field.get()));
        TRY(archive.endRecord());
    }
    return success;
}

KTCode RDOlapGridSectionHeadingObject::loadElementFields(KTRecordArchive& archive)
{
    // The old value tells what the file holds. From now on it is true, because storeElementFields
    // writes the records in any case, even for an object that came from an older file.
    const bool areStored = std::exchange(m_hasFieldRecords, true);
    for (const auto& element : m_elements) {
        if (!areStored) {
            TRY(rebuildFields(*element));
            continue;
        }
        std::uint16_t version = labelsVersion;
        std::uint32_t length = 0;
        TRY(archive.loadNextRecordHeader(RecordType::olapLabelFields, version, RecordType::endOfOlapLabels, length));
        std::uint16_t count = 0;
        TRY(archive.loadCount(count, leastFieldRefSize));
        for (; count > 0; --count)
            TRY(loadFieldRef(archive, element->fields.emplace_back(*this), &isA<RDFieldDefinition>));
        // References that led to no field are dropped, so an element may end up with fewer fields
        // than the count said.
        std::erase_if(element->fields, [](const RDFieldUse<>& field) { return !field; });
        // Anything behind the references is passed over, so that the next header is read from the
        // start of a record.
        TRY(archive.skipRestOfRecord());
    }
    return success;
}
