#pragma once

#include "reportdef/fieldmgr/values/RDTypedValue.h"

// Where a long value of the saved records lies.
struct SRLongValueReference {
    std::uint32_t block = 0;
    std::uint32_t length = 0;
    std::uint64_t offset = 0; // in the block
};

// Holders share the store while they refer to a value in it.
class SRLongValueStore : public std::enable_shared_from_this<SRLongValueStore> {
public:
    virtual KTCode readLongValue(const SRLongValueReference&, RDValueBytes&) = 0;

protected:
    ~SRLongValueStore() = default;
};

// Holds a memo, a picture or a long text of a record. A saved value is read only when it is asked for.
class SRMemoValue {
public:
    bool isSet() const { return m_isSet; }
    void clear();
    void setBuffer(std::span<const std::byte>);
    void setSource(SRLongValueStore&, const SRLongValueReference&);
    KTResult<std::span<const std::byte>> load(); // the bytes are always followed by a terminating 0

private:
    void terminate();

    RDValueBytes m_bytes;
    std::shared_ptr<SRLongValueStore> m_store; // until the value is loaded
    SRLongValueReference m_reference;
    bool m_isSet = false;
};
