#pragma once

#include "ktlib/base/KTResult.h"
#include "query/base/QECode.h"

// Returns the report engine's code for a result of the query engine, without recording it.
KTCode hresultToErrorCode(plat::HResult);
// Records a failure of the query engine in the error chain, with the driver's messages, and returns its code.
KTCode mapQueryEngineError(plat::HResult);

// These let TRY take the result of a query engine call: TRY(mapped(table.verify())).
inline KTCode mapped(QECode code) { return code.failed() ? mapQueryEngineError(code.value()) : success; }
template <typename T>
KTResult<T> mapped(QEResult<T> result)
{
    if (result.failed())
        return mapQueryEngineError(result.code().value());
    return result.take();
}
