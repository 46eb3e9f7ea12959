/*
 * Declares the objects of a report definition in the shape in which the archive holds them, with
 * Definition as the root that leads to the others. Types derived from KTObject are loaded through
 * the virtual serialize(), while ReportInformation and Margins are read in place as members of the
 * definition. Raw pointers refer to other archived objects, and no type here deletes them. The
 * initial values matter, since entries that an older version lacks leave them untouched.
 */
#pragma once

#include "older/version5/Objects.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

namespace v5 {

struct Guideline : KTObject {
    Twips position = 0;
    Twips spaceAbove = 0; // only horizontal ones have these two
    Twips spaceBelow = 0;

    KTCode serialize(KTArchive&) override;
};
// Has no members of its own. Its two spaces lie in the base, so whoever walks a list of guidelines
// can read them without a cast and finds 0 for the other kind.
struct HorizontalGuideline final : Guideline {
    KTCode serialize(KTArchive&) override;
};

struct Ruler final : KTObject {
    // Holds both kinds of guideline through their base.
    List<Guideline> guidelines;

    KTCode serialize(KTArchive&) override;
};

struct Section final : KTObject {
    KTString name;
    Twips height = 0;
    Ruler* ruler = nullptr;
    SectionOptions options;
    List<Object> objects;

    KTCode serialize(KTArchive&) override;
};

struct Area final : KTObject {
    KTString name;
    SectionOptions options;
    List<Section> sections;
    Twips leastHeight = 0;

    KTCode serialize(KTArchive&) override;
};

// The stored kind of a pair is dropped on loading, so the dynamic type is what tells page, report,
// detail and group pairs apart.
struct AreaPair : KTObject {
    Area* header = nullptr;
    Area* footer = nullptr;

    KTCode serialize(KTArchive&) override;
};
struct PagePair final : AreaPair {
    KTCode serialize(KTArchive&) override;
};
struct ReportPair final : AreaPair {
    KTCode serialize(KTArchive&) override;
};
struct DetailPair final : AreaPair {
    // Keeps this value if the stored part is of the first version.
    std::uint16_t copiesToPrint = 1;

    KTCode serialize(KTArchive&) override;
};
struct GroupPair final : AreaPair {
    bool repeatHeader = false;
    bool keepTogether = false;
    GroupOptions options;

    KTCode serialize(KTArchive&) override;
};

struct ReportPrinter final : KTObject {
    std::shared_ptr<Printer> printer;

    KTCode serialize(KTArchive&) override;
};

// These two hold nothing that is used. Cubes are reached through the grids that show them.
struct TextManager final : KTObject {
    KTCode serialize(KTArchive&) override;
};
struct CubeManager final : KTObject {
    KTCode serialize(KTArchive&) override;
};

// Not a KTObject: its serialize() isn't virtual and fills the members inherited from the base.
struct ReportInformation : RDReportInformation {
    KTCode serialize(KTArchive&);
};

struct Margins : PageMargins {
    // Four bare values without a part around them. The order of the arguments is the stored order.
    KTCode serialize(KTArchive& archive) { return loadValues(archive, left, right, top, bottom); }
};

struct Definition final : KTObject {
    RDReportKind reportKind = RDReportKind::columnar;
    RDCreationKind creationKind = RDCreationKind::standard;
    VXReportFormatStyle formatStyle = vxRFStandardStyle;
    ReportInformation information;
    ReportPrinter* printer = nullptr;
    // Not null after a successful load, as serialize() refuses a definition without it.
    FieldManager* fields = nullptr;
    Formula* recordSelection = nullptr;
    Formula* groupSelection = nullptr;
    Margins margins;
    List<SortField> recordSortFields;
    List<SortField> groupSortFields;
    List<AreaPair> areaPairs;
    Ruler* ruler = nullptr;

    KTCode serialize(KTArchive&) override;
};

} // namespace v5
