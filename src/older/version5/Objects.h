/*
 * Holds report objects as a version 5 archive stores them, until a builder makes the current model
 * from them. An object finds its position through its container and its looks through the formats
 * it points to, while a text nests paragraphs and their elements. The raw pointers start as null,
 * are filled by serialize() and are not deleted by these structs.
 */
#pragma once

#include "ktlib/pictures/KTPictureFormat.h"
#include "older/version5/Formats.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/sections/RDGuideline.h"

namespace v5 {

// --- Places

struct ContainerRef : KTObject {
    TwipPoint offset;

    KTCode serialize(KTArchive&) override; // of a place in a section or a grid
};
// Its part has two more entries than the base's, and a negative offset is kept as it is.
struct ReportContainerRef final : ContainerRef {
    KTCode serialize(KTArchive&) override;
};
struct TextContainerRef final : ContainerRef {
    KTCode serialize(KTArchive&) override;
};
struct HeadingContainerRef final : ContainerRef {
    KTCode serialize(KTArchive&) override;
};

struct Connection : KTObject {
    RDHorizontalEdge horizontalEdge = RDHorizontalEdge::left;
    RDVerticalEdge verticalEdge = RDVerticalEdge::top;
    Twips firstOffset = 0;
    Twips secondOffset = 0;
    // Loaded by GuidelineConnection alone; in a plain Connection it stays null.
    KTObject* guideline = nullptr;

    KTCode serialize(KTArchive&) override;
};
struct GuidelineConnection final : Connection {
    KTCode serialize(KTArchive&) override;
};

// --- Objects

struct Object : KTObject {
    KTString name;
    ContainerRef* container = nullptr;
    List<Connection> connections;
    // The sides can be negative as loaded, so measure with getSize().
    TwipSize size;
    TwipRect insets;
    ObjectFormat* format = nullptr;
    Border* border = nullptr;

    KTCode serialize(KTArchive&) override;
    // An object without a container lies at the default point.
    TwipPoint getPosition() const { return container ? container->offset : TwipPoint(); }
    TwipSize getSize() const; // never negative
};

// An object in a grid names the grid after its other parts.
template <typename Base>
struct InGrid final : Base {
    KTCode serialize(KTArchive& archive) override
    {
        // The base goes first, as the grid comes last in the record. The reference to it is read
        // and dropped, so no target is passed.
        TRY(Base::serialize(archive));
        return loadPart(archive, nullptr, {unusedObject});
    }
};

struct FieldObject : Object {
    Field* field = nullptr;
    FontColour* fontColour = nullptr;
    FieldFormat* fieldFormat = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct Element : KTObject {
    FontColour* fontColour = nullptr;

    KTCode serialize(KTArchive&) override;
};
struct TextElement final : Element {
    KTString text;

    KTCode serialize(KTArchive&) override;
};
struct FieldElement final : Element {
    Field* field = nullptr;
    FieldFormat* fieldFormat = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct TabStop final : KTObject {
    RDTabStop stop;

    KTCode serialize(KTArchive&) override;
};

struct Paragraph final : KTObject {
    List<Element> elements;
    Twips leftIndent = 0;
    Twips rightIndent = 0;
    Twips firstLineIndent = 0;
    List<TabStop> tabStops;
    VXAlignment alignment = vxLeftAlign;

    KTCode serialize(KTArchive&) override;
};

struct TextObject : Object {
    List<Paragraph> paragraphs;
    bool suppressIfDuplicated = false;
    bool dropBlankFieldParagraphs = false;
    // Stays 0 for a text of the first version, which doesn't store it.
    std::uint16_t maxNumberOfLines = 0;

    KTCode serialize(KTArchive&) override;
};

struct Drawing : Object {
    // The end has a section of its own, while the start is placed by container.
    KTObject* endSection = nullptr;
    TwipPoint end;
    bool extendsToBottom = false;
    bool flag = false; // a line is horizontal, a box closes at page breaks

    KTCode serialize(KTArchive&) override;
};
// Adds no data; the type tells how to read Drawing::flag.
struct Line final : Drawing { };
struct Box final : Drawing { };

struct Graphic : Object {
    KTPictureFormat pictureFormat;

    KTCode serialize(KTArchive&) override;
};

struct BlobObject final : Graphic {
    Field* field = nullptr;
    TwipSize naturalSize;
    std::uint32_t streamNumber = 0;

    KTCode serialize(KTArchive&) override;
};

struct OleItem final : KTObject {
    // Made in advance because serialize() loads straight into it. Once the pointer has been moved
    // out, serialize() must not run again, as it would dereference null.
    std::unique_ptr<RDOleItem> item = std::make_unique<RDOleItem>(); // until the builder takes it

    KTCode serialize(KTArchive& archive) override { return item->serialize(archive); }
};

struct OleObject final : Graphic {
    OleItem* item = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct Link final : KTObject {
    std::uint16_t parameterID = 0;
    Field* mainReportField = nullptr;
    // Empty if the link names no field of the subreport; subreportFieldIndex then stays 0 and has
    // no meaning.
    std::optional<RDFieldKind> subreportFieldKind;
    std::uint16_t subreportFieldIndex = 0;

    KTCode serialize(KTArchive&) override;
};

struct Links final : KTObject {
    List<Link> items;

    KTCode serialize(KTArchive&) override;
};

struct Subreport final : Object {
    std::uint32_t childID = 0;
    FontColour* fontColour = nullptr;
    Links* links = nullptr;
    bool isOnDemand = false;
    Formula* caption = nullptr;
    Formula* tabText = nullptr;

    KTCode serialize(KTArchive&) override;
};

} // namespace v5
