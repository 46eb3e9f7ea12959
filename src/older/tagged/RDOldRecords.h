#pragma once

#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/base/KTString.h"

// The records of a report from before version 5.
enum class RDOldTag : std::uint16_t {
    header = 0x1000,
    database = 0x1001,
    area = 0x1002,
    textLine = 0x1003,
    textRun = 0x1004,
    runText = 0x1005,
    format = 0x1006,
    fieldReference = 0x1007,
    databaseField = 0x1008,
    font = 0x100A,
    formulas = 0x100B,
    formulaHeader = 0x100C,
    formulaName = 0x100D,
    formulaText = 0x100E,
    selectionText = 0x100F,
    summaryField = 0x1010,
    sortDirection = 0x1011,
    groupOptions = 0x1012,
    tabRun = 0x1013,
    specialField = 0x1014,
    printerNames = 0x1015,
    deviceMode = 0x1016,
    border = 0x1017,
    text = 0x1018,
    title = 0x1019,
    comments = 0x101A,
    graphic = 0x101B,
    picture = 0x101C,
    pictureName = 0x101D,
    pictureData = 0x101E,
    oleObject = 0x1020,
    blobData = 0x1021,
    margins = 0x1022,
    labelLayout = 0x1023,
    labelNames = 0x1027,
    line = 0x1028,
    box = 0x1029,
    textColour = 0x102A,
    oleValues = 0x102B,
    longDatabaseField = 0x102C,
    crossTab = 0x102D,
    savedRecords = 0x102E,
    savedMemos = 0x102F,
    cellGrid = 0x1030,
    crossTabCondition = 0x1031,
    cell = 0x1032,
    emptyCell = 0x1033,
    firstObjectCell = 0x1034, // this and the next two differ in nothing that is used
    lastObjectCell = 0x1036,
    droppedCell = 0x1037,
    blobField = 0x1038,
    savedOrder = 0x1039,
    chart = 0x103A,
    chartTexts = 0x103B,
    chartGraph = 0x103C,
    valueRange = 0x103D,
    otherValuesName = 0x103E,
    otherGroupsName = 0x103F,
    groupNameField = 0x1040,
    parameterField = 0x1041,
};

// One record, whose fields are read in their order. Beyond its end numbers are 0 and texts are empty.
class RDOldRecord {
public:
    static constexpr std::size_t anyLength = SIZE_MAX;

    RDOldTag tag {};
    MemoryHandle value;

    std::size_t size() const { return value.size(); }
    RDOldRecord& skip(std::size_t count)
    {
        m_position += count;
        return *this;
    }
    template <typename T>
    T next()
    {
        T number {};
        if (m_position + sizeof number <= size())
            std::memcpy(&number, value.data() + m_position, sizeof number);
        skip(sizeof number);
        return number;
    }
    std::uint16_t word() { return next<std::uint16_t>(); }
    std::int16_t signedWord() { return next<std::int16_t>(); }
    bool flag() { return word() != 0; }
    template <typename Enum>
    Enum enumeration()
    {
        return static_cast<Enum>(word());
    }
    // Reads a narrow text up to its terminator. With a length, the text lies in a field of that many bytes.
    KTString text(std::size_t length = anyLength);

private:
    std::size_t m_position = 0;
};

// A missing record, another tag or a length that isn't listed give invalidTaggedRecord.
class RDOldRecords {
public:
    explicit RDOldRecords(TLVDescriptor& stream)
        : stream(stream)
    {
    }

    bool isNext(RDOldTag);
    KTResult<RDOldRecord> readAny();
    KTResult<RDOldRecord> read(RDOldTag, std::initializer_list<std::size_t> lengths = {}); // none: any length
    KTResult<KTString> readText(RDOldTag);
    KTResult<KTString> readOptionalText(RDOldTag); // empty when another record is next
    KTCode skipRun(RDOldTag); // all records of the tag that follow now

    TLVDescriptor& stream;
};

KTCode refuseOldRecord(std::source_location = std::source_location::current());
