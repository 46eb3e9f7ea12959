#pragma once

#include "automation/base/VCOMFront.h"
#include "interfaces/IFontDisp.h"

class FontManager;
class LogicalFont;

// The font object that a host has got from an automation object, or has given to it. When the host changes that font
// object, the owner is notified of the new font. So the font object keeps its owner alive, and belongs to the host
// alone.
class HeldFont {
public:
    using OnChange = std::function<KTCode()>; // calls find() if it can take the change

    HeldFont(KTDualObject& owner, const plat::Guid& interfaceId, OnChange);
    HeldFont(const HeldFont&) = delete;
    HeldFont& operator=(const HeldFont&) = delete;
    ~HeldFont();

    // Returns the same font object for as long as the host holds it and it shows the owner's font.
    KTResult<Ref<IFontDisp>> get(LogicalFont* present);
    KTResult<LogicalFont*> set(IFontDisp*, FontManager&);
    KTResult<LogicalFont*> find(FontManager&); // the report's font for what the font object holds now

private:
    class Sink;

    KTCode hold(IFontDisp&);
    void release();

    KTDualObject& m_owner;
    const plat::Guid m_interfaceId;
    const OnChange m_onChange;
    Sink* m_sink = nullptr; // belongs to the font object
    IFontDisp* m_object = nullptr; // null once the host has released it
    LogicalFont* m_shown = nullptr; // null when the font object has a change that its owner refused
    std::uint32_t m_cookie = 0;
};
