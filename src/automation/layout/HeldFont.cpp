#include "automation/layout/HeldFont.h"

#include "ktlib/automation/KTVariant.h"
#include "ktlib/drawing/FontManager.h"
#include "platform/drawing/StandardFont.h"

class HeldFont::Sink final : public plat::Implements<plat::Object, plat::IPropertyNotifySink> {
public:
    Sink(HeldFont& held, const plat::Guid& interfaceId, OnChange onChange)
        : owner(&held)
        , m_interfaceId(interfaceId)
        , m_onChange(std::move(onChange))
    {
    }

    HResult onChanged(std::int32_t) override
    {
        if (!owner)
            return E_POINTER;
        owner->m_shown = nullptr;
        try {
            KTCode code = m_onChange();
            return code.failed() ? toHostResult(m_interfaceId, code) : S_OK;
        } catch (...) {
            return toHostResultOfException(m_interfaceId);
        }
    }

    HeldFont* owner; // the font object may keep the sink longer than its owner lives

private:
    plat::Guid m_interfaceId;
    OnChange m_onChange;
};

HeldFont::HeldFont(const plat::Guid& interfaceId, OnChange onChange)
    : m_sink(plat::makeObject<Sink>(*this, interfaceId, std::move(onChange)))
{
}

HeldFont::~HeldFont()
{
    m_sink->owner = nullptr;
    release();
}

void HeldFont::release()
{
    if (Ref<IFontDisp> object = std::exchange(m_object, nullptr))
        (void)unadviseConnectionSink(*object, m_cookie);
}

KTCode HeldFont::hold(IFontDisp& object)
{
    if (&object == m_object.get())
        return success;
    std::uint32_t cookie = 0;
    TRY(toCode(adviseConnectionSink(object, m_sink.get(), cookie)));
    release();
    m_object = &object;
    m_cookie = cookie;
    return success;
}

static KTResult<LogicalFont*> findFontOf(IFontDisp& object, FontManager& fonts)
{
    Ref<plat::IFont> values = plat::query<plat::IFont>(&object);
    if (!values)
        return toCode(plat::E_NOINTERFACE);
    if (LogicalFont* font = fonts.findFont(*values))
        return font;
    return refusals::invalidArgument;
}

KTResult<Ref<IFontDisp>> HeldFont::get(LogicalFont* present)
{
    if (!present)
        return toCode(E_FAIL);
    if (present != m_shown) {
        TRY(hold(*plat::query<IFontDisp>(present->getIFont().get())));
        m_shown = present;
    }
    return m_object;
}

KTResult<LogicalFont*> HeldFont::set(IFontDisp* object, FontManager& fonts)
{
    if (!object)
        return refusals::invalidArgument;
    LogicalFont* font = TRY(findFontOf(*object, fonts));
    TRY(hold(*object));
    return m_shown = font;
}

KTResult<LogicalFont*> HeldFont::find(FontManager& fonts) { return m_shown = TRY(findFontOf(*m_object, fonts)); }
