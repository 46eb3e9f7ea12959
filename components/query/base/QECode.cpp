#include "query/base/QECode.h"

#include "platform/com/Object.h"

namespace {

// Free-threaded, because an asynchronous run fails on a thread of its own and hands this to its caller.
class Failure final : public plat::Implements<plat::Object, plat::IErrorInfo, QEErrorRecords, plat::FreeThreaded> {
public:
    explicit Failure(std::vector<QEErrorRecord> records)
        : m_records(std::move(records))
    {
    }

private:
    const std::vector<QEErrorRecord>& getRecords() const override { return m_records; }

    plat::Guid getInterfaceId() override { return QEErrorRecords::iid; }
    plat::HResult getSource(plat::Bstr& out) override
    {
        out = {};
        return plat::S_OK;
    }
    plat::HResult getDescription(plat::Bstr& out) override
    {
        out = m_records.front().text;
        return plat::S_OK;
    }

    std::vector<QEErrorRecord> m_records;
};

} // namespace

QECode QEFail(plat::HResult code, std::u16string_view text, std::int32_t vendorCode)
{
    assert(plat::failed(code));
    if (text.empty() && vendorCode == 0)
        plat::setErrorInfo(nullptr);
    else
        plat::setErrorInfo(plat::makeObject<Failure>(std::vector<QEErrorRecord> {{code, text, vendorCode}}));
    return QECode(code);
}

QECode QEFail(std::vector<QEErrorRecord> records)
{
    QECode code(records.front().code);
    assert(code.failed());
    plat::setErrorInfo(plat::makeObject<Failure>(std::move(records)));
    return code;
}
