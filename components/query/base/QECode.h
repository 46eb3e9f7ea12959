#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Result.h"

struct QEErrorRecord;

// The result of an engine operation: success or a failure code. Only QEFail creates failures, so the thread's error
// records always belong to the latest one. TRY passes it on.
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

// The value that an operation produced, or the code of its failure.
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

// The failures that callers distinguish. Others use the standard codes: plat::DISP_E_BADINDEX for a missing item,
// E_INVALIDARG, E_OUTOFMEMORY, E_NOTIMPL.
namespace qe {
inline constexpr plat::HResult logonRefused {0x80049000};
inline constexpr plat::HResult cannotOpen {0x80049001}; // the connection
inline constexpr plat::HResult cannotRead {0x80049002}; // the data
inline constexpr plat::HResult columnMissing {0x80049003}; // the result has no such column any more
inline constexpr plat::HResult databaseError {0x80049004}; // the database refused a statement; its text says why
inline constexpr plat::HResult damagedSession {0x80049005}; // stored connections, tables and links
inline constexpr plat::HResult stopped {0x80049006}; // a statement: by us, by an administrator or by a time limit
inline constexpr plat::HResult notAccessible {0x80049100}; // a table or its data object
inline constexpr plat::HResult sourceNotReached {0x80049204};
inline constexpr plat::HResult cancelled = plat::E_ABORT;
} // namespace qe

// One diagnostic message about a failure.
struct QEErrorRecord {
    plat::HResult code = plat::S_OK;
    KTString text; // the driver's own words
    std::int32_t vendorCode = 0; // the database's own number; 0 for none
    KTString state = {}; // the five characters that SQL has for it; empty for none
};

// The records of the thread's last failure. Callers query the thread's error object (plat::getErrorInfo) for this
// interface.
struct QEErrorRecords : plat::IUnknown {
    static constexpr plat::Guid iid {"{210D3820-32A9-11D4-AAA2-00902741F1FC}"};

    virtual const std::vector<QEErrorRecord>& getRecords() const = 0; // the most specific one is first

protected:
    ~QEErrorRecords() = default;
};

// Creates a failure with the driver's message, if there is one, and replaces the thread's earlier records.
QECode QEFail(plat::HResult, std::u16string_view text = {}, std::int32_t vendorCode = 0);
// The same for several records. There must be at least one; the first gives the code.
QECode QEFail(std::vector<QEErrorRecord>);
