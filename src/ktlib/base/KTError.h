#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"
#include "platform/com/Result.h"

#include <exception>

namespace plat {
enum class FileCause : std::int32_t;
struct Guid;
struct IUnknown;
} // namespace plat

// One entry of an error chain. Entries are never changed once they are in a chain, so chains share them.
// The engine derives entries that know a place in a formula.
class KTErrorInfo {
public:
    KTErrorInfo(KTCode, std::shared_ptr<const KTErrorInfo> previous, KTString argument, std::source_location);
    virtual ~KTErrorInfo() = default;

    KTCode getCode() const { return m_code; }
    const std::source_location& getLocation() const { return m_location; }
    const std::shared_ptr<const KTErrorInfo>& getPrevious() const { return m_previous; }
    const KTString& getArgument() const { return m_argument; }

    // The string-table text with the argument filled in; empty for codes without a text.
    virtual KTString getText() const;
    // The part of the report where it happened, as a line for people. Entries without a text name it in their argument.
    virtual KTString getPlace() const;

private:
    KTCode m_code;
    KTString m_argument;
    std::shared_ptr<const KTErrorInfo> m_previous;
    std::source_location m_location;
};

// What went wrong, newest entry first. An empty chain means "no error".
class KTErrorChain {
public:
    KTErrorChain() = default;
    explicit KTErrorChain(std::shared_ptr<const KTErrorInfo> newest)
        : m_newest(std::move(newest))
    {
    }

    bool isEmpty() const { return !m_newest; }
    const std::shared_ptr<const KTErrorInfo>& getNewest() const { return m_newest; }
    KTCode getFirstCode() const;
    bool contains(KTCode) const;
    KTString getFirstErrorString() const;
    // Finds what a host is told: the newest text that says why, followed by the places where that happened. The code is
    // that of the text. Without any text it is the newest one.
    void findErrorCode(KTCode& code, KTString& text) const;

private:
    std::shared_ptr<const KTErrorInfo> m_newest;
};

// Records a failure in the thread's error chain and returns its code unchanged. Without a cause a new chain
// begins; with one, the entry is put on top of the newest chain whose first code is the cause.
KTCode KTRStoreError(
    KTCode, KTCode cause = {}, const KTString& argument = {}, std::source_location = std::source_location::current());
// The same with a line that says where it happened, such as the file's name. It follows the text.
KTCode KTRStoreErrorAt(
    const KTString& place, KTCode, KTCode cause = {}, std::source_location = std::source_location::current());
// The same for an entry of a derived kind.
KTCode KTRStoreError(std::shared_ptr<const KTErrorInfo>);

// The same for a failure that brings its own text.
KTCode KTRStoreErrorText(KTCode, const KTString& text, std::source_location = std::source_location::current());

// Drops the newest chain; the one before becomes current again.
void KTRIgnoreError();

// The thread's current chain.
KTErrorChain GetKTErrorChain();
// The newest kept chain with that first code, else a fresh one that holds just the code.
KTErrorChain GetKTErrorChain(KTCode);
// Makes the chain current. An empty one drops all that are kept.
void SetKTErrorChain(const KTErrorChain&);

// The codes of files are 14529 and the cause of the failure.
KTCode FileErrorFromCause(plat::FileCause);
// Only codes from 14530 to 14543.
KTCode FileErrorFromHRESULT(plat::HResult);

// Turns the exception being handled into a recorded code. It never returns 0.
KTCode KTRStoreException(std::source_location = std::source_location::current());
