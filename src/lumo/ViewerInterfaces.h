#pragma once

#include "interfaces/Enumerations.h"
#include "platform/com/Bstr.h"
#include "platform/com/Unknown.h"
#include "platform/com/Variant.h"

// The interfaces through which a viewer control uses a Report object as its source. They can't be called by name.
//
// A request is answered through the viewer's IVortaneReportSourceEvents, before the method returns. The cookie is the
// number that the viewer got when it connected that sink to the Report object.
//
// A branch names a group by its path, such as "0-2"; an empty one is the whole report. A subreport context has the form
// "any:name:page:x-y" or "any:name:branch:page:x-y", and names the subreport at that point of a page. A formula, unless
// it is empty, replaces the report's record selection for the request. Unnamed arguments are ignored.

struct IVortaneReportSourceEvents : plat::IUnknown {
    static constexpr plat::Guid iid {"{3DCC8FB3-C434-11D1-A817-00A0C92784CD}"};

    enum Description : std::int32_t {
        bytes = 1, // of a page or of the group tree
        pageNumber = 2,
        drilledGroup = 3, // its path as an array, and its name as the parameter
        result = 4, // a failure with its text as the parameter, or the 0 of a refresh
        foundSection = 5, // its page, and its index there as the parameter
    };

    virtual plat::HResult onStartBinding(std::uint32_t reserved) = 0;
    virtual plat::HResult onStopBinding(plat::HResult, std::u16string_view error) = 0;
    virtual plat::HResult onDataAvailable(
        const plat::Variant& description, const plat::Variant& data, const plat::Variant& parameter) = 0;
    virtual plat::HResult onProgress(std::uint32_t progress, std::uint32_t maximum, std::uint32_t status,
        std::u16string_view text) = 0; // not called

protected:
    ~IVortaneReportSourceEvents() = default;
};

struct IVortaneReportExportEvents : plat::IUnknown {
    static constexpr plat::Guid iid {"{4D773761-0AD4-11D2-BF01-00A0C95A6A5C}"};

    virtual plat::HResult exportCancelled() = 0;
    virtual plat::HResult exportFailed() = 0;
    virtual plat::HResult exportComplete(std::u16string_view fileName, std::u16string_view fileType) = 0; // both empty

protected:
    ~IVortaneReportExportEvents() = default;
};

// What the declarations below are written with.
struct IVortaneViewerInterface : plat::IUnknown {
    using Cookie = std::uint32_t;
    using HResult = plat::HResult;
    using Text = std::u16string_view;
    using Unused = const plat::Variant&;

protected:
    ~IVortaneViewerInterface() = default;
};

struct IVortaneReportSource : IVortaneViewerInterface {
    static constexpr plat::Guid iid {"{3DCC8FB4-C434-11D1-A817-00A0C92784CD}"};

    virtual HResult getPage(Cookie, Text branch, Text formula, std::int32_t pageNumber, std::int16_t) = 0;
    virtual HResult getTotaller(
        Cookie, Text branch, Text formula, Text, std::int32_t startFrom, std::int16_t levelsPastRoot, Unused) = 0;
    virtual HResult getLastPageNumber(Cookie, Text branch, Text formula, std::int16_t) = 0;
    virtual HResult findGroup(Cookie, Text branch, Text formula, Text groupPath, std::int16_t) = 0;
    virtual HResult findText(Cookie, Text branch, Text formula, std::int32_t fromPage, std::int32_t fromInstance,
        Text text, VXSearchDirection, std::int16_t) = 0;
    virtual HResult drillGraph(
        Cookie, Text branch, Text formula, std::int32_t pageNumber, std::int32_t x, std::int32_t y, std::int16_t) = 0;
    virtual HResult refresh(Cookie) = 0;
    virtual HResult cancel(Cookie) = 0;

protected:
    ~IVortaneReportSource() = default;
};

struct IVortaneReportSourceEx : IVortaneViewerInterface {
    static constexpr plat::Guid iid {"{3DCC8FB6-C434-11D1-A817-00A0C92784CD}"};

    virtual HResult getPage(
        Cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t pageNumber, Unused) = 0;
    virtual HResult getTotaller(Cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t startFrom,
        std::int16_t levelsPastRoot, Unused) = 0;
    virtual HResult getLastPageNumber(Cookie, Text branch, Text subreport, Text formula, Unused, Unused) = 0;
    virtual HResult findGroup(Cookie, Text branch, Text subreport, Text formula, Unused, Text groupPath, Unused) = 0;
    virtual HResult findText(Cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t fromPage,
        std::int32_t fromInstance, Text text, VXSearchDirection, Unused) = 0;
    virtual HResult drillGraph(Cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t pageNumber,
        std::int32_t x, std::int32_t y, Unused, Unused, Unused) = 0;
    virtual HResult drillMap(Cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t pageNumber,
        std::int32_t x, std::int32_t y, Unused, Unused, Unused) = 0;
    virtual HResult search(Cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t fromPage,
        std::int32_t fromInstance, Text searchFormula, Unused, Unused) = 0;
    virtual HResult exportReport(Cookie, Text, Text, Text, Unused, Unused, Unused) = 0; // E_NOTIMPL, as the next one
    virtual HResult getExportFormats(Cookie) = 0;
    virtual HResult refresh(Cookie, Unused) = 0;
    virtual HResult cancel(Cookie) = 0;

protected:
    ~IVortaneReportSourceEx() = default;
};

struct IVortaneReportSourceEx2 : IVortaneReportSourceEx {
    static constexpr plat::Guid iid {"{B4742163-45A6-11D1-ABEC-00A0C9274B91}"};

    virtual HResult update(Cookie) = 0; // the next requests format their pages anew

protected:
    ~IVortaneReportSourceEx2() = default;
};

struct IVortaneReportProperties : IVortaneViewerInterface {
    static constexpr plat::Guid iid {"{3DCC8FB5-C434-11D1-A817-00A0C92784CD}"};

    virtual HResult getTitle(plat::Bstr&) = 0;

protected:
    ~IVortaneReportProperties() = default;
};

struct IVortaneReportSourceProperties4 : IVortaneViewerInterface {
    static constexpr plat::Guid iid {"{A9A6C0EE-956B-4C15-9B1C-B4255508B244}"};

    virtual HResult getImageType(VXImageType&) = 0;
    virtual HResult supportsSelectionFormula(bool&) = 0;
    virtual HResult supportsExport(bool&) = 0; // E_NOTIMPL, as the next two
    virtual HResult supportsSearchExpert(bool&) = 0;
    virtual HResult setContainer(plat::IUnknown*) = 0;
    virtual HResult supportsExportInDrilldownViews(bool&) = 0;
    virtual HResult supportsExportPageRanges(bool&) = 0;
    virtual HResult requestSmartImageHandling(bool) = 0;

protected:
    ~IVortaneReportSourceProperties4() = default;
};

// The members that both printer ports have.
struct IVortanePrinterSettings : IVortaneViewerInterface {
    virtual HResult getPrinterName(plat::Bstr&) = 0;
    virtual HResult getDriverName(plat::Bstr&) = 0;
    virtual HResult getPortName(plat::Bstr&) = 0;
    virtual HResult getPaperOrientation(VXPaperOrientation&) = 0;
    virtual HResult getPaperSize(VXPaperSize&) = 0;

protected:
    ~IVortanePrinterSettings() = default;
};

struct IVortaneReportPrinterPort : IVortanePrinterSettings {
    static constexpr plat::Guid iid {"{B4742013-45A6-11D1-ABEC-00A0C9274B91}"};

    virtual HResult print(Text branch, std::int16_t) = 0;

protected:
    ~IVortaneReportPrinterPort() = default;
};

struct IVortaneReportPrinterPortEx : IVortanePrinterSettings {
    static constexpr plat::Guid iid {"{B4742143-45A6-11D1-ABEC-00A0C9274B91}"};

    virtual HResult print(Text branch, std::int16_t, Text subreport) = 0;

protected:
    ~IVortaneReportPrinterPortEx() = default;
};

// Only exportView does something. It also reports its outcome to the sinks of IVortaneReportExportEvents.
struct IVortaneReportExport : IVortaneViewerInterface {
    static constexpr plat::Guid iid {"{BD10A9C0-07CC-11D2-BEFF-00A0C95A6A5C}"};

    virtual HResult setReportSource(plat::IUnknown*) = 0;
    virtual HResult exportView(std::int32_t window, Text branch, Text subreport, Text, Unused) = 0;
    virtual HResult getFileName(plat::Bstr&) = 0;
    virtual HResult setFileName(Text) = 0;
    virtual HResult getExportType(plat::Variant& format, plat::Variant& reserved) = 0;
    virtual HResult setExportType(Unused, Unused) = 0;

protected:
    ~IVortaneReportExport() = default;
};
