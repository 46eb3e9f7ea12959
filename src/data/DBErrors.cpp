/*
 * Translates failed results of the query engine into the report engine's codes and records them
 * with the driver's words. A table of ranges gives the code, then the current error info supplies
 * the text: a list of records, a single description or nothing. That info belongs to the latest
 * failure, so the mapping has to happen before another call can replace it. Errors are stored from
 * cause to effect, each naming the code before it.
 */
#include "data/DBErrors.h"

#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "platform/system/Log.h"

namespace {

// Both ends are inclusive.
struct ResultRange {
    std::uint32_t first;
    std::uint32_t last;
    KTCode code;
    bool countsUp = false; // each further result has the next code
};

// Most of these results come only from outside drivers and data layers; QECode.h names those that ours return.
constexpr ResultRange resultRanges[] = {
    {0x80004001, 0x80004001, codes::notImplemented}, // E_NOTIMPL
    {0x8002000B, 0x8002000B, codes::propertyNotFound}, // DISP_E_BADINDEX
    {0x80040154, 0x80040154, codes::databaseLoadFailed}, // REGDB_E_CLASSNOTREG
    {0x80049000, 0x80049000, codes::logonFailed},
    {0x80049001, 0x80049001, codes::connectionOpenFailed},
    {0x80049002, 0x80049002, codes::retrieveDataFailed},
    {0x80049003, 0x80049004, codes::connectorError},
    {0x80049005, 0x80049005, codes::databaseLoadFailed},
    {0x80049006, 0x80049009, codes::connectorError},
    {0x80049010, 0x80049023, codes::connectorError},
    {0x80049024, 0x80049024, codes::retrieveDataFailed},
    {0x80049025, 0x80049025, codes::queriesUndetermined},
    {0x80049100, 0x80049100, codes::dataObjectInaccessible},
    {0x80049101, 0x80049106, codes::connectorError},
    {0x80049200, 0x80049203, codes::connectorError},
    {0x80049204, 0x80049206, codes::dataObjectInaccessible},
    {0x80049207, 0x80049208, codes::connectorError},
    {0x80049209, 0x80049209, codes::dataLayerDisconnected},
    {0x80049210, 0x80049210, codes::connectorError},
    {0x80049300, 0x80049300, codes::dataLayerError},
    {0x80049301, 0x80049309, codes::dataLayerNotLoaded, true},
    {0x80070005, 0x80070005, codes::dataObjectInaccessible}, // E_ACCESSDENIED
    {0x8007000E, 0x8007000E, codes::memoryFull}, // E_OUTOFMEMORY
    {0x80070057, 0x80070057, codes::invalidDatabaseArgument}, // E_INVALIDARG
    {static_cast<std::uint32_t>(qe::cancelled), static_cast<std::uint32_t>(qe::cancelled), codes::userCancelled},
    {0x800D3010, 0x800D3011, codes::dataLayerFilterError, true},
    {0x800D3012, 0x800D3012, codes::connectionRightMissing},
    {0x800D3013, 0x800D3015, codes::noViewRight, true},
    {0x800D4000, 0x800D4004, codes::singleSignOnError1, true},
};

} // namespace

// Any result that isn't a failure becomes success, whatever its value. A failure in a gap between
// the ranges, such as 0x8004900A, becomes unknownConnectorError.
KTCode hresultToErrorCode(plat::HResult result)
{
    if (!plat::failed(result))
        return success;
    auto number = static_cast<std::uint32_t>(result);
    for (const ResultRange& range : resultRanges) {
        // With countsUp, 0x80049303 in the range from 0x80049301 gives dataLayerNotLoaded plus 2,
        // so the codes of such a range must stay consecutive.
        if (number >= range.first && number <= range.last)
            return range.countsUp ? KTCode(range.code.value() + number - range.first) : range.code;
    }
    return codes::unknownConnectorError;
}

// The two general messages differ only in whether they show the driver's text.
static KTCode fitToText(KTCode code, const KTString& text)
{
    // Specific codes pass unchanged. The two general ones are swapped either way, depending on the
    // text.
    if (code != codes::unknownConnectorError && code != codes::connectorError)
        return code;
    return text.isEmpty() ? codes::unknownConnectorError : codes::connectorError;
}

static KTString describeVendorCode(std::int32_t vendorCode)
{
    KTString text;
    // Both values count as no vendor code. The empty text then adds nothing to the driver's
    // message.
    if (vendorCode == 0 || vendorCode == INT32_MAX)
        return text;
    KTString number;
    number.formatInt32s(vendorCode);
    text.loadMessage(codes::databaseVendorCode, {number.view()});
    return text;
}

// The database's own words follow the text of the code, unless that has a place for them.
static KTCode storeError(KTCode code, KTCode cause, const KTString& words)
{
    // Formats the message with the words and searches for them, which shows whether it has a place
    // for them. Empty words need no place.
    const bool isTold =
        words.isEmpty() || KTString::fromMessage(code, {words.view()}).find(words) != KTString::notFound;
    return isTold ? KTRStoreError(code, cause, words) : KTRStoreErrorAt(plat::cleanLogText(words), code, cause);
}

// Stores the records in order, each with the one before as its cause. The call's own code goes on
// top unless the last stored record already has it. The list must not be empty, as the first
// record's text serves that last step.
static KTCode storeRecords(KTCode code, const std::vector<QEErrorRecord>& records)
{
    KTCode previous;
    std::int32_t vendorCode = 0;
    for (const QEErrorRecord& record : records) {
        // A vendor code carries over to later records without one: 0, 17, 0 shows nothing for the
        // first record and 17 for the other two.
        if (record.vendorCode != 0)
            vendorCode = record.vendorCode;
        const KTCode original = hresultToErrorCode(record.code);
        const KTCode fitted = fitToText(original, record.text);
        // Compared before fitting, so that the call's code gets the same general message as its
        // record and isn't stored a second time.
        if (code == original)
            code = fitted;
        // A record without a failure isn't stored, though its vendor code still counts.
        if (fitted.failed())
            previous = storeError(fitted, previous, record.text + describeVendorCode(vendorCode));
    }
    // Callers find the chain by its newest code.
    return previous == code ? code : storeError(code, previous, records.front().text);
}

KTCode mapQueryEngineError(plat::HResult result)
{
    KTCode code = hresultToErrorCode(result);
    if (code.succeeded())
        return code;
    const plat::Ref<plat::IErrorInfo> info = plat::getErrorInfo();
    // With no text to show, connectorError turns into unknownConnectorError.
    if (!info)
        return KTRStoreError(fitToText(code, {}));
    // An empty list falls through to the plain description, since storeRecords() needs at least
    // one record.
    if (auto records = plat::query<QEErrorRecords>(info.get()); records && !records->getRecords().empty())
        return storeRecords(code, records->getRecords());

    plat::Bstr source;
    plat::Bstr description;
    (void)info->getSource(source);
    (void)info->getDescription(description);
    // The source is put in front only if there is a description, as in "Driver: timeout". A source
    // alone is left out.
    KTString text = description.view();
    if (!text.isEmpty() && !source.view().empty())
        text = KTString(source.view()) + u": " + text;
    return storeError(code, {}, text);
}
