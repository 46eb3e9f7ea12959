#pragma once

#include "automation/base/VCOMFront.h"
#include "data/tables/DBFieldMapping.h"
#include "interfaces/Enumerations.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/drawing/PageMargins.h"
#include "lumo/CMModule.h"
#include "lumo/RDReportMembers.h"
#include "platform/com/Connections.h"
#include "platform/printing/DeviceMode.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/document/RDReportOptions.h"

class CMApplication;
class DBDatabaseDefinition;
class Printer;
class RDExportSettings;

// The host's Report object, for a main report or a subreport. Create it with the functions in RDEmbeddableReport.h.
//
// The object of a main report owns the document and the objects of its subreports. They all share its reference count,
// so a host that holds any of them keeps the whole report alive.
class RDReportDocumentProxy : public KTDualObject, public RDDocumentProxy, public DBFieldMappingListener {
public:
    explicit RDReportDocumentProxy(CMApplication*); // for a main report; it is null when a container created the object
    RDReportDocumentProxy(RDReportDocumentProxy& main, RDReportDocument& subreport);
    ~RDReportDocumentProxy() override;

    KTDoc* getDocument() const override; // null after a subreport was removed
    RDReportDocument& getReportDocument() const { return *m_document; }
    KTCode check(VCOMGuard) const;

    std::uint32_t externalAddRef() override;
    std::uint32_t externalRelease() override;

    // --- Late binding of section and object names

    bool findNamedMember(std::u16string_view name, std::int32_t& id) noexcept;
    std::optional<HResult> invokeNamedMember(std::int32_t id, Variant* result); // nothing for the interface's own ids

    // --- Related objects

    KTResult<Ref<CMApplication>> getApplication() const;
    Ref<RDReportDocumentProxy> getParent() const { return m_main; }
    KTResult<Ref<KTDualObject>> openSubreport(std::u16string_view name);
    DBDatabaseDefinition* getDatabase() const;
    Ref<KTDualObject> getAreas() const;
    Ref<KTDualObject> getSections() const;
    Ref<KTDualObject> getReportAlerts() const;
    Ref<KTDualObject> getFormulaFields() const;
    Ref<KTDualObject> getParameterFields() const;
    Ref<KTDualObject> getGroupNameFields() const;
    Ref<KTDualObject> getSummaryFields() const;
    Ref<KTDualObject> getRunningTotalFields() const;
    Ref<KTDualObject> getSQLExpressionFields() const;
    Ref<KTDualObject> getRecordSortFields() const;
    Ref<KTDualObject> getGroupSortFields() const;
    Ref<KTDualObject> getExportOptions() const;
    Ref<KTDualObject> getPrintingStatus() const;
    Ref<KTDualObject> getPageEngine() const;

    // --- Properties (RDReportDocumentProxyProperties.cpp)

    // A switch among the report's options. Without a change code, changing it discards the saved data.
    struct OptionRow {
        bool RDReportOptions::*option;
        std::optional<RDChange::Code> change;
    };
    static const OptionRow useIndexForSpeed, convertNullFieldToDefault, verifyOnEveryPrint, enableAsyncQuery,
        enablePerformQueriesAsynchronously, enableSelectDistinctRecords;
    bool getRow(const OptionRow&) const;
    void setRow(const OptionRow&, const VCOMValue&);

    // A text of the main report's summary information.
    struct SummaryRow {
        KTString (KTSummInfo::*get)() const;
        bool (KTSummInfo::*set)(const KTString&);
    };
    static const SummaryRow reportTitle, reportSubject, reportAuthor, reportComments, reportTemplate, keywordsInReport,
        applicationName;
    KTString getRow(const SummaryRow&) const;
    KTCode setRow(const SummaryRow&, const VCOMValue&);

    VXReportKind getKind() const;
    plat::VariantDate getPrintDate() const;
    KTCode setPrintDate(plat::VariantDate);
    bool getTranslateDosStrings() const { return false; }
    void setTranslateDosStrings(bool);
    bool getTranslateDosMemos() const { return false; }
    void setTranslateDosMemos(bool translates) { setTranslateDosStrings(translates); }
    VXConvertDateTimeType getConvertDateTimeType() const;
    KTCode setConvertDateTimeType(VXConvertDateTimeType);
    bool getCaseInsensitiveSQLData() const;
    void setCaseInsensitiveSQLData(bool);
    bool getMorePrintEngineErrorMessages() const;
    void setMorePrintEngineErrorMessages(bool);
    bool getPerformGroupingOnServer() const;
    KTCode setPerformGroupingOnServer(bool);
    KTResult<bool> getCanPerformGroupingOnServer() const;
    VXReportFormatStyle getReportFormatStyle() const;
    KTCode setReportFormatStyle(VXReportFormatStyle);
    bool getEnableGeneratingDataForHiddenObject() const;
    void setEnableGeneratingDataForHiddenObject(bool);
    bool getSavePreviewPicture() const;
    void setSavePreviewPicture(bool);
    VXFieldMappingType getFieldMappingType() const;
    void setFieldMappingType(VXFieldMappingType);
    KTResult<VXFormulaSyntax> getFormulaSyntax() const;
    KTCode setFormulaSyntax(VXFormulaSyntax);
    KTResult<VXFormulaSyntax> getLastGetFormulaSyntax() const;

    // --- Printer and page (RDReportDocumentProxyPrinter.cpp)

    // A value of the printer's settings. Without a highest value any is accepted.
    struct PrinterRow {
        std::int16_t plat::DeviceMode::*value;
        std::uint32_t field;
        std::optional<std::int32_t> highest;
    };
    static const PrinterRow paperOrientation, paperSize, printerDuplex, paperSource;
    std::int16_t getRow(const PrinterRow&) const;
    KTCode setRow(const PrinterRow&, const VCOMValue&);

    struct MarginRow {
        Twips PageMargins::*margin;
        Twips TwipSize::*pageExtent;
        Twips PageMargins::*opposite; // it is checked against this one, if any
    };
    static const MarginRow leftMargin, rightMargin, topMargin, bottomMargin;
    Twips getRow(const MarginRow&) const;
    KTCode setRow(const MarginRow&, const VCOMValue&);

    KTString getPrinterName() const;
    KTString getDriverName() const;
    KTString getPortName() const;
    KTCode selectPrinter(std::u16string_view driver, std::u16string_view name, std::u16string_view port);
    KTCode setUserPaperSize(std::int16_t length, std::int16_t width);
    KTCode printerSetup(std::int32_t window) { return printerSetupEx(window).code(); }
    KTResult<bool> printerSetupEx(std::int32_t window); // returns whether the user cancelled

    // --- Files and jobs (RDReportDocumentProxyJobs.cpp)

    KTCode save(std::u16string_view path);
    KTCode saveAs(std::u16string_view path, VXReportFileFormat);

    KTCode printOut(const Variant& prompt, const Variant& copies, const Variant& collated, const Variant& firstPage,
        const Variant& lastPage);
    KTCode printOutEx(const Variant& prompt, const Variant& copies, const Variant& collated, const Variant& firstPage,
        const Variant& lastPage, std::u16string_view printFile);
    KTCode exportReport(const Variant& prompt);
    KTCode readRecords();
    KTResult<Variant> getNextRows(std::int32_t startRow, std::int32_t& rowCount);
    void cancelPrinting();
    void discardSavedData();
    bool getHasSavedData() const;
    KTResult<bool> getNeedUpdatePages() const;

    KTCode setDialogParentWindow(std::int32_t window);
    bool getEnableParameterPrompting() const;
    void setEnableParameterPrompting(bool);
    bool getDisplayProgressDialog() const;
    void setDisplayProgressDialog(bool);
    KTResult<KTString> getSQLQueryString() const;
    KTCode setSQLQueryString(std::u16string_view);

    // --- Groups, selection and unbound fields (RDReportDocumentProxyDesign.cpp)

    std::size_t getNumberOfGroup() const;
    KTCode addGroup(std::int16_t index, IDispatch* conditionField, VXGroupCondition, VXSortDirection);
    KTCode deleteGroup(std::int16_t number);
    KTCode swapGroups(std::int16_t firstNumber, std::int16_t secondNumber);

    KTString getRecordSelectionFormula() const;
    KTCode setRecordSelectionFormula(std::u16string_view);
    KTString getGroupSelectionFormula() const;
    KTCode setGroupSelectionFormula(std::u16string_view);

    KTCode autoSetUnboundFieldSource(VXBindingMatchType, const Variant& bindsSubreports);

    // --- Report variables (RDReportDocumentProxyVariables.cpp)

    KTCode addReportVariable(
        VXReportVariableValueType, std::u16string_view name, std::int32_t arraySize, const Variant& reserved);
    KTResult<Variant> getReportVariableValue(std::u16string_view name) const;
    KTCode setReportVariableValue(std::u16string_view name, const Variant&);

    // --- What the engine calls (RDReportDocumentProxyEvents.cpp)

    Ref<KTDualObject> getReportObject() override { return this; }
    Ref<KTDualObject> getSubreportObject(RDReportDocument&) override;
    bool isMemberName(const KTString& name, std::int32_t id) override;
    void documentDestroyed() override;

    void documentChanged(RDReportDocument& sender, RDChange::Code, const RDChange&) override;
    void sectionAdded(RDSection&) override;
    void sectionRemoved(RDSection&) override;
    void subreportWillBeReplaced(RDSubreportObject&) override { }
    void subreportWasReplaced(RDSubreportObject&) override;

    bool fireNoData() override;
    void fireBeforeFormatPage(std::int32_t pageNumber, DSDataContext*) override;
    void fireAfterFormatPage(std::int32_t pageNumber, DSDataContext*) override;
    bool hasEventListeners() const override { return m_events.hasSinks(); }
    KTResult<std::optional<std::vector<std::int32_t>>> mapFields(const KTString& tableName,
        std::span<const DBDatabaseField> reportFields, std::span<const DBDatabaseField> databaseFields) override;

protected:
    void ensureApplication();
    RDDynamicClassInfo& getDynamicType() { return m_dynamicType ? *m_dynamicType : m_dynamicType.emplace(*m_document); }

private:
    RDReportDefinition& getDefinition() const;
    RDExportSettings& getExportSettings() const;
    const Printer& getPrinter() const;
    KTCode applyPrinter(std::shared_ptr<Printer>);
    KTCode applyPrinterSettings(const plat::DeviceMode&);
    void forwardChangeToHost(RDReportDocument& sender, RDChange::Code, const RDChange&);
    void firePageEvent(std::int32_t event, std::int32_t pageNumber, DSDataContext*);
    void updateDynamicType(const RDNamedObjectWithProxy* leaving = nullptr);

    // A main report has these. They are destroyed in reverse order, so the engine outlives the document.
    std::optional<CMModule::Client> m_client;
    Ref<CMApplication> m_application;
    std::vector<std::unique_ptr<RDReportDocumentProxy>> m_subreports; // also those of removed subreports
    std::unique_ptr<RDReportDocument> m_ownDocument;

    const std::uint32_t m_thread = plat::currentThreadId(); // on which the host calls
    RDReportDocumentProxy* const m_main = nullptr; // of a subreport
    RDReportDocument* m_document;
    std::optional<RDDynamicClassInfo> m_dynamicType; // built when a script host first asks for it
    KTConnectionPoint m_events;
    KTConnectionPoint m_changeSinks;
};
