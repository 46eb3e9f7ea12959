#pragma once

#include "reportdef/reportobj/sections/RDArea.h"

// Identifies a section by value.
struct RDSectionId {
    RDAreaId area;
    std::uint16_t sectionIndex = 0; // in the area
    bool operator==(const RDSectionId&) const = default;

    static KTRecordLayout layout();
};

// Delivers a section's format event to the host, between beginFormatEvent and endFormatEvent.
class RDSectionEvents {
public:
    virtual bool hasListeners() const = 0;
    virtual void fireFormat(DSDataContext&) = 0;

protected:
    ~RDSectionEvents() = default;
};

// One band of the page. It owns the objects placed in it. Edits that notify the host are members of
// RDReportDefinition, except for setHeight.
class RDSection final : public RDNamedObjectWithProxy {
public:
    enum class State : std::uint8_t {
        design = 1,
        running = 2, // a job formats the report, and hosts may not change it
        formatting = 4, // the host handles the section's format event
    };

    explicit RDSection(RDArea&); // see RDArea::insertSection
    ~RDSection() override;

    plat::Guid getCoclassID() const override;

    // --- Place
    RDReportDefinition* getReport() const override { return m_area.getReport(); }
    RDArea& getArea() const { return m_area; }
    RDAreaPair& getAreaPair() const { return m_area.getAreaPair(); }
    RDAreaPairKind getKind() const { return m_area.getKind(); }
    bool isHeader() const { return m_area.isHeader(); } // also true for the details
    std::uint16_t getIndexInArea() const { return m_index; }
    RDSectionId getSectionId() const { return {m_area.getAreaId(), m_index}; }
    std::uint16_t getGroupLevel() const; // the details lie one below the innermost group; page and report have 0
    bool usesColumnLayout() const { return m_area.usesColumnLayout(); }
    bool acceptsSummaries() const; // report and group sections do; the same goes for charts

    // --- Names. Without a suffix they use the section's letter, unless it is alone in its area.
    KTString getKindName() const override;
    KTString getLongName(const std::optional<KTString>& suffix = {}) const; // "Group Header #1a: Orders.City - A"
    KTString getNameWithFieldLabels(const std::optional<KTString>& suffix = {}) const;
    KTString getShortName() const; // "GH1a"
    static KTString getLetters(std::size_t index, char16_t base = u'a');

    // --- Formatting. In the state `formatting`, setters write temporary overrides and leave the design unchanged. They
    // last until the next format event or the end of the run.
    State getState() const { return m_state; }
    bool isFormatting() const { return m_state == State::formatting; }
    void beginRun() { m_state = State::running; }
    void endRun();
    void beginFormatEvent();
    void endFormatEvent() { m_state = State::running; }
    bool hasOverrides() const { return m_overrideHeight || m_overrideOptions; } // of its own, not of its objects
    RDSectionEvents* formatListener = nullptr; // the section's proxy, while it has one
    bool hasFormatListeners() const { return formatListener && formatListener->hasListeners(); }
    // Call this before each instance of the section. It drops what the last event has set, even if nobody listens now.
    void fireFormatEvent(DSDataContext&);

    // --- Size
    Twips getHeight() const { return m_overrideHeight.value_or(m_height); }
    Twips getDesignedHeight() const { return m_height; }
    void setHeightValue(Twips); // without a check or a notification
    // Notifies the host. Unless forced, the section stays high enough for its objects and guidelines.
    enum class Force : bool { no, yes };
    void setHeight(Twips, Force = Force::no);
    enum class Guidelines : bool { withObjects, all };
    Twips getMinimumHeight(Guidelines = Guidelines::all) const;
    Twips getWidth() const { return getAreaPair().getWidth(); }

    // --- Options
    const RDSectionOptions& getSectionOptions() const { return m_overrideOptions ? *m_overrideOptions : m_options; }
    const RDSectionOptions& getDesignedOptions() const { return m_options; }
    const RDSectionOptions& getAreaOptions() const { return m_area.options; }
    void setSectionOptions(const RDSectionOptions&);
    bool isSuppressIfBlank() const { return m_options->suppressIfBlank; }
    RDFormulaFieldDefinition* getConditionFormula(RDFormattingKind) const;

    // --- Objects
    std::span<const std::unique_ptr<RDReportObject>> getObjects() const { return m_objects; } // in drawing order
    std::optional<std::size_t> indexOfObject(const RDReportObject&) const;
    // The object gets this section, unless it was created for it. An index past the end appends.
    RDReportObject& addObject(std::unique_ptr<RDReportObject>, std::size_t index = SIZE_MAX);
    std::unique_ptr<RDReportObject> removeObject(RDReportObject&); // null when it isn't here
    void deleteObject(RDReportObject&);
    enum class OrderMove : std::uint8_t { forward = 0, toFront = 1, backward = 2, toBack = 3 };

    // These return the first match, or null.
    RDFieldObject* findFieldObjectForField(const RDFieldDefinition&) const;
    RDTextObject* findTextObjectByText(const KTString&) const;
    void collectSummaryFields(std::vector<RDSummaryFieldDefinition*>&) const; // appends those that field objects show
    bool hasObject(KTClassTest test) const;
    void enumerateFormulas(RDFieldVisit&) const; // those of its options, and all fields of its objects

    // Lines and boxes that end in this section, wherever they begin.
    std::span<RDDrawingObject* const> getEndingObjects() const { return m_endingObjects; }
    void addEndingObject(RDDrawingObject&);
    void removeEndingObject(RDDrawingObject&);

    // --- Guidelines. See RDRulerDefinition.h for moving what lies below a line.
    RDVerticalRulerDefinition* getRuler() const { return m_ruler.get(); } // null until the section gets guidelines
    RDVerticalRulerDefinition& getOrCreateRuler();
    std::span<const std::unique_ptr<RDGuideline>> getGuidelines() const;
    RDGuideline* getGuidelineWithMostObjects() const; // null when none has an object
    RDGuideline& addGuideline(std::size_t index = SIZE_MAX); // what lies below moves down
    void removeGuidelines(); // all of them
    void addGuidelinesBelow(Twips start);
    enum class FillGaps : bool { no, yes };
    void autoCreateGuidelines(FillGaps = FillGaps::yes); // from the baselines of field and text objects
    enum class KeepGuidelines : bool { no, yes };
    void fitToObjects(KeepGuidelines);

    // --- Storage
    void ensureXmlTagName();
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&);
    KTCode storeNameRecord(KTRecordArchive&); // for page viewers
    KTString dump() const; // its name and height, and a line for each object

    RDXmlTag xmlTag;

    // --- For designers
    KTString getPlainName() const;
    void growToObjects();
    std::optional<std::size_t> moveObjectInDrawingOrder(RDReportObject&, OrderMove); // returns the new index
    RDFieldObject* findFieldObjectForSummary(const RDSummarySettings&) const;
    void setConditionFormula(RDFormattingKind, RDFormulaFieldDefinition*);
    void moveObjectToIndex(RDReportObject&, std::size_t index);

private:
    friend class RDArea;

    static KTRecordLayout layout(); // the inner record that all kinds share
    KTRecordLayout getLayout() const;
    KTCode storeCounts(KTRecordArchive&) const;
    KTCode storeComponents(KTRecordArchive&) const;
    KTCode loadComponents(KTRecordArchive&);
    KTCode loadCounts(KTRecordArchive&);
    KTString makeName(KTCode message, const std::optional<KTString>& suffix) const;
    RDSectionOptions& getOptionsToChange();
    void clearOverrides();
    void fillWithGuidelines(Twips start, Twips end);
    void sendLayoutChange();

    RDArea& m_area;
    std::uint16_t m_index = 0;
    State m_state = State::design;
    bool m_hadFormatEvent = false; // since the overrides were last cleared
    Twips m_height;
    RDSectionOptions m_options;
    std::optional<Twips> m_overrideHeight;
    std::unique_ptr<RDSectionOptions> m_overrideOptions;
    std::vector<RDDrawingObject*> m_endingObjects;
    std::unique_ptr<RDVerticalRulerDefinition> m_ruler;
    std::vector<std::unique_ptr<RDReportObject>> m_objects;
    std::int16_t m_reserved = 0; // only loaded and stored again
    // From the record, while loading
    bool m_hasStoredRuler = false;
    std::uint16_t m_objectsToLoad = 0;
};
