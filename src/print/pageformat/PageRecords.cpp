/*
 * Describes how the records of the page format are laid out, and stores and loads the parts that a
 * plain table of fields can't express. Each layout() pairs a record type and level with a table
 * that lists the members in their stored order, so moving an entry changes the format. Entries may
 * depend on a condition, be handled by a pair of methods, or name a member twice. Objects on the
 * page share one struct, PageObjectRecord; findLayout() picks the table for a record type, and
 * storeAs() writes the object with it.
 */
#include "print/pageformat/PageRecords.h"

#include "print/pageformat/PageGridRecords.h"

#include <chrono>
#include <ranges>
#include <unistd.h>

// The layout refers to the fields without owning them, so the callers pass static arrays.
static constexpr KTRecordLayout makeLayout(
    PageRecordType type, std::uint16_t level, std::span<const KTRecordField> fields)
{
    return {.type = type, .version = pageFormatVersion, .level = level, .fields = fields};
}

// A mark is a record without content; its type and level say all there is to say.
KTCode storePageMark(KTRecordArchive& archive, PageRecordType type, std::uint16_t level)
{
    TRY(archive.startRecord(type, pageFormatVersion, level));
    return archive.endRecord();
}

// --- Group paths and views

KTString joinGroupPath(std::span<const std::uint32_t> path)
{
    // The path 1, 0, 3 becomes "1-0-3", and an empty path an empty text, which parseGroupPath()
    // turns back into an empty path.
    std::string text;
    for (const std::uint32_t number : path)
        text += (text.empty() ? "" : "-") + std::to_string(number);
    return KTString::fromUtf8(text);
}

// Accepts more than joinGroupPath() writes: spaces before a number are skipped, and whatever
// follows its digits is ignored. A part without digits counts as 0, so "1- 12x-" gives 1, 12, 0.
std::vector<std::uint32_t> parseGroupPath(std::u16string_view text)
{
    std::vector<std::uint32_t> path;
    for (auto part : std::views::split(text, u'-')) {
        std::int64_t number = 0;
        auto digits = part | std::views::drop_while([](char16_t unit) { return unit == u' '; })
            | std::views::take_while([](char16_t unit) { return unit >= u'0' && unit <= u'9'; });
        // Limiting the number after each digit keeps the next step within 64 bits, however long
        // the text is. "99999999999" ends as 2147483647.
        for (const char16_t digit : digits)
            number = std::min<std::int64_t>(number * 10 + (digit - u'0'), INT32_MAX);
        path.push_back(static_cast<std::uint32_t>(number));
    }
    return path;
}

// Keeps a path as a text in the record. The untyped pointers must lead to a vector of 32-bit
// numbers, so only members of that type may use this kind.
static constexpr KTRecordKind pathTextKind {
    [](KTRecordArchive& archive, const void* path) {
        return archive.store(joinGroupPath(*static_cast<const std::vector<std::uint32_t>*>(path)));
    },
    [](KTRecordArchive& archive, void* path) {
        KTString text;
        // The path is replaced only after its text has been read, so a failure leaves the old one.
        TRY(archive.load(text));
        *static_cast<std::vector<std::uint32_t>*>(path) = parseGroupPath(text);
        return success;
    },
    &dumpAny<std::vector<std::uint32_t>>,
};

// A signed member that is stored as a compressed unsigned number.
template <typename As>
static constexpr KTRecordKind unsignedKind {
    [](KTRecordArchive& archive, const void* value) {
        // The cast keeps the low bits. In 16 bits, 70000 is stored as 4464 and -1 as 65535.
        return archive.storeCompressed(static_cast<As>(*static_cast<const std::int32_t*>(value)));
    },
    [](KTRecordArchive& archive, void* value) {
        As number = 0;
        TRY(archive.loadCompressed(number));
        *static_cast<std::int32_t*>(value) = static_cast<std::int32_t>(number);
        return success;
    },
    &dumpAny<std::int32_t>,
};

KTRecordLayout PFPageViewContext::layout()
{
    using View = PFPageViewContext;
    // The drill-down level is an int in memory but has only 16 bits in the record, while the page
    // number keeps all 32.
    static constexpr KTRecordField fields[] = {
        {"groupPath", &pathTextKind, &findMember<&View::groupPath>},
        stored<&View::groupName>("groupName"),
        {"drillDownLevel", &unsignedKind<std::uint16_t>, &findMember<&View::drillDownLevel>},
        stored<&View::reportName>("reportName"),
        {"containingPageNumber", &unsignedKind<std::uint32_t>, &findMember<&View::containingPageNumber>},
        {"containingGroupPath", &pathTextKind, &findMember<&View::containingGroupPath>},
        stored<&View::containingGroupName>("containingGroupName"),
        compressed<&View::xOffset>("xOffset"),
        compressed<&View::yOffset>("yOffset"),
    };
    return makeLayout(PageRecordType::view, 2, fields);
}

KTRecordLayout PageViewStampRecord::layout()
{
    using Stamp = PageViewStampRecord;
    static constexpr KTRecordField fields[] = {
        compressed<&Stamp::drillDownLevel>("drillDownLevel"),
        compressed<&Stamp::processId>("processId"),
        stored<&Stamp::groupName>("groupName"),
        stored<&Stamp::time>("time"),
    };
    return makeLayout(PageRecordType::viewStamp, 2, fields);
}

// Writes two records, first the view and then its stamp, which repeats the level and the group
// name next to the process and the time.
KTCode writeDrillContext(KTRecordArchive& archive, const PFPageViewContext& view, PageViewKind kind)
{
    // The stamp adds the leftover milliseconds to the whole seconds: 5000250 ms gives 5000 + 250 =
    // 5250. It can't be turned back into a time.
    const auto now = std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
    const PageViewStampRecord stamp {.drillDownLevel = static_cast<std::uint16_t>(view.drillDownLevel),
        .processId = static_cast<std::uint32_t>(getpid()),
        .groupName = view.groupName,
        .time = static_cast<std::uint32_t>(now / 1000 + now % 1000)};
    // These are copies, so giving them the types of the group tree affects only this call. The
    // fields are the same for both kinds.
    KTRecordLayout viewLayout = view.layout();
    KTRecordLayout stampLayout = stamp.layout();
    if (kind == PageViewKind::groupTree) {
        viewLayout.type = PageRecordType::treeView;
        stampLayout.type = PageRecordType::treeViewStamp;
    }
    TRY(storeRecord(archive, viewLayout, &view));
    return storeRecord(archive, stampLayout, &stamp);
}

// The count comes first, as loadNumbers() has no other way to tell where the path ends. It has 16
// bits, so a path may have at most 65535 numbers.
KTCode PageGroupPathRecord::storeNumbers(KTRecordArchive& archive) const
{
    TRY(archive.storeCompressed(static_cast<std::uint16_t>(numbers.size())));
    for (const std::uint32_t number : numbers)
        TRY(archive.storeCompressed(number));
    return success;
}

KTCode PageGroupPathRecord::loadNumbers(KTRecordArchive& archive)
{
    std::uint16_t count = 0;
    TRY(archive.loadCompressed(count));
    // The loop compares the size of the vector with the count, so the vector must be empty
    // beforehand; numbers already in it would be taken for some of those in the record.
    while (numbers.size() < count)
        TRY(archive.loadCompressed(numbers.emplace_back()));
    return success;
}

KTRecordLayout PageGroupPathRecord::layout()
{
    using Path = PageGroupPathRecord;
    // The path is there twice, as numbers and as a text. The numbers need methods of their own
    // because their count varies.
    static constexpr KTRecordField fields[] = {
        byHand<&Path::storeNumbers, &Path::loadNumbers>("numbers"),
        stored<&Path::name>("name"),
        stored<&Path::pathText>("pathText"),
    };
    return makeLayout(PageRecordType::groupPath, 4, fields);
}

// --- The page

KTRecordLayout PagePrinterRecord::layout()
{
    using Printer = PagePrinterRecord;
    static constexpr KTRecordField fields[] = {
        stored<&Printer::name>("name"),
        stored<&Printer::driver>("driver"),
        stored<&Printer::port>("port"),
        stored<&Printer::orientation>("orientation"),
        stored<&Printer::paperSize>("paperSize"),
        stored<&Printer::paperLength>("paperLength"),
        stored<&Printer::paperWidth>("paperWidth"),
    };
    return makeLayout(PageRecordType::printer, 2, fields);
}

// The main report and subreports have the same fields and differ only in the type of the record.
static constexpr KTRecordField reportFields[] = {
    compressed<&PageReportRecord::ordinal>("ordinal"),
    compressed<&PageReportRecord::pictureCount>("pictureCount"),
    compressed<&PageReportRecord::groupCount>("groupCount"),
};

KTRecordLayout PageReportRecord::mainLayout() { return makeLayout(PageRecordType::mainReport, 1, reportFields); }

KTRecordLayout PageReportRecord::subreportLayout() { return makeLayout(PageRecordType::subreport, 1, reportFields); }

KTRecordLayout PageGeometryRecord::layout()
{
    using Page = PageGeometryRecord;
    static constexpr KTRecordField fields[] = {
        compressed<&Page::width>("width"),
        compressed<&Page::height>("height"),
        compressed<&Page::leftMargin>("leftMargin"),
        compressed<&Page::topMargin>("topMargin"),
        compressed<&Page::rightMargin>("rightMargin"),
        compressed<&Page::bottomMargin>("bottomMargin"),
        compressed<&Page::pageNumber>("pageNumber"),
        compressed<&Page::lastKnownPage>("lastKnownPage"),
        stored<&Page::flags>("flags"),
        compressed<&Page::subreportCount>("subreportCount"),
        compressed<&Page::printableWidth>("printableWidth"),
        compressed<&Page::printableHeight>("printableHeight"),
        stored<&Page::horizontalPage>("horizontalPage"),
    };
    return makeLayout(PageRecordType::page, 2, fields);
}

// Shared by lines and boxes. The flags have to stay last, because lineLayout() cuts off the last
// entry.
static constexpr KTRecordField boxFields[] = {
    stored<&PageSpanRecord::start>("start"),
    stored<&PageSpanRecord::end>("end"),
    compressed<&PageSpanRecord::objectIndex>("objectIndex"),
    compressed<&PageSpanRecord::formatIndex>("formatIndex"),
    compressed<&PageSpanRecord::borderIndex>("borderIndex"),
    stored<&PageSpanRecord::flags>("flags"),
};

KTRecordLayout PageSpanRecord::lineLayout()
{
    // Takes the first 5 of the 6 fields, so a line has everything but the flags.
    return makeLayout(PageRecordType::lineSpan, 1, std::span(boxFields).first(std::size(boxFields) - 1));
}

KTRecordLayout PageSpanRecord::boxLayout() { return makeLayout(PageRecordType::boxSpan, 1, boxFields); }

KTRecordLayout PageSectionRecord::layout()
{
    using Section = PageSectionRecord;
    // The path index has two possible places: after the flags for a group section, and after the
    // path flags for a detail section with a path. Both conditions must give the same answer in
    // reading as in writing, or all later fields would be read from the wrong place.
    static constexpr KTRecordField fields[] = {
        compressed<&Section::x>("x"),
        compressed<&Section::y>("y"),
        compressed<&Section::width>("width"),
        compressed<&Section::height>("height"),
        stored<&Section::background>("background"),
        stored<&Section::flags>("flags"),
        onlyIf<&Section::isGroupSection>(compressed<&Section::pathIndex>("pathIndex")),
        compressed<&Section::sectionIndex>("sectionIndex"),
        compressed<&Section::optionsIndex>("optionsIndex"),
        compressed<&Section::level>("level"),
        stored<&Section::pathFlags>("pathFlags"),
        onlyIf<&Section::isDetailWithPath>(compressed<&Section::pathIndex>("pathIndex")),
        stored<&Section::isRepeated>("isRepeated"),
    };
    return makeLayout(PageRecordType::formattedSection, 2, fields);
}

// --- Grids

// The numbers of rows and columns are stored in 16 bits, and at the end of the record again in 32.
template <auto member>
static constexpr KTRecordField shortNumber(const char* name)
{
    // The short form of 70000 is 4464. In reading, the 32-bit entry for the same member comes
    // later and replaces it with the full number, so that entry must stay behind this one.
    return {name, &unsignedKind<std::uint16_t>, &findMember<member>};
}

// Rows and columns share these fields. The number is listed twice on purpose, for its short and
// its full form.
static constexpr KTRecordField stripFields[] = {
    stored<&PageGridStripRecord::position>("position"),
    stored<&PageGridStripRecord::size>("size"),
    stored<&PageGridStripRecord::background>("background"),
    shortNumber<&PageGridStripRecord::number>("number"),
    stored<&PageGridStripRecord::flags>("flags"),
    compressed<&PageGridStripRecord::number>("number"),
};

KTRecordLayout PageGridStripRecord::rowLayout() { return makeLayout(PageRecordType::gridRow, 1, stripFields); }

KTRecordLayout PageGridStripRecord::columnLayout() { return makeLayout(PageRecordType::gridColumn, 1, stripFields); }

KTRecordLayout PageGridHeadingRecord::layout()
{
    using Heading = PageGridHeadingRecord;
    // The four numbers come in short form first and in full at the end, in the same order both
    // times.
    static constexpr KTRecordField fields[] = {
        stored<&Heading::position>("position"),
        stored<&Heading::size>("size"),
        stored<&Heading::background>("background"),
        shortNumber<&Heading::firstRow>("firstRow"),
        shortNumber<&Heading::firstColumn>("firstColumn"),
        shortNumber<&Heading::lastRow>("lastRow"),
        shortNumber<&Heading::lastColumn>("lastColumn"),
        stored<&Heading::flags>("flags"),
        compressed<&Heading::firstRow>("firstRow"),
        compressed<&Heading::firstColumn>("firstColumn"),
        compressed<&Heading::lastRow>("lastRow"),
        compressed<&Heading::lastColumn>("lastColumn"),
    };
    return makeLayout(PageRecordType::gridHeading, 2, fields);
}

KTRecordLayout PageGridLineRecord::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PageGridLineRecord::start>("start"),
        stored<&PageGridLineRecord::end>("end"),
        compressed<&PageGridLineRecord::styleIndex>("styleIndex"),
    };
    return makeLayout(PageRecordType::gridLine, 1, fields);
}

// --- Objects

KTRecordLayout PageReportLinkRecord::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PageReportLinkRecord::reportUri>("reportUri"),
        stored<&PageReportLinkRecord::objectName>("objectName"),
        stored<&PageReportLinkRecord::dataContext>("dataContext"),
    };
    return makeLayout(PageRecordType::reportLink, 2, fields);
}

// No count is written, so storing and loading both rely on numberParts having the same size.
KTCode PageObjectRecord::storeNumberParts(KTRecordArchive& archive) const
{
    for (const KTString& part : numberParts)
        TRY(archive.store(part));
    return success;
}

KTCode PageObjectRecord::loadNumberParts(KTRecordArchive& archive)
{
    for (KTString& part : numberParts)
        TRY(archive.load(part));
    return success;
}

// Calls the function with a number of the type in which values of that type are stored, if they begin with a number.
template <typename Function>
static KTCode withStoredNumber(PageValueType type, Function use)
{
    // The number passed to the function only tells it the type; its value is always zero. Types
    // that share a form are grouped: a boolean takes 16 bits, dates and times 32, and a currency
    // is a double like a number.
    switch (type) {
        using enum PageValueType;
    case int8s:
        return use(std::int8_t());
    case int8u:
        return use(std::uint8_t());
    case int16s:
    case boolean:
        return use(std::int16_t());
    case int16u:
        return use(std::uint16_t());
    case int32s:
    case date:
    case time:
    case dateTime:
        return use(std::int32_t());
    case int32u:
        return use(std::uint32_t());
    case number:
    case currency:
        return use(double());
    case string:
    case transientMemo:
    case persistentMemo:
    case blob:
        // Texts and blobs don't begin with a number, so the function isn't called and the result
        // is success.
        break;
    }
    return success;
}

KTCode PageObjectRecord::storeRawValue(KTRecordArchive& archive) const
{
    // The parameter serves only for its type, to which the number is converted before it is
    // stored.
    TRY(withStoredNumber(value.type, [&](auto as) { return archive.store(static_cast<decltype(as)>(value.number)); }));
    // A dateTime has a second part behind its number. Of the types without a number, only string
    // stores its content here; memos and blobs store nothing.
    if (value.type == PageValueType::dateTime)
        return archive.store(value.seconds);
    return value.type == PageValueType::string ? archive.store(value.text) : success;
}

KTCode PageObjectRecord::loadRawValue(KTRecordArchive& archive)
{
    // The record doesn't tell the type of this value, which is looked up by the object's index
    // instead. The index must therefore have been loaded before, as it is by its place in the
    // header.
    return loadRawValueAs(findValueType(objectIndex), archive);
}

KTCode PageObjectRecord::loadRawValueAs(PageValueType type, KTRecordArchive& archive)
{
    value.type = type;
    // The number is read in its stored width into a local of that type, and only then widened to
    // the member.
    TRY(withStoredNumber(value.type, [&](auto number) {
        KTCode code = archive.load(number);
        value.number = number;
        return code;
    }));
    if (value.type == PageValueType::dateTime)
        return archive.load(value.seconds);
    return value.type == PageValueType::string ? archive.load(value.text) : success;
}

// Unlike storeRawValue(), this puts the type in front of the value, so that it can be read without
// a look at the object's index.
KTCode PageObjectRecord::storeOnlyValue(KTRecordArchive& archive) const
{
    TRY(archive.store(fieldFormatIndex));
    TRY(archive.store(static_cast<std::uint8_t>(value.type)));
    return storeRawValue(archive);
}

KTCode PageObjectRecord::loadOnlyValue(KTRecordArchive& archive)
{
    std::uint8_t type = 0;
    TRY(archive.load(fieldFormatIndex));
    TRY(archive.load(type));
    // A type that withStoredNumber() doesn't list makes it read nothing further and return
    // success.
    return loadRawValueAs(static_cast<PageValueType>(type), archive);
}

// Returns the fields of an object's record: the header, then its own, then the link to a report.
template <std::size_t headerCount, typename... Fields>
static constexpr auto withHeader(const KTRecordField (&header)[headerCount], Fields... own)
{
    // One more place is needed for the link that ends the fields. A graphic has 6 header fields, 2
    // of its own and the link, 9 in all.
    std::array<KTRecordField, headerCount + sizeof...(own) + 1> fields {};
    // The inner copy runs first, and its end is where the object's own fields go on.
    std::ranges::copy(std::array {own..., stored<&PageObjectRecord::reportLink>("reportLink")},
        std::ranges::copy(header, fields.begin()).out);
    return fields;
}

// Adds fields behind the link to a report, where withHeader() can't put any.
template <std::size_t count, typename... Fields>
static constexpr auto endWith(const std::array<KTRecordField, count>& own, Fields... last)
{
    std::array<KTRecordField, count + sizeof...(last)> fields {};
    std::ranges::copy(std::array {last...}, std::ranges::copy(own, fields.begin()).out);
    return fields;
}

// Returns null for a type that isn't an object's. The layouts are static, so the pointer stays
// valid.
const KTRecordLayout* PageObjectRecord::findLayout(PageRecordType type)
{
    using Object = PageObjectRecord;
    static constexpr auto position = stored<&Object::position>("position");
    static constexpr auto size = stored<&Object::size>("size");
    static constexpr auto objectIndex = compressed<&Object::objectIndex>("objectIndex");
    static constexpr auto toolTip = stored<&Object::toolTip>("toolTip");
    static constexpr auto hyperlink = stored<&Object::hyperlink>("hyperlink");
    static constexpr auto font = compressed<&Object::fontIndex>("fontIndex");
    static constexpr auto text = stored<&Object::text>("text");
    static constexpr auto tabText = stored<&Object::tabText>("tabText");
    static constexpr auto picture = compressed<&Object::pictureIndex>("pictureIndex");
    static constexpr auto firstLine = compressed<&Object::firstLine>("firstLine");
    static constexpr auto firstLineTop = compressed<&Object::firstLineTop>("firstLineTop");
    // The value comes after the header in all tables that have it, since loading it needs the
    // object's index.
    static constexpr auto value =
        onlyIf<&Object::hasValue>(byHand<&Object::storeRawValue, &Object::loadRawValue>("value"));
    // Position and size are left out for objects that have no place of their own.
    static constexpr KTRecordField header[] = {
        stored<&Object::flags>("flags"),
        compressed<&Object::formatIndex>("formatIndex"),
        compressed<&Object::borderIndex>("borderIndex"),
        objectIndex,
        onlyIf<&Object::hasPlace>(position),
        onlyIf<&Object::hasPlace>(size),
    };

    // The objects in a grid's cells pass their row and column as the place, which puts them
    // between the text and the tool tip. Other values pass nothing.
    constexpr auto makeValueFields = [](auto... place) {
        return withHeader(header, compressed<&Object::fieldFormatIndex>("fieldFormatIndex"), font,
            stored<&Object::lineCount>("lineCount"), stored<&Object::valueFlags>("valueFlags"),
            onlyIf<&Object::hasNumberParts>(byHand<&Object::storeNumberParts, &Object::loadNumberParts>("numberParts")),
            onlyIf<&Object::hasText>(text), place..., toolTip, hyperlink, value);
    };
    constexpr auto makeLinesFields = [](auto... place) {
        return withHeader(header, firstLine, compressed<&Object::lastLine>("lastLine"), place..., toolTip, hyperlink,
            firstLineTop, stored<&Object::linesFlags>("linesFlags"), value);
    };
    // Readers that don't know the value of a text skip the end of its record.
    constexpr auto onlyValue =
        onlyIf<&Object::isOnlyValue>(byHand<&Object::storeOnlyValue, &Object::loadOnlyValue>("onlyValue"));
    // These follow at the end of the record and replace the short row and column when it is read.
    constexpr auto wholeRow = compressed<&Object::row>("row");
    constexpr auto wholeColumn = compressed<&Object::column>("column");
    constexpr auto row = shortNumber<&Object::row>("row");
    constexpr auto column = shortNumber<&Object::column>("column");
    static constexpr auto ofValue = makeValueFields();
    static constexpr auto ofLines = endWith(makeLinesFields(), onlyValue);
    static constexpr auto ofGridValue = endWith(makeValueFields(row, column), wholeRow, wholeColumn);
    static constexpr auto ofGridLines = endWith(makeLinesFields(row, column), wholeRow, wholeColumn);
    // The header has position and size only under a condition; here they follow at the end in any
    // case.
    static constexpr auto ofGrid = withHeader(header, toolTip, hyperlink, position, size);
    static constexpr auto ofGraphic = withHeader(header, toolTip, hyperlink);
    static constexpr auto ofBlobField = withHeader(header, picture, toolTip, hyperlink);
    static constexpr auto ofOle =
        withHeader(header, picture, toolTip, hyperlink, stored<&Object::hasPicture>("hasPicture"));
    static constexpr auto ofSubreport = withHeader(
        header, font, compressed<&Object::embeddedPageIndex>("embeddedPageIndex"), toolTip, hyperlink, tabText);
    static constexpr auto ofCaption = withHeader(header, font, text, tabText, toolTip, hyperlink);
    // Caption lines and placeholders have neither the header nor the link to a report.
    static constexpr KTRecordField ofCaptionLines[] = {objectIndex, firstLine, firstLineTop};
    static constexpr KTRecordField ofPlaceholder[] = {position, size, text};

    // Several types share a table of fields, so a change to ofLines, ofGridLines, ofBlobField or
    // ofGraphic affects each type that names it here.
    static constexpr KTRecordLayout layouts[] = {
        makeLayout(PageRecordType::formattedValue, 2, ofValue),
        makeLayout(PageRecordType::formattedLines, 2, ofLines),
        makeLayout(PageRecordType::formattedConstantText, 2, ofLines),
        makeLayout(PageRecordType::formattedGraphic, 2, ofGraphic),
        makeLayout(PageRecordType::formattedBlobField, 2, ofBlobField),
        makeLayout(PageRecordType::formattedChart, 2, ofBlobField),
        makeLayout(PageRecordType::formattedMap, 2, ofBlobField),
        makeLayout(PageRecordType::formattedOle, 2, ofOle),
        makeLayout(PageRecordType::formattedSubreport, 2, ofSubreport),
        makeLayout(PageRecordType::formattedCaption, 2, ofCaption),
        makeLayout(PageRecordType::captionLines, 2, ofCaptionLines),
        makeLayout(PageRecordType::formattedGrid, gridLevel, ofGrid),
        makeLayout(PageRecordType::formattedOlapLabels, gridLevel, ofGraphic),
        makeLayout(PageRecordType::gridValue, 2, ofGridValue),
        makeLayout(PageRecordType::gridLines, 2, ofGridLines),
        makeLayout(PageRecordType::gridConstantText, 2, ofGridLines),
        makeLayout(PageRecordType::placeholder, 2, ofPlaceholder),
    };
    const auto* found = std::ranges::find(layouts, KTRecordType(type), &KTRecordLayout::type);
    return found != std::end(layouts) ? found : nullptr;
}

// The type must be one that findLayout() knows, because its result is used without a check for
// null.
KTCode PageObjectRecord::storeAs(KTRecordArchive& archive, PageRecordType type) const
{
    constexpr std::uint16_t levelWithValue = 4;
    KTRecordLayout layout = *findLayout(type);
    // An object with a value goes to level 4 whatever its table says. The layout is a copy, so the
    // shared table keeps its own level.
    if (hasValue())
        layout.level = levelWithValue;
    return storeRecord(archive, layout, this);
}
