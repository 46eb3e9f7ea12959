#pragma once

#include "ktlib/base/Geometry.h"
#include "reportdef/Forward.h"
#include "reportdef/report/RDRecordFields.h"

class LogicalFont;

// The part of an object that lies on a guideline.
enum class RDHorizontalEdge : std::int32_t { left = 0, right = 1, centre = 2 };
enum class RDVerticalEdge : std::int32_t { top = 0, bottom = 1, middle = 2, baseline = 3 };
// These return the part that lies at a position. The baseline is measured from the top and takes precedence.
std::optional<RDHorizontalEdge> findHorizontalEdge(const TwipRect&, Twips position);
std::optional<RDVerticalEdge> findVerticalEdge(const TwipRect&, std::optional<Twips> baseline, Twips position);

// A baseline that an object is about to get, while other objects are moved to make space for it.
struct RDNewBaseline {
    RDReportObject* object = nullptr; // null: there is none
    Twips baseline = 0;
};

// Attaches one edge of an object to a guideline. Both refer to the connection, and the guideline owns it.
class RDGuidelineConnection {
public:
    RDGuidelineConnection(RDGuideline&, RDReportObject&, RDHorizontalEdge, RDVerticalEdge);
    RDGuidelineConnection(const RDGuidelineConnection&) = delete;
    RDGuidelineConnection& operator=(const RDGuidelineConnection&) = delete;
    ~RDGuidelineConnection();

    RDGuideline& guideline;
    RDReportObject& object;
    RDHorizontalEdge horizontalEdge;
    RDVerticalEdge verticalEdge;
    Twips firstOffset = 0; // only loaded and stored again
    Twips secondOffset = 0;
};

// A line of the design to which objects are attached. A horizontal one belongs to a section: texts rest on it with
// their baselines, as on ruled paper. A vertical one runs through all sections.
class RDGuideline {
public:
    explicit RDGuideline(RDRulerDefinition& ruler)
        : ruler(ruler)
    {
    }
    virtual ~RDGuideline() = default;

    RDRulerDefinition& ruler;
    Twips position = 0; // attached objects don't follow

    virtual bool isVertical() const = 0;
    bool isHorizontal() const { return !isVertical(); }
    RDSection* getSection() const; // null for a vertical one

    // --- Attached objects
    std::span<const std::unique_ptr<RDGuidelineConnection>> getConnections() const { return m_connections; }
    RDGuidelineConnection& connect(RDReportObject&, RDHorizontalEdge, RDVerticalEdge);
    void disconnect(RDGuidelineConnection&);
    // Places a field or text object on the line, and moves the line down when the object needs more space above it.
    bool attachObject(RDReportObject&, bool makeRoom);

    // --- Distances between lines
    virtual Twips getSpaceAbove() const; // the space that the attached objects need
    virtual Twips getSpaceBelow() const;
    Twips getMinimumDistance() const; // of a line in the default font
    Twips getDistanceFromPrevious() const;
    // Everything below the line moves with it.
    void setDistanceFromPrevious(Twips, const RDNewBaseline& = {});
    bool adjustSpacing(std::optional<Twips> above, std::optional<Twips> below, const RDNewBaseline& = {});

    KTCode store(KTRecordArchive& archive) const { return storeRecord(archive, getLayout(), this); }
    KTCode load(KTRecordArchive& archive) { return loadRecord(archive, getLayout(), this); }
    Twips getDefaultSpaceAbove() const; // for a line in the default font
    Twips getDefaultSpaceBelow() const;

    // --- For designers
    Twips getRequiredDistance() const;
    // Marks which edge of an object lies on this line. The table has entries for left, centre, (none), right, top,
    // middle, baseline and bottom. An object without a baseline uses its bottom edge.
    virtual void markAlignedEdge(const RDReportObject&, std::array<Twips, 8>& table) const = 0;
    std::vector<RDReportObject*> collectObjects() const; // the objects that could be attached

protected:
    static KTRecordLayout layout(); // the inner record that both kinds share
    virtual KTRecordLayout getLayout() const = 0;
    static constexpr KTRecordField connectionsField() // a part of the layout
    {
        using Line = RDGuideline;
        return byHand<&Line::storeConnections, &Line::loadConnections, &Line::dumpConnections>("connections");
    }

private:
    LogicalFont* getDefaultFont() const;
    RDGuideline* getPrevious() const;
    KTCode storeConnectionCount(KTRecordArchive&) const;
    KTCode loadConnectionCount(KTRecordArchive& archive) { return archive.loadCountOfRecords(m_connectionsToLoad); }
    KTCode storeConnections(KTRecordArchive&) const;
    KTCode loadConnections(KTRecordArchive&);
    void dumpConnections(KTString& out) const;
    KTCode storeConnection(KTRecordArchive&, const RDGuidelineConnection&) const;
    KTCode loadConnection(KTRecordArchive&);

    std::vector<std::unique_ptr<RDGuidelineConnection>> m_connections;
    std::uint16_t m_connectionsToLoad = 0; // the count from the record
};

class RDHorizontalGuideline final : public RDGuideline {
public:
    using RDGuideline::RDGuideline;

    Twips fixedSpaceAbove = 0; // 0 means as much as the objects need
    Twips fixedSpaceBelow = 0;

    bool isVertical() const override { return false; }
    Twips getSpaceAbove() const override;
    Twips getSpaceBelow() const override;
    void markAlignedEdge(const RDReportObject&, std::array<Twips, 8>& table) const override;

protected:
    KTRecordLayout getLayout() const override;
};

class RDVerticalGuideline final : public RDGuideline {
public:
    using RDGuideline::RDGuideline;

    bool isVertical() const override { return true; }
    void markAlignedEdge(const RDReportObject&, std::array<Twips, 8>& table) const override;

protected:
    KTRecordLayout getLayout() const override;
};
