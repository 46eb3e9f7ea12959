/*
 * Ties errors to SQL expression fields through the thread's error chain: one function adds an
 * entry that carries the field's id, another finds the newest such entry, and a third shows those
 * of one field and clears the chain.
 */
#include "data/designers/SQLExpressionErrorInfo.h"

#include "ktlib/module/KTAlert.h"

KTCode storeSQLExpressionError(KTCode code, std::uint32_t fieldId, std::uint32_t detail, KTCode cause,
    const KTString& argument, std::source_location location)
{
    if (code.succeeded())
        return success;
    // The newest entry of a failed cause becomes the predecessor, so walking back from the new
    // entry leads to the cause.
    std::shared_ptr<const KTErrorInfo> previous = cause.failed() ? GetKTErrorChain(cause).getNewest() : nullptr;
    return KTRStoreError(
        std::make_shared<SQLExpressionErrorInfo>(code, fieldId, detail, std::move(previous), argument, location));
}

std::shared_ptr<const SQLExpressionErrorInfo> findSQLExpressionError()
{
    for (auto entry = GetKTErrorChain().getNewest(); entry; entry = entry->getPrevious()) {
        if (auto found = std::dynamic_pointer_cast<const SQLExpressionErrorInfo>(entry))
            return found;
    }
    return nullptr;
}

void showSQLExpressionErrors(const KTErrorInfo* first, plat::WindowNumber parent, std::uint32_t fieldId)
{
    // For field 0 nothing is shown, but the chain is still emptied. That happens after the loop
    // because `first` is a plain pointer and may point into the chain.
    for (const KTErrorInfo* entry = first; entry && fieldId != 0; entry = entry->getPrevious().get()) {
        const auto* error = dynamic_cast<const SQLExpressionErrorInfo*>(entry);
        if (error && error->fieldId == fieldId)
            KTAlert(u"", error->getText(), plat::Icon::stop, plat::Buttons::ok, plat::Answer::ok, parent);
    }
    SetKTErrorChain({});
}
