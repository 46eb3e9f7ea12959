#pragma once

#include "interfaces/Enumerations.h"
#include "reportdef/format/RDAdornmentType.h"
#include "reportdef/format/RDReportObjectFormat.h"
#include "reportdef/report/RDMakers.h"
#include "reportdef/report/RDNamedObjectWithProxy.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/report/RDXmlTag.h"
#include "reportdef/reportobj/RDContainerRef.h"
#include "reportdef/reportobj/RDHyperlinkInfo.h"

struct RDObjectPath;

// The numbers are those that hosts see.
enum class RDReportObjectType : std::int32_t {
    other = 1,
    subreport = 2,
    olapGrid = 3,
    chart = 4,
    map = 5,
    box = 6,
    line = 7,
    field = 8,
    blobField = 9,
    ole = 10,
    fieldInCrossTab = 11,
    text = 12,
    textInCrossTab = 13,
    crossTab = 14,
    olapGridSectionHeading = 15,
    fieldHeading = 16,
};

// The base of everything that is placed in a section.
//
// While its section is being formatted, setters write temporary overrides, which take precedence over the designed
// values until endFormatting. The design doesn't change during that time, and only the design is stored.
class RDReportObject : public RDNamedObjectWithProxy {
public:
    explicit RDReportObject(RDSection* = nullptr); // null until it is loaded
    RDReportObject(RDSection*, const RDReportObjectFormat*, const RDAdornmentType*); // copies the given formats
    ~RDReportObject() override;

    // --- Kind
    virtual RDReportObjectType getObjectTypeCode() const { return RDReportObjectType::other; }
    virtual bool isInCrossTab() const { return false; }
    virtual bool isFreelyPlaced() const { return true; }
    virtual bool supportsCanGrow() const { return false; }
    virtual bool hasTextContent() const { return false; }
    virtual bool hasInterpretedText() const { return false; }
    bool isInGridSectionHeading() const;
    KTString getObjectKindName() const; // for display: "Text", "Subreport"
    KTString getFormattedTypeName() const; // of its element in XML output

    // --- Place
    RDSection* getSection() const { return m_container ? m_container->getSection() : nullptr; }
    virtual KTCode setSection(RDSection*);
    RDReportDefinition* getReport() const override;
    void setContainerRef(std::unique_ptr<RDContainerRef> container) { m_container = std::move(container); }
    bool isFormatting() const; // true while its section is being formatted
    TwipPoint getPosition() const;
    void setPosition(TwipPoint);
    void setLeft(Twips);
    void setTop(Twips);
    TwipSize getSize() const;
    Twips getWidth() const { return m_overrides.size.width != Overrides::none ? m_overrides.size.width : m_size.width; }
    Twips getHeight() const;
    virtual void setSize(TwipSize);
    void setWidth(Twips);
    void setHeight(Twips height) { RDReportObject::setSize({isFormatting() ? getSize().width : m_size.width, height}); }
    TwipRect getRect() const;
    virtual void setRect(const TwipRect&);
    TwipRect getRectWithBorder() const;
    const TwipRect& getInsets() const { return m_extraRect; } // the space between each edge and the content
    void setInsets(const TwipRect&);
    Twips getTopBorderExtent() const;
    Twips getBottomBorderExtent() const;
    virtual std::optional<TwipSize> getPreferredSize() const { return {}; } // the size that its content needs
    // The size that a new object gets for what it shows. An object that still has it follows changes of its content.
    virtual std::optional<TwipSize> getFittingSize() const { return {}; }
    bool hasFittingSize() const { return getFittingSize() == getSize(); }
    // Returns whether nobody has sized it, so that it makes room for what it shows wherever it is printed.
    bool followsContent() const { return m_overrides.followsContent.value_or(m_frame == Frame::followsContent); }
    void setFollowsContent(bool);
    virtual std::optional<Twips> getBaseline() const { return {}; } // measured from its top
    Twips getBaselineOrHeight() const { return getBaseline().value_or(getHeight()); }
    virtual bool isInPageArea() const; // or is treated as if it were
    virtual bool isGrowable() const;
    bool hasSizeAffectingFormulas() const;

    // --- Objects inside this one
    virtual bool containsObject(const RDReportObject&) const { return false; }
    virtual bool getPathOfContainedObject(const RDReportObject&, RDObjectPath&) const { return false; }
    virtual RDReportObject* getContainedObjectAt(const RDObjectPath&) const { return nullptr; }
    // A grid resizes its cells to fit a contained object of that size. Returns false when no cell holds the object.
    virtual bool resizeObject(RDReportObject& /*contained*/, TwipSize) { return false; }
    // A grid rechecks its highlighting, which may name a field by its group, after the type of a field has changed.
    virtual void validateGroupReferences() { }
    // A grid returns the type of the values of its row or column group of that name.
    virtual std::optional<RDValueType> findGroupValueType(std::u16string_view /*name*/) const { return {}; }

    // --- Formats in effect
    const RDReportObjectFormat& getObjectFormat() const;
    const RDAdornmentType& getAdornment() const { return m_overrides.adornment ? *m_overrides.adornment : m_adornment; }
    const RDReportObjectFormat& getDesignedObjectFormat() const { return m_objectFormat; }
    const RDAdornmentType& getDesignedAdornment() const { return m_adornment; }
    void setObjectFormat(const RDReportObjectFormat&);
    void setAdornment(const RDAdornmentType& adornment) { applyFormat(adornment, m_adornment, m_overrides.adornment); }
    virtual const RDFontColour* getFontColour() const { return nullptr; }
    virtual const RDFieldFormat* getFieldFormat() const { return nullptr; }
    virtual RDFieldDefinition* getFieldDefinition() const { return nullptr; } // the field that it shows

    // --- Conditions, by formatting-formula kind
    virtual RDFormulaFieldDefinition* getConditionFormula(RDFormattingKind kind);
    virtual void setConditionFormula(RDFormattingKind kind, RDFormulaFieldDefinition*);
    virtual void visitConditionFormulas(RDFieldVisit&) const; // also visits the fields that it shows
    bool isSuppressibleByFormula() const;

    // --- Hyperlinks
    VXHyperlinkType getHyperlinkType() const { return getObjectFormat()->hyperlinkType; }
    void setHyperlinkType(VXHyperlinkType);
    KTString getHyperlinkText(bool& isFormula) const;
    bool setHyperlinkText(const KTString&, bool isFormula); // fails for a formula outside a report
    bool hasHyperlinkText() const;
    RDHyperlinkInfo* getHyperlinkInfo() const { return m_hyperlink.get(); }
    virtual void recheckHyperlinkFormulas();
    virtual void upgradeHyperlinkType(); // deduces the type, which old files don't store

    virtual KTString getToolTipText() const; // empty: none
    virtual KTString getDefaultToolTip() const { return {}; } // of an object whose author gave no text

    // --- Formatting
    virtual bool hasRuntimeState() const;
    virtual void endFormatting();

    // --- Properties that determine when the object can be computed
    virtual bool hasDataDependentContent() const { return false; }
    virtual bool isSingleUseField() const { return true; }
    virtual bool hasPrintTimeSpecialDependency() const { return false; }
    virtual bool hasSecondarySpecialDependency() const { return false; }

    // --- Guidelines. A connection is removed when either side is destroyed.
    std::span<RDGuidelineConnection* const> getConnections() const { return m_connections; }
    void addConnection(RDGuidelineConnection&);
    void removeConnection(RDGuidelineConnection&);
    bool attachIfAligned(RDGuideline&);
    bool detachFrom(RDGuideline&);
    void detachFromGuidelines(bool vertical);
    RDGuideline* getBaselineGuideline() const;

    // --- Changes around it
    virtual void propagateRefresh() { }
    virtual void applyDefaultFormats() { }
    virtual void applySystemDefaultFormats() { } // the user's locale or settings have changed
    virtual bool prepareForRemoval() { return true; } // releases its streams in the document; false refuses the removal

    // --- XML
    RDXmlTag& getXmlTag() { return m_xmlTag; }
    KTCode assignDefaultXmlTag();

    // --- Storage: the record of the kind, then the components, then whatever else belongs to it, then a closing record
    virtual KTRecordLayout getLayout() const = 0;
    // For page viewers; null if it isn't written.
    virtual std::optional<KTRecordLayout> getPageLayout() const { return {}; }
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&, RDSection*);
    KTCode storeEarlierFormat(KTRecordArchive&) const; // writes the page layout
    // The class of some objects is known only at the end of their records. A returned object replaces this one.
    virtual std::unique_ptr<RDReportObject> replaceAfterLoading() { return nullptr; }
    virtual KTCode finishLoading(); // called when all sections and fields are loaded
    KTString dump() const; // lists the class and everything that is stored

    static KTRecordLayout layout(); // the inner record that all kinds share

    // --- For designers
    bool isSuppressibleInShownArea() const;
    virtual void raiseMinimumExtent(Twips& /*width*/, Twips& /*height*/) const { }
    virtual bool isCompositeQuery() const { return false; }
    virtual bool isNotCompositeQuery() const { return true; }
    virtual KTCode prepareDataSource(DSDataContext&, bool& isReady);
    bool hasConditionFormulas() const;

protected:
    // Copies position, appearance and hyperlink, for designers. The copy isn't added to the section.
    RDReportObject(const RDReportObject&);

    // The components are the records between the object's record and its closing record: position, object format,
    // border, and whatever subclasses add.
    virtual KTCode storeComponents(KTRecordArchive&) const;
    virtual KTCode loadComponents(KTRecordArchive&);
    virtual void dumpComponents(KTString& out) const; // a line for each value
    virtual void onLoaded() { } // called when the whole object is loaded
    static constexpr KTRecordField componentsField() // a part of the layout
    {
        using Object = RDReportObject;
        return byHand<&Object::storeComponents, &Object::loadComponents, &Object::dumpBelow>("components");
    }
    // A record of these fields, then the components, then an empty record of type `end`.
    static KTRecordLayout objectLayout(
        RecordType, std::uint16_t level, std::span<const KTRecordField> fields, RecordType end);
    // Every record for page viewers begins with position, size and extra rectangle.
    static constexpr KTRecordField boundsField() { return writtenByHand<&RDReportObject::storeBounds>("bounds"); }
    KTString getPageToolTip() const { return m_objectFormat->toolTipText; }
    KTString getPageName() const;

    // Moves everything that was loaded to an object of another class, which replaces this one.
    void handOverTo(RDReportObject&);

    // An overriding format is a copy that is created when it is first set.
    template <typename Format>
    void applyFormat(const Format& source, Format& designed, std::unique_ptr<Format>& forRun)
    {
        Format* target = &designed;
        if (isFormatting()) {
            if (!forRun)
                forRun = std::make_unique<Format>(source);
            else
                *forRun = source;
            target = forRun.get();
        } else {
            designed = source;
        }
        (void)attachFormulas(*target); // a formula that doesn't compile is kept
    }
    template <typename Format>
    KTCode attachFormulas(Format& format)
    {
        RDFieldDefinition* field = getFieldDefinition();
        const KTCode detached = field ? success : format.attachConditionFormulas(nullptr);
        const KTCode attached = format.attachConditionFormulasToObject(this, field);
        return attached.failed() ? attached : detached;
    }
    // Creates the overriding format of that family, so that a single property can be set without changing the design.
    virtual void beginFormatForRun(RDFormatFamily);
    virtual void clearRuntimeOverrides();
    KTString getKindName() const override { return {}; }

    RDReportObjectFormat m_objectFormat;
    RDAdornmentType m_adornment;

private:
    TwipPoint getPositionToSet() const; // as setPosition takes it
    RDFormatOptionsBase* getFormatOptionsForKind(RDFormattingKind kind);
    VXHyperlinkType deduceHyperlinkType() const; // undefined without a link
    void dumpBelow(KTString& out) const; // the components, from the next line on
    KTCode storeBounds(KTRecordArchive&) const;
    KTCode storeHyperlink(KTRecordArchive&) const;
    KTCode loadHyperlink(KTRecordArchive&);
    void dumpHyperlink(KTString& out) const;
    TwipSize getStoredSize() const { return m_size; }
    void setStoredSize(TwipSize);

    std::unique_ptr<RDContainerRef> m_container;
    std::vector<RDGuidelineConnection*> m_connections;
    TwipSize m_size;
    enum class Frame : std::uint16_t { unknown, sized, followsContent };
    Frame m_frame; // unknown only in files that don't say it
    TwipRect m_extraRect;
    RDXmlTag m_xmlTag;
    std::unique_ptr<RDHyperlinkInfo> m_hyperlink;

    // While the section is being formatted
    struct Overrides {
        static constexpr Twips none = -1;

        TwipPoint position {none, none};
        TwipSize size {none, none};
        std::optional<bool> followsContent;
        std::unique_ptr<RDReportObjectFormat> objectFormat;
        std::unique_ptr<RDAdornmentType> adornment;
    };
    Overrides m_overrides;

    // These values are only loaded and stored again.
    struct Repository {
        KTString id;
        std::uint32_t value1 = 0;
        std::uint32_t value2 = 0;
        KTString text;
        std::int32_t result1 = -1;
        std::int32_t result2 = -1;
    };
    Repository m_repository;
};

// --- Places in the report
std::vector<RDReportObject*> getObjectsOf(std::span<RDSection* const>); // in order, without those inside others
RDReportObject* getObjectAtLocation(RDReportDefinition&, const RDObjectPath&); // null when there is none
RDReportObject* getObjectAtLocation(RDSection&, const RDObjectPath&);
RDObjectPath getObjectLocation(RDReportDefinition&, const RDReportObject&);
