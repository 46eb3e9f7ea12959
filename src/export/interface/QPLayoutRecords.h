#pragma once

#include "export/interface/QPFormatRecords.h"
#include "export/interface/QPRecords.h"

// The tree below the report record: areas, sections, objects and fields. The engine recognises a record by its address,
// so a plug-in must hand the records themselves to the services, not copies of them.

// --- Fields

// A value is passed as the address of its bytes. A null pointer is a null value.
enum class QPFValueType : std::uint16_t {
    int8s = 0,
    int8u = 1,
    int16s = 2,
    int16u = 3,
    int32s = 4,
    int32u = 5,
    number = 6, // a double that counts hundredths
    currency = 7, // likewise
    boolean = 8, // 16 bits
    date = 9, // 32 bits of days, see qpfUnixEpoch; -1: none
    string = 10, // UTF-16 with a zero at its end
    memo = 11, // likewise
    time = 12, // 32 bits of seconds since midnight; -1: none
    dateTime = 13, // a date, then a time
    unknown = 255, // of a parameter
};
inline constexpr std::int32_t qpfUnixEpoch = 2440587; // the date of 1 January 1970

enum class QPFFieldKind : std::uint16_t {
    database = 0, // also running totals and SQL expressions
    formula = 1,
    summary = 2,
    text = 3, // a text where a field is expected
    special = 4,
    groupName = 5,
    parameter = 6,
};

struct QPFEmptyRecord {
    std::uint16_t size = sizeof(QPFEmptyRecord);
};

struct QPFFormulaFieldRecord {
    std::uint16_t size = sizeof(QPFFormulaFieldRecord);
    const char16_t* text = nullptr;
    std::int32_t isConstant = 0;
};

struct QPFSummaryFieldRecord {
    enum Operation : std::uint16_t {
        sum,
        average,
        maximum,
        minimum,
        count,
        sampleVariance,
        sampleStandardDeviation,
        populationVariance, // from here on as VXSummaryType
    };
    std::uint16_t size = sizeof(QPFSummaryFieldRecord);
    std::uint16_t operation = sum;
    const QPFFieldRecord* field = nullptr;
};

struct QPFSpecialFieldRecord {
    enum Code : std::uint16_t {
        pageNumber,
        recordNumber,
        groupNumber,
        printDate,
        printTime,
        dataDate,
        dataTime,
        totalPageCount,
        modificationDate,
        modificationTime,
        reportTitle, // from here on as in report files
    };
    std::uint16_t size = sizeof(QPFSpecialFieldRecord);
    std::uint16_t code = pageNumber;
};

struct QPFGroupNameFieldRecord {
    std::uint16_t size = sizeof(QPFGroupNameFieldRecord);
    std::uint16_t groupKind = 0; // 0 of the report, 1 a cross-tab's column, 2 its row
};

struct QPFTextFieldRecord {
    std::uint16_t size = sizeof(QPFTextFieldRecord);
    const char16_t* text = nullptr;
};

struct QPFFieldRecord {
    std::uint16_t size = sizeof(QPFFieldRecord);
    const char16_t* name = nullptr; // as formulas write it
    QPFFieldKind kind = QPFFieldKind::database;
    union {
        const QPFEmptyRecord* empty = nullptr;
        const QPFFormulaFieldRecord* formula;
        const QPFSummaryFieldRecord* summary;
        const QPFTextFieldRecord* text;
        const QPFSpecialFieldRecord* special;
        const QPFGroupNameFieldRecord* groupName;
    };
    QPFValueType valueType = QPFValueType::string;
    std::uint16_t shortLength = 0; // the length, or 0xFFFF when it doesn't fit
    std::uint32_t length = 0; // bytes
    std::int32_t isConstant = 0;
};

// A field as a field object or a text shows it.
struct QPFFieldReferenceRecord {
    std::uint16_t size = sizeof(QPFFieldReferenceRecord);
    const QPFFontRecord* font = nullptr;
    const QPFFieldFormatRecord* format = nullptr;
    const QPFFieldRecord* field = nullptr;
};

struct QPFSortFieldRecord {
    std::uint16_t size = sizeof(QPFSortFieldRecord);
    const QPFFieldRecord* field = nullptr;
    std::uint16_t direction = 0; // a VXSortDirection
};

struct QPFValueRecord {
    std::uint16_t size = sizeof(QPFValueRecord);
    const void* value = nullptr;
    std::uint32_t length = 0;
};

struct QPFRangeRecord {
    std::uint16_t size = sizeof(QPFRangeRecord);
    const QPFValueRecord* start = nullptr;
    const QPFValueRecord* end = nullptr;
};

struct QPFParameterRecord {
    std::uint16_t size = sizeof(QPFParameterRecord);
    QPFValueType valueType = QPFValueType::unknown;
    const char16_t* name = nullptr;
    QPList<QPFRangeRecord, std::uint32_t> ranges;
    QPList<QPFValueRecord, std::uint32_t> values;
};

struct QPFParameterListRecord {
    std::uint16_t size = sizeof(QPFParameterListRecord);
    QPList<QPFParameterRecord, std::uint32_t> parameters;
};

// --- Texts. Every paragraph but the last ends with a line feed in its last run.

struct QPFTextRunRecord {
    std::uint16_t size = sizeof(QPFTextRunRecord);
    const QPFFontRecord* font = nullptr;
    const char16_t* text = nullptr;
};

struct QPFTextElementRecord {
    enum class Kind : std::uint16_t { run = 0, field = 1 };
    std::uint16_t size = sizeof(QPFTextElementRecord);
    Kind kind = Kind::run;
    union {
        const QPFTextRunRecord* run = nullptr;
        const QPFFieldReferenceRecord* field;
    };
};

struct QPFTabStopRecord {
    std::uint16_t size = sizeof(QPFTabStopRecord);
    std::uint16_t position = 0;
    QPFAlignment alignment = QPFAlignment::byType;
};

struct QPFParagraphRecord {
    std::uint16_t size = sizeof(QPFParagraphRecord);
    QPFAlignment alignment = QPFAlignment::byType;
    std::uint16_t leftIndent = 0;
    std::uint16_t rightIndent = 0;
    std::uint16_t firstLineIndent = 0;
    QPList<QPFTextElementRecord> elements;
    QPList<QPFTabStopRecord> tabStops;
};

struct QPFTextRecord {
    std::uint16_t size = sizeof(QPFTextRecord);
    QPList<QPFParagraphRecord> paragraphs;
    std::int32_t suppressIfDuplicated = 0;
    std::int32_t dropsBlankParagraphs = 0;
    std::int32_t isDuplicate = 0; // of getTextObjectText: it repeats the last one and is to be suppressed
};

// --- Objects

struct QPFXmlAttributeRecord {
    std::uint16_t size = sizeof(QPFXmlAttributeRecord);
    const QPFObjectRecord* object = nullptr; // that gives the value; it has no tag here
    const char16_t* name = nullptr;
    const char16_t* text = nullptr; // the value when there is no object
    const char16_t* secondText = nullptr;
    std::uint16_t isFromObject = 0;
    std::uint16_t kind = 0;
};

// Only the XML format gets these.
struct QPFXmlTagRecord {
    std::uint16_t size = sizeof(QPFXmlTagRecord);
    std::int32_t isLeftOut = 0; // it belongs to the look of pages, not to the data
    const char16_t* name = nullptr;
    QPList<QPFXmlAttributeRecord, std::uint32_t> attributes;
};

struct QPFPointRecord {
    std::uint16_t size = sizeof(QPFPointRecord);
    std::uint16_t sectionIndex = 0; // in report order
    std::uint16_t x = 0;
    std::uint16_t y = 0;
};

struct QPFLineRecord {
    std::uint16_t size = sizeof(QPFLineRecord);
    const QPFPointRecord* start = nullptr;
    const QPFPointRecord* end = nullptr; // has the section of the end, but the position of the start
    const QPFEmptyRecord* empty = nullptr;
};
using QPFBoxRecord = QPFLineRecord;

struct QPFSubreportRecord {
    std::uint16_t size = sizeof(QPFSubreportRecord);
    const QPFReportRecord* report = nullptr; // null for one that is shown on demand
    std::int32_t isOnDemand = 0;
    const QPFFontRecord* font = nullptr; // of the link to such a subreport
};

enum class QPFObjectKind : std::uint16_t {
    field = 0,
    blobField = 1,
    text = 2,
    line = 3,
    box = 4,
    ole = 5,
    subreport = 6,
    grid = 7,
    chart = 8,
    map = 9,
    sectionHeading = 10,
};

struct QPFSectionHeadingRecord;

struct QPFObjectRecord {
    std::uint16_t size = sizeof(QPFObjectRecord);
    std::uint16_t shortTop = 0; // the low halves of the four lengths at the end
    std::uint16_t shortLeft = 0;
    std::uint16_t shortWidth = 0;
    std::uint16_t shortHeight = 0;
    const QPFObjectFormatRecord* format = nullptr;
    const QPFBorderRecord* border = nullptr;
    QPFObjectKind kind = QPFObjectKind::field;
    union {
        const QPFEmptyRecord* empty = nullptr;
        const QPFFieldReferenceRecord* field;
        const QPFTextRecord* text;
        const QPFLineRecord* line;
        const QPFBoxRecord* box;
        const QPFSubreportRecord* subreport;
        const QPFGridRecord* grid; // see QPGridRecords.h
        const QPFSectionHeadingRecord* sectionHeading; // likewise
    };
    const QPFXmlTagRecord* xmlTag = nullptr;
    const char16_t* name = nullptr;
    std::int32_t top = 0;
    std::int32_t left = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
};

// --- Areas

struct QPFSectionRecord {
    std::uint16_t size = sizeof(QPFSectionRecord);
    std::uint16_t height = 0;
    const QPFSectionFormatRecord* format = nullptr;
    QPList<QPFObjectRecord> objects; // in drawing order
    const QPFXmlTagRecord* xmlTag = nullptr;
};

struct QPFGroupRecord {
    std::uint16_t size = sizeof(QPFGroupRecord);
    std::uint16_t number = 0; // 1 for the outermost
    const QPFFieldRecord* field = nullptr;
    std::uint16_t condition = 0;
    std::uint16_t direction = 0; // a VXSortDirection
    std::int32_t repeatsHeader = 0;
    std::int32_t keepsTogether = 0;
    std::int32_t isHierarchical = 0;
};

struct QPFDetailsRecord {
    std::uint16_t size = sizeof(QPFDetailsRecord);
    std::uint16_t copies = 1;
    std::uint32_t isInColumns = 0;
};

struct QPFAreaPairRecord {
    enum class Kind : std::uint16_t { page = 0, report = 1, group = 2, details = 3 };
    std::uint16_t size = sizeof(QPFAreaPairRecord);
    Kind kind = Kind::page;
    const QPFXmlTagRecord* xmlTag = nullptr;
};

enum class QPFAreaKind : std::uint16_t {
    reportHeader = 0,
    pageHeader = 1,
    groupHeader = 2,
    details = 3,
    groupFooter = 4,
    pageFooter = 6,
    reportFooter = 7,
};

struct QPFAreaRecord {
    std::uint16_t size = sizeof(QPFAreaRecord);
    QPFAreaKind kind = QPFAreaKind::details;
    union {
        const QPFGroupRecord* group = nullptr;
        const QPFDetailsRecord* details;
    };
    const QPFSectionFormatRecord* format = nullptr;
    QPList<QPFSectionRecord> sections;
    const QPFAreaPairRecord* pair = nullptr;
    const QPFXmlTagRecord* xmlTag = nullptr;
};

// Of labels and columns.
struct QPFDetailLayoutRecord {
    std::uint16_t size = sizeof(QPFDetailLayoutRecord);
    const char16_t* labelName = nullptr;
    const char16_t* labelDescription = nullptr;
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    std::uint16_t horizontalGap = 0;
    std::uint16_t verticalGap = 0;
    std::uint16_t goesDownFirst = 0;
};

// --- The older area layout, in which the sections of an area are cut into lines

// A field object or a text object.
struct QPFFieldObjectRecord {
    std::uint16_t size = sizeof(QPFFieldObjectRecord);
    std::uint16_t shortLeft = 0;
    std::uint16_t width = 0;
    const QPFFontRecord* font = nullptr;
    std::int32_t suppressIfDuplicated = 0;
    std::uint32_t isSuppressed = 0;
    std::int32_t useSystemDefaults = 0;
    union { // by the field's type; a plug-in may change it, and then have a value formatted with it
        QPFNumberDisplayRecord* number = nullptr;
        QPFBooleanDisplayRecord* boolean;
        QPFDateTimeDisplayRecord* dateTime;
        QPFStringDisplayRecord* string;
    };
    const QPFFieldRecord* field = nullptr;
    const QPFBorderRecord* border = nullptr;
    std::int32_t left = 0;
};

struct QPFLayoutLineRecord {
    std::uint16_t size = sizeof(QPFLayoutLineRecord);
    std::uint16_t height = 0;
    std::uint16_t spacing = 0; // the same
    QPList<QPFFieldObjectRecord> objects;
};

struct QPFLayoutObjectRecord {
    enum class Kind : std::uint16_t { ole = 0, chart = 1, blobField = 2, map = 3 };
    std::uint16_t size = sizeof(QPFLayoutObjectRecord);
    std::uint16_t top = 0; // in the area
    std::uint16_t left = 0;
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    Kind kind = Kind::ole;
    const QPFEmptyRecord* empty = nullptr;
};

struct QPFAreaLayoutRecord {
    enum class Kind : std::uint16_t {
        reportFooter = 0,
        pageFooter = 1,
        groupFooter = 2,
        details = 3,
        groupHeader = 4,
        reportHeader = 5,
        pageHeader = 6,
        laterReportHeader = 7,
    };
    std::uint16_t size = sizeof(QPFAreaLayoutRecord);
    Kind kind = Kind::details;
    union {
        const QPFGroupRecord* group = nullptr;
        const QPFDetailsRecord* details;
    };
    std::int16_t height = 0;
    const QPFSectionFormatRecord* format = nullptr;
    QPList<QPFLayoutLineRecord> lines;
    QPList<QPFLayoutObjectRecord> pictures;
    const QPFGridRecord* grid = nullptr; // the first one of the report
};

// --- What the services return

// The text of a value. Symbols and signs are in the pieces beside the main text; fixed pieces belong at the edges of
// the field. The full form of a piece is the longest that any value may show.
struct QPFFormattedValueRecord {
    struct Piece {
        const char16_t* full = nullptr;
        const char16_t* shown = nullptr;
    };
    std::uint16_t size = sizeof(QPFFormattedValueRecord);
    Piece fixedLeading;
    std::int32_t isLeadingInsideSign = 1;
    Piece floatingLeading;
    const char16_t* mainText = nullptr;
    QPFAlignment alignment = QPFAlignment::byType;
    Piece floatingTrailing;
    Piece fixedTrailing;
    std::int32_t isTrailingInsideSign = 1;
};

struct QPFGroupPathRecord {
    std::uint16_t size = sizeof(QPFGroupPathRecord);
    std::uint16_t levelCount = 0;
    const std::uint32_t* numbers = nullptr; // of each group among its siblings, from 0
};

struct QPFGroupInfoRecord {
    std::uint16_t size = sizeof(QPFGroupInfoRecord);
    std::int32_t depth = -1; // in its hierarchy
    std::int32_t closingCount = 0; // the levels of the hierarchy that end after the record
};

// A packed bitmap: its header, colours and pixels. That of a chart is an enhanced metafile instead. It has no bytes
// when the object shows nothing.
struct QPFPictureRecord {
    std::uint16_t size = sizeof(QPFPictureRecord);
    const void* bytes = nullptr;
    std::uint32_t length = 0;
};
