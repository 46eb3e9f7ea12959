#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/automation/KTObjectName.h"
#include "ktlib/objects/KTObject.h"
#include "ktlib/objects/KTRef.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/containers/RDOwnedList.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/containers/definition/RDReportAlerts.h"
#include "reportdef/containers/definition/RDReportPage.h"
#include "reportdef/containers/definition/RDReportSorting.h"
#include "reportdef/containers/definition/RDXmlTagNames.h"
#include "reportdef/containers/document/RDReportOptions.h"
#include "reportdef/report/RDChange.h"
#include "reportdef/report/RDReportInformation.h"
#include "reportdef/report/RDXmlTag.h"

class FLReportInterface;
class Printer;
class RDBusinessCalendar;
struct RDOwnFormula;

// Hosts see these numbers plus 1.
enum class RDReportKind : std::int32_t { columnar = 0, label = 1, multiColumn = 2 };
// The expert that created a report. Files may hold other numbers.
enum class RDCreationKind : std::int32_t { standard = 0, unstyled = 12, secondUnstyled = 13, levelled = 16 };

// The stored settings of a definition that anyone may change without notifying the host.
struct RDReportSettings {
    RDReportKind reportKind = RDReportKind::columnar;
    RDCreationKind creationKind = RDCreationKind::standard;
    VXReportFormatStyle reportFormatStyle = vxRFStandardStyle; // see applyFormatStyle
    bool adjustMarginsToPrinter = false;
    bool alwaysSortLocally = false;
    bool alwaysMoveKeptGroups = true; // a group that is kept together moves to the next page wherever it starts
    bool keepImageColourDepth = false;
    bool use70TextCompatibility = false;
    std::int32_t fontSizePercent = 100;
    std::uint16_t horizontalPageCount = 1; // 2 to 9 widen the page
    bool loadedFromOldVersion = false; // the database must be verified before the next run
    bool hyperlinkFixupPending = true;
    bool usesUniqueTagNames = false;
    std::int16_t xmlExportSetting = 0; // passed on to XML exports
    std::int32_t xmlRootKind = 0;
    KTString xmlRootName;
    // These are only loaded and stored again.
    std::int16_t recordSetting13 = 1;
    std::int16_t recordSetting33 = 0;
    std::int32_t recordSetting39 = 100;
    KTString recordSetting40;
    std::array<KTString, 3> hyperlink; // report, bookmark and data context
};

// Describes the renaming of a field or table, so that formula texts and other items that name it can be updated.
struct RDRenaming {
    enum class What : std::uint8_t {
        table,
        column, // by its own name, or by its display name
        columnInFormulas, // by the name of its table, "." and its own
        formula,
        parameter,
        runningTotal,
        sqlExpression,
    };

    What what;
    KTString oldName; // without the prefix character of its kind, such as "@"
    KTString newName;
};

// The date and time that formulas see as the current ones.
struct RDPrintMoment {
    static constexpr std::uint32_t notSet = UINT32_MAX; // the system clock is used

    std::uint32_t date = notSet;
    std::uint32_t time = notSet;
};

// The root of a report's design: its areas, fields, database, selection, sorting and page setup. Edits notify the host
// and mark the document modified. Indexes count from 0, and lookups return null when there is no such element.
class RDReportDefinition final : public KTObject {
public:
    static constexpr std::size_t maxGroups = 25;
    static constexpr std::size_t atEnd = SIZE_MAX;
    enum class Notify : bool { no, yes };
    enum class Subreports : bool { excluded, included };

    explicit RDReportDefinition(RDReportDocument&); // empty, until initNew or load
    ~RDReportDefinition() override;

    // Without a database or a printer these are created. Only a main report has a page pair and a printer.
    KTCode initNew(std::unique_ptr<RDDatabase> = nullptr, std::shared_ptr<Printer> = nullptr);
    // The same for a report that is built from an older file. It keeps its options, has no fields yet, and its
    // structure is still changing afterwards.
    enum class PagePair : bool { no, yes };
    void initConverted(std::unique_ptr<RDDatabase>, PagePair);

    // Returns the report of the archive's document, or null when that document holds no report.
    static RDReportDefinition* of(const KTRecordArchive&);

    // --- Surroundings
    RDReportDocument& getReportDocument() const { return m_document; }
    KTDoc* getDocument() const; // the same
    bool isSubreport() const;
    RDReportDefinition& getMainReport() const; // a main report returns itself
    std::vector<RDReportDefinition*> getSubreportDefinitions() const; // in the order of the subreport objects
    RDDatabase* getDatabase() const { return m_database.get(); }
    RDFieldManager& getFieldManager() { return *m_fieldManager; }
    const RDFieldManager& getFieldManager() const { return *m_fieldManager; }
    PromptManager* getPromptManager() { return m_promptManager.get(); } // null when it couldn't be created
    KTString getSubreportName() const; // empty for a main report
    FLReportInterface& getFormulaInterface();
    RDColumnSource* getColumnSource(); // null without a database
    KTObjectNameManager& getNameManager() { return m_names; }
    FontManager& getFontManager(); // of the main report
    RDObjectInstances* getObjectInstances(); // null until data has been read
    RDPrintMoment getPrintMoment() const; // call it on the main report
    const RDBusinessCalendar* getBusinessCalendar() const; // of the main report; null when it has none
    RDOLAPCubeManager& getCubeManager() { return *m_cubeManager; }

    // --- State
    bool isClosing() const;
    bool isCancelled() const; // the job that runs it
    bool keepsParametersOpen() const; // the values of parameters are not compiled into formulas
    bool storesPictures() const; // the file that is being written gets the pictures of the last run
    std::uint16_t getFileVersion() const; // 0x0800 for 8.0; the highest number for a new report
    // Returns the scale for the fonts of loaded texts. It is below 100 for files older than 8.0 if a setting asks for
    // that.
    std::int32_t getFontSizePercent() const;
    // Returns whether the host's Report object has a member of that name other than the object with the id.
    bool isMemberName(const KTString& name, std::int32_t id) const;

    // --- Changes
    void sendChangeHint(RDChange::Code, const RDChange& = {}); // delivered before it returns
    bool setHintsOff(bool); // suppresses notifications; returns the previous setting
    void setModified();
    void reportError(KTCode); // sets the document's last error, for callers that can't return a code
    KTCode renameInItems(const RDRenaming&); // updates sort fields, groups and similar items
    // Is called after the database's parameters have changed. It does nothing until data has been read.
    KTCode updateReportParameters();

    // --- Parts
    RDReportPage page {*this};
    RDReportSorting sorting {*this};
    RDReportAlerts alerts {*this};
    RDXmlTagNames xmlTagNames {*this};

    // --- Settings
    RDReportSettings settings;
    RDReportOptions options;
    RDReportInformation reportInformation; // the layout of labels and columns
    RDXmlTag xmlTag;
    bool complexScriptMode = true; // not stored

    RDReportKind getReportKind() const { return settings.reportKind; }
    bool isCaseSensitive() const { return options.caseSensitiveSQLData; }
    KTCase getStringCompare() const { return isCaseSensitive() ? KTCase::exact : KTCase::ignore; }
    void setCaseInsensitiveCompare(bool);
    bool getPerformGroupingOnServer() const { return m_performGroupingOnServer; }
    void setPerformGroupingOnServer(bool); // stays off without useIndexForSpeed
    bool getSuppressIfNoRecords() const { return m_suppressIfNoRecords; }
    void setSuppressIfNoRecords(bool);
    bool getShowAllHeadersOnDrillDown() const { return m_showAllHeadersOnDrillDown; }
    void setShowAllHeadersOnDrillDown(bool);
    void setMorePrintEngineErrorMessages(bool); // for a main report and its subreports; ignored in a subreport

    // --- Changes of the structure. Meanwhile nothing is compiled and the modified flag is left alone.
    void beginChangingReportStructure() { m_isChangingStructure = true; }
    // Compiles every formula in use, going on after an error, and returns the last error.
    enum class KeepPrinter : bool { no, yes }; // `no` also updates the database fields
    KTCode endChangingReportStructure(KeepPrinter);
    bool isChangingStructure() const { return m_isChangingStructure; }
    KTCode compileAllFormulas();
    KTCode checkAllSQLExpressions();
    KTCode checkReach() const; // refuses sections and objects from a file that reach too far; see RDTwips.h
    KTCode validateBeforeReading(); // checks that page areas, totals, groups and charts can be computed
    KTCode checkReportData(Subreports);
    bool usesDataLayerDatabase(Subreports);

    // --- Area pairs: page, report, groups from the outermost, details
    std::span<RDAreaPair* const> getAreaPairs() const { return m_areaPairs.get(); }
    std::optional<std::size_t> getAreaPairIndex(const RDAreaPair&) const;
    RDGroupAreaPair* getGroupAreaPair(std::size_t index) const; // from the outermost
    RDDetailArea* getDetailAreaPair() const;
    RDAreaPair* getPageAreaPair() const;
    RDAreaPair* getReportAreaPair() const;
    RDAreaPair* getAreaPairOfLevel(std::size_t level) const; // 0 the report, then the groups, then the details
    RDGroupOptions* getGroupOptions(std::size_t index) const; // of a group
    std::size_t getNGroups() const;
    RDGroupAreaPair* findGroupAreaPair(const RDFieldDefinition&, std::optional<std::uint32_t> condition = {}) const;
    // Creates a group with one header and one footer section. Fails with notSupported beyond maxGroups.
    KTResult<RDGroupAreaPair*> addGroup(const RDGroupOptions&, std::size_t index = atEnd, Notify = Notify::yes);
    void deleteGroupAreaPair(RDGroupAreaPair&);
    void reorderGroups(std::span<RDGroupAreaPair* const>); // all groups, in their new order
    void toggleAreaHideForDrillDown(RDArea&);
    void foldPageAreasIntoReportAreas(); // for a report that becomes a subreport; deletes the page pair

    // --- Sections. The height is set with RDSection::setHeight.
    std::span<RDSection* const> getSections() const { return m_sections; }
    RDSection* getSection(std::size_t index) const { return index < m_sections.size() ? m_sections[index] : nullptr; }
    std::optional<std::size_t> getSectionIndex(const RDSection&) const;
    RDSection& addSection(RDArea&, std::size_t indexInArea = atEnd);
    void deleteSection(RDSection&); // with its objects
    void toggleSectionSuppress(RDSection&);

    // --- Report objects. See also getObjectLocation and findHeadingFor in the reportobj library.
    std::vector<RDReportObject*> getObjects() const; // of all sections, in report order
    template <typename T>
    std::vector<T*> getObjects() const // of that class
    {
        std::vector<T*> objects;
        for (RDReportObject* object : getObjects()) {
            if (T* one = castTo<T>(object))
                objects.push_back(one);
        }
        return objects;
    }
    template <typename T>
    T& insertObject(std::unique_ptr<T> object, RDSection& section, const TwipRect& rect, std::size_t index = atEnd)
    {
        return static_cast<T&>(insertAnyObject(std::move(object), section, rect, index));
    }
    // Takes the object out of its section and destroys it. The caller may be the object itself or a part of it.
    void deleteObject(RDReportObject&);
    // Moves and resizes an object; the section grows with it. In columns, an object that can't fit is left unchanged.
    KTCode placeObject(RDReportObject&, RDSection&, const TwipRect&);
    KTCode setObjectBounds(RDReportObject&, const TwipRect&); // within its section
    bool renameObject(RDReportObject&, const KTString& name); // its heading follows; false when the name is taken
    RDFieldObject* findFieldObject(const RDFieldDefinition&) const;
    void renameHeadingTexts(const KTString& oldText, const KTString& newText);
    Twips getMaximumSectionRight() const;
    RDHorizontalRulerDefinition& getRuler();
    void removeRuler();

    // --- Subreports
    std::span<RDSubreportObject* const> getSubreportObjects() const { return m_subreportObjects; }
    RDSubreportObject* findSubreportObject(const KTDoc& subreport) const;
    void widenSubreportObject(Twips right); // the frame of this subreport, so that it reaches there
    RDSubreportPromptingVarLinkObject* getSubreportPromptingVarLinks(const KTDoc& subreport) const;
    // Adds or changes the link of the parameter. Without a main report field the link is removed.
    KTCode setSubreportLink(RDSubreportObject&, RDPromptingVarFieldDefinition& parameter,
        RDFieldDefinition* mainReportField, RDFieldDefinition* subreportField, std::size_t index = atEnd);
    KTCode updateSubreportParameterLinks(); // drops the links that lack a field

    // --- The report's own formulas. They always exist, and may be empty.
    RDFormulaFieldDefinition* getOwnFormula(FLFormulaKind) const;
    RDFormulaFieldDefinition& getRecordSelectionFormula() const
    {
        return *getOwnFormula(FLFormulaKind::recordSelection);
    }
    RDFormulaFieldDefinition& getGroupSelectionFormula() const { return *getOwnFormula(FLFormulaKind::groupSelection); }
    // A viewer's further record selection. It is saved as a part of the record selection.
    RDFormulaFieldDefinition& getExtraSelectionFormula() const
    {
        return *getOwnFormula(FLFormulaKind::reportCondition);
    }
    RDFormulaFieldDefinition& getRecordSearchFormula() const { return *getOwnFormula(FLFormulaKind::recordSearch); }
    // These don't compile the text; the caller checks the formula.
    void changeFormulaText(
        RDFormulaFieldDefinitionBase&, const KTString&, FLSyntax, std::optional<std::int32_t> option = {});
    void changeSqlExpressionText(RDSQLExpressionFieldDefinition&, const KTString&);
    bool usesTotalPageCount() const; // or a subreport does
    bool usesGeneratedLevelFormulas() const;

    // --- Storage
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&); // the structure is still changing afterwards
    KTString dump() const; // the sections with their objects, the selection and the sorting

    // --- Objects that enter and leave these lists themselves. Adding twice or removing an absent one does nothing.
    std::vector<RDCrossTabObject*> crossTabs;
    std::vector<RDOlapGridObject*> olapGrids;
    RDCrossTabObject* findCrossTab(int gridId) const;
    void addSubreportObject(RDSubreportObject&);
    void removeSubreportObject(RDSubreportObject&);
    void addHyperlinkObject(RDReportObject&);
    void removeHyperlinkObject(RDReportObject&);
    std::span<RDReportObject* const> getHyperlinkedObjects() const { return m_hyperlinkedObjects; }
    std::vector<RDGroupOptions*> getDetailChartGroups() const; // of charts and maps on detail records
    // Returns the type of a row or column group's values in the grid that contains the object which a formula formats.
    std::optional<RDValueType> findGridValueType(const KTObject* formulaOwner, std::u16string_view groupName) const;

    // --- For designers
    KTCode moveObject(RDReportObject&, RDSection&, TwipPoint, std::size_t index = atEnd);
    KTCode setFieldObjectFormat(RDFieldObject&, const RDFieldFormat&);
    RDTextObject* findHeadingByGuideline(RDFieldObject&) const;
    void renameFieldHeadings(const RDFieldDefinition&, const KTString& oldText, const KTString& newText);
    bool checkSubreportLinks() const; // all links are complete
    std::vector<RDPromptingVarLinkItem*> collectSubreportLinkItems() const; // those that pass a summary in use
    void changeFormulaTextIfDifferent(RDFormulaFieldDefinitionBase&, const KTString&, FLSyntax);
    RDAreaPair* getAreaPair(std::size_t index) const;
    RDSection* getSectionByKind(RDAreaPairKind, std::size_t sectionIndex, std::size_t groupIndex, RDAreaSide) const;
    void refreshSections();
    RDGuideline& addGuideline(Twips position, std::size_t index = atEnd);

private:
    struct StoredRecord;

    void applyDefaultOptions();
    void createParts(PagePair);
    RDOwnFormula& createOwnFormula(FLFormulaKind); // it isn't in use yet
    void completeOwnFormulas(); // creates the missing ones and uses all
    void announce(RDChange::Code, const RDChange& = {}); // notifies the host and marks the document modified
    void announceSetting(RDChange::Code); // the same, unless the structure is changing
    void destroyAreaPair(RDAreaPair&);
    void renumberGroups(const RDGroupAreaPair* leaving = nullptr);
    void moveGroup(std::size_t from, std::size_t to); // past the others, which keep their order and all numbers
    void tellSectionAdded(RDSection&);
    void tellSectionRemoved(RDSection&);
    void rebuildSectionList();
    void moveSectionContents(RDSection& target, RDSection& source);
    RDReportObject& insertAnyObject(std::unique_ptr<RDReportObject>, RDSection&, const TwipRect&, std::size_t index);
    KTCode storeRecordSelection(KTRecordArchive&);
    KTCode storeLists(KTRecordArchive&);
    KTResult<StoredRecord> makeStoredRecord();
    KTCode loadSurroundings(KTRecordArchive&, const StoredRecord&);
    KTCode loadFormulas(KTRecordArchive&, const StoredRecord&);
    KTCode loadAreaPairs(KTRecordArchive&, std::uint16_t count);
    KTCode loadLists(KTRecordArchive&, const StoredRecord&);
    void fixUpHyperlinks();

    RDReportDocument& m_document;
    bool m_isChangingStructure = true;
    bool m_isDestroying = false;
    bool m_performGroupingOnServer = false;
    bool m_suppressIfNoRecords = false;
    bool m_showAllHeadersOnDrillDown = false;
    // Only a main report has these two.
    std::unique_ptr<RDOLAPCubeManager> m_cubeManager;
    std::unique_ptr<FontManager> m_fontManager;

    KTObjectNameManager m_names;
    std::unique_ptr<RDDatabase> m_database;
    std::unique_ptr<PromptManager> m_promptManager;
    std::unique_ptr<RDFieldManager> m_fieldManager;
    std::vector<std::unique_ptr<RDOwnFormula>> m_ownFormulas;

    std::unique_ptr<RDHorizontalRulerDefinition> m_ruler;
    RDOwnedList<RDAreaPair> m_areaPairs;
    std::vector<RDSection*> m_sections;
    std::vector<RDSubreportObject*> m_subreportObjects;
    std::vector<RDReportObject*> m_hyperlinkedObjects;
};

// Returns the sections of these pairs in report order. The pairs are ordered page, report, groups, details.
std::vector<RDSection*> getSectionsInReportOrder(std::span<RDAreaPair* const>);
