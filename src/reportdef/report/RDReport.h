#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

#include <memory>
#include <span>
#include <vector>

class FLAlert;
class FLReportInterface;
class KTObjectNameManager;
class KTRecordArchive;
class RDBusinessCalendar;

// What a change notification is about. The document makes the change data for its listeners from it, so it is valid
// during the call only.
struct RDChange {
    enum Code : std::uint16_t {
        objectBounds = 1003,
        objectChanged = 1004, // in place
        formulaText = 1012,
        parametersAdded = 1015, // those of the database
        parameterRemoved = 1016,
        layout = 1019, // guidelines, or all objects arranged anew
        conditionalFormats = 1020, // of a field object
        summaryChanged = 1027,
        subreportRemoved = 1042,
        fieldUsed = 1067,
        fieldUnused = 1068,
    };

    RDFieldDefinition* field = nullptr;
    RDReportObject* object = nullptr;
    TwipRect oldBounds; // with the border
    bool wasSizeVariable = false;
    KTDoc* subreport = nullptr;
    KTString oldText;
};

// A field or a table that takes another name. Texts and items of the definition that name it follow.
struct RDRenaming {
    enum class What : std::uint8_t {
        table,
        column, // by its own name, or by the one that people see
        columnInFormulas, // by the name of its table, "." and its own
        formula,
        parameter,
        runningTotal,
        sqlExpression,
    };

    What what;
    KTString oldName; // without the character of its kind
    KTString newName;
};

// The moment that formulas see as the current one.
struct RDPrintMoment {
    static constexpr std::uint32_t notSet = UINT32_MAX; // the clock decides

    std::uint32_t date = notSet;
    std::uint32_t time = notSet;
};

// The report definition and its document, as far as fields, formats and objects need them. Everything lives in one and
// reaches its surroundings through it. A subreport has one of its own.
class RDReport {
public:
    // That of the document behind the archive, to which the fields in its records belong; null when it holds no report.
    static RDReport* of(const KTRecordArchive&);

    // --- Surroundings
    virtual KTDoc* getDocument() const = 0; // null for a definition that belongs to none
    virtual RDReport* getMainReport() = 0; // itself, when it is no subreport
    virtual KTString getSubreportName() const = 0; // under which the main report knows it; empty for a main report
    virtual RDFieldManager& getFieldManager() = 0;
    virtual FLReportInterface& getFormulaInterface() = 0;
    virtual RDColumnSource* getColumnSource() = 0; // null without a database
    virtual FontManager& getFontManager() = 0; // of the main report
    virtual KTObjectNameManager& getNameManager() = 0;
    virtual PromptManager* getPromptManager() = 0; // null when none could be made
    virtual RDObjectInstances* getObjectInstances() = 0; // null while no data was read
    virtual RDPrintMoment getPrintMoment() const = 0; // asked of the main report
    virtual const RDBusinessCalendar* getBusinessCalendar() const = 0; // of the main report; null when it has none

    // --- State
    virtual bool isChangingStructure() const = 0; // built or loaded: nothing is compiled meanwhile
    virtual bool isClosing() const = 0;
    virtual bool isCaseSensitive() const = 0; // when formulas compare texts
    virtual std::uint16_t getFileVersion() const = 0; // 0x0800 for 8.0; the highest number for a new report
    // Of fonts in texts that are loaded. Less for files from before 8.0 when the user's settings ask for it.
    virtual std::int32_t getFontSizePercent() const = 0;
    // Whether the host's report object knows a member of that name that isn't the object with the id.
    virtual bool isMemberName(const KTString& name, std::int32_t id) const = 0;

    // --- Structure
    virtual std::span<RDAreaPair* const> getAreaPairs() const = 0; // page, report, groups from the outermost, details
    virtual std::span<RDSection* const> getSections() const = 0; // in report order
    virtual RDHorizontalRulerDefinition& getRuler() = 0; // of the vertical guidelines; made on first use
    virtual std::span<RDCrossTab* const> getCrossTabs() const = 0;
    virtual std::span<RDOlapGrid* const> getOlapGrids() const = 0;
    virtual std::span<RDSortField* const> getGroupSortFields() const = 0;
    virtual std::vector<RDGroupOptions*> getDetailChartGroups() const = 0; // of charts and maps on detail records
    virtual std::span<FLAlert* const> getAlerts() const = 0;
    // In which the object stands that a formula formats; null when it stands in none.
    virtual RDCrossTab* getCrossTabOf(const void* formulaOwner) const = 0;
    // The report's own selection and search formulas; null for other kinds.
    virtual RDFormulaFieldDefinition* getOwnFormula(FLFormulaKind) const = 0;

    RDAreaPair* getPageAreaPair() const; // null when there is none, as the next ones
    RDAreaPair* getReportAreaPair() const;
    RDAreaPair* getDetailAreaPair() const;
    RDAreaPair* getGroupAreaPair(std::size_t index) const; // from 0, the outermost
    RDAreaPair* getAreaPairByLevel(std::size_t level) const; // 0 the report, then the groups, then the details
    RDGroupOptions* getGroupOptions(std::size_t index) const; // of a group
    std::size_t getNGroups() const;
    RDCrossTab* findCrossTab(int gridId) const; // null when there is none

    // --- Changes
    virtual void sendChangeHint(RDChange::Code, const RDChange& = {}) = 0; // delivered before it returns
    virtual bool setHintsOff(bool) = 0; // nobody hears anything meanwhile; answers what held before
    virtual void setModified() = 0;
    virtual void reportError(KTCode) = 0; // of operations that can't answer one; kept as the document's last error
    virtual KTCode setObjectBounds(RDReportObject&, const TwipRect&) = 0; // tells the listeners, too
    // Takes the object out of its section and destroys it. Whoever calls this may be part of it.
    virtual void deleteReportObject(RDReportObject&) = 0;
    virtual KTCode renameInItems(const RDRenaming&) = 0; // sort fields, groups and the like
    virtual void dropDatabaseField(RDFieldDefinition&) = 0; // by the same items
    // After the parameters of the database have changed. Does nothing while no data was read.
    virtual KTCode updateReportParameters() = 0;

    // --- Objects that the report keeps lists of. Adding twice and removing what isn't there do nothing.
    virtual void addSubreportObject(RDSubreportObject&) = 0;
    virtual void removeSubreportObject(RDSubreportObject&) = 0;
    virtual void addHyperlinkObject(RDReportObject&) = 0;
    virtual void removeHyperlinkObject(RDReportObject&) = 0;

    // --- XML tags
    virtual bool usesUniqueTagNames() const = 0; // else objects of a kind share theirs
    virtual KTString makeUniqueTagName(const KTString& name, bool isFieldName) = 0;
    virtual void registerTag(const RDXmlTag&) = 0;

protected:
    ~RDReport() = default;
};

// A document that holds a report. RDReport::of asks for it.
class RDReportHolder {
public:
    virtual RDReport& getReport() = 0;

protected:
    ~RDReportHolder() = default;
};
