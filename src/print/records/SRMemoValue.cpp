#include "print/records/SRMemoValue.h"

// Enough to end a text even when a damaged file gave it an odd length.
static constexpr std::size_t terminatorSize = 3;

void SRMemoValue::clear()
{
    m_store.reset();
    m_isSet = false;
}

void SRMemoValue::setBuffer(std::span<const std::byte> bytes)
{
    m_bytes.assign(bytes.begin(), bytes.end());
    terminate();
    m_isSet = true;
}

void SRMemoValue::setSource(SRLongValueStore& store, const SRLongValueReference& reference)
{
    m_store = store.shared_from_this();
    m_reference = reference;
    m_isSet = true;
}

KTResult<std::span<const std::byte>> SRMemoValue::load()
{
    assert(m_isSet);
    if (m_store) {
        TRY(m_store->readLongValue(m_reference, m_bytes));
        terminate();
    }
    return std::span<const std::byte>(m_bytes).first(m_bytes.size() - terminatorSize);
}

void SRMemoValue::terminate()
{
    m_bytes.resize(m_bytes.size() + terminatorSize);
    m_store.reset();
}
