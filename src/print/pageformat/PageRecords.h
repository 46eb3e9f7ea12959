#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/base/Geometry.h"

// The records of the page format that describe a formatted page. The engine writes them and plugins/pagereader reads
// them. Formats, report objects and lines of text write their records themselves.
//
// A file holds one page:
//
//   sharedTables     options, printer, texts, object formats, fonts, field formats, borders, section options, view
//   mainReport       its object list, the group paths, its section list
//     page           lines and boxes, then the sections with their objects
//   subreport        for each subreport on the page: its object list, then its embedded pages
//   pictures         for the main report and for each subreport
//   endOfFile
//
// A member that is called an index counts from 0 in one of these tables or lists.

inline constexpr std::int16_t noPageIndex = -1;

KTCode storePageMark(KTRecordArchive&, PageRecordType, std::uint16_t level = 0); // a record without content

// In texts, a group path is written as decimal numbers joined by "-". What is no number is read as 0.
KTString joinGroupPath(std::span<const std::uint32_t>);
std::vector<std::uint32_t> parseGroupPath(std::u16string_view);

// Names the part of a report that a viewer looks at: the main report or a subreport, as a whole or one of its groups.
struct PFPageViewContext {
    std::vector<std::uint32_t> groupPath; // empty for the whole report
    KTString groupName;
    std::int32_t drillDownLevel = 1; // only carried along

    // A subreport is named by a point of a page in a view of the main report.
    KTString reportName;
    std::int32_t containingPageNumber = 0;
    std::vector<std::uint32_t> containingGroupPath;
    KTString containingGroupName;
    Twips xOffset = notSet;
    Twips yOffset = notSet;

    bool isSubreportView() const { return containingPageNumber > 0 && xOffset != notSet && yOffset != notSet; }
    static KTRecordLayout layout();
};

// Tells viewers which process has written something for a view, and when.
struct PageViewStampRecord {
    std::uint16_t drillDownLevel = 0;
    std::uint32_t processId = 0;
    KTString groupName;
    std::uint32_t time = 0; // the seconds since 1970, to which the milliseconds of the last one are added

    static KTRecordLayout layout();
};

enum class PageViewKind { page, groupTree };
// Writes the view and its stamp. In a group tree they come last; see DSGroupTreeRequest::writeTrailer.
KTCode writeDrillContext(KTRecordArchive&, const PFPageViewContext&, PageViewKind);

struct PagePrinterRecord {
    KTString name;
    KTString driver;
    KTString port;
    std::uint16_t orientation = 1;
    std::uint16_t paperSize = 1;
    std::uint16_t paperLength = 0;
    std::uint16_t paperWidth = 0;

    static KTRecordLayout layout();
};

// Begins the part of the main report or of a subreport.
struct PageReportRecord {
    std::uint16_t ordinal = 0; // 0 for the main report
    std::uint16_t pictureCount = 0;
    std::uint16_t groupCount = 0;

    static KTRecordLayout mainLayout();
    static KTRecordLayout subreportLayout();
};

struct PageGroupPathRecord {
    std::vector<std::uint32_t> numbers;
    KTString name;
    KTString pathText;

    static KTRecordLayout layout();

private:
    KTCode storeNumbers(KTRecordArchive&) const;
    KTCode loadNumbers(KTRecordArchive&);
};

struct PageGeometryRecord {
    enum Flag : std::uint8_t { lastPage = 1, pageCountKnown = 2, totalPageCountMissing = 4, hasPlaceholders = 8 };

    Twips width = 0;
    Twips height = 0;
    Twips leftMargin = 0;
    Twips topMargin = 0;
    Twips rightMargin = 0;
    Twips bottomMargin = 0;
    std::uint32_t pageNumber = 0;
    std::uint32_t lastKnownPage = 0;
    std::uint8_t flags = 0;
    std::uint16_t subreportCount = 0;
    Twips printableWidth = 0;
    Twips printableHeight = 0;
    std::uint32_t horizontalPage = 1;

    static KTRecordLayout layout();
};

struct PageSpanRecord {
    enum Flag : std::uint8_t { hasTop = 1, hasBottom = 2 };

    TwipPoint start;
    TwipPoint end;
    std::int16_t objectIndex = noPageIndex;
    std::int16_t formatIndex = noPageIndex;
    std::int16_t borderIndex = noPageIndex;
    std::uint8_t flags = hasTop | hasBottom; // of a box

    static KTRecordLayout lineLayout();
    static KTRecordLayout boxLayout();
};

struct PageSectionRecord {
    enum Flag : std::uint8_t {
        groupHeader = 0x01,
        groupFooter = 0x02,
        reportHeader = 0x04,
        reportFooter = 0x08,
        pageHeader = 0x10,
        pageFooter = 0x20,
        detail = 0x40,
        underlays = 0x80,
    };
    enum PathFlag : std::uint8_t { withGroupPath = 1, withRecordPath = 2 };

    Twips x = 0;
    Twips y = 0;
    Twips width = 0;
    Twips height = 0;
    std::uint32_t background = 0;
    std::uint8_t flags = 0;
    std::int16_t pathIndex = noPageIndex;
    std::int16_t sectionIndex = noPageIndex;
    std::int16_t optionsIndex = noPageIndex;
    std::int16_t level = 0;
    std::uint8_t pathFlags = 0; // of a detail section
    bool isRepeated = false; // a group's header on a further page; readers may leave it out

    bool isGroupSection() const { return flags & (groupHeader | groupFooter); }
    bool isDetailWithPath() const { return pathFlags & withGroupPath; }
    static KTRecordLayout layout();
};

struct PageReportLinkRecord {
    KTString reportUri;
    KTString objectName;
    KTString dataContext;

    static KTRecordLayout layout();
};

// The numbers of the value types in the records of field objects.
enum class PageValueType : std::int32_t {
    int8s,
    int8u,
    int16s,
    int16u,
    int32s,
    int32u,
    number,
    currency,
    boolean,
    date,
    time,
    string,
    transientMemo,
    persistentMemo,
    blob,
    dateTime,
};

// A field's raw value. Memos and pictures have none.
struct PageValue {
    PageValueType type = PageValueType::blob;
    double number = 0; // in whole units; also a Boolean, a day or the seconds of a time
    std::int32_t seconds = 0; // of a date-time
    KTString text;
};

// The headings and cells of a piece of a grid form a table. Its rows and columns are counted from 0.
struct PageGridPlace {
    std::int32_t row = 0;
    std::int32_t column = 0;
};

// A formatted object. Each type of record has the common members and a few of the others.
struct PageObjectRecord {
    enum Flag : std::uint8_t {
        isContinued = 0x01,
        continues = 0x02,
        isMoved = 0x04, // so the record has its position and size
        isVisible = 0x08,
        linksToReportObject = 0x10,
        linksToDrillDown = 0x20,
    };
    enum ValueFlag : std::uint8_t {
        leadingIsInsideSign = 0x01,
        trailingIsInsideSign = 0x02,
        withNumberParts = 0x04,
        withValue = 0x08,
        mayNotBeClipped = 0x10,
    };
    enum LinesFlag : std::uint8_t {
        linesWithValue = 0x01,
        linesAreValue = 0x02, // of a text that shows only a field: a number, date, time or Boolean
    };
    // Each of these is followed by the longest text that any value of the field may have in its place.
    enum NumberPart { fixedLeading = 0, floatingLeading = 2, floatingTrailing = 4, fixedTrailing = 6 };
    static constexpr std::int16_t noPicture = INT16_MAX;

    // --- Common members
    std::uint8_t flags = 0;
    std::int16_t formatIndex = noPageIndex;
    std::int16_t borderIndex = noPageIndex;
    std::int16_t objectIndex = noPageIndex;
    TwipPoint position; // in the section
    TwipSize size;
    KTString toolTip; // empty: that of the report object
    KTString hyperlink;
    std::optional<PageReportLinkRecord> reportLink;

    // --- Fields
    std::int16_t fieldFormatIndex = noPageIndex;
    std::int16_t fontIndex = noPageIndex; // also of subreports
    std::uint16_t lineCount = 0;
    std::uint8_t valueFlags = 0;
    std::array<KTString, 10> numberParts;
    KTString text; // also a caption, and the name of a placeholder
    PageValue value;
    std::function<PageValueType(std::int16_t objectIndex)> findValueType; // needed to load a value

    // --- Texts in lines, which are numbered from 1
    std::uint16_t firstLine = 1;
    std::uint16_t lastLine = 0;
    Twips firstLineTop = 0;
    std::uint8_t linesFlags = 0;

    // --- Pictures and subreports
    std::int16_t pictureIndex = noPicture;
    bool hasPicture = false;
    std::int16_t embeddedPageIndex = noPageIndex;
    KTString tabText;

    // --- Grids, and the objects in them (see PageGridPlace)
    static constexpr std::uint16_t gridLevel = 4;
    std::int32_t row = 0;
    std::int32_t column = 0;

    static const KTRecordLayout* findLayout(PageRecordType); // null if the type is not that of an object
    KTCode storeAs(KTRecordArchive&, PageRecordType) const;

private:
    bool hasPlace() const { return flags & isMoved; }
    bool hasText() const { return flags & isVisible; }
    bool hasNumberParts() const { return valueFlags & withNumberParts; }
    bool hasValue() const { return (valueFlags & withValue) || (linesFlags & linesWithValue); }
    bool isOnlyValue() const { return linesFlags & linesAreValue; }
    KTCode storeNumberParts(KTRecordArchive&) const;
    KTCode loadNumberParts(KTRecordArchive&);
    KTCode storeRawValue(KTRecordArchive&) const;
    KTCode loadRawValue(KTRecordArchive&);
    KTCode loadRawValueAs(PageValueType, KTRecordArchive&);
    KTCode storeOnlyValue(KTRecordArchive&) const;
    KTCode loadOnlyValue(KTRecordArchive&);
};
