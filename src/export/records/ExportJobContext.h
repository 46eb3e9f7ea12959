#pragma once

#include "export/interface/ExportArena.h"
#include "export/records/ExportSource.h"
#include "print/Forward.h"
#include "reportdef/containers/Forward.h"

class RDGridGroup;
class RDGridObject;
class RDXmlTag;
struct QPFGridGroupRecord;

// Describes a report to a format plug-in. The records live as long as this object.
class ExportJobContext {
public:
    // What the format wants.
    std::uint16_t interfaceVersion = qpVersion::areaRecords;
    bool sortsObjects = false;
    bool hasXmlTags = false;
    bool takesAreas = true; // a format whose pages are drawn doesn't look at the report's objects

    KTResult<QPFReportRecord*> makeReportRecord(const DSDataSourceBase&);
    QPFTextRecord* makeTextRecord(const RDTextContent&, RDTextObject*);
    const QPFObjectRecord* makeLabelRecord(RDTextObject&, const RDTextContent& shown); // which must outlive the record
    // Describes an object in a grid. The colour becomes its background unless it has one.
    const QPFObjectRecord* makeObjectRecord(RDReportObject&, std::uint32_t background);

private:
    // A report or a subreport, as far as the export shows it.
    struct View {
        const DSReportDefinitionInterface& definition;
        std::uint16_t drillDownLevel = 0;
        const DSDataSourceParameters* parameters = nullptr;
    };
    enum class Tag : bool { omitted, included };

    template <typename Record>
    Record& make(const ExportSource& source)
    {
        auto& record = m_arena.make<WithSource<Record>>();
        record.source = source;
        return record;
    }

    // ExportReportRecords.cpp
    QPFReportRecord& makeReportRecord(const View&, const KTString& documentName);
    void describeDocument(QPFReportRecord&, const RDReportDocument&);
    void describeSorting(QPFReportRecord&, const RDReportDefinition&);
    void describeAreas(QPFReportRecord&, const View&);
    const QPFParameterListRecord* makeParameterListRecord(const DSDataSourceParameters*);
    const QPFAreaRecord* makeAreaRecord(const View&, RDArea&);
    const QPFSectionRecord* makeSectionRecord(const View&, RDSection&);
    QPFSectionFormatRecord& makeSectionFormatRecord(const View&, RDArea&, RDSection*);
    const QPFGroupRecord* makeGroupRecord(const RDArea&);
    const QPFDetailsRecord* makeDetailsRecord(const View&);
    const QPFSubreportRecord* makeSubreportRecord(RDSubreportObject&);

    // ExportObjectRecords.cpp
    QPFObjectRecord* makeObjectRecord(RDReportObject&, Tag);
    void describeKind(QPFObjectRecord&, RDReportObject&);
    const QPFLineRecord* makeLineRecord(const RDDrawingObject&);
    const QPFXmlTagRecord* makeXmlTagRecord(const RDXmlTag&);
    const QPFParagraphRecord* makeParagraphRecord(const RDParagraph&, RDTextObject*, std::u16string_view ending);
    const QPFFieldReferenceRecord* makeFieldReference(
        ExportSource, RDFieldDefinition*, const RDFontColour&, const RDFieldFormat&);
    const QPFFontRecord* makeFontRecord(const ExportSource&, const RDFontColour&);
    QPFBorderRecord* makeBorderRecord(const ExportSource&);
    const QPFFieldRecord* getFieldRecord(const RDFieldDefinition*);
    void describeKind(QPFFieldRecord&, const RDFieldDefinition&);
    const QPFFieldRecord* makeTextFieldRecord(const KTString&, std::uint32_t length);
    ExportSource describe(RDReportObject&);
    const ExportField* bind(RDFieldDefinition*);

    // ExportGridRecords.cpp
    const QPFGridRecord* makeGridRecord(RDGridObject&);
    const QPFGridGroupRecord* makeGridGroupRecord(const RDGridGroup&);
    // ExportOlapGridTable.cpp
    void describeOlapGrid(QPFGridRecord&, RDGridObject&);
    const QPFSectionHeadingRecord* makeSectionHeadingRecord(const RDReportObject&);

    // ExportLegacyRecords.cpp
    QPList<QPFAreaLayoutRecord> makeAreaLayoutRecords(const View&, std::span<RDArea* const>);
    const QPFAreaLayoutRecord* makeAreaLayoutRecord(const View&, RDArea&);
    const QPFSectionFormatRecord* makeSectionListFormatRecord(RDArea&, std::span<RDSection* const>);
    void addLayoutLines(const RDSection&, std::vector<const QPFLayoutLineRecord*>&);
    const QPFFieldObjectRecord* makeFieldObjectRecord(RDReportObject&);
    const QPFLayoutObjectRecord* makeLayoutObjectRecord(RDReportObject&, Twips sectionTop);

    ExportArena m_arena;
    std::unordered_map<const RDFieldDefinition*, const QPFFieldRecord*> m_fieldRecords;
    std::unordered_map<const RDFieldDefinition*, ExportField> m_fields;
    bool m_hasReportHeaderLayout = false;
    KTCode m_error; // of a subreport that couldn't be described
};

std::optional<QPFValueType> toRecordValueType(RDValueType); // pictures have none
RDGridObject* findFirstGridObject(const DSReportDefinitionInterface&); // null when there is none
