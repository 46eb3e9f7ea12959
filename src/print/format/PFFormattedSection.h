#pragma once

#include "ktlib/objects/KTRef.h"
#include "print/datasource/context/DSRecordPosition.h"
#include "print/format/objects/PFFormattedReportObject.h"
#include "reportdef/format/RDSectionOptions.h"

#include <memory_resource>

// One instance of a section on a page, or the part of it that fits there. An empty marker is a section without size
// that stands for an area which printed nothing, so that searches can still find the page of its record.
//
// Its objects and their texts live in one block of memory that the section owns.
class PFFormattedSection {
public:
    PFFormattedSection(std::shared_ptr<const PFSectionInfo>, const DSDataContext&);
    ~PFFormattedSection();

    const PFSectionInfo& getInfo() const { return *m_info; }
    RDSection& getDefinition() const { return m_info->section; }
    bool isPageSection() const { return m_info->kind == RDAreaPairKind::page; }
    bool isGroupSection() const { return m_info->kind == RDAreaPairKind::group; }
    bool isDetailSection() const { return m_info->kind == RDAreaPairKind::detail; }
    bool isBodySection() const { return isGroupSection() || isDetailSection(); }
    bool isHeader() const { return m_info->isHeader; } // also true for the details

    // --- Place
    Twips x = 0;
    Twips y = 0;
    Twips width = 0;
    Twips height = 0;
    Twips xOffset = 0; // from the left edge of its column
    Twips heightPrintedBefore = 0; // on earlier pages
    std::uint32_t columnNumber = 0;
    TwipRect getRect() const { return {x, y, x + width, y + height}; }
    Twips getBottom() const { return y + height; }

    std::shared_ptr<const RDSectionOptionsInstance> options; // null for an empty marker
    bool isEmptyMarker() const { return !options; }
    bool isContinued() const { return heightPrintedBefore > 0; }
    bool continuesOnNextPage = false;
    bool isRepeatedHeader = false;
    std::uint64_t suppressedLevels = 0; // a bit for the level of each blank section that was dropped just before it

    // --- Objects, in drawing order
    using Objects = std::pmr::vector<PFObjectPtr>;
    const Objects& getObjects() const { return m_objects; }
    Objects& changeObjects() { return m_objects; }
    std::pmr::memory_resource& getMemory() { return m_memory; }

    // The lines and boxes that begin here or go on through the section, if formulas decide their looks.
    std::vector<PFSectionInfo::Drawing> drawings;

    // --- Its record
    DSRecordPosition recordPosition;
    // These are kept only when the page footer or a subreport may need them.
    std::shared_ptr<const DSGroupSummaryValues> runningTotals;
    std::shared_ptr<const SRRecordValueSnapshot> recordValues; // kept only for subreports
    std::uint32_t getRecordNumber() const { return m_recordNumber; }
    // The data source of an embedded page may be destroyed as soon as that page is finished.
    DSDataSourceBase& getDataSource() const { return *m_dataSource; }
    KTResult<KTRef<DSDataContext>> getDataContext() const; // a new context at the section's record

    void fillBackground(KTPort&, TwipPoint offset) const;
    void drawObjects(KTPort&, TwipPoint offset) const;
    // How far objects are drawn. On a sheet, what begins in the section may reach into the margin. In a frame, only the
    // borders of objects that are as wide as the section may reach beyond it.
    enum class Bounds : std::uint8_t { sheet, frame };
    // An object at the edge of a sheet may reach over it by this much, with its border or by rounding. It doesn't come
    // again on the next sheet.
    static constexpr Twips sliver = 40;
    static constexpr Twips halfLine = 5; // Half of a dashed line at an edge lies beyond it.
    Twips getDrawnWidth(Bounds) const;
    const PFFormattedReportObject* findObjectInSection(TwipPoint relativeToSection) const;
    void repeatObjectsAcrossPages(std::uint32_t pageCount, Twips printableWidth);
    void tellObjectsHorizontalPage(std::uint32_t pageCount, Twips printableWidth);

    // --- For designers
    KTResult<KTString> getGroupNameText() const; // empty outside group sections

private:
    std::shared_ptr<const PFSectionInfo> m_info;
    DSDataSourceBase* m_dataSource;
    std::uint32_t m_recordNumber;
    std::pmr::monotonic_buffer_resource m_memory;
    Objects m_objects {&m_memory};
};
