#include "plugins/worksheet/SectionRows.h"

#include "plugins/common/HeadingLines.h"
#include "plugins/worksheet/Layout.h"
#include "plugins/worksheet/TextsOnOthers.h"

#include <ranges>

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

static bool isField(const pages::Object* object) { return object->field.has_value(); }

Twips getLastTop(const Objects& row)
{
    return std::ranges::max(row | std::views::transform([](const pages::Object* object) { return object->rect.top; }));
}

HeadingRows findHeadingRows(std::span<const pages::Section* const> sections, bool keepsPositions)
{
    auto findTexts = [=](bool underlay) {
        Objects texts;
        for (const pages::Section* section : sections) {
            for (const pages::Object& object : section->objects) {
                if (section->kind == pages::Section::Kind::pageHeader && section->underlays == underlay
                    && !object.text.paragraphs.empty())
                    texts.push_back(&object);
            }
        }
        return texts;
    };
    Objects texts = findTexts(false);
    HeadingRows found {.underlay = texts.empty()};
    if (found.underlay)
        texts = findTexts(true);
    const std::vector<Objects> rows = sortIntoRows(std::move(texts), pages::Section::Kind::pageHeader, keepsPositions);
    auto first = rows.rbegin();
    auto hasHeadings = [&](const Objects& row) {
        return std::ranges::none_of(row, isField)
            && areAboveHeadings(row, *first, [](const pages::Object* object) { return object->rect; });
    };
    while (first != rows.rend() && std::next(first) != rows.rend() && hasHeadings(*std::next(first)))
        ++first;
    if (first != rows.rend())
        found.top = getLastTop(*first);
    return found;
}

static TextSide getSide(const pages::Object* text)
{
    const VXAlignment alignment = text->text.paragraphs[0].getShownAlignment();
    return alignment == vxHorCenterAlign ? TextSide::middle
        : alignment == vxRightAlign      ? TextSide::right
                                         : TextSide::left;
}

std::vector<std::size_t> findHeadingColumns(const ColumnsOfRow& above, const Objects& row)
{
    if (!std::ranges::all_of(row, isField) || (row.size() == 1 && !isValue(*row[0]))) // such as an address
        return {};
    Objects texts;
    std::vector<std::size_t> columnsOfTexts;
    for (std::size_t i = 0; i < above.objects.size(); ++i) {
        if (!isField(above.objects[i]) && !above.objects[i]->text.isEmpty()) {
            texts.push_back(above.objects[i]);
            columnsOfTexts.push_back(above.columns[i]);
        }
    }
    std::vector<std::size_t> columns = findHeadings(
        texts, row, [](const pages::Object* object) { return object->rect; }, getSide);
    for (std::size_t& column : columns)
        column = columnsOfTexts[column];
    return columns;
}

static TwipRect getColumnRect(const QPFObjectRecord& column, Twips origin)
{
    return {origin + column.left, 0, origin + column.left + column.width, 0};
}

std::vector<std::optional<std::size_t>> findOwnColumns(
    const Objects& row, pages::Section::Kind section, const TableColumns& columns)
{
    using enum pages::Section::Kind;
    const bool isAbove = section != groupFooter && section != reportFooter && section != pageFooter;
    const bool hasValues = std::ranges::any_of(row, isField);
    std::vector<std::optional<std::size_t>> found(row.size());
    for (std::size_t i = 0; section != detail && i < row.size(); ++i) {
        const pages::Object& object = *row[i];
        auto rateColumn = [&](const QPFObjectRecord* column) { return rate(object, *column, columns.origin); };
        const std::optional best = findOverlapped(object, columns);
        const QPFObjectRecord* record = best ? columns.objects[*best - columns.first] : nullptr;
        const bool isHeading = isAbove && !hasValues && !object.text.isEmpty();
        const bool isTotal = isValue(object) && !(isAbove && object.field->kind == pages::FieldKind::other);
        if (!record || !rateColumn(record).first || !(isHeading || isTotal))
            continue;
        const TwipRect rect = getColumnRect(*record, columns.origin);
        const bool reachesOverOthers = std::ranges::any_of(columns.objects, [&](const QPFObjectRecord* other) {
            const TwipRect beside = getColumnRect(*other, columns.origin);
            return (beside.right <= rect.left || beside.left >= rect.right) && rateColumn(other).first;
        });
        const bool endsWithIt = isAtRight(object) && rateColumn(record).second >= -aroundTotal
            && getAlignment(*record) == QPFAlignment::right;
        if (reachesOverOthers ? isTotal && endsWithIt : isTotal || isSeenAbove(object.rect, getSide(&object), rect))
            found[i] = best;
    }
    const std::vector<std::optional<std::size_t>> all = found;
    std::ranges::replace_if(
        found, [&](const auto& column) { return std::ranges::count(all, column) > 1; }, std::nullopt);
    return found;
}

bool beginsLower(const pages::Object& object, const Objects& row)
{
    return std::ranges::any_of(
        row, [&](const pages::Object* other) { return object.rect.top >= other->rect.top + halfRow; });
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

std::optional<std::size_t> findOverlapped(const pages::Object& object, const TableColumns& columns)
{
    const auto best = std::ranges::max_element(
        columns.objects, {}, [&](const QPFObjectRecord* other) { return rate(object, *other, columns.origin); });
    if (best == columns.objects.end())
        return {};
    return columns.first + static_cast<std::size_t>(best - columns.objects.begin());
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
