/*
 * Looks up by date whether a day is open, in a row of flags that begins at m_firstDate.
 * getBusinessDays() steps day by day through isBusinessDay() and takes its empty answer as the end
 * of the span. serializeToArchive() works in both directions and packs the flags eight to a byte
 * in the archive.
 */
#include "formulas/functions/RDBusinessCalendar.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

std::optional<bool> RDBusinessCalendar::isBusinessDay(KTDate date) const
{
    const std::int64_t index = std::int64_t {date} - m_firstDate;
    if (index < 0 || index >= static_cast<std::int64_t>(m_days.size()))
        return {};
    return m_days[static_cast<std::size_t>(index)];
}

std::vector<KTDate> RDBusinessCalendar::getBusinessDays(KTDate date, std::int32_t count) const
{
    std::vector<KTDate> found;
    // In 64 bits, since -2147483648 has no positive counterpart in 32.
    auto wanted = static_cast<std::size_t>(std::abs(std::int64_t {count}));
    const int step = count < 0 ? -1 : 1;
    for (std::optional<bool> isOpen; found.size() < wanted && (isOpen = isBusinessDay(date)); date += step) {
        if (*isOpen)
            found.push_back(date);
    }
    return found;
}

KTCode RDBusinessCalendar::serializeToArchive(KTArchive& archive)
{
    constexpr std::uint32_t version = 0x0600;
    constexpr std::uint32_t daysOfAllYears = 3652059; // 1 to 9999
    if (!archive.isLoading()) {
        // Ten days take (10 + 7) / 8 = 2 bytes, and the one with index 9 is bit 1 of byte 1.
        std::vector<std::uint8_t> bytes((m_days.size() + 7) / 8); // the first day is the lowest bit
        for (std::size_t i = 0; i < m_days.size(); ++i)
            bytes[i / 8] |= static_cast<std::uint8_t>(m_days[i] << i % 8);
        TRY(archive.store(version));
        TRY(archive.store(m_reserved));
        TRY(archive.store(m_firstDate));
        TRY(archive.store(static_cast<std::uint32_t>(m_days.size())));
        return archive.storeBlock(bytes.data(), bytes.size());
    }

    std::uint32_t storedVersion = 0, reserved = 0, dayCount = 0;
    KTDate firstDate = noDate;
    TRY(archive.load(storedVersion));
    if (storedVersion != version)
        return KTRStoreError(codes::versionMismatch);
    TRY(archive.load(reserved));
    TRY(archive.load(firstDate));
    TRY(archive.load(dayCount));
    // Without days the first date doesn't matter and may be noDate. The limit on the count also
    // bounds the buffer allocated below.
    const bool isSpan = dayCount == 0 || (dayCount <= daysOfAllYears && IsYearInRange(firstDate));
    if (!isSpan)
        return KTRStoreError(codes::endOfFile);
    std::vector<std::uint8_t> bytes((dayCount + 7) / 8);
    TRY(archive.loadBlock(bytes.data(), bytes.size()));
    // The members change only after all loads have succeeded, so a failure leaves the calendar as
    // it was.
    m_reserved = reserved;
    m_firstDate = firstDate;
    m_days.resize(dayCount);
    for (std::size_t i = 0; i < dayCount; ++i)
        m_days[i] = (bytes[i / 8] >> i % 8 & 1) != 0;
    return success;
}
