#pragma once

#include "ktlib/objects/KTObject.h"

// An object with an order of its own. Sorted arrays keep such objects.
class KTSortableObject : public KTObject {
public:
    bool isSortable() const override { return true; }

    // Returns true when this object sorts before the other.
    virtual bool compare(const KTSortableObject& other) const = 0;
    virtual std::uint32_t getKey() const { return 0; }
};
