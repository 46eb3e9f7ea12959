/*
 * Reads the places, connections, texts, drawings, pictures and subreports of a version 5 report
 * from an archive into plain structs. Most derived types load their base's part and then their
 * own, so the order of the calls and of the entries in a list is the order of the data in the
 * stream. Entries that the structs have no use for are still read, because the next value starts
 * behind them.
 */
#include "older/version5/Objects.h"

#include "reportdef/reportobj/RDTwips.h"

namespace v5 {

// --- Places

KTCode ContainerRef::serialize(KTArchive& archive)
{
    TRY(loadPart(archive, this, {unusedObject, archived<&ContainerRef::offset>()}));
    // An offset of (-20, 300) becomes (0, 300). The report and text variants below load the offset
    // without this step, so theirs can stay negative.
    offset = {std::max(offset.x, 0), std::max(offset.y, 0)};
    return success;
}

KTCode ReportContainerRef::serialize(KTArchive& archive)
{
    return loadPart(
        archive, this, {unusedObject, archived<&ContainerRef::offset>(), unusedObject, passedOver<TwipPoint>()});
}

KTCode TextContainerRef::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {unusedObject, archived<&ContainerRef::offset>()});
}

// This part has no fields, so offset keeps its default.
KTCode HeadingContainerRef::serialize(KTArchive& archive) { return loadPart(archive); }

KTCode Connection::serialize(KTArchive& archive)
{
    // The first version puts an object ahead of the edges. It is read into a local and dropped,
    // since the edges would otherwise be loaded from the wrong position.
    if (KTObject* object = nullptr; TRY(loadVersion(archive, secondVersion)) == firstVersion)
        TRY(archive.loadObject(object));
    TRY(loadPart(archive, this, {archived<&Connection::horizontalEdge>(), archived<&Connection::verticalEdge>()}));
    return loadValues(archive, firstOffset, secondOffset);
}

KTCode GuidelineConnection::serialize(KTArchive& archive)
{
    TRY(Connection::serialize(archive));
    return loadPart(archive, this, {archived<&Connection::guideline>()});
}

// --- Fields and texts

KTCode Object::serialize(KTArchive& archive)
{
    TRY(archive.load(name));
    return loadPart(archive, this,
        {archived<&Object::container>(), archived<&Object::connections>(), passedOver<std::uint32_t>(),
            archived<&Object::size>(), archived<&Object::insets>(), archived<&Object::format>(),
            archived<&Object::border>()});
}

TwipSize Object::getSize() const
{
    // Widened first, because the lowest 32-bit number has no positive counterpart in 32 bits. A
    // stored width of -1440 reaches toTwips as 1440.
    return {toTwips(std::abs(std::int64_t {size.width})), toTwips(std::abs(std::int64_t {size.height}))};
}

KTCode FieldObject::serialize(KTArchive& archive)
{
    TRY(Object::serialize(archive));
    return loadPart(archive, this,
        {archived<&FieldObject::field>(), archived<&FieldObject::fontColour>(), archived<&FieldObject::fieldFormat>()});
}

KTCode Element::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {unusedObject, archived<&Element::fontColour>()});
}

KTCode TextElement::serialize(KTArchive& archive)
{
    TRY(Element::serialize(archive));
    return loadPart(archive, this, {archived<&TextElement::text>()});
}

KTCode FieldElement::serialize(KTArchive& archive)
{
    TRY(Element::serialize(archive));
    TRY(loadPart(archive, this, {archived<&FieldElement::field>(), archived<&FieldElement::fieldFormat>()}));
    // The number is dropped, but it has to be taken from the stream so that the next reader there
    // finds its own data. A null slip means that there is nothing to skip.
    std::uint32_t unused = 0;
    KTArchive* slip = getSlipStream(archive, Slip::groupOptions); // the two share that stream
    return slip ? slip->load(unused) : success;
}

KTCode TabStop::serialize(KTArchive& archive)
{
    return loadPart(
        archive, &stop, {unusedObject, archived<&RDTabStop::position>(), archived<&RDTabStop::alignment>()});
}

KTCode Paragraph::serialize(KTArchive& archive)
{
    return loadPart(archive, this,
        {unusedObject, archived<&Paragraph::elements>(), archived<&Paragraph::leftIndent>(),
            archived<&Paragraph::rightIndent>(), archived<&Paragraph::firstLineIndent>(),
            archived<&Paragraph::tabStops>(), archived<&Paragraph::alignment>()});
}

KTCode TextObject::serialize(KTArchive& archive)
{
    TRY(Object::serialize(archive));
    // In a part of the first version the last two are absent, and the members keep false and 0.
    return loadPart(archive, this,
        {archived<&TextObject::paragraphs>(), passedOver<std::int16_t>(), archived<&TextObject::suppressIfDuplicated>(),
            since(secondVersion, archived<&TextObject::dropBlankFieldParagraphs>()),
            since(secondVersion, archived<&TextObject::maxNumberOfLines>())},
        secondVersion);
}

// --- Lines, boxes and pictures

KTCode Drawing::serialize(KTArchive& archive)
{
    TRY(Object::serialize(archive));
    TRY(loadPart(archive, this,
        {archived<&Drawing::endSection>(), archived<&Drawing::end>(), archived<&Drawing::extendsToBottom>()}));
    // The flag comes in a part of its own, so it can't move into the list above, although Line and
    // Box add nothing to what is read here.
    return loadPart(archive, this, {archived<&Drawing::flag>()});
}

KTCode Graphic::serialize(KTArchive& archive)
{
    TRY(Object::serialize(archive));
    return loadPart(archive, this, {archived<&Graphic::pictureFormat>()});
}

KTCode BlobObject::serialize(KTArchive& archive)
{
    TRY(Graphic::serialize(archive));
    return loadPart(archive, this,
        {archived<&BlobObject::field>(), archived<&BlobObject::naturalSize>(), archived<&BlobObject::streamNumber>()});
}

KTCode OleObject::serialize(KTArchive& archive)
{
    TRY(Graphic::serialize(archive));
    return loadPart(archive, this, {archived<&OleObject::item>()});
}

// --- Subreports

KTCode Link::serialize(KTArchive& archive)
{
    const std::uint16_t version = TRY(loadVersion(archive, secondVersion));
    TRY(loadValues(archive, parameterID, mainReportField));
    // Stays true for the first version, which has no such flag. The link then ends after the main
    // report's field, and subreportFieldKind remains empty.
    bool lacksSubreportField = true;
    if (version >= secondVersion)
        TRY(archive.load(lacksSubreportField));
    return lacksSubreportField ? success : loadValues(archive, subreportFieldKind.emplace(), subreportFieldIndex);
}

KTCode Links::serialize(KTArchive& archive)
{
    TRY(loadPart(archive, this, {archived<&Links::items>()}));
    // An empty part follows the items and must be consumed, too.
    return loadPart(archive);
}

KTCode Subreport::serialize(KTArchive& archive)
{
    constexpr std::uint16_t newest = 0x0601;
    TRY(Object::serialize(archive));
    // Parts of the first version leave isOnDemand false and both formulas null.
    return loadPart(archive, this,
        {archived<&Subreport::childID>(), archived<&Subreport::fontColour>(), archived<&Subreport::links>(),
            since(secondVersion, archived<&Subreport::isOnDemand>()),
            since(secondVersion, archived<&Subreport::caption>()),
            since(secondVersion, archived<&Subreport::tabText>())},
        newest);
}

} // namespace v5
