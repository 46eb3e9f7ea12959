#pragma once

#include "ktlib/objects/KTObject.h"

#include <memory>
#include <span>
#include <string_view>
#include <variant>

// What an item belongs to: an object, a number or a name.
using KTAssociationKey = std::variant<const KTObject*, std::uint32_t, std::u16string_view>;

// An item of a list that is searched by key.
class KTAssociationItem : public KTObject {
public:
    virtual bool isKey(const KTAssociationKey&) const = 0;
};

// Returns the first item that matches the key, or null.
template <typename Items>
auto findByKey(const Items& items, const KTAssociationKey& key) -> decltype(&**std::begin(items))
{
    for (const auto& item : items) {
        if (item->isKey(key))
            return &*item;
    }
    return nullptr;
}
