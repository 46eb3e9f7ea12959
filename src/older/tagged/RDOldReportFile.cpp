/*
 * Turns an old report into a document. The entry that takes a path looks for the records either in
 * a plain file or in the CONTENTS stream of a storage, and passes them to the second function,
 * which expects a header record first. That one begins the conversion, lets the converter read the
 * records, ends the structure change, hands over saved data and finishes loading.
 */
#include "older/tagged/RDOldReportFile.h"

#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "messages/older.h"
#include "older/tagged/RDOldFormatConverter.h"
#include "platform/files/Access.h"
#include "reportdef/containers/RDUpperLayers.h"

KTCode convertOldReportFile(RDReportDocument& document, const KTString& path, bool discardSavedData)
{
    using namespace plat::access;
    plat::Ref<plat::IStorage> storage;
    TLVDescriptor records;
    if (const plat::HResult result = plat::isStorageFile(path); result == S_FALSE) {
        TRY(OpenTLVFile(path, denyNone, records));
    } else {
        TRY(codeOfStorage(result));
        TRY(codeOfStorage(KTStgOpenStorage(path, transacted | denyNone, storage)));
        if (const KTCode code = OpenTLVStream(*storage, u"CONTENTS", records); code.failed())
            return code == codes::fileNotFound ? KTRStoreError(codes::invalidFileHandle) : code;
    }
    const KTCode code = convertOldReportContents(document, records, storage.get(), discardSavedData);
    // A plain file without a header record gives the error of a bad record, while a storage passes
    // notAnOldReport on, so the caller can tell the two apart.
    return code == codes::notAnOldReport && !storage ? refuseOldRecord() : code;
}

KTCode convertOldReportContents(
    RDReportDocument& document, TLVDescriptor& records, plat::IStorage* storage, bool discardSavedData)
{
    if (!RDOldRecords(records).isNext(RDOldTag::header))
        return KTRStoreError(codes::notAnOldReport);
    TRY(document.beginConversion());
    {
        RDOldFormatConverter converter(document, records, storage);
        TRY(converter.convert(discardSavedData));
        const KTCode compiled =
            document.getDefinition().endChangingReportStructure(RDReportDefinition::KeepPrinter::no);
        std::optional<RDOldSavedData> data = converter.takeSavedData();
        // When ending the structure change fails, only the saved data is lost; the report itself
        // still loads.
        const bool isWanted = compiled.succeeded() && !getSavedDataOptionGroup().discardDataSavedWithReport;
        if (data && isWanted && document.getDataSources())
            document.getDataSources()->adoptOldSavedData(*data);
    }
    return document.finishLoading();
}
