#pragma once

#include "ktlib/automation/KTDualObject.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/report/RDChange.h"
#include "reportdef/report/RDColumnSource.h"

class DSDataSourceBase;
class DSObjectInstances;
class DSPromptingVarValue;
class KTArchive;
class KTFileBase;
class QECancellation;
class TLVDescriptor;
struct RDOldSavedData;
namespace plat {
struct IStorage;
}

// A report owns objects of the libraries above this one. These are the operations that it calls on them.

// The tables, links and connections of a report. The definition owns it, and destroys it after the fields.
class RDDatabase : public RDColumnSource {
public:
    virtual ~RDDatabase() = default;

    virtual void setReportFolder(const KTString& reportPath) = 0; // relative locations start from there
    virtual QECancellation* getQueryCancellation() const { return nullptr; } // stops queries for the report
    virtual bool usesDataLayer() = 0; // such a report counts as modified after opening
    // Checks whether saved data can be used with this database. A failure drops the saved data of a loaded report.
    virtual KTCode checkReportData() { return success; }
    virtual void prepareForSaving() { } // before saved data is completed

    // Storing: saveDatabaseInfo follows the definition's own record. endSave follows the whole "Contents" stream,
    // whether that succeeded or not.
    virtual KTCode saveDatabaseInfo(KTRecordArchive&, plat::IStorage&) = 0;
    virtual KTCode endSave() = 0;

    // Loading, in this order: at the end of the definition's records, then after the whole report is open.
    virtual KTCode bindParameterValueSets() = 0;
    virtual void endLoad() = 0;
    virtual void discardTableParameterFields() = 0;

    // The version that older database records were stamped with: major and minor in the two halves, and a letter.
    struct OlderVersion {
        std::uint32_t number = 5;
        std::uint8_t letter = 0;
    };
    virtual OlderVersion getConvertedDocumentValues() const { return {}; }
};

// The data sources, saved data and report parameters of one document. Operations concern this document alone unless
// they say otherwise. Stream operations use the document's current storage.
class RDDataSources {
public:
    virtual ~RDDataSources() = default;

    virtual bool hasDataSources() const = 0;
    virtual bool hasSavedData() const = 0;
    virtual void notifyReportChanged() = 0; // the definition was modified
    virtual void refresh() = 0;
    virtual void discardSavedData() = 0;
    virtual KTCode updateReportParameters() = 0; // the database's parameters changed
    virtual const DSPromptingVarValue* findCurrentValue(std::uint16_t parameterID) = 0; // null when it has none
    virtual RDObjectInstances* getObjectInstances() { return nullptr; }
    // These are called on the main report's manager. The first gives a subreport the values that hosts have put into
    // the parameters of the one that it replaces. The other releases what refers to a document, before it is destroyed.
    virtual void takeParameterValues(const RDReportDocument& former, RDReportDocument& replacement) = 0;
    virtual void forgetSubreport(RDReportDocument&) = 0;
    virtual void handsOffStorage() { }
    virtual void handsOnStorage() { }

    // --- Loading. Subreports are loaded before their main report.
    // Reads the data sources, the main report's "ReportParametersStream", and the grid records that follow in the
    // archive. Returns false when the data can't be used; an error fails the whole load.
    virtual KTResult<bool> loadSavedData(KTRecordArchive&, std::uint32_t streamID, std::uint16_t format) = 0;
    virtual KTCode finishLoading(bool hasSavedData) = 0; // also brings loaded data sources up to date
    // For a report of version 5 or 6: reads the list of data sources that is next in the archive and, unless the data
    // is unwanted, their streams and those of the report parameters. Returns whether there is data now. The formulas
    // must have been compiled.
    enum class Wanted : bool { no, yes };
    virtual KTResult<bool> loadV60DataSources(KTArchive&, std::uint16_t /*schema*/, Wanted) { return false; }
    // For a report from before version 5, when it is completely converted. Returns false if the data doesn't fit it.
    virtual bool adoptOldSavedData(RDOldSavedData&) { return false; }

    // --- Saving, in the order of the calls. The first two are called on the main report's manager and cover its
    // subreports.
    virtual KTResult<bool> isSavedDataOutdated() = 0; // fails if the data can't be kept in this save
    // Checks for missing records or, with Generate::yes, reads them. Returns whether the data is complete; complete
    // data has been cleaned up for saving.
    enum class Generate : bool { no, yes };
    virtual KTResult<bool> completeSavedData(Generate) = 0;
    // For a report that can't run now: keeps the records, without what was computed from them. Returns false if they
    // aren't all there.
    virtual bool keepRecordsAlone() = 0;
    // The counterpart of loadSavedData. The document's `remember` is false while a copy is written.
    virtual KTCode storeSavedData(KTRecordArchive&, std::uint32_t streamID) = 0;
    virtual KTCode storeWithoutSavedData() = 0;
    virtual void fileNameChanged() = 0; // after a normal save of a report that shows its file name
};

// The page-formatting information of one document: a PFInfo for each data source and context.
class RDPageInfos {
public:
    virtual ~RDPageInfos() = default;

    virtual void discard() = 0;
    // The design of the report or of one of its subreports changed outside a run. Objects may have been destroyed.
    virtual void designChanged() = 0;
    // Pages are formatted again from the first one. With `all`, the remembered starts of later pages are dropped too.
    enum class Reset : bool { currentPage, all };
    virtual void reset(Reset) = 0;
    virtual void makePreviewPicture() = 0;
    // Saved data includes that of the subreports, some of which are reached only by formatting all pages.
    virtual bool areAllPagesKnown(const DSDataSourceBase&) const = 0;
    virtual KTCode formatAllPages(DSDataSourceBase&) = 0;
};

// The host's Report object of a document.
class RDDocumentProxy {
public:
    // It implements IReport, and its getDocument() returns null once the document is destroyed.
    virtual Ref<KTDualObject> getReportObject() = 0;
    // Returns the Report object of one of its subreports, which is created on the first request.
    virtual Ref<KTDualObject> getSubreportObject(RDReportDocument&) = 0;

    // The main report's proxy is also notified of its subreports' changes, before theirs.
    virtual void documentChanged(RDReportDocument& sender, RDChange::Code, const RDChange&) = 0;
    // Returns whether the Report object has a member of that name other than the object with the id.
    virtual bool isMemberName(const KTString& name, std::int32_t id) = 0;
    // These are called on the main report's proxy, also for the sections and objects of subreports.
    virtual void sectionAdded(RDSection&) = 0;
    virtual void sectionRemoved(RDSection&) = 0; // before it is destroyed
    virtual void subreportWillBeReplaced(RDSubreportObject&) = 0;
    virtual void subreportWasReplaced(RDSubreportObject&) = 0;
    // The document is about to be destroyed, and has already forgotten this proxy. Subreports end this way.
    virtual void documentDestroyed() = 0;

    // --- Events for the host
    virtual bool fireNoData() = 0; // returns whether a handler cancelled the job
    virtual void fireBeforeFormatPage(std::int32_t pageNumber, DSDataContext*) = 0;
    virtual void fireAfterFormatPage(std::int32_t pageNumber, DSDataContext*) = 0;
    virtual bool hasEventListeners() const = 0;

protected:
    ~RDDocumentProxy() = default;
};

// Creates the objects above. The module sets these once, before the first document exists. Without a function a
// document has no such object, which is enough for working with its definition.
struct RDUpperLayers {
    KTResult<std::unique_ptr<RDDatabase>> (*createDatabase)(RDReportDefinition&) = nullptr;
    // The definition has no field manager yet.
    KTResult<std::unique_ptr<RDDatabase>> (*loadDatabase)(
        RDReportDefinition&, KTRecordArchive&, plat::IStorage&) = nullptr;
    // Converts the tagged records of an older report, and sets the definition's options from them.
    KTResult<std::unique_ptr<RDDatabase>> (*convertDatabase)(RDReportDefinition&, TLVDescriptor&) = nullptr;
    // These read the stream "Contents" of a report of version 5, and a whole file from before that.
    KTCode (*loadVersion5)(RDReportDocument&, KTFileBase& contents, bool discardSavedData) = nullptr;
    KTCode (*convertOldReportFile)(RDReportDocument&, const KTString& path, bool discardSavedData) = nullptr;
    std::unique_ptr<RDDataSources> (*createDataSources)(RDReportDocument&) = nullptr;
    std::unique_ptr<RDPageInfos> (*createPageInfos)(RDReportDocument&) = nullptr;
    std::unique_ptr<DSObjectInstances> (*createObjectInstances)(RDReportDocument&) = nullptr; // of charts and maps
    bool (*isThreadSafe)() = nullptr; // the module's mode, for user-function libraries
};
void setUpperLayers(const RDUpperLayers&);
const RDUpperLayers& getUpperLayers();
