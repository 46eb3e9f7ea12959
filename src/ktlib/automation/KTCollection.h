#pragma once

#include "ktlib/automation/KTDualObject.h"
#include "platform/com/Enumerator.h"

// A list that hosts count, index and walk through. Derived classes say what it holds; items are asked for at each
// step, so the list may change during a walk.
class KTCollection : public plat::Implements<KTDualObject, plat::IEnumVARIANT> {
public:
    using Implements::Implements;

    virtual std::int32_t getCount() = 0;
    virtual Ref<IDispatch> getItemDispatch(std::int32_t position) = 0; // from 1; none outside 1 to the count
    virtual Ref<KTCollection> clone() = 0; // a new collection of the same items

private:
    HResult next(std::uint32_t count, Variant* items, std::uint32_t* fetched) override;
    HResult skip(std::uint32_t count) override;
    HResult reset() override;
    HResult cloneEnumerator(Ref<plat::IEnumVARIANT>& out) override;

    std::int32_t m_position = 0; // the number of items already enumerated
};
