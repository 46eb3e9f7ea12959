#pragma once

#include "reportdef/olapgrid/RDOlapGridQualifyDimCondition.h"
#include "reportdef/reportobj/RDTextObject.h"

// The label of one page dimension.
struct RDSectHeadElement {
    std::unique_ptr<RDOlapGridQualifyDimCondition> condition; // a copy of the grid's
    std::vector<RDFieldUse<>> fields; // the first one with a value gives the text; without any, it is the label's own
    std::unique_ptr<RDTextObject> label;
    KTString caption; // of the dimension
};

struct RDSectHeadLine {
    std::vector<const RDSectHeadElement*> elements; // from left to right
    Twips width = 0;
    Twips height = 0;
    TwipPoint position; // in the grid
};

// How the label of a dimension looked, so that it looks the same when it is made again.
struct RDSectHeadDimFmtInfo {
    KTString name;
    TwipSize size;
    RDReportObjectFormat objectFormat;
    RDFontColour fontColour;
    RDAdornmentType adornment;

    void takeFrom(const RDTextObject&);
    void applyTo(RDTextObject&) const;
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
};

// The labels of an OLAP grid. They show the member of each page dimension, and flow into lines above the grid or to its
// left. The grid owns this object and is laid out around it.
class RDOlapGridSectionHeadingObject final : public RDReportObject {
public:
    static constexpr Twips defaultGap = 100;

    enum class LayoutMode : std::int32_t { hidden = 0, above = 1, left = 2 };
    struct Settings {
        LayoutMode layoutMode = LayoutMode::above;
        Twips horizontalGap = defaultGap;
        Twips verticalGap = defaultGap;
        std::int16_t showsDimensionNames = false; // "Year = 2025"; a file may have any number for true
    };

    explicit RDOlapGridSectionHeadingObject(RDOlapGridObject&);
    ~RDOlapGridSectionHeadingObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::olapGridSectionHeading; }
    bool isFreelyPlaced() const override { return false; }
    KTString getDefaultToolTip() const override;

    // --- Elements. The caller lays the grid out after a change.
    const Settings& getSettings() const { return m_settings; }
    bool isShown() const; // it has labels and a place
    std::span<const std::unique_ptr<RDSectHeadElement>> getElements() const { return m_elements; }
    RDSectHeadElement* findElement(const KTString& dimension) const; // null when there is none
    enum class Size : bool { kept, preset };
    // Makes a label for each of these page dimensions, which needs the cube.
    KTCode applySettings(const Settings&, std::span<const KTString> dimensions, Size = Size::kept);
    KTCode refreshFromGrid(); // after page dimensions were removed
    void selectMember(const KTString& dimension, const KTString& text) const; // the one that a parameter has named
    void handSelectionsToGrid() const;

    // --- Layout (RDOlapGridSectionHeadingLayout.cpp)
    std::span<const RDSectHeadLine> getLines() const { return m_lines; }
    void layoutLines(); // also sizes the object and places everything
    TwipSize getRoom() const; // by which it moves the grid to the right or down
    void resizeBy(RDReportObject& ownOrLabel, TwipSize growth);

    // --- These also reach the labels.
    bool containsObject(const RDReportObject&) const override;
    std::optional<std::size_t> findLabelIndex(const RDReportObject&) const;
    KTCode setSection(RDSection*) override;
    void visitConditionFormulas(RDFieldVisit&) const override;
    void propagateRefresh() override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- Storage (RDOlapGridSectionHeadingRecords.cpp). A report without the object gets a hidden one.
    KTRecordLayout getLayout() const override;
    std::optional<KTRecordLayout> getPageLayout() const override;
    KTCode loadIfStored(KTRecordArchive&);

private:
    void adopt(RDReportObject&) const;
    KTResult<std::unique_ptr<RDSectHeadElement>> createElement(const KTString& dimension);
    KTResult<KTString> computeText(RDSectHeadElement&) const;
    KTCode rebuildFields(RDSectHeadElement&);
    KTCode createLabel(RDSectHeadElement&, const KTString& text);
    void rememberFormats();
    void fitWidth();
    void positionLines();

    KTCode storeCounts(KTRecordArchive&) const;
    KTCode loadCounts(KTRecordArchive&);
    KTCode storeCaptions(KTRecordArchive&) const;
    KTCode loadCaptions(KTRecordArchive&);
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    KTCode loadLine(KTRecordArchive&, std::size_t& nextElement);
    KTCode takeStoredLabel(RDSectHeadElement&, std::unique_ptr<RDReportObject>);
    KTCode storeElementFields(KTRecordArchive&) const;
    KTCode loadElementFields(KTRecordArchive&);

    RDOlapGridObject& m_grid;
    Settings m_settings;
    Twips m_wrapWidth = 0;
    std::vector<std::unique_ptr<RDSectHeadElement>> m_elements;
    std::vector<RDSectHeadLine> m_lines;
    std::vector<RDSectHeadDimFmtInfo> m_formatInfos;
    std::uint16_t m_linesToLoad = 0; // these two come from the record
    bool m_hasFieldRecords = true;
};
