#pragma once

namespace xls {

enum class RecordType : std::uint16_t {
    formula = 0x0006,
    end = 0x000A,
    columnBreaks = 0x001A,
    pageBreaks = 0x001B,
    dateSystem = 0x0022,
    leftMargin = 0x0026,
    rightMargin = 0x0027,
    topMargin = 0x0028,
    bottomMargin = 0x0029,
    font = 0x0031,
    continuation = 0x003C,
    bookWindow = 0x003D,
    codePage = 0x0042,
    object = 0x005D,
    column = 0x007D,
    sheetOptions = 0x0081,
    sheetName = 0x0085,
    palette = 0x0092,
    pageSetup = 0x00A1,
    cellFormat = 0x00E0,
    mergedRanges = 0x00E5,
    drawingGroup = 0x00EB,
    drawing = 0x00EC,
    sharedTexts = 0x00FC,
    textCell = 0x00FD,
    dimensions = 0x0200,
    blankCell = 0x0201,
    numberCell = 0x0203,
    errorCell = 0x0205,
    row = 0x0208,
    sheetWindow = 0x023E,
    namedStyle = 0x0293,
    numberFormat = 0x041E,
    begin = 0x0809,
};

inline constexpr std::size_t maxRecordLength = 8224;

// Bytes of the file. Numbers are appended with their low byte first.
class Bytes {
public:
    Bytes& u8(std::uint64_t number) { return append(number, 1); }
    Bytes& u16(std::uint64_t number) { return append(number, 2); }
    Bytes& u32(std::uint64_t number) { return append(number, 4); }
    Bytes& real(double);
    Bytes& zeros(std::size_t count);
    Bytes& raw(std::string_view);
    Bytes& units(std::u16string_view);
    Bytes& characters(std::u16string_view); // the mark of wide characters, and the units; the length comes before
    Bytes& record(RecordType, const Bytes& body = {}); // a long body goes on in continuation records

    std::size_t size() const { return data.size(); }

    std::string data;

private:
    Bytes& append(std::uint64_t number, std::size_t width);
};

} // namespace xls
