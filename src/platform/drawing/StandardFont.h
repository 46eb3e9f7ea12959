#pragma once

#include "platform/com/Unknown.h"
#include "platform/com/Variant.h"

namespace plat {

struct StandardFontValues {
    std::u16string name;
    Currency size; // points
    std::int16_t weight = 400;
    std::int16_t characterSet = 1;
    bool italic = false;
    bool underline = false;
    bool strikethrough = false;
    bool operator==(const StandardFontValues&) const = default;
};

// The engine's side of a font that a host holds and changes through IFontDisp. After each change the object notifies
// its IPropertyNotifySinks with the member's id.
struct IFont : IUnknown {
    static constexpr Guid iid {"{BEF6E002-A874-101A-8BBA-00AA00300CAB}"};

    virtual HResult getValues(StandardFontValues& out) = 0;
    virtual HResult clone(Ref<IFont>& out) = 0; // without the sinks
    virtual HResult isEqual(IFont* other) = 0; // S_FALSE when any value differs

protected:
    ~IFont() = default;
};

Ref<IFont> createStandardFont(const StandardFontValues&);

} // namespace plat
