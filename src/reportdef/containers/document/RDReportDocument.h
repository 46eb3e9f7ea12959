#pragma once

#include "ktlib/documents/KTDoc.h"
#include "ktlib/files/KTFileBase.h"
#include "ktlib/objects/KTRef.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/containers/RDAttachments.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDDocumentSaveHistory.h"
#include "reportdef/containers/document/RDSubreportSourceRef.h"

class FLFormulaVariableValueSet;

struct RDFileVersion {
    std::uint16_t major = 11;
    std::uint16_t minor = 0;
    std::uint8_t letter = 0;
    auto operator<=>(const RDFileVersion&) const = default;
};

// A report file in memory: the definition, the subreports, and the state that belongs to the report as a whole. Each
// subreport is a child document, and subreports don't nest. One thread at a time uses a report.
//
//   auto document = std::make_unique<RDReportDocument>();
//   TRY(document->open(path, KTOpenMode::readOnly)); // or initNew()
class RDReportDocument final : public KTDoc {
public:
    RDReportDocument(); // it has no definition until it is opened or initialised
    RDReportDocument(RDReportDocument& parent, std::uint32_t childID); // only for createChild
    ~RDReportDocument() override;

    static RDReportDocument& of(KTDoc& document) { return static_cast<RDReportDocument&>(document); }
    static RDReportDocument* of(KTDoc* document) { return static_cast<RDReportDocument*>(document); }

    // --- Parts
    bool hasDefinition() const { return m_definition != nullptr; }
    RDReportDefinition& getDefinition() const { return *m_definition; }
    RDReportFormulaInterface& getFormulaInterface() const { return *m_formulaInterface; }
    RDDataSources* getDataSources() const { return m_dataSources.get(); } // null without that library
    RDPageInfos* getPageInfos() const { return m_pageInfos.get(); } // likewise
    RDDocumentProxy* getProxy() const { return m_proxy; } // null while no host holds the report
    void setProxy(RDDocumentProxy* proxy) { m_proxy = proxy; }
    RDAttachments attachments; // destroyed after everything else
    // Of a main report. Formulas and transfers look at it, also before there is a data source that could be cancelled.
    std::atomic<bool> isJobCancelled = false;

    // --- Creating and opening. After a failure the document is good only for being destroyed or opened again.
    KTCode initNew(); // an empty report
    KTCode initNew(std::unique_ptr<RDDatabase>);
    enum class OpenMethod : bool { inPlace, temporaryCopy };
    KTCode open(const KTString& path, KTOpenMode, OpenMethod = OpenMethod::inPlace);
    KTCode openFromStorage(plat::Ref<plat::IStorage>);
    std::chrono::nanoseconds getLoadTime() const { return m_loadTime; } // of the last open
    bool onNewDocument() override { return initNew().succeeded(); }
    void DeleteContents() override;
    void OnCloseDocument() override;

    // --- For the readers of older files
    KTCode beginConversion(); // creates a definition, which is empty until its initConverted
    void takeConvertedIdentity(const KTString& subreportName, std::int32_t nextMemberID);
    KTCode finishLoading(); // the last step of every load

    // --- Saving. The file is written beside the target and renamed, so a failure leaves an existing file unchanged.
    KTCode saveCopyAs(const KTString& path); // of a main report
    KTCode saveForExport(const KTString& temporary); // with its data; the file's content can then go anywhere
    // Reads what is missing in the data that hasSavedData promises, and fails if it can't be had. The two operations
    // above call it; call it yourself before saveInto(). Fails with userCancelled.
    KTCode completeSavedData();
    KTCode saveInto(plat::Ref<plat::IStorage>); // of a host, which can put it anywhere; `remember` as in SaveToStorage
    bool savedDataChecked = false; // set it to keep the next save from completing the data
    bool isSavingData() const { return getMainReport().m_isSavingData; } // missing data is being generated
    RDFileVersion getVersion() const { return m_version; }
    void setVersion(RDFileVersion version) { m_version = version; }
    const RDDocumentSaveHistory& getSaveHistory() const { return m_saveHistory; }

    // --- Subreports
    bool isSubreport() const { return getParent() != nullptr; }
    RDReportDocument& getMainReport() const; // a main report returns itself
    std::vector<RDReportDocument*> getSubreports() const;
    std::vector<RDReportDocument*> getAllDocuments(); // this one, then its subreports
    const KTString& getSubreportName() const { return m_subreportName; }
    void setSubreportName(const KTString& name) { m_subreportName = name; }
    RDReportDocument* findChildByName(const KTString&) const;
    bool isSubreportNameTaken(const KTString&, const RDReportDocument* except) const;
    // These create the document for a new RDSubreportObject, which takes its getChildID(). An imported report loses its
    // page areas, and is named after its file. One with subreports of its own is refused.
    KTResult<RDReportDocument*> createSubreport(const KTString& name);
    KTResult<RDReportDocument*> importSubreport(const KTString& path);
    KTCode refuseNestedSubreports() const; // while a subreport is loaded that has some itself
    // Returns whether the subreport was replaced.
    KTResult<bool> reimportSubreport(RDSubreportObject&, RDSubreportSourceRef::Forced);
    void removeOrphanChildren(); // those that no subreport object shows
    KTCode removeChild(KTDoc&) override;
    RDSubreportSourceRef subreportSource;

    // --- Changes
    void notify(RDChange::Code, const RDChange& = {}); // reaches the host, unless the report is closing
    void SetModifiedFlag(bool modified = true, Children = Children::excluded) override;
    void notifyReportChanged(); // notifies the data sources that the definition has changed
    void discardSavedData();
    bool isClosing() const { return m_isClosing || getMainReport().m_isClosing; }
    KTCode getLastError() const { return m_lastError; }
    void setLastError(KTCode code) { m_lastError = code; }
    bool recordError(KTCode, bool& handled) override; // also shows it, unless the user cancelled

    // --- Runs. While a job runs, hosts may change the report only inside format events.
    bool isRunning() const { return m_isRunning; }
    bool isIdle() const { return !m_isRunning; }
    bool hasFormatListeners(); // a host's handlers may change the sections of this document or of its subreports
    bool hasListeners(); // for any event of a run
    void beginRun(); // also of the subreports
    void endRun();
    void discardPFInfos(Children); // also unsets the print date and time, unless they are fixed
    void resetPrintDateTime(); // unless they are fixed
    FLFormulaVariableValueSet* getFormulaVariableValueSet() const;
    void setFormulaVariableValueSet(KTRef<FLFormulaVariableValueSet>);
    // While one exists, the host's handlers of format events get the values of this context's record. That of the main
    // report stays set while a subreport is formatted.
    class DataContextScope {
    public:
        DataContextScope(RDReportDocument& document, DSDataContext* context)
            : m_document(document)
            , m_outer(std::exchange(document.m_currentDataContext, context))
        {
        }
        DataContextScope(const DataContextScope&) = delete;
        ~DataContextScope() { m_document.m_currentDataContext = m_outer; }

    private:
        RDReportDocument& m_document;
        DSDataContext* m_outer;
    };
    DSDataContext* getCurrentDataContext() const { return m_currentDataContext; } // null outside format events
    bool changedWhileFormatting = false; // a format event has changed the report

    FLSyntax formulaSyntax = FLSyntax::vortane; // of the formula texts that the host sets
    FLSyntax lastGetFormulaSyntax = FLSyntax::vortane; // of the formula text that the host read last

    // State that the main report keeps for all its documents. It isn't stored.
    struct Shared {
        bool areFormatEventsDisabled = false;
        bool generatesDataForHiddenObjects = false; // only hosts set and read it
        bool keepsParametersOpen = false; // parameter values are not compiled into formulas
        std::int32_t firstPageNumber = 1;
        std::shared_ptr<const RDBusinessCalendar> businessCalendar;
    };
    Shared& getShared() const { return getMainReport().m_shared; }

    // --- Print date and time of the whole report. They are noDate and noTime while they are not set.
    enum class Fixed : bool { no, yes }; // by the user
    KTDate getPrintDate() const { return getMainReport().m_printDate; }
    KTTime getPrintTime() const { return getMainReport().m_printTime; }
    void setPrintDate(KTDate, Fixed = Fixed::no);
    void setPrintTime(KTTime, Fixed = Fixed::no);
    bool isPrintDateTimeFixed() const { return getMainReport().m_isPrintDateTimeFixed; }
    const KTString& getTimeZoneText() const { return getMainReport().m_timeZoneText; }
    void setTimeZoneText(const KTString& text) { getMainReport().m_timeZoneText = text; }
    const KTString& getDataLocaleText(); // the current locale's when none is set

    // --- Saved data. The two options apply to the whole report.
    bool getSaveDataWithReport() const { return getMainReport().m_savesData; }
    bool getSaveSummariesWithReport() const { return getMainReport().m_savesSummaries; }
    void setSaveDataWithReport(bool);
    void setSaveSummariesWithReport(bool); // stays off while data isn't saved
    bool hasSavedData(Children = Children::excluded) const; // with children: each of them has some
    bool hasCurrentData(); // the next run would use the data; what no longer fits the design is dropped
    bool storesPictures() const; // the file that is being written gets the pictures that show data
    void dropPictures(); // those that show data: the samples of picture columns, and the preview of page 1
    void setSavePreviewPicture(bool);

    // --- Small texts that export formats keep in a main report. A tag has at most 7 characters.
    const std::string* getDataItem(std::string_view tag, std::uint32_t number) const;
    KTCode setDataItem(std::string_view tag, std::uint32_t number, std::string_view text); // an empty text removes it

    static constexpr std::int32_t firstMemberID = 16384; // lower ids are those of the Report object's own members
    // Returns the dispatch id of an area, section or object, and assigns the next free one if it has none.
    std::int32_t assignMemberID(RDNamedObjectWithProxy&);
    // For the Report object's run-time type: the ids of its library and its interface, and a count of its changes.
    std::array<plat::Guid, 2>& getTypeIdentifiers() { return m_identifiers; }
    std::uint32_t& getShapeCookie() { return m_identifierValue; }
    void prepareXmlTagsForExport(); // also of the subreports

    // --- KTDoc
    KTCode loadContents(bool discardSavedData) override;
    KTCode storeContents(std::uint32_t options) override;
    void SetTitle(const KTString&) override; // the title of the summary information takes precedence
    void SetPathName(const KTString& path, bool addToRecent = false) override;
    void handsOffStorage() override;
    void handsOnStorage() override;

    static constexpr std::uint16_t savedDataFormat = 0x1001; // the one that is written

    // --- For designers
    void refresh();
    KTCode saveAs(const KTString& path); // the document then lives in that file
    // Streams that the engine doesn't interpret, but carries from file to file.
    KTCode addPassThroughStream(const KTString& name, KTFileBase& content);
    std::unique_ptr<KTOleStreamFile> openPassThroughStream(const KTString& name); // null when there is none

private:
    struct StoredRecord;
    struct DataItemList;
    struct DataItem {
        std::string tag;
        std::uint32_t number = 0;
        std::string text;

        KTCode store(KTRecordArchive&) const;
        KTCode load(KTRecordArchive&);
    };
    struct PassThroughStream {
        std::uint32_t number = 0;
        KTString name;

        KTCode store(KTRecordArchive&) const;
        KTCode load(KTRecordArchive&);
    };

    std::unique_ptr<KTDoc> makeChild(std::uint32_t id) override;
    void createDefinition(); // an empty one, and the objects that work with it
    void destroyContents();

    KTCode openStorage(const KTString& path, KTOpenMode, OpenMethod);
    KTCode convertOldFile(const KTString& path);
    KTCode readOrForget(const std::function<KTCode()>& read); // a failure leaves the document empty
    KTCode readStorage(plat::Ref<plat::IStorage>);
    void finishOpening();
    KTCode initializeFormulas(KTRecordArchive* storedVariables);
    void releaseRunData();
    KTCode loadRecords(KTRecordArchive&, bool discardSavedData);
    void takeStoredRecord(const StoredRecord&);
    KTCode loadTrailingRecords(KTRecordArchive&);
    KTCode loadSavedData(KTRecordArchive&, const StoredRecord&, bool isUsable);
    void makeSubreportNameUnique(const KTString&);
    KTString chooseImportName(RDReportDocument& child, const KTString& path) const;
    void checkMemberIDs();

    // `place` is the path at which the file will be opened. Where it is empty, names of files are stored as whole
    // paths.
    KTCode saveToFile(const KTString& path, const KTString& place);
    KTCode storeFor(const KTString& place, const std::function<KTCode()>& store);
    KTResult<bool> isSavedDataOutdated();
    KTResult<bool> completeData(bool mayRead);
    KTResult<bool> ensureCompleteData(bool isPromised, bool isOutdated);
    void tellReportFolder(const KTString& path); // to the databases of all documents
    KTCode storeContentsStream();
    KTCode storeRecords(KTRecordArchive&);
    KTResult<StoredRecord> makeStoredRecord();
    KTCode storeChildrenAndData(KTRecordArchive&, std::uint32_t savedDataStream);
    KTCode storePassThroughStreams(std::vector<PassThroughStream>& written);
    KTCode storeTrailingRecords(KTRecordArchive&);
    KTCode storeDataItems();
    KTCode loadDataItems();
    bool storesSavedData() const;

    KTResult<RDReportDocument*> openChild(const KTString& path);
    KTCode becomeSubreport(); // after it was opened from its own file
    KTCode replaceSubreport(RDSubreportObject&, RDReportDocument& replacement);
    void reimportSubreports();

    std::unique_ptr<RDReportFormulaInterface> m_formulaInterface;
    std::unique_ptr<RDReportDefinition> m_definition;
    std::unique_ptr<RDDataSources> m_dataSources;
    std::unique_ptr<RDPageInfos> m_pageInfos;
    RDDocumentProxy* m_proxy = nullptr;
    KTRef<FLFormulaVariableValueSet> m_formulaVariableValues;
    Shared m_shared;

    KTString m_subreportName;
    RDFileVersion m_version;
    KTDate m_printDate = noDate;
    KTTime m_printTime = noTime;
    DSDataContext* m_currentDataContext = nullptr;
    bool m_isPrintDateTimeFixed = false;
    KTString m_timeZoneText;
    KTString m_dataLocaleText;
    bool m_savesData = false;
    bool m_savesSummaries = false;
    bool m_omitsData = false; // from the save in progress, although the option is on
    std::int32_t m_nextMemberID = firstMemberID;
    std::vector<PassThroughStream> m_passThroughStreams;
    std::vector<DataItem> m_dataItems;
    RDDocumentSaveHistory m_saveHistory;
    std::array<plat::Guid, 2> m_identifiers {};
    std::uint32_t m_identifierValue = 0;
    // These are only loaded and stored again.
    std::int32_t m_record362Value = 0;

    std::chrono::nanoseconds m_loadTime {};
    KTCode m_lastError;
    bool m_isClosing = false;
    bool m_isRunning = false;
    bool m_isSavingData = false;
};
