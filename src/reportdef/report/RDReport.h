#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/Forward.h"
#include "reportdef/Forward.h"
#include "reportdef/report/RDChange.h"
#include "values/RDValueType.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

class FLAlert;
class FLReportInterface;
class KTObjectNameManager;
class KTRecordArchive;
class RDBusinessCalendar;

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

// The report definition and its document, as far as fields, formats and objects need them. Each of them belongs to one
// report and reaches its surroundings through it. A subreport is a report of its own.
class RDReport {
public:
    // Returns the report of the archive's document, or null when that document holds no report.
    static RDReport* of(const KTRecordArchive&);

    // --- Surroundings
    virtual KTDoc* getDocument() const = 0; // null for a definition that belongs to none
    virtual RDReport* getMainReport() = 0; // a main report returns itself
    virtual KTString getSubreportName() const = 0; // empty for a main report
    virtual RDFieldManager& getFieldManager() = 0;
    virtual FLReportInterface& getFormulaInterface() = 0;
    virtual RDColumnSource* getColumnSource() = 0; // null without a database
    virtual FontManager& getFontManager() = 0; // shared with the main report
    virtual KTObjectNameManager& getNameManager() = 0;
    virtual PromptManager* getPromptManager() = 0; // null when it couldn't be created
    virtual RDObjectInstances* getObjectInstances() = 0; // null until data has been read
    virtual RDPrintMoment getPrintMoment() const = 0; // call it on the main report
    virtual const RDBusinessCalendar* getBusinessCalendar() const = 0; // of the main report; null when it has none

    // --- State
    virtual bool isChangingStructure() const = 0; // true while it is built or loaded; no formula is compiled then
    virtual bool isClosing() const = 0;
    virtual bool isCancelled() const = 0; // the job that runs it
    virtual bool keepsParametersOpen() const = 0; // the values of parameters are not compiled into formulas
    virtual bool isCaseSensitive() const = 0; // when formulas compare texts
    virtual std::uint16_t getFileVersion() const = 0; // 0x0800 for 8.0; the highest number for a new report
    // Returns the scale for the fonts of loaded texts. It is below 100 for files older than 8.0 if a setting asks for
    // that.
    virtual std::int32_t getFontSizePercent() const = 0;
    // Returns whether the host's Report object has a member of that name other than the object with the id.
    virtual bool isMemberName(const KTString& name, std::int32_t id) const = 0;

    virtual bool storesPictures() const = 0; // the file that is being written gets the pictures of the last run

    // --- Structure
    virtual std::span<RDAreaPair* const> getAreaPairs() const = 0; // page, report, groups from the outermost, details
    virtual std::span<RDSection* const> getSections() const = 0; // in report order
    virtual RDHorizontalRulerDefinition& getRuler() = 0; // holds the vertical guidelines; created on first use
    virtual std::span<RDCrossTab* const> getCrossTabs() const = 0;
    virtual std::span<RDOlapGrid* const> getOlapGrids() const = 0;
    virtual RDOLAPCubeManager& getCubeManager() = 0;
    virtual std::span<RDSortField* const> getGroupSortFields() const = 0;
    virtual std::vector<RDGroupOptions*> getDetailChartGroups() const = 0; // of charts and maps on detail records
    virtual std::span<FLAlert* const> getAlerts() const = 0;
    // Returns the type of a row or column group's values in the grid that contains the object which a formula formats.
    virtual std::optional<RDValueType> findGridValueType(
        const KTObject* formulaOwner, std::u16string_view groupName) const = 0;
    // Returns one of the report's selection and search formulas, or null for other kinds.
    virtual RDFormulaFieldDefinition* getOwnFormula(FLFormulaKind) const = 0;

    RDAreaPair* getPageAreaPair() const; // these return null when there is no such pair
    RDAreaPair* getReportAreaPair() const;
    RDAreaPair* getDetailAreaPair() const;
    RDAreaPair* getGroupAreaPair(std::size_t index) const; // from 0, the outermost
    RDAreaPair* getAreaPairOfLevel(std::size_t level) const; // 0 the report, then the groups, then the details
    RDGroupOptions* getGroupOptions(std::size_t index) const; // of a group
    std::size_t getNGroups() const;
    RDCrossTab* findCrossTab(int gridId) const; // null when there is none

    // --- Changes
    virtual void sendChangeHint(RDChange::Code, const RDChange& = {}) = 0; // delivered before it returns
    virtual bool setHintsOff(bool) = 0; // suppresses notifications; returns the previous setting
    virtual void setModified() = 0;
    virtual void reportError(KTCode) = 0; // sets the document's last error, for callers that can't return a code
    virtual KTCode setObjectBounds(RDReportObject&, const TwipRect&) = 0; // also notifies the listeners
    // Takes the object out of its section and destroys it. The caller may be the object itself or a part of it.
    virtual void deleteObject(RDReportObject&) = 0;
    virtual KTCode renameInItems(const RDRenaming&) = 0; // updates sort fields, groups and similar items
    // Is called after the database's parameters have changed. It does nothing until data has been read.
    virtual KTCode updateReportParameters() = 0;

    // --- Objects that the report keeps lists of. Adding twice or removing an absent object does nothing.
    virtual void addSubreportObject(RDSubreportObject&) = 0;
    virtual void removeSubreportObject(RDSubreportObject&) = 0;
    virtual void addHyperlinkObject(RDReportObject&) = 0;
    virtual void removeHyperlinkObject(RDReportObject&) = 0;

    // --- XML tags
    virtual bool usesUniqueTagNames() const = 0; // otherwise objects of one kind share a tag name
    virtual KTString makeUniqueTagName(const KTString& name, bool isFieldName) = 0;
    virtual void registerTag(const RDXmlTag&) = 0;

protected:
    ~RDReport() = default;
};

// A document that holds a report. RDReport::of looks for this interface.
class RDReportHolder {
public:
    virtual RDReport& getReport() = 0;

protected:
    ~RDReportHolder() = default;
};
