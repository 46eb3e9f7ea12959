#include "platform/com/Exceptions.h"

#include "platform/threads/JobLimit.h"

#include <new>

namespace plat {

HResult resultOfException()
{
    try {
        throw;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (const OleException& exception) {
        return exception.result;
    } catch (const JobCancelled&) {
        return E_ABORT;
    } catch (const FileException&) {
        return E_FAIL;
    } catch (...) {
        return E_UNEXPECTED;
    }
}

} // namespace plat
