#pragma once

#include "print/format/grids/PFFormattedGridObject.h"
#include "reportdef/olapgrid/Forward.h"

#include <deque>

class DSOLAPGrid;

// The lines of an OLAP grid's labels that lie on one page. A line is cut if its labels allow that,
// and each of those that go on leaves a state of its own.
class PFFormattedOlapGridSectionHeadingObject final : public PFFormattedReportObject {
public:
    struct Label {
        PFObjectPtr object;
        std::int32_t line; // these two count from 0 on the page
        std::int32_t place;
    };

    PFFormattedOlapGridSectionHeadingObject(const PFReportObjectInfo&, Look, const DSOLAPGrid&, std::size_t firstLine);

    std::span<const Label> getLabels() const { return m_labels; }
    std::size_t getNextLine() const { return m_nextLine; } // the first one of which anything is left
    KTCode format(PFObjectRequest&) override; // takes the lines that fit; its position must be set
    KTCode withdraw(PFObjectRequest& request) override { return removeLabelsFrom(0, request); }
    void draw(KTPort&, const TwipRect& content) const override;

private:
    KTCode formatLine(std::size_t line, Twips y, PFObjectRequest&);
    KTResult<bool> cutLine(std::span<const Label>, PFObjectRequest);
    KTCode removeLabelsFrom(std::size_t index, PFObjectRequest&);
    KTResult<PFObjectPtr> formatLabel(const RDSectHeadElement&, Twips y, PFObjectRequest);

    const DSOLAPGrid& m_grid;
    const std::size_t m_firstLine;
    std::size_t m_nextLine;
    std::deque<PFReportObjectInfo> m_labelInfos;
    std::vector<Label> m_labels;
};

// Returns what a label shows for the context's record.
KTResult<KTString> getOlapLabelText(const RDSectHeadElement&, const DSOLAPGrid&, DSDataContext&);

// An OLAP grid on one page. Its labels are shown once, above its first rows or beside them.
class PFFormattedOlapGridObject final : public PFFormattedGridObject {
public:
    using PFFormattedGridObject::PFFormattedGridObject;

    const PFFormattedOlapGridSectionHeadingObject* getLabels() const { return m_labels.get(); } // null without any here
    std::vector<const PFFormattedReportObject*> collectObjects(const RDReportObject* only = nullptr) const override;
    Hit hitTest(TwipPoint inSection) const override;
    TwipSize getBodyOffset() const; // the room that the labels take
    KTCode format(PFObjectRequest&) override;
    KTCode withdraw(PFObjectRequest&) override;

private:
    static constexpr std::size_t noMoreRows = SIZE_MAX; // in place of the next row, while only labels continue

    KTCode layOutForPage(PFObjectRequest&) override;
    KTCode dropLabels(PFObjectRequest&);
    KTResult<std::size_t> layOutLabels(PFObjectRequest&); // returns the next line
    KTResult<std::size_t> layOutBody(PFObjectRequest&, TwipSize offset); // returns the next row
    void draw(KTPort&, const TwipRect& content) const override;
    const RDOlapGridSectionHeadingObject& getLabelsObject() const;

    std::size_t m_firstLine = 0;
    std::optional<PFReportObjectInfo> m_labelsInfo;
    std::unique_ptr<PFFormattedOlapGridSectionHeadingObject> m_labels;
};
