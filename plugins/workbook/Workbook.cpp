#include "plugins/workbook/Workbook.h"

#include "platform/drawing/PaperSize.h"
#include "platform/files/Text.h"
#include "platform/storage/CompoundFile.h"
#include "platform/storage/Storage.h"
#include "plugins/common/PluginJob.h"

#include <numeric>

namespace xls {

namespace {

constexpr std::size_t bufferSize = 1 << 16;
constexpr std::int32_t usualRowHeight = 255;
constexpr std::size_t maxListLength = 1026; // of page breaks in a sheet, and of merged ranges in a record

enum class Substream : std::uint16_t { globals = 0x05, sheet = 0x10 };

// The storage keeps what is written to it in a temporary file.
void checkStored(plat::HResult result)
{
    if (failed(result)) {
        checkTemporary(plat::FileError::fromSystem(result == plat::STG_E_MEDIUMFULL ? ENOSPC
                : result == plat::STG_E_ACCESSDENIED                                ? EACCES
                : result == plat::STG_E_TOOMANYOPENFILES                            ? EMFILE
                : result == plat::E_OUTOFMEMORY                                     ? ENOMEM
                                                                                    : EIO));
    }
}

void forEachPiece(const plat::File& file, std::uint64_t start, std::uint64_t length,
    const std::function<void(std::span<const std::byte>)>& use)
{
    std::vector<std::byte> buffer(bufferSize);
    for (std::size_t count = 0; length > 0; start += count, length -= count) {
        checkTemporary(file.readAt(start, buffer.data(), std::min(length, buffer.size()), count));
        if (count == 0)
            checkStored(plat::E_FAIL);
        use(std::span(buffer).first(count));
    }
}

Bytes beginSubstream(Substream kind)
{
    constexpr std::uint16_t version = 0x0600, build = 0x0DBB, year = 1996, lowestVersion = 6;
    Bytes body;
    body.u16(version).u16(static_cast<std::uint16_t>(kind)).u16(build).u16(year).u32(0).u32(lowestVersion);
    return Bytes().record(RecordType::begin, body);
}

Bytes writeBookOptions()
{
    constexpr std::uint16_t utf16 = 1200, from1900 = 0;
    constexpr std::uint16_t width = 18000, height = 12000, scrollBarsAndTabs = 0x38, tabsShare = 600;
    Bytes window;
    window.zeros(4).u16(width).u16(height).u16(scrollBarsAndTabs).zeros(4).u16(1).u16(tabsShare);
    Bytes out;
    out.record(RecordType::codePage, Bytes().u16(utf16)).record(RecordType::bookWindow, window);
    return out.record(RecordType::dateSystem, Bytes().u16(from1900));
}

Bytes writeFormula(const Bytes& result, const Bytes& tokens)
{
    return Bytes(result).zeros(6).u16(tokens.size()).raw(tokens.data);
}

Bytes writeFormula(const Subtotal& subtotal)
{
    constexpr std::uint8_t integerToken = 0x1E, rangeToken = 0x25, callToken = 0x42;
    constexpr std::uint16_t relative = 0xC000, subtotalFunction = 344;
    Bytes tokens;
    tokens.u8(integerToken).u16(static_cast<std::uint16_t>(subtotal.function));
    tokens.u8(rangeToken).u16(subtotal.firstRow).u16(subtotal.lastRow);
    tokens.u16(subtotal.column | relative).u16(subtotal.column | relative);
    tokens.u8(callToken).u8(2).u16(subtotalFunction);
    return writeFormula(Bytes().real(subtotal.result), tokens);
}

// LibreOffice shows a plain Boolean as 1 or 0, whatever its format. It formats the result of a formula.
Bytes writeFormula(bool boolean)
{
    constexpr std::uint8_t booleanToken = 0x1D, booleanResult = 1;
    constexpr std::uint16_t noNumber = 0xFFFF;
    return writeFormula(
        Bytes().u16(booleanResult).u8(boolean).zeros(3).u16(noNumber), Bytes().u8(booleanToken).u8(boolean));
}

// Worksheets number their paper as printers do. 0 is the reader's default.
std::uint16_t findPaper(const Setup& setup)
{
    const std::int16_t number = plat::findPaperNumber({setup.paperWidth, setup.paperHeight});
    return number == plat::userPaper ? 0 : static_cast<std::uint16_t>(number);
}

constexpr std::int64_t fullScale = 100; // in percent

// Returns the scale at which the widest part between two column breaks is as wide as the paper.
std::int64_t findScaleOfColumns(const Setup& setup, const std::set<std::size_t>& columnBreaks)
{
    std::int64_t widest = 1;
    for (std::int64_t column = 0, width = 0; column < std::ssize(setup.columnWidths); ++column) {
        width = (columnBreaks.contains(column) ? 0 : width) + setup.columnWidths[column];
        widest = std::max(widest, width);
    }
    const std::int64_t room = setup.paperWidth - setup.margins[0] - setup.margins[1];
    return room * fullScale / widest;
}

// Returns the scale at which the rows of each page fit on the paper. They may be a little higher than on the page, such
// as those with Arabic or Asian letters. A page that is much higher than the paper takes a further one.
std::int64_t findScaleOfRows(
    const Setup& setup, std::span<const std::uint16_t> heights, std::span<const std::size_t> pageBreaks)
{
    constexpr std::int64_t withSpareRoom = 99, smallestForRows = 75;
    const std::int64_t room = setup.paperHeight - setup.margins[2] - setup.margins[3];
    std::int64_t scale = fullScale;
    for (std::size_t first = 0; first < heights.size();) {
        const auto next = std::ranges::upper_bound(pageBreaks, first);
        const std::size_t end = next == pageBreaks.end() ? heights.size() : *next;
        const std::span page = heights.subspan(first, end - first);
        const std::int64_t height = std::accumulate(page.begin(), page.end(), std::int64_t {0});
        if (height > room && room * withSpareRoom / height >= smallestForRows)
            scale = std::min(scale, room * withSpareRoom / height);
        first = end;
    }
    return scale;
}

struct PrintSize {
    bool isOnePageWide; // whatever its scale
    std::int64_t scale;
};

// A sheet without column breaks is printed one page wide, unless its rows need a smaller print. Programs ignore the
// breaks of one that is fitted to pages.
PrintSize findPrintSize(const Setup& setup, const std::set<std::size_t>& columnBreaks, std::int64_t scaleOfRows)
{
    constexpr std::int64_t smallest = 10, withSpareRoom = 98; // Some programs make columns a little wider.
    const std::int64_t scaleOfColumns = findScaleOfColumns(setup, columnBreaks);
    const std::int64_t scale = std::min(scaleOfColumns * withSpareRoom / fullScale, scaleOfRows);
    return {columnBreaks.empty() && std::min(scaleOfColumns, fullScale) <= scaleOfRows,
        std::clamp(scale, smallest, fullScale)};
}

// Each break runs through the whole sheet, which is `length` long.
Bytes writeBreaks(RecordType type, const auto& places, std::size_t length)
{
    Bytes out;
    if (places.empty())
        return out;
    Bytes breaks;
    breaks.u16(places.size());
    for (const std::size_t place : places)
        breaks.u16(place).u16(0).u16(length - 1);
    return out.record(type, breaks);
}

Bytes writePageSetup(const Setup& setup, std::int64_t scale)
{
    using enum RecordType;
    constexpr double twipsPerInch = 1440;
    constexpr std::uint16_t rightwardsFirst = 0x01, portrait = 0x02, dotsPerInch = 600;
    Bytes out;
    auto margin = setup.margins.begin();
    for (const RecordType type : {leftMargin, rightMargin, topMargin, bottomMargin})
        out.record(type, Bytes().real(*margin++ / twipsPerInch));
    Bytes body;
    body.u16(findPaper(setup)).u16(scale).u16(1).u16(1).u16(0);
    body.u16(rightwardsFirst | (setup.paperWidth > setup.paperHeight ? 0 : portrait)).u16(dotsPerInch).u16(dotsPerInch);
    return out.record(pageSetup, body.real(0).real(0).u16(1));
}

// Returns as much of the text as fits, without half a character.
std::u16string_view cut(std::u16string_view text, std::size_t length)
{
    return text.size() <= length ? text : text.substr(0, length - plat::isHighSurrogate(text[length - 1]));
}

} // namespace

Workbook::Workbook() { checkTemporary(m_cellFile.openScratch()); }

// --- Cells

std::size_t Workbook::makeRoomFor(const Block& block)
{
    const Sheet& last = m_sheets.back();
    if (last.rowCount + block.rows.size() > maxRows
        || last.pictures.size() + block.pictures.size() > Pictures::maxPerSheet) {
        flushCells();
        m_sheets.push_back({.start = last.start + last.length});
    }
    return m_sheets.back().rowCount;
}

void Workbook::add(const Block& block)
{
    const std::size_t first = makeRoomFor(block);
    Sheet& sheet = m_sheets.back();
    for (const Row& row : block.rows) {
        if (row.cells.size() > maxColumns)
            throw PluginError {u"The report needs more than the 256 columns of a worksheet."};
        sheet.columnCount = std::max(sheet.columnCount, row.cells.size());
        writeRow(sheet.rowCount++, row);
    }
    for (const Range& range : block.mergedRanges) {
        auto pack = [](std::size_t index) { return static_cast<std::uint16_t>(index); };
        sheet.mergedRanges.push_back({pack(first + range.firstRow), pack(first + range.lastRow),
            pack(range.firstColumn), pack(range.lastColumn)});
    }
    for (PlacedPicture picture : block.pictures) {
        picture.top.index += first;
        picture.bottom.index += first;
        sheet.pictures.push_back(picture);
    }
    if (block.beginsPage && first > 0 && !block.rows.empty() && sheet.pageBreaks.size() < maxListLength)
        sheet.pageBreaks.push_back(first);
    sheet.columnBreaks.insert(block.columnBreaks.begin(), block.columnBreaks.end());
    if (m_cells.size() >= bufferSize)
        flushCells();
}

void Workbook::writeRow(std::size_t number, const Row& row)
{
    constexpr std::uint16_t alwaysSet = 0x0100, hasOwnHeight = 0x0040;
    const bool isSet = row.height > 0 && !row.hasEstimatedHeight;
    const std::int32_t height = row.height > 0 ? std::min(row.height, maxRowHeight) : usualRowHeight;
    m_sheets.back().rowHeights.push_back(static_cast<std::uint16_t>(height));
    constexpr std::uint64_t heightInRecord = 10;
    const Sheet& sheet = m_sheets.back();
    m_lastRow = {m_sheets.size() - 1, number, sheet.start + sheet.length + m_cells.size() + heightInRecord};
    m_body.data.clear();
    m_body.u16(number).u16(0).u16(row.cells.size()).u16(height).zeros(4);
    m_cells.record(RecordType::row, m_body.u16(alwaysSet | (isSet ? hasOwnHeight : 0)).u16(defaultStyleNumber));
    for (std::size_t column = 0; column < row.cells.size(); ++column)
        writeCell(number, column, row.cells[column]);
}

void Workbook::writeCell(std::size_t row, std::size_t column, const Cell& cell)
{
    constexpr std::uint8_t numberError = 0x24;
    Bytes body;
    const bool* boolean = std::get_if<bool>(&cell.value);
    const std::uint16_t style = findStyle(column, boolean ? formatBoolean(cell.style) : cell.style);
    body.u16(row).u16(column).u16(style);
    if (const auto* number = std::get_if<double>(&cell.value); number && std::isfinite(*number))
        m_cells.record(RecordType::numberCell, body.real(*number));
    else if (number)
        m_cells.record(RecordType::errorCell, body.u8(numberError).u8(true));
    else if (const auto* text = std::get_if<std::u16string_view>(&cell.value))
        m_cells.record(RecordType::textCell, body.u32(findText(*text)));
    else if (const auto* open = std::get_if<OpenText>(&cell.value)) {
        m_rowsOfTexts[open->number] = m_lastRow;
        m_cells.record(RecordType::textCell, body.u32(open->number));
    } else if (boolean)
        m_cells.record(RecordType::formula, body.raw(writeFormula(*boolean).data));
    else if (const auto* subtotal = std::get_if<Subtotal>(&cell.value))
        m_cells.record(RecordType::formula, body.raw(writeFormula(*subtotal).data));
    else if (style != defaultStyleNumber)
        m_cells.record(RecordType::blankCell, body);
}

OpenText Workbook::addOpenText(std::u16string text)
{
    ++m_textCellCount;
    m_texts.push_back(std::move(text));
    return {m_texts.size() - 1, &m_texts.back()};
}

void Workbook::raiseRow(const OpenText& text, std::int32_t height)
{
    const RowOfText& row = m_rowsOfTexts[text.number];
    std::uint16_t& known = m_sheets[row.sheet].rowHeights.at(row.number);
    if (height <= known)
        return;
    known = static_cast<std::uint16_t>(std::min(height, maxRowHeight));
    const std::string bytes = Bytes().u16(known).data;
    const std::uint64_t written = m_sheets.back().start + m_sheets.back().length;
    if (row.heightPlace >= written)
        m_cells.data.replace(row.heightPlace - written, bytes.size(), bytes);
    else
        checkTemporary(m_cellFile.writeAt(row.heightPlace, bytes.data(), bytes.size()));
}

Style Workbook::formatBoolean(Style style)
{
    style.numberFormat = styles.addNumberFormat(u"\"TRUE\";\"TRUE\";\"FALSE\"");
    return style;
}

// Most cells look like the one above them.
std::uint16_t Workbook::findStyle(std::size_t column, const Style& style)
{
    LastStyle& last = m_lastStyles[column];
    if (last.style != style)
        last = {style, styles.addStyle(style)};
    return last.number;
}

std::size_t Workbook::findText(std::u16string_view text)
{
    ++m_textCellCount;
    if (const auto found = m_textNumbers.find(text); found != m_textNumbers.end())
        return found->second;
    const std::size_t number = m_texts.size();
    m_textNumbers[m_texts.emplace_back(text)] = number;
    return number;
}

void Workbook::flushCells()
{
    checkTemporary(m_cellFile.write(m_cells.data.data(), m_cells.size()));
    m_sheets.back().length += m_cells.size();
    m_cells.data.clear();
}

// --- The file

// A text may go on in the next record, where it says again that it is wide. Its head is never split.
Bytes Workbook::writeTexts() const
{
    constexpr std::size_t headAndOneCharacter = 7, longestText = 32767;
    Bytes out;
    Bytes body;
    RecordType type = RecordType::sharedTexts;
    auto endRecord = [&] {
        out.record(std::exchange(type, RecordType::continuation), body);
        body.data.clear();
    };
    body.u32(m_textCellCount).u32(m_texts.size());
    for (const std::u16string& text : m_texts) {
        if (body.size() + headAndOneCharacter > maxRecordLength)
            endRecord();
        std::u16string shortened; // so that the end is seen to be missing
        if (text.size() > longestText)
            shortened.assign(cut(text, longestText - 1)) += u'\u2026';
        std::u16string_view rest = shortened.empty() ? text : shortened;
        for (body.u16(rest.size());; endRecord()) {
            const std::u16string_view piece = cut(rest, (maxRecordLength - body.size() - 1) / sizeof(char16_t));
            body.characters(piece);
            rest.remove_prefix(piece.size());
            if (rest.empty())
                break;
        }
    }
    endRecord();
    return out;
}

Bytes Workbook::writeSheetList(std::span<const std::uint64_t> positions) const
{
    Bytes out;
    for (std::size_t i = 0; i < positions.size(); ++i) {
        const std::u16string name = plat::fromUtf8("Sheet" + std::to_string(i + 1));
        out.record(RecordType::sheetName, Bytes().u32(positions[i]).zeros(2).u8(name.size()).characters(name));
    }
    return out;
}

Bytes Workbook::writeSheetHead(const Sheet& sheet, const Setup& setup)
{
    constexpr std::uint16_t usualOptions = 0x04C1, fitsToPages = 0x0100;
    constexpr std::int64_t digitWidth = 105, unitsPerDigit = 256, widest = 255 * unitsPerDigit; // of the default font
    Bytes out = beginSubstream(Substream::sheet);
    const PrintSize size =
        findPrintSize(setup, sheet.columnBreaks, findScaleOfRows(setup, sheet.rowHeights, sheet.pageBreaks));
    out.record(RecordType::sheetOptions, Bytes().u16(usualOptions | (size.isOnePageWide ? fitsToPages : 0)));
    out.raw(writeBreaks(RecordType::pageBreaks, sheet.pageBreaks, maxColumns).data);
    out.raw(writeBreaks(RecordType::columnBreaks, sheet.columnBreaks, maxRows).data);
    out.raw(writePageSetup(setup, size.scale).data);
    for (std::size_t column = 0; column < std::min(setup.columnWidths.size(), maxColumns); ++column) {
        const std::int64_t width = std::min(setup.columnWidths[column] * unitsPerDigit / digitWidth, widest);
        out.record(RecordType::column, Bytes().u16(column).u16(column).u16(width).u16(defaultStyleNumber).zeros(4));
    }
    return out.record(RecordType::dimensions, Bytes().u32(0).u32(sheet.rowCount).u16(0).u16(sheet.columnCount).u16(0));
}

// Returns the place that lies so far behind another, among columns or rows of the given sizes.
static Position locate(const std::function<std::int32_t(std::size_t)>& getSize, std::size_t count, Position start,
    double distance, std::int32_t frameWidth)
{
    // Some programs print a further column for a picture that touches it, or whose frame does.
    const double hair = 15 + frameWidth / 2.0;
    for (std::size_t index = start.index;; ++index) {
        const std::int32_t size = std::max(getSize(index), 1);
        distance += std::exchange(start.fraction, 0) * size;
        if (distance <= size + hair || index + 1 >= count)
            return {index, std::min(distance, size - hair) / size};
        distance -= size;
    }
}

Bytes Workbook::writeSheetTail(const Sheet& sheet, const Setup& setup)
{
    constexpr std::uint16_t usualView = 0x00B4, gridlines = 0x0002, selected = 0x0600, gridColour = 64;
    constexpr std::int32_t usualWidth = 960;
    auto getWidth = [&](std::size_t column) {
        return column < setup.columnWidths.size() ? setup.columnWidths[column] : usualWidth;
    };
    auto getHeight = [&](std::size_t row) {
        return row < sheet.rowHeights.size() ? std::int32_t {sheet.rowHeights[row]} : usualRowHeight;
    };
    std::vector<PlacedPicture> placed = sheet.pictures;
    for (PlacedPicture& picture : placed) {
        if (picture.width > 0)
            picture.right = locate(getWidth, maxColumns, picture.left, picture.width, picture.frameWidth);
        if (picture.height > 0)
            picture.bottom = locate(getHeight, maxRows, picture.top, picture.height, picture.frameWidth);
    }
    Bytes out = pictures.writeDrawing(placed);
    const int view = usualView | (setup.showsGridlines ? gridlines : 0) | (&sheet == &m_sheets[0] ? selected : 0);
    out.record(RecordType::sheetWindow, Bytes().u16(view).zeros(4).u16(gridColour).zeros(10));
    for (std::span rest = sheet.mergedRanges; !rest.empty();) {
        const std::size_t count = std::min(rest.size(), maxListLength);
        Bytes body;
        body.u16(count);
        for (const auto& range : rest.first(count)) {
            for (const std::uint16_t index : range)
                body.u16(index);
        }
        out.record(RecordType::mergedRanges, body);
        rest = rest.subspan(count);
    }
    return out.record(RecordType::end);
}

void Workbook::save(const Setup& setup, const std::function<void(std::span<const std::byte>)>& write)
{
    flushCells();
    std::vector<Bytes> heads;
    std::vector<Bytes> tails;
    for (const Sheet& sheet : m_sheets) {
        heads.push_back(writeSheetHead(sheet, setup));
        tails.push_back(writeSheetTail(sheet, setup));
    }

    constexpr std::uint32_t mode = plat::access::create | plat::access::readWrite | plat::access::exclusive;
    plat::Ref<plat::IStorage> storage;
    plat::Ref<plat::IStream> stream;
    checkStored(plat::createStorage({}, mode, storage));
    checkStored(storage->createStream(u"Workbook", mode, stream));
    auto append = [&](std::span<const std::byte> bytes) { checkStored(stream->write(bytes.data(), bytes.size())); };
    auto appendRecords = [&](const Bytes& records) { append(std::as_bytes(std::span(records.data))); };
    appendRecords(beginSubstream(Substream::globals).raw(writeBookOptions().data).raw(styles.write().data));
    // The list of sheets says where each of them begins, so it is written again at the end.
    const std::uint64_t listPosition = stream->getPosition();
    std::vector<std::uint64_t> positions(m_sheets.size());
    appendRecords(writeSheetList(positions));
    pictures.writeStore(appendRecords);
    appendRecords(writeTexts().record(RecordType::end));
    for (std::size_t i = 0; i < m_sheets.size(); ++i) {
        positions[i] = stream->getPosition();
        appendRecords(heads[i]);
        forEachPiece(m_cellFile, m_sheets[i].start, m_sheets[i].length, append);
        appendRecords(tails[i]);
    }
    if (stream->getPosition() > INT32_MAX)
        throw PluginError {u"The report is too large for a workbook."};
    checkStored(stream->seek(listPosition));
    appendRecords(writeSheetList(positions));

    checkStored(plat::writeCompoundFile(*storage, [&](const void* bytes, std::size_t count) {
        write({static_cast<const std::byte*>(bytes), count});
        return plat::S_OK;
    }));
}

} // namespace xls
