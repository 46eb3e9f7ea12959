#pragma once

#include "older/RDHeldFields.h"
#include "older/RDOldChart.h"
#include "older/tagged/RDOldFormats.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDOldSavedData.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/grid/Forward.h"
#include "reportdef/reportobj/RDDrawingObject.h"

// Builds a report from the tagged records of a file from before version 5, in one pass. Such a report consists of
// areas, which hold lines of text with the fields in them, and graphics.
class RDOldFormatConverter {
public:
    RDOldFormatConverter(RDReportDocument&, TLVDescriptor&, plat::IStorage*);

    KTCode convert(bool discardSavedData); // the structure is still changing afterwards
    std::optional<RDOldSavedData> takeSavedData(); // call it when the formulas are compiled

private:
    struct Header {
        RDFileVersion version;
        std::uint16_t nAreas = 0; // without those of groups
        std::uint16_t nGroups = 0;
        std::uint16_t nRecordSortFields = 0;
        std::uint16_t nGroupSortFields = 0;
        std::uint16_t nLineObjects = 0;
        std::uint16_t nBoxObjects = 0;
        bool hasSavedMemos = false;
        std::uint32_t nTrailingReferences = 0;
    };
    struct Reference {
        RDFieldDefinition* field = nullptr;
        KTString text = {}; // in place of a field
    };
    struct SavedColumn {
        std::uint16_t size;
        std::uint16_t offset;
    };
    // A text line while it is read.
    struct Line {
        enum class Use : bool { inSection, inCrossTab };

        RDSection& section;
        Twips top = 0;
        Use use = Use::inSection;
        Twips ascent = 0;
        Twips descent = 0;
        Twips topBorder = 0; // the widest of its objects
        Twips bottomBorder = 0;
        bool hasDropShadow = false;
        std::vector<RDReportObject*> objects = {};
        Twips height = 0;

        void fitFont(const LogicalFont&);
        bool canGrow() const;
    };
    // Where a text line has got to. Lines and boxes name their ends by text lines.
    struct LinePlace {
        RDSection* section;
        Twips top;
        Twips height;
    };
    struct Chart {
        RDChartObject* object;
        RDOldChart settings;
        RDFieldDefinition* field;
    };
    struct DrawingEnd {
        RDSection* section;
        TwipPoint point;
        bool isAtBottom;
    };
    enum class Splitting : bool { forbidden, allowed };
    enum class Summaries : bool { refused, allowed };
    using ObjectResult = KTResult<std::unique_ptr<RDGraphicObject>>;

    // --- The report as a whole (RDOldFormatConverter.cpp)
    KTCode readHeader(bool discardSavedData);
    KTCode readSummaryInfo();
    KTCode readSurroundings();
    KTResult<std::shared_ptr<Printer>> readPrinter();
    KTCode readPageMargins();
    KTCode readLayout();
    KTCode readSavedData();
    KTResult<std::unique_ptr<KTFileBase>> explodeSavedStream(RDOldTag);
    KTCode readTrailingRecords();
    KTCode readLabelLayout();
    void orderGroupSortFields();

    // --- Fields (RDOldFields.cpp)
    KTResult<KTString> readFormulaText();
    KTCode readFormulas();
    KTCode readFormula();
    KTCode readSortFields(
        std::uint16_t count, RDSortField& (RDReportSorting::*add)(RDFieldDefinition&, VXSortDirection));
    KTResult<Reference> readFieldReference(Summaries = Summaries::allowed);
    KTResult<RDFieldDefinition*> readRequiredField(Summaries = Summaries::allowed);
    KTCode skipFieldReference();
    KTResult<RDFieldDefinition*> resolveField(RDOldRecord&, SavedColumn);
    KTResult<RDFieldDefinition*> resolveDatabaseField(RDOldRecord&, SavedColumn);
    KTResult<RDFieldDefinition*> resolveSummary(RDOldRecord&);
    KTResult<RDFieldDefinition*> resolveParameter(RDOldRecord&);
    RDFieldDefinition* addSavedColumn(RDFieldDefinition&, SavedColumn);
    KTCode readGroupOptions(RDGroupOptions&);

    // --- Areas (RDOldAreas.cpp)
    bool hasReportHeader() const;
    RDArea* getAreaForOldArea(std::uint16_t number) const;
    RDSection* getSectionForOldArea(std::uint16_t number) const;
    KTCode readArea();
    KTCode readGroup(RDGroupAreaPair&);
    KTCode fillArea(RDSection&, const RDOldArea&);
    KTCode fillSection(RDSection&, const RDOldArea&, Splitting);
    KTCode readSplitArea(RDSection&, const RDOldArea&);
    KTResult<RDSection*> readTextLines(std::uint16_t count, RDSection&, Splitting); // returns the last section
    void fixReportAreas();
    void fixPageAreas();

    // --- Text lines (RDOldTextLines.cpp)
    KTCode readTextLine(Line&);
    KTCode readLeadingText(std::uint16_t runCount, Line&);
    KTResult<KTString> readRunText();
    KTResult<RDFontColour> readFontColour();
    KTResult<RDReportObject*> readTextObject(Line&);
    KTCode readLineObjects(std::uint16_t count, Line&);
    static void placeAtBaseline(Line&, Twips baseline);
    static void placeByMetrics(Line&);

    // --- Pictures, charts, lines and boxes (RDOldGraphics.cpp)
    KTCode readGraphicObjects(std::uint16_t count, RDSection&);
    ObjectResult readGraphicOfKind(RDSection&, TwipSize naturalSize); // null for an unknown kind
    KTResult<MemoryHandle> readChunks(RDOldTag, std::uint32_t size, std::uint16_t count);
    ObjectResult readPicture(RDOldRecord&, RDSection&);
    ObjectResult readOleObject(RDOldRecord&, RDSection&);
    ObjectResult readBlobField(RDOldRecord&, RDSection&, TwipSize naturalSize);
    ObjectResult readChart(RDOldRecord&, RDSection&, TwipSize naturalSize);
    void finishCharts();
    KTResult<DrawingEnd> findLineEnd(RDOldRecord&);
    KTCode readLineObject();
    KTCode readBoxObject();
    void fitObjectsIntoSections();

    // --- The cross-tab (RDOldCrossTab.cpp)
    KTCode readCrossTab();
    KTCode readSimpleCrossTab(std::uint16_t columnGroups, std::uint16_t rowGroups);
    KTCode readFullCrossTab(std::uint16_t columnGroups, std::uint16_t rowGroups);
    KTResult<std::vector<RDReportObject*>> readCells();
    KTCode placeCrossTab();

    RDReportDocument& m_document;
    RDReportDefinition& m_definition;
    RDOldRecords m_records;
    plat::IStorage* m_storage; // null for a plain file
    Header m_header;
    std::optional<RDOldSavedData> m_savedData; // only when it is wanted
    RDHeldFields m_heldFields; // all that the file names

    bool m_hasFirstReportFooter = false;
    std::size_t m_lastReportFooter = 0; // the section of the footer that is printed after the page footer's area
    // By the first section of an old area. An entry for the end follows those of the lines.
    std::unordered_map<const RDSection*, std::vector<LinePlace>> m_linePlaces;
    std::vector<Chart> m_charts;
    std::unique_ptr<RDSection> m_crossTabSection; // belongs to no area; holds the cross-tab until it is placed
    RDCrossTabObject* m_crossTab = nullptr;
};
