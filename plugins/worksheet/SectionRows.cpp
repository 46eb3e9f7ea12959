#include "plugins/worksheet/SectionRows.h"

#include "plugins/common/HeadingLines.h"
#include "plugins/worksheet/Layout.h"
#include "plugins/worksheet/TextsOnOthers.h"

namespace worksheet {

// A picture that reaches down beside the next line, such as the logo of a letterhead, gets a row of its own above the
// last one. Otherwise it would part these lines, or take the cell of a text.
static void putPicturesAbove(std::vector<Objects>& rows, Twips nextLine)
{
    Objects pictures;
    std::erase_if(rows.back(), [&](const pages::Object* object) {
        const bool isBeside = object->picture && object->rect.bottom > nextLine;
        if (isBeside)
            pictures.push_back(object);
        return isBeside;
    });
    if (rows.back().empty())
        rows.back() = std::move(pictures);
    else if (!pictures.empty())
        rows.insert(rows.end() - 1, std::move(pictures));
}

// Headings and totals stand in the columns of the details, so each line of them is a row. A record is one, unless gaps
// are to be kept.
std::vector<Objects> sortIntoRows(Objects objects, pages::Section::Kind section, bool keepsPositions)
{
    using enum pages::Section::Kind;
    const auto lines = sortIntoLines(std::span(objects), [](const pages::Object* object) {
        return TwipPoint {object->rect.left, object->rect.top};
    });
    std::vector<Objects> rows;
    if (section == detail && !keepsPositions && !lines.empty()) {
        rows.push_back(std::move(objects));
        return rows;
    }
    for (const std::span<const pages::Object*> line : lines) {
        if (rows.empty() || !areLevel(rows.back(), line)) {
            if (!rows.empty() && section != detail)
                putPicturesAbove(rows, line.front()->rect.top + halfRow);
            rows.emplace_back();
        }
        rows.back().insert(rows.back().end(), line.begin(), line.end());
    }
    for (Objects& row : rows)
        std::ranges::stable_sort(row, {}, [](const pages::Object* object) { return object->rect.left; });
    if (section == reportHeader || section == pageHeader || section == groupHeader)
        joinHeadingLines(
            rows, [](const pages::Object* object) { return object->rect; },
            [](const pages::Object* object) { return !object->field && !object->picture; });
    return rows;
}

std::size_t countFreeRows(
    std::span<const ColumnsOfRow> rows, std::size_t firstColumn, std::size_t lastColumn, Twips neededHeight)
{
    auto isTaken = [=](std::size_t column) { return firstColumn <= column && column <= lastColumn; };
    auto isPicture = [](const pages::Object* object) { return object->picture != nullptr; }; // may go on over columns
    std::size_t count = 0;
    for (const auto& [objects, columns] : rows) {
        if (neededHeight <= 0 || std::ranges::any_of(columns, isTaken) || std::ranges::any_of(objects, isPicture))
            break;
        neededHeight -= usualRowHeight;
        ++count;
    }
    return count;
}

void takeRow(std::vector<HighText>& texts, Twips& height)
{
    std::erase_if(texts, [&](HighText& text) {
        const Twips known = std::max(height, usualRowHeight);
        if (--text.rowCount == 0 && text.height > known)
            height = std::min(text.height, xls::maxRowHeight);
        text.height -= known;
        return text.rowCount == 0;
    });
}

std::pair<bool, Twips> rate(const pages::Object& object, const QPFObjectRecord& column, Twips origin)
{
    const Twips left = origin + column.left;
    return rateInColumn(object.rect, {left, 0, left + column.width, 0}, isAtRight(object));
}

void insertByPlace(std::vector<const QPFObjectRecord*>& columns, const QPFObjectRecord* object)
{
    const auto next = std::ranges::find_if(
        columns, [&](const QPFObjectRecord* other) { return other->left > object->left + closeToEdge; });
    columns.insert(next, object);
}

std::vector<const QPFObjectRecord*> joinColumns(std::vector<std::vector<const QPFObjectRecord*>> rows)
{
    std::vector<const QPFObjectRecord*> columns;
    std::ranges::stable_sort(rows, std::greater(), [](const auto& row) { return row.size(); });
    for (auto& row : rows) {
        std::erase_if(row, [&](const QPFObjectRecord* object) {
            return std::ranges::any_of(columns, [&](const QPFObjectRecord* other) {
                return std::min(object->left + object->width, other->left + other->width)
                    > std::max(object->left, other->left);
            });
        });
        for (const QPFObjectRecord* object : row)
            insertByPlace(columns, object);
    }
    return columns;
}

} // namespace worksheet
