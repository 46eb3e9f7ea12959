#pragma once

#include "export/interface/QPRecords.h"

// The entry points of export plug-ins. One export calls them in this order: the format's and the destination's Init,
// QPFStartJob, the records or pages, QPFEndJob, QPDExportToDestination, and both Terms. What a plug-in returns by
// pointer stays valid until its job ends; decoded options until they are freed.

#pragma GCC visibility push(default)
extern "C" {

// A library that has this entry may be called on any thread, and run several jobs at the same time.
void QPIsThreadSafe();
// Optional. The plug-in calls the two functions around whatever waits for a server, on the thread on which it was
// called. The engine ends such a wait ten seconds after a cancel, by shutting the connection.
QPStatus QPMarkServerWaits(void (*begin)(), void (*end)());
// Optional. Describes a format or a destination to the user; null for an unknown index. The result stays valid.
const struct QPOptionForm* QPGetOptionForm(std::uint32_t index);

// Optional, for programs that keep the options outside a report. Writes them into a buffer. Without one, or if it is
// too small, only their length is returned. Formats may call it QPFSerializeOptions, and destinations
// QPDSerializeOptions.
QPStatus QPSerializeOptions(
    std::uint32_t index, const QPOptions*, void* bytes, std::uint32_t capacity, std::uint32_t* length);

// --- Formats
QPStatus QPFInitializeW(std::uint32_t engineVersion);
QPStatus QPFTerminateW();
std::uint16_t QPFGetVersionW();
const QPFFormatList* QPFGetExportFormatsW();
QPStatus QPFInitExportFormatW(std::uint32_t parentWindow, const QPFReportRecord*, std::uint32_t formatIndex,
    const QPOptions*, QPFJob**, const QPFOutputFileList**);
QPStatus QPFTermExportFormatW(QPFJob*, std::uint16_t abort);
QPStatus QPFEncodeFormatOptionsW(QPFJob*, const void** encoded, std::uint16_t* length);
QPStatus QPFDecodeFormatOptionsW(QPFJob*, const QPOptions**);
QPStatus QPFFreeFormatOptionsW(std::uint32_t formatIndex, const QPOptions*);
QPStatus QPFStartJobW(QPFJob*, const QPFEngineCallbacks*);
QPStatus QPFEndJobW(QPFJob*);
QPStatus QPFProcessRecordW(QPFJob*, std::uint16_t areaPosition, std::uint16_t isLast);
std::uint32_t QPFGetPageNW(QPFJob*);
const char16_t* QPFGetErrorTextW(QPFJob*); // without a job: why the thread's last Init failed

// Optional.
std::uint16_t QPFGetFormatVersion(std::uint32_t formatIndex);
QPStatus QPFProcessRecordExW(QPFJob*, const QPFPositionRecord*); // is called instead of QPFProcessRecordW
// The same as QPSerializeOptions, as a text, and back. The capacity and the length are in code units.
QPStatus QPFOptionsToString(
    const QPOptions*, std::uint32_t formatIndex, char16_t* text, std::uint32_t capacity, std::uint32_t* length);
QPStatus QPFStringToOptions(std::uint32_t formatIndex, const char16_t* text, const QPOptions**);
// Who frees what QPFEncodeFormatOptionsW returns: the engine by delete[] (1), or QPFFreeFormatOptionsW (0). Without
// this entry it belongs to the job.
std::uint16_t QPFCallerFreesEncodedOptions();
// These convert options between narrow and wide texts; a positive result is a failure. The engine's options are wide.
QPStatus QPFA2WFormatOptions(const QPOptions* narrow, const QPOptions** wide);
QPStatus QPFA2WFormatOptionsEx(std::uint32_t formatIndex, const QPOptions* narrow, const QPOptions** wide);
QPStatus QPFW2AFormatOptions(const QPOptions* wide, const QPOptions** narrow);
QPStatus QPFW2AFormatOptionsEx(std::uint32_t formatIndex, const QPOptions* wide, const QPOptions** narrow);
// Returns the number of pages up to the one after which their numbers begin anew, or 0 for a format without pages. If a
// report shows it, the job is started twice and gets all records each time. What it writes the first time is discarded.
std::uint32_t QPFGetPageCountW(QPFJob*);
const QPFJobConfiguration* QPFGetExportJobConfigurationOptions(QPFJob*);
std::uint16_t QPFGetNPageRangesW(QPFJob*);
QPStatus QPFGetNthPageRangeW(QPFJob*, std::uint16_t n, std::uint32_t* first, std::uint32_t* last);
QPStatus QPFPageNeededW(QPFJob*, std::uint32_t page, std::uint16_t* isNeeded);
// A page format has one of these three. The first two hand over a page that plugins/pagereader reads.
QPStatus QPFProcessPageW(QPFJob*, std::uint32_t page, std::uint16_t isLast, const char16_t* path);
QPStatus QPFProcessMemPageW(QPFJob*, std::uint32_t page, std::uint16_t isLast, const void* bytes, std::uint32_t size);
// The third is given pages to draw, and a report record without areas.
QPStatus QPFDrawPageW(QPFJob*, std::uint32_t page, std::uint16_t isLast, const QPFPagePainter*);
// Is called instead of QPFProcessMemPageW, with most of the page as values of the engine's own types. So it is only for
// plug-ins that are built together with the engine. The plug-in may change the sections, but keeps nothing of them.
QPStatus QPFProcessPageSectionsW(
    QPFJob*, std::uint32_t page, std::uint16_t isLast, const void* bytes, std::uint32_t size, struct PageSections*);
// Optional, and also only for such plug-ins. Is called once, before any job, so that they needn't list the fonts again.
QPStatus QPFShareFonts(const plat::FontDirectory& (*list)());

// --- Destinations. The narrow forms have the same names without the W.
QPStatus QPDInitializeW(std::uint32_t engineVersion);
QPStatus QPDTerminateW();
std::uint16_t QPDGetVersionW();
const QPDDestinationList* QPDGetExportDestinationsW();
QPStatus QPDInitExportDestinationW(std::uint32_t parentWindow, std::uint32_t destinationIndex, const QPOptions*,
    const QPDJobRecord*, QPDJob**, const QPDDestinationJobInfo**);
QPStatus QPDTermExportDestinationW(QPDJob*, std::uint16_t abort);
QPStatus QPDEncodeDestinationOptionsW(QPDJob*, const void** encoded, std::uint16_t* length);
QPStatus QPDDecodeDestinationOptionsW(QPDJob*, const QPOptions**);
QPStatus QPDFreeDestinationOptionsW(std::uint32_t destinationIndex, const QPOptions*);
QPStatus QPDExportToDestinationW(QPDJob*, const QPDExportRecord*);
const char16_t* QPDGetErrorTextW(QPDJob*);

// One of each pair is required. They convert options between narrow and wide texts; a positive result is a failure.
QPStatus QPDA2WDestinationOptions(const QPOptions* narrow, const QPOptions** wide);
QPStatus QPDA2WDestinationOptionsEx(std::uint32_t destinationIndex, const QPOptions* narrow, const QPOptions** wide);
QPStatus QPDDestinationOptionsW2A(const QPOptions* wide, const QPOptions** narrow);
QPStatus QPDW2ADestinationOptionsEx(std::uint32_t destinationIndex, const QPOptions* wide, const QPOptions** narrow);
}
#pragma GCC visibility pop
