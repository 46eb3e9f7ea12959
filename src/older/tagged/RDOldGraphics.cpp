/*
 * Reads the pictures, OLE objects, blob fields, charts, lines and boxes of an old report and
 * places them in sections. A graphic has a general record with its geometry, followed by one for
 * its kind. Lines and boxes are tied to text lines, so m_linePlaces must be filled before they are
 * read. Charts start with a provisional value grid and wait in m_charts until finishCharts gives
 * them their data. The final fitting trims objects to the section heights, so it belongs after the
 * steps that change these.
 */
#include "charts/DSChartInterface.h"
#include "charts/object/RDChartDefinition.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "older/tagged/RDOldFormatConverter.h"
#include "platform/files/Access.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

static void setVisible(RDReportObject& object, bool isVisible)
{
    changeFormat(object, [=](auto& format) { format.visible = isVisible; });
}

// --- Pictures

KTCode RDOldFormatConverter::readGraphicObjects(std::uint16_t count, RDSection& section)
{
    for (; count > 0; --count) {
        RDOldRecord record = TRY(m_records.read(RDOldTag::graphic, {30}));
        // Each call takes the next word, so the braced lists below rely on evaluation from left to
        // right.
        auto atLeast = [&](Twips least) { return std::max<Twips>(record.signedWord(), least); };
        const bool isVisible = record.skip(2).flag();
        record.skip(2);
        const TwipSize naturalSize {atLeast(1), atLeast(1)};
        record.skip(4);
        const TwipRect cropping {record.signedWord(), record.signedWord(), record.signedWord(), record.signedWord()};
        const TwipPoint position {atLeast(0), atLeast(0)};
        // Right and bottom stay at least 1 beyond left and top: with x = 100, a stored right of 50
        // becomes 101.
        const TwipRect bounds {position.x, position.y, atLeast(position.x + 1), atLeast(position.y + 1)};

        std::unique_ptr<RDGraphicObject> object = TRY(readGraphicOfKind(section, naturalSize));
        // An unknown kind is dropped, not refused. Its two records have been consumed, so the loop
        // goes on with the next graphic.
        if (!object)
            continue;
        setVisible(*object, isVisible);
        object->setPosition(position);
        object->setCropRectangle(cropping, {bounds.width(), bounds.height()});
        // Graphics are drawn first, under the text.
        auto objects = section.getObjects();
        // With two graphics before the first text, the new one gets index 2, so graphics also keep
        // the order in which they were read.
        auto firstText =
            std::ranges::find_if(objects, [](auto& other) { return !castTo<RDGraphicObject>(other.get()); });
        section.addObject(std::move(object), static_cast<std::size_t>(firstText - objects.begin()));
        section.setHeightValue(std::max(section.getHeight(), bounds.bottom));
    }
    return success;
}

auto RDOldFormatConverter::readGraphicOfKind(RDSection& section, TwipSize naturalSize) -> ObjectResult
{
    RDOldRecord record = TRY(m_records.readAny());
    switch (record.tag) {
    case RDOldTag::picture:
        return readPicture(record, section);
    case RDOldTag::oleObject:
        return readOleObject(record, section);
    case RDOldTag::blobField:
        return readBlobField(record, section, naturalSize);
    case RDOldTag::chart:
        return readChart(record, section, naturalSize);
    default:
        return nullptr;
    }
}

// Joins the data of count records. A surplus is cut and a shortage refused: for a size of 1000,
// chunks of 600 + 600 bytes give 1000, while 600 + 300 fail.
KTResult<MemoryHandle> RDOldFormatConverter::readChunks(RDOldTag tag, std::uint32_t size, std::uint16_t count)
{
    MemoryHandle bytes;
    for (; count > 0; --count) {
        const MemoryHandle chunk = TRY(m_records.read(tag)).value;
        if (chunk.empty())
            return refuseOldRecord();
        bytes.insert(bytes.end(), chunk.begin(), chunk.end());
    }
    if (bytes.size() < size)
        return refuseOldRecord();
    // This can only shorten, so a huge stored size never causes a huge allocation.
    bytes.resize(size);
    return bytes;
}

auto RDOldFormatConverter::readPicture(RDOldRecord& record, RDSection& section) -> ObjectResult
{
    const auto size = record.next<std::uint32_t>();
    // The name is not used, but its record lies before the data and has to be passed.
    TRY(m_records.read(RDOldTag::pictureName));
    const auto bitmap = KTDIB::fromBytes(TRY(readChunks(RDOldTag::pictureData, size, record.skip(4).word())));
    auto item = std::make_unique<RDOleItem>(m_document);
    if (!bitmap || item->createFromDIB(*bitmap).failed())
        return refuseOldRecord();
    return std::make_unique<RDOleObject>(section, std::move(item));
}

auto RDOldFormatConverter::readOleObject(RDOldRecord& record, RDSection& section) -> ObjectResult
{
    TRY(m_records.read(RDOldTag::oleValues, {6}));
    // The record only names a storage inside m_storage, so nothing can be loaded without that.
    if (!m_storage)
        return refuseOldRecord();
    plat::Ref<plat::IStorage> storage;
    TRY(codeOfStorage(m_storage->openStorage(record.text(), plat::access::exclusive, storage)));
    auto item = std::make_unique<RDOleItem>(m_document);
    if (item->createFromIStorage(*storage).failed())
        return refuseOldRecord();
    return std::make_unique<RDOleObject>(section, std::move(item));
}

auto RDOldFormatConverter::readBlobField(RDOldRecord& record, RDSection& section, TwipSize naturalSize) -> ObjectResult
{
    const auto size = record.next<std::uint32_t>();
    const std::uint16_t chunkCount = record.skip(4).word();
    RDOldRecord name = TRY(m_records.readAny());
    if (name.tag != RDOldTag::databaseField && name.tag != RDOldTag::longDatabaseField)
        return refuseOldRecord();
    // The two words come from the blob's record, not from the name's, and the braces fix their
    // order.
    auto object =
        std::make_unique<RDBlobFieldObject>(section, *TRY(resolveDatabaseField(name, {record.word(), record.word()})));
    object->setNaturalSize(naturalSize);
    if (MemoryHandle bytes = TRY(readChunks(RDOldTag::blobData, size, chunkCount)); !bytes.empty())
        object->setBlobData(std::make_shared<const MemoryHandle>(std::move(bytes)));
    return object;
}

// --- Charts

auto RDOldFormatConverter::readChart(RDOldRecord& record, RDSection& section, TwipSize naturalSize) -> ObjectResult
{
    constexpr std::size_t fullSize = 28;
    const auto graphSize = record.next<std::uint32_t>();
    RDOldChart settings;
    settings.marker = record.skip(2).word();
    settings.type = record.word();
    settings.layoutKind = record.word();
    // The stored layout is read in any case to keep the position, but in a cross-tab section it
    // counts only if the record has all 28 bytes.
    if (m_crossTabSection && record.size() != fullSize)
        settings.layoutKind = RDCrossTabValueGridDefinition::columnsThenRows;
    settings.minimum = record.next<double>();
    settings.maximum = record.next<double>();
    RDFieldDefinition* field = TRY(readFieldReference()).field;

    // The graph precedes the titles, but is loaded when they are known.
    TLVDescriptor& stream = m_records.stream;
    const std::uint64_t graphStart = stream.getPosition();
    TRY(m_records.skipRun(RDOldTag::chartGraph));
    RDOldRecord texts = TRY(m_records.read(RDOldTag::chartTexts));
    const std::uint64_t end = stream.getPosition();
    using enum RDChartTitle;
    // Eight texts fill six titles. The later one wins, so the group axis keeps the sixth text and
    // the series axis the eighth.
    for (const RDChartTitle which : {title, subtitle, footnote, seriesAxis, groupAxis, groupAxis, dataAxis, seriesAxis})
        settings.title(which) = texts.text();

    TRY(SeekToTLV(stream, graphStart));
    auto style = TRY(settings.createStyle(m_definition, [&](DSChartInterface& charts) {
        // A graph that fails to load does not end the reading; createStyle learns of it by the
        // false.
        const bool isLoaded = charts.loadGraphFromOldRecord(graphSize, stream).succeeded();
        KTRIgnoreError();
        return isLoaded;
    }));
    // However much of the graph was consumed, reading goes on behind the titles.
    TRY(SeekToTLV(stream, end));

    auto values = std::make_unique<RDGroupValueGridDefinition>(m_definition);
    auto chart = std::make_unique<RDChartObject>(
        section, std::make_shared<RDChartDefinition>(m_definition, std::move(values), std::move(style)));
    chart->setChartSize(naturalSize);
    // This is a plain pointer to a chart that the caller takes over, so the chart must live until
    // finishCharts.
    m_charts.push_back({chart.get(), std::move(settings), field});
    return chart;
}

// In a report with a cross-tab, all charts show that.
void RDOldFormatConverter::finishCharts()
{
    for (const auto& [chart, settings, field] : m_charts) {
        if (m_crossTab) {
            chart->getDefinition()->setValueGridDefinition(settings.createCrossTabValues(m_definition, m_crossTab));
            // Must follow the replacement, since it is the new grid that needs the area pair.
            chart->getValueGridDefinition()->setAreaPair(chart->getAreaPair());
        } else {
            settings.showGroups(*chart, m_heldFields.contains(field) ? field : nullptr);
        }
    }
}

// --- Lines and boxes. Their old positions are those of the middle of the stroke.

KTResult<RDOldFormatConverter::DrawingEnd> RDOldFormatConverter::findLineEnd(RDOldRecord& record)
{
    constexpr Twips bottomOfLine = INT16_MAX;
    const auto found = m_linePlaces.find(getSectionForOldArea(record.word()));
    const std::size_t index = record.word();
    const Twips x = record.signedWord();
    const Twips offset = record.signedWord();
    if (found == m_linePlaces.end() || index >= found->second.size())
        return refuseOldRecord();
    const LinePlace& line = found->second[index];
    // The last but one entry counts as the last line: of 5 entries, the one with index 3.
    const bool isOfLastLine = index + 2 == found->second.size();
    const Twips y = toTwips(std::int64_t {line.top} + (offset == bottomOfLine ? line.height : offset));
    return DrawingEnd {line.section, {x, y}, offset == bottomOfLine && isOfLastLine};
}

static RDDrawingObject::Shape readStroke(RDOldRecord& record)
{
    RDDrawingObject::Shape shape;
    shape.lineStyle = record.enumeration<VXLineStyle>();
    shape.lineWidth = std::max<Twips>(record.signedWord(), 0);
    shape.lineColour = record.next<std::uint32_t>();
    return shape;
}

// Position 100 with width 20 gives 90, but position 5 gives 0 instead of -5.
static Twips moveBackByHalf(Twips position, Twips lineWidth) { return std::max(position - lineWidth / 2, 0); }

KTCode RDOldFormatConverter::readLineObject()
{
    RDOldRecord record = TRY(m_records.read(RDOldTag::line, {28}));
    // A further record must follow, but nothing in it is used.
    TRY(m_records.readAny());
    const bool isVisible = record.flag();
    RDDrawingObject::Shape shape = readStroke(record.skip(2));
    DrawingEnd start = TRY(findLineEnd(record));
    DrawingEnd end = TRY(findLineEnd(record));
    auto isFooter = [](const RDSection& section, RDAreaPairKind kind) {
        return section.getKind() == kind && !section.isHeader();
    };
    // The start section owns the line, so a line between these two footers goes to the report
    // footer. The swap must come before the code below, which takes x from the start.
    if (isFooter(*start.section, RDAreaPairKind::page) && isFooter(*end.section, RDAreaPairKind::report))
        std::swap(start, end);

    // Equal section and y make a horizontal line, moved up by half its stroke. Any other becomes
    // vertical at the start's x, and the end's x is dropped.
    if (start.section == end.section && start.point.y == end.point.y)
        start.point.y = end.point.y = moveBackByHalf(start.point.y, shape.lineWidth);
    else
        start.point.x = end.point.x = moveBackByHalf(start.point.x, shape.lineWidth);
    shape.start = start.point;
    shape.endSection = end.section;
    shape.end = end.point;
    shape.extendsToBottomOfSection = end.isAtBottom;
    setVisible(start.section->addObject(std::make_unique<RDLineObject>(*start.section, shape)), isVisible);
    return success;
}

KTCode RDOldFormatConverter::readBoxObject()
{
    constexpr std::size_t fullSize = 60;
    RDOldRecord record = TRY(m_records.read(RDOldTag::box, {58, fullSize}));
    TRY(m_records.readAny());
    const bool isVisible = record.flag();
    RDBoxObject::Style style;
    style.hasDropShadow = record.flag();
    RDDrawingObject::Shape shape = readStroke(record);
    const bool isFilled = record.skip(24).flag();
    // The colour takes up its bytes even in a box without filling, so it is always read.
    if (auto colour = record.next<std::uint32_t>(); isFilled)
        style.fillColour = colour;
    // This flag lies before the two ends and only in the 60-byte form; reading it from 58 bytes
    // would shift both ends.
    style.closesAtPageBreak = record.size() == fullSize && record.flag();
    const DrawingEnd start = TRY(findLineEnd(record));
    const DrawingEnd end = TRY(findLineEnd(record));

    const Twips width = shape.lineWidth;
    shape.start = {moveBackByHalf(start.point.x, width), moveBackByHalf(start.point.y, width)};
    shape.endSection = end.section;
    // The edges move out by half a stroke: width 40 and y from 100 to 300 give 80 to 320. An end
    // at y = 0 would give 20 and is raised to 40.
    shape.end = {end.point.x + width / 2, std::max(toTwips(std::int64_t {end.point.y} + width / 2), width)};
    shape.extendsToBottomOfSection = end.isAtBottom;
    setVisible(start.section->addObject(std::make_unique<RDBoxObject>(*start.section, shape, style)), isVisible);
    return success;
}

// --- Fitting

static void fitDrawing(RDDrawingObject& drawing)
{
    constexpr Twips leastWidth = 20;
    const Twips height = drawing.getSection()->getHeight();
    const Twips heightLessStroke = std::max(height - std::max(drawing.getLineWidth(), leastWidth), 0);
    const auto* line = castTo<RDLineObject>(&drawing);
    const Twips top = drawing.getPosition().y;
    if (line && line->isHorizontal()) {
        drawing.endPoint.y = std::min(top, heightLessStroke);
        drawing.setTop(drawing.endPoint.y);
        return;
    }
    // A line that goes on into another section may start at the very bottom of its own, while a
    // box must leave room for its stroke.
    if (drawing.getEndSection() != drawing.getSection())
        drawing.setTop(std::min(top, line ? height : heightLessStroke));
    drawing.endPoint.y = std::min(drawing.endPoint.y, drawing.getEndSection()->getHeight());
}

void RDOldFormatConverter::fitObjectsIntoSections()
{
    for (RDReportObject* object : m_definition.getObjects()) {
        // The border counts too. The height gives way: height 500 with its bottom at 650 in a
        // section of 600 leaves 450.
        const auto overhang = std::int64_t {object->getRectWithBorder().bottom} - object->getSection()->getHeight();
        if (auto* drawing = castTo<RDDrawingObject>(object))
            fitDrawing(*drawing);
        else if (overhang > 0)
            object->setHeight(std::max(toTwips(object->getHeight() - overhang), 0));
    }
}
