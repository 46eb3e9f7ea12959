#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Result.h"

#include <optional>
#include <string_view>
#include <vector>

struct QEErrorRecord;

// The answer of an engine operation: success, or the number of a failure. A failure is made by QEFail and in no other
// way, so that what the thread keeps about the last failure always belongs to it. TRY passes it up.
class [[nodiscard]] QECode {
public:
    constexpr QECode() = default; // success

    constexpr plat::HResult value() const { return m_value; }
    constexpr bool failed() const { return plat::failed(m_value); }
    constexpr bool succeeded() const { return !failed(); }
    constexpr bool operator==(const QECode&) const = default;
    constexpr bool operator==(plat::HResult value) const { return m_value == value; }

    constexpr QECode code() const { return *this; }
    constexpr void take() const { }

private:
    friend QECode QEFail(plat::HResult, std::u16string_view, std::int32_t);
    friend QECode QEFail(std::vector<QEErrorRecord>);
    explicit constexpr QECode(plat::HResult value)
        : m_value(value)
    {
    }

    plat::HResult m_value = plat::S_OK;
};

// What an operation made, or the code that tells why it could not.
template <typename T>
class [[nodiscard]] QEResult {
public:
    template <std::convertible_to<T> U = T>
    QEResult(U&& value)
        : m_value(std::in_place, std::forward<U>(value))
    {
    }
    QEResult(QECode code)
        : m_code(code)
    {
        assert(code.failed());
    }

    bool failed() const { return !m_value; }
    bool succeeded() const { return m_value.has_value(); }
    QECode code() const { return m_code; }

    T take() { return *std::move(m_value); }
    T& operator*() { return *m_value; }
    T* operator->() { return &*m_value; }

private:
    std::optional<T> m_value;
    QECode m_code;
};

// The failures that callers tell apart. Others are the usual ones: plat::DISP_E_BADINDEX for what isn't in a list or a
// bag, E_INVALIDARG, E_OUTOFMEMORY, E_NOTIMPL.
namespace qe {
inline constexpr plat::HResult logonRefused {0x80049000};
inline constexpr plat::HResult cannotOpen {0x80049001}; // the connection
inline constexpr plat::HResult cannotRead {0x80049002}; // the data
inline constexpr plat::HResult columnMissing {0x80049003}; // the result has no such column any more
inline constexpr plat::HResult databaseError {0x80049004}; // the database refused a statement; its text says why
inline constexpr plat::HResult damagedSession {0x80049005}; // stored connections, tables and links
inline constexpr plat::HResult notAccessible {0x80049100}; // a table or its data object
inline constexpr plat::HResult sourceNotReached {0x80049204};
inline constexpr plat::HResult cancelled = plat::E_ABORT;
} // namespace qe

// One thing that was said about a failure.
struct QEErrorRecord {
    plat::HResult code = plat::S_OK;
    KTString text; // the driver's own words
    std::int32_t vendorCode = 0; // the database's own number; 0 for none
};

// What the thread keeps about its last failure. It is the error object of the thread (plat::getErrorInfo): callers ask
// that one for this interface.
struct QEErrorRecords : plat::IUnknown {
    static constexpr plat::Guid iid {"{210D3820-32A9-11D4-AAA2-00902741F1FC}"};

    virtual const std::vector<QEErrorRecord>& getRecords() const = 0; // the first one is the most telling

protected:
    ~QEErrorRecords() = default;
};

// A failure with what the driver says about it, if anything. What was kept of an older failure goes.
QECode QEFail(plat::HResult, std::u16string_view text = {}, std::int32_t vendorCode = 0);
// The same when there is more than one thing to say. The code is that of the first record; there must be one.
QECode QEFail(std::vector<QEErrorRecord>);
