#include "plugins/pagereader/PageReader.h"

#include "platform/pictures/Picture.h"
#include "plugins/pagereader/GridReader.h"
#include "print/pageformat/PageSections.h"

namespace pages {

namespace {

constexpr Twips sliver = 20; // What reaches over the edge of a page's part by no more isn't worth another part.

class PageReader {
public:
    PageReader(std::span<const std::byte> bytes, PageWidth width, PageSections* values = nullptr, Page page = {})
        : m_reader(bytes)
        , m_width(width)
        , m_values(values)
        , m_page(std::move(page))
    {
    }

    KTResult<Page> read();

private:
    // Names an object while the lists that hold it still grow.
    struct ObjectPlace {
        Content* content;
        std::size_t section;
        std::size_t object;

        Object& get() const { return content->sections[section].objects[object]; }
    };
    using PictureKey = std::pair<std::uint16_t, std::int32_t>; // the report's ordinal, and the index in its pictures

    KTCode readRecord(PageRecordType);
    KTCode readReportHead(const KTRecordLayout&);
    KTCode readMainPage();
    KTCode readEmbeddedPage();
    KTCode readContent(Content&, TwipPoint origin, PageRecordType end);
    KTResult<Drawing> readDrawing(PageRecordType, TwipPoint origin);
    KTCode takeSections(Content&, TwipPoint origin);
    KTCode readSection(Content&, TwipPoint origin);
    void fillSection(Section&, TwipPoint origin, const PageSectionRecord&) const;
    void finishSection(Section&, std::size_t objectCount) const;
    KTCode readObject(Content&, Section&, std::size_t& count, PageRecordType, PageObjectRecord* = nullptr);
    KTCode readPicture();

    bool isOnNeighbour(const TwipRect&) const;
    bool cutAtEdges(TwipRect&, Border&) const;

    RecordReader m_reader;
    const PageWidth m_width;
    PageSections* const m_values; // null when the sections are in the bytes
    std::size_t m_contentCount = 0;
    SharedTables m_tables;
    Page m_page;
    bool m_hasMainPage = false;

    // Of the report whose part is being read
    std::uint16_t m_ordinal = 0;
    std::vector<DesignedObject> m_designedObjects;
    std::vector<KTString> m_sectionNames;
    std::vector<PageGroupPathRecord> m_groupPaths;

    // The objects that wait for later parts of the file
    std::map<std::int16_t, ObjectPlace> m_subreports; // by the index of their embedded page
    std::multimap<PictureKey, ObjectPlace> m_pictures;
};

KTResult<Page> PageReader::read()
{
    if (TRY(m_reader.next()) != PageRecordType::sharedTables)
        return storeDamageError();
    TRY(m_tables.read(m_reader));
    m_page.view = m_tables.view;
    for (PageRecordType type; (type = TRY(m_reader.next())) != PageRecordType::endOfFile;)
        TRY(readRecord(type));
    if (!m_hasMainPage)
        return storeDamageError();
    return std::move(m_page);
}

KTCode PageReader::readRecord(PageRecordType type)
{
    using enum PageRecordType;
    switch (type) {
    case mainReport:
        return readReportHead(PageReportRecord::mainLayout());
    case subreport:
        return readReportHead(PageReportRecord::subreportLayout());
    case objectList:
        m_designedObjects = TRY(readDesignedObjects(m_reader, m_tables));
        return success;
    case groupPath:
        return m_reader.load(m_groupPaths.emplace_back());
    case sectionName:
        return m_reader.read(m_sectionNames.emplace_back());
    case page:
        return std::exchange(m_hasMainPage, true) ? storeDamageError() : readMainPage();
    case embeddedPage:
        return readEmbeddedPage();
    case pictures:
        return m_reader.read(Compressed(m_ordinal));
    case bitmap:
    case metafile:
        return readPicture();
    default:
        return success;
    }
}

KTCode PageReader::readReportHead(const KTRecordLayout& layout)
{
    PageReportRecord record;
    TRY(m_reader.load(record, layout));
    m_ordinal = record.ordinal;
    if (m_ordinal == 0)
        m_page.groupCount = record.groupCount;
    m_sectionNames.clear();
    return success;
}

KTCode PageReader::readMainPage()
{
    using Record = PageGeometryRecord;
    Record record;
    TRY(m_reader.load(record));
    m_page.number = record.pageNumber;
    m_page.knownPageCount = record.lastKnownPage;
    m_page.isLastPage = record.flags & Record::lastPage;
    m_page.isPageCountKnown = record.flags & Record::pageCountKnown;
    m_page.isTotalPageCountMissing = record.flags & Record::totalPageCountMissing;
    m_page.hasPlaceholders = record.flags & Record::hasPlaceholders;
    m_page.size = {limit(record.width), limit(record.height)};
    m_page.printableSize = {limit(record.printableWidth), limit(record.printableHeight)};
    m_page.margins = {
        limit(record.leftMargin), limit(record.topMargin), limit(record.rightMargin), limit(record.bottomMargin)};
    m_page.horizontalPage = record.horizontalPage;
    m_page.offset = limit((std::int64_t {record.horizontalPage} - 1) * m_page.printableSize.width);
    return readContent(m_page, {-m_page.offset, 0}, PageRecordType::endOfPage);
}

KTCode PageReader::readEmbeddedPage()
{
    std::int16_t index = 0;
    TRY(m_reader.read(Compressed(index)));
    const auto waiting = m_subreports.extract(index);
    if (!waiting)
        return storeDamageError();
    Object& owner = waiting.mapped().get();
    const auto content = std::make_shared<Content>();
    owner.subreport = content;
    return readContent(*content, {owner.contentRect.left, owner.contentRect.top}, PageRecordType::endOfEmbeddedPage);
}

KTCode PageReader::readContent(Content& content, TwipPoint origin, PageRecordType end)
{
    for (PageRecordType type; (type = TRY(m_reader.next())) != end;) {
        if (type == PageRecordType::lineSpan || type == PageRecordType::boxSpan) {
            Drawing drawing = TRY(readDrawing(type, origin));
            if (cutAtEdges(drawing.rect, drawing.border))
                content.drawings.push_back(std::move(drawing));
        } else if (type == PageRecordType::formattedSection) {
            TRY(m_values ? takeSections(content, origin) : readSection(content, origin));
        }
    }
    std::ranges::stable_partition(content.drawings, [](const Drawing& one) { return one.kind == Drawing::Kind::box; });
    return success;
}

KTResult<Drawing> PageReader::readDrawing(PageRecordType type, TwipPoint origin)
{
    using Record = PageSpanRecord;
    const bool isBox = type == PageRecordType::boxSpan;
    Record record;
    TRY(m_reader.load(record, isBox ? Record::boxLayout() : Record::lineLayout()));
    const TwipSize size {limit(record.end.x) - limit(record.start.x), limit(record.end.y) - limit(record.start.y)};
    const auto* object = TRY(getEntry(m_designedObjects, record.objectIndex));
    const auto* format = TRY(getEntry(m_tables.objectFormats, record.formatIndex));
    const auto* border = TRY(getEntry(m_tables.borders, record.borderIndex));
    Drawing drawing {.kind = isBox ? Drawing::Kind::box : Drawing::Kind::line,
        .name = object->name,
        .cssClass = format->cssClass,
        .rect = makeRect(origin, record.start, size),
        .border = *border};
    if (!(record.flags & Record::hasTop))
        drawing.border.top = vxLSNoLine;
    if (!(record.flags & Record::hasBottom))
        drawing.border.bottom = vxLSNoLine;
    return drawing;
}

Section::Kind toSectionKind(std::uint8_t flags)
{
    using enum Section::Kind;
    constexpr Section::Kind byBit[] = {
        groupHeader, groupFooter, reportHeader, reportFooter, pageHeader, pageFooter, detail};
    const Section::Kind* kind = findEntry(byBit, std::countr_zero(flags));
    return kind ? *kind : other;
}

KTCode PageReader::takeSections(Content& content, TwipPoint origin)
{
    const std::vector<std::size_t>& ends = m_values->endSections;
    const std::size_t number = m_contentCount++;
    const std::size_t first = number > 0 ? ends[number - 1] : 0;
    content.sections.resize(ends[number] - first);
    std::size_t nextObject = first > 0 ? m_values->sections[first - 1].endObject : 0;
    for (std::size_t i = 0; i < content.sections.size(); ++i) {
        const auto& [record, endObject] = m_values->sections[first + i];
        const auto objects = std::span(m_values->objects).subspan(nextObject, endObject - nextObject);
        nextObject = endObject;
        Section& section = content.sections[i];
        fillSection(section, origin, record);
        // A list of that length was probably filled from the same section of the report.
        const auto hasLength = [&](const Section& other) { return other.objects.size() == objects.size(); };
        if (const auto fitting = std::find_if(
                content.sections.begin() + static_cast<std::ptrdiff_t>(i), content.sections.end(), hasLength);
            fitting != content.sections.end())
            section.objects.swap(fitting->objects);
        section.objects.reserve(objects.size());
        std::size_t count = 0;
        for (PageSections::Object& object : objects)
            TRY(readObject(content, section, count, object.type, &object.record));
        finishSection(section, count);
    }
    return success;
}

KTCode PageReader::readSection(Content& content, TwipPoint origin)
{
    constexpr std::size_t usualObjects = 8; // more are moved when the list grows, which costs as much as reading them
    PageSectionRecord record;
    TRY(m_reader.load(record));
    Section& section = content.sections.emplace_back();
    fillSection(section, origin, record);
    section.objects.reserve(usualObjects);
    std::size_t count = 0;
    for (PageRecordType type; (type = TRY(m_reader.next())) != PageRecordType::endOfFormattedSection;) {
        if (PageObjectRecord::findLayout(type))
            TRY(readObject(content, section, count, type));
    }
    finishSection(section, count);
    return success;
}

void PageReader::finishSection(Section& section, std::size_t objectCount) const
{
    Border none;
    section.objects.resize(objectCount);
    cutAtEdges(section.rect, none);
}

void PageReader::fillSection(Section& section, TwipPoint origin, const PageSectionRecord& record) const
{
    static const KTString none;
    static const PageGroupPathRecord noPath;
    section.kind = toSectionKind(record.flags);
    section.rect = makeRect(origin, {record.x, record.y}, {record.width, record.height});
    section.background = record.background;
    section.isRepeated = record.isRepeated;
    section.underlays = (record.flags & PageSectionRecord::underlays) != 0;
    section.level = static_cast<std::uint16_t>(record.level);
    const KTString* name = findEntry(m_sectionNames, record.sectionIndex);
    section.name = name ? *name : none;
    const KTString* cssClass = findEntry(m_tables.sectionClasses, record.optionsIndex);
    section.cssClass = cssClass ? *cssClass : none;
    const PageGroupPathRecord* path = findEntry(m_groupPaths, record.pathIndex);
    section.groupPath = path ? path->numbers : noPath.numbers;
    section.groupName = path ? path->name : none;
}

// Fills the object behind the first `count` ones of the section, and counts it if it belongs to this part of the page.
KTCode PageReader::readObject(
    Content& content, Section& section, std::size_t& count, PageRecordType type, PageObjectRecord* record)
{
    const TwipPoint origin {section.rect.left, section.rect.top};
    if (type == PageRecordType::formattedOlapLabels) {
        section.objects.resize(count);
        TRY(readOlapLabels(m_reader, m_tables, m_designedObjects, origin, section.objects));
        count = section.objects.size();
        return success;
    }
    Object& object = count < section.objects.size() ? section.objects[count] : section.objects.emplace_back();
    if (type != PageRecordType::formattedValue)
        object = {};
    const ObjectReferences references =
        TRY(pages::readObject(m_reader, type, m_tables, m_designedObjects, origin, object, record));
    if (object.kind == Object::Kind::grid) {
        object.grid = TRY(readGrid(m_reader, m_tables, m_designedObjects, origin));
    } else if (object.kind != Object::Kind::subreport && isOnNeighbour(object.rect)) {
        object = {};
        return success;
    }
    const ObjectPlace place {&content, static_cast<std::size_t>(&section - content.sections.data()), count++};
    if (object.kind == Object::Kind::picture)
        m_pictures.emplace(PictureKey {m_ordinal, references.pictureIndex}, place);
    if (object.kind == Object::Kind::subreport && &content == &m_page)
        m_subreports.emplace(references.embeddedPageIndex, place);
    return success;
}

bool PageReader::isOnNeighbour(const TwipRect& rect) const
{
    return m_width == PageWidth::inParts && pages::isOnNeighbour(m_page, rect.left, rect.right);
}

// Lines, boxes and backgrounds go on at the edge of the next part. Returns false if this part has nothing of them.
bool PageReader::cutAtEdges(TwipRect& rect, Border& border) const
{
    const Twips edge = m_page.size.width;
    const bool isCutAtLeft = m_page.horizontalPage > 1 && rect.left < -sliver;
    const bool isCutAtRight = rect.right > edge + sliver;
    if (isCutAtLeft) {
        rect.left = 0;
        border.left = vxLSNoLine;
    }
    if (isCutAtRight) {
        rect.right = edge;
        border.right = vxLSNoLine;
    }
    return rect.left <= edge && (rect.width() > sliver || !(isCutAtLeft || isCutAtRight));
}

// A picture may come in both forms. The metafile is first, and is preferred.
KTCode PageReader::readPicture()
{
    std::uint16_t index = 0;
    TRY(m_reader.read(Compressed(index)));
    const auto [first, last] = m_pictures.equal_range({m_ordinal, index});
    if (first == last)
        return success;
    const std::shared_ptr<const plat::Picture> picture = plat::Picture::load(TRY(m_reader.readRest()));
    if (!picture)
        return success;
    for (auto waiting = first; waiting != last; ++waiting)
        waiting->second.get().picture = picture;
    m_pictures.erase(first, last);
    return success;
}

} // namespace

bool isOnNeighbour(const Page& page, Twips left, Twips right)
{
    const Twips edge = page.size.width;
    const bool comesNext = left >= edge - sliver && right > edge;
    const bool wasShown = page.horizontalPage > 1 && left < -sliver && right <= std::max(page.margins.right, sliver);
    return comesNext || wasShown;
}

KTResult<Page> readPage(std::span<const std::byte> bytes, PageWidth width) { return PageReader(bytes, width).read(); }

KTResult<Page> readPage(std::span<const std::byte> bytes, PageSections& sections, Page emptied, PageWidth width)
{
    return PageReader(bytes, width, &sections, std::move(emptied)).read();
}

Page emptyPage(Page page)
{
    Page emptied;
    emptied.sections = std::move(page.sections);
    for (Section& section : emptied.sections) {
        for (Object& object : section.objects) {
            if (!object.field || object.text.isLaidOut)
                object = {};
        }
    }
    return emptied;
}

} // namespace pages
