/*
 * Reads a report definition from an archive, from Definition at the top through area pairs, areas
 * and sections down to rulers and guidelines. Each serialize() takes its entries in the order in
 * which they are stored, so the order of the field lists and of the calls is the format itself.
 * Entries without a use are still read, because the next one starts where they end. A derived type
 * reads the parts of its base before its own.
 */
#include "older/version5/Definition.h"

#include "ktlib/base/KTError.h"
#include "ktlib/pictures/Printer.h"
#include "messages/ktlib.h"

namespace v5 {

// --- Guidelines

static KTCode loadGuidelineBase(KTArchive& archive, Guideline& guideline)
{
    // Of the three entries in the shared part, just the position is kept. The connections are read
    // to get past them.
    return loadPart(
        archive, &guideline, {unusedObject, archived<&Guideline::position>(), passedOver<List<Connection>>()});
}

KTCode Guideline::serialize(KTArchive& archive)
{
    TRY(loadGuidelineBase(archive, *this));
    // An empty part follows the shared one. In a horizontal guideline the same place holds the two
    // spaces.
    return loadPart(archive);
}

KTCode HorizontalGuideline::serialize(KTArchive& archive)
{
    // Calls the helper and not Guideline::serialize(), which would also consume the next part, the
    // one that holds the spaces here.
    TRY(loadGuidelineBase(archive, *this));
    return loadPart(archive, this, {archived<&Guideline::spaceAbove>(), archived<&Guideline::spaceBelow>()});
}

KTCode Ruler::serialize(KTArchive& archive)
{
    TRY(loadPart(archive, this, {archived<&Ruler::guidelines>()}));
    // The ruler ends with a second part, whose single object is dropped.
    return loadPart(archive, this, {unusedObject});
}

// --- Areas. The lists that hold them decide their places, so their stored identities are skipped.

namespace {

// Has no members, as it exists to tell passedOver how much to read: the kind of the pair and a
// number, neither of which is kept.
struct PairIdentity {
    KTCode serialize(KTArchive& archive)
    {
        return loadPart(archive, this, {passedOver<RDAreaPairKind>(), passedOver<std::uint16_t>()});
    }
};

// Adds a number to another identity: whether an area is the header, or the index of a section.
template <typename Outer>
struct InnerIdentity {
    KTCode serialize(KTArchive& archive)
    {
        // A temporary does the reading, as nothing is kept. The parts therefore come outermost
        // first: a SectionIdentity reads the pair's kind and number, then the area's number, then
        // the section's index.
        TRY(Outer().serialize(archive));
        return loadPart(archive, this, {passedOver<std::uint16_t>()});
    }
};
using AreaIdentity = InnerIdentity<PairIdentity>;
using SectionIdentity = InnerIdentity<AreaIdentity>;

} // namespace

KTCode Section::serialize(KTArchive& archive)
{
    // The name stands in front of the part and not among its fields, as in Area.
    TRY(archive.load(name));
    TRY(loadPart(archive, this,
        {unusedObject, passedOver<SectionIdentity>(), archived<&Section::height>(), archived<&Section::ruler>(),
            archived<&Section::options>(), archived<&Section::objects>()}));
    // An empty part closes the section and has to be consumed before the next object can be read.
    return loadPart(archive);
}

KTCode Area::serialize(KTArchive& archive)
{
    TRY(archive.load(name));
    // The options precede the identity here, while in a section they follow it, so the two lists
    // can't be shared.
    return loadPart(archive, this,
        {archived<&Area::options>(), unusedObject, passedOver<AreaIdentity>(), archived<&Area::sections>(),
            archived<&Area::leastHeight>()});
}

KTCode AreaPair::serialize(KTArchive& archive)
{
    // The derived pairs call this first and then read a part of their own.
    return loadPart(archive, this,
        {unusedObject, passedOver<PairIdentity>(), archived<&AreaPair::header>(), archived<&AreaPair::footer>()});
}

KTCode PagePair::serialize(KTArchive& archive)
{
    TRY(AreaPair::serialize(archive));
    // Nothing is added to the pair, but the empty part is stored and must be passed.
    return loadPart(archive);
}

KTCode ReportPair::serialize(KTArchive& archive)
{
    TRY(AreaPair::serialize(archive));
    return loadPart(archive);
}

KTCode DetailPair::serialize(KTArchive& archive)
{
    TRY(AreaPair::serialize(archive));
    // A part of the first version lacks the number of copies, which then stays 1.
    return loadPart(archive, this, {since(secondVersion, archived<&DetailPair::copiesToPrint>())}, secondVersion);
}

KTCode GroupPair::serialize(KTArchive& archive)
{
    TRY(AreaPair::serialize(archive));
    return loadPart(archive, this,
        {archived<&GroupPair::repeatHeader>(), archived<&GroupPair::keepTogether>(), archived<&GroupPair::options>()});
}

// --- The definition

KTCode ReportPrinter::serialize(KTArchive& archive)
{
    // The printer is read by its own loader, so no part is opened around it here.
    printer = TRY(Printer::load(archive));
    return success;
}

KTCode TextManager::serialize(KTArchive& archive) { return loadPart(archive, this, {unusedObject}); }

KTCode CubeManager::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {unusedObject, passedOver<List<KTObject>>()});
}

KTCode ReportInformation::serialize(KTArchive& archive)
{
    using Layout = RDReportInformation;
    // The fields are described as members of the base, which declares them. The last one is
    // present from the second version on.
    static constexpr KTArchiveField fields[] = {archived<&Layout::labelName>(), archived<&Layout::labelDescription>(),
        archived<&Layout::detailWidth>(), archived<&Layout::detailHeight>(), archived<&Layout::horizontalGap>(),
        archived<&Layout::verticalGap>(), archived<&Layout::direction>(),
        since(secondVersion, archived<&Layout::formatsGroupsInColumns>())};
    return loadMembers(archive, {.oldest = 0, .newest = secondVersion, .fields = fields}, this);
}

KTCode Definition::serialize(KTArchive& archive)
{
    // These constants give names to entries that are all read and dropped, so that the long list
    // below can be compared with the format.
    constexpr KTArchiveField fontManager = unusedObject;
    constexpr KTArchiveField textManager = unusedObject;
    constexpr KTArchiveField cubeManager = unusedObject;
    constexpr KTArchiveField searchFormula = passedOver<Formula*>();
    constexpr KTArchiveField registry = passedOver<List<KTObject>>(); // of objects that their owners hold, too
    // The number of registries grows with the version: two in the first, three in the second, four
    // from the third on. The fourth version is accepted too, though no entry depends on it.
    TRY(loadPart(archive, this,
        {archived<&Definition::reportKind>(), archived<&Definition::creationKind>(),
            archived<&Definition::formatStyle>(), archived<&Definition::information>(),
            archived<&Definition::printer>(), fontManager, textManager, since(thirdVersion, cubeManager),
            archived<&Definition::fields>(), archived<&Definition::recordSelection>(),
            archived<&Definition::groupSelection>(), searchFormula, searchFormula, archived<&Definition::margins>(),
            archived<&Definition::recordSortFields>(), archived<&Definition::groupSortFields>(),
            archived<&Definition::areaPairs>(), archived<&Definition::ruler>(), registry, registry,
            since(secondVersion, registry), since(thirdVersion, registry)},
        fourthVersion));
    // A definition can be read without an error and still be unusable, so the field manager must
    // be present and the kind known. The test is a range: a kind declared before columnar or after
    // multiColumn would be refused.
    const bool isKnownKind = reportKind >= RDReportKind::columnar && reportKind <= RDReportKind::multiColumn;
    return fields && isKnownKind ? success : KTRStoreError(codes::invalidTaggedRecord);
}

} // namespace v5
