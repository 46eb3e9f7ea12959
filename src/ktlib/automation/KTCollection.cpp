/*
 * Enumerates a derived collection for hosts, keeping just the number of items already passed and
 * fetching each by its 1-based position.
 */
#include "ktlib/automation/KTCollection.h"

HResult KTCollection::next(std::uint32_t count, Variant* items, std::uint32_t* fetched)
{
    std::uint32_t done = 0;
    const HResult result = answer([&] {
        // The count is read again for each item, so a list that shrinks ends the walk early.
        for (; done < count && m_position < getCount(); ++done)
            items[done] = getItemDispatch(++m_position);
    });
    if (fetched)
        *fetched = done;
    return result == S_OK && done < count ? S_FALSE : result;
}

HResult KTCollection::skip(std::uint32_t count)
{
    return answer([&] {
        // With 5 items passed and 3 remaining in the list this gives 0, so the position never
        // moves back.
        const std::int64_t left = std::max(getCount() - m_position, 0);
        m_position += static_cast<std::int32_t>(std::min<std::int64_t>(left, count));
        return left < count ? S_FALSE : S_OK;
    });
}

HResult KTCollection::reset()
{
    m_position = 0;
    return S_OK;
}

HResult KTCollection::cloneEnumerator(Ref<plat::IEnumVARIANT>& out)
{
    return answer([&] {
        const Ref<KTCollection> copy = clone();
        copy->m_position = m_position;
        out = copy;
    });
}
