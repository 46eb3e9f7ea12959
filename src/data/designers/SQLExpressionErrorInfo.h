#pragma once

#include "ktlib/base/KTError.h"
#include "platform/system/UserInterface.h"

// An entry of the error chain that names the SQL expression field to which the error belongs.
class SQLExpressionErrorInfo final : public KTErrorInfo {
public:
    SQLExpressionErrorInfo(KTCode code, std::uint32_t ofField, std::uint32_t driverDetail,
        std::shared_ptr<const KTErrorInfo> previous, KTString argument, std::source_location location)
        : KTErrorInfo(code, std::move(previous), std::move(argument), location)
        , fieldId(ofField)
        , detail(driverDetail)
    {
    }

    const std::uint32_t fieldId; // never 0
    const std::uint32_t detail;
};

// As KTRStoreError. It records nothing for success.
KTCode storeSQLExpressionError(KTCode, std::uint32_t fieldId, std::uint32_t detail, KTCode cause = {},
    const KTString& argument = {}, std::source_location = std::source_location::current());

// Returns the newest such entry of the thread's chain, or null.
std::shared_ptr<const SQLExpressionErrorInfo> findSQLExpressionError();

// Shows the errors of one field, from `first` back to the oldest, and then empties the thread's chain.
void showSQLExpressionErrors(const KTErrorInfo* first, plat::WindowNumber parent, std::uint32_t fieldId);
