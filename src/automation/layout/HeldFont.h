#pragma once

#include "automation/base/VCOMFront.h"
#include "interfaces/IFontDisp.h"

#include <functional>

class FontManager;
class LogicalFont;

// The font object that a host has got from an automation object, or has given to it. When the host changes that font
// object, the owner is notified of the new font.
class HeldFont {
public:
    using OnChange = std::function<KTCode()>; // calls find() if it can take the change

    HeldFont(const plat::Guid& interfaceId, OnChange);
    HeldFont(const HeldFont&) = delete;
    HeldFont& operator=(const HeldFont&) = delete;
    ~HeldFont();

    // Returns the same font object for as long as it shows the owner's font.
    KTResult<Ref<IFontDisp>> get(LogicalFont* present);
    KTResult<LogicalFont*> set(IFontDisp*, FontManager&);
    KTResult<LogicalFont*> find(FontManager&); // the report's font for what the font object holds now

private:
    class Sink;

    KTCode hold(IFontDisp&);
    void release();

    Ref<Sink> m_sink;
    Ref<IFontDisp> m_object;
    LogicalFont* m_shown = nullptr; // null when the font object has a change that its owner refused
    std::uint32_t m_cookie = 0;
};
