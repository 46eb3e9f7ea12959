/*
 * Ties a font object in a host's hands to the automation object it came from, through a property
 * change sink. The font object's connection keeps the sink alive and the sink keeps the owner
 * alive, while HeldFont has only plain pointers to both. A change clears m_shown and calls the
 * owner, which accepts it by calling find.
 */
#include "automation/layout/HeldFont.h"

#include "ktlib/automation/KTVariant.h"
#include "ktlib/drawing/FontManager.h"
#include "platform/drawing/StandardFont.h"

class HeldFont::Sink final : public plat::Implements<plat::Object, plat::IPropertyNotifySink> {
public:
    explicit Sink(HeldFont& held)
        : held(&held)
        , m_owner(&held.m_owner)
    {
    }
    ~Sink() override
    {
        // Runs with held set when the font object lets go of the sink. The pointers are cleared
        // before m_owner is released, since that may destroy the HeldFont.
        if (held) {
            held->m_sink = nullptr;
            held->m_object = nullptr;
            held->m_shown = nullptr;
        }
    }

    HResult onChanged(std::int32_t) override
    {
        if (!held)
            return E_POINTER;
        // Cleared first, so that after a refusal the next get makes a new font object.
        held->m_shown = nullptr;
        try {
            const KTCode code = held->m_onChange();
            return code.failed() ? toHostResult(held->m_interfaceId, code) : S_OK;
        } catch (...) {
            return plat::resultOfException();
        }
    }

    HeldFont* held; // null when its owner shows another font object

private:
    Ref<KTDualObject> m_owner;
};

HeldFont::HeldFont(KTDualObject& owner, const plat::Guid& interfaceId, OnChange onChange)
    : m_owner(owner)
    , m_interfaceId(interfaceId)
    , m_onChange(std::move(onChange))
{
}

HeldFont::~HeldFont() { release(); }

void HeldFont::release()
{
    if (!m_sink)
        return;
    // Detached before the disconnection, which can destroy the sink.
    std::exchange(m_sink, nullptr)->held = nullptr;
    (void)unadviseConnectionSink(*std::exchange(m_object, nullptr), m_cookie);
}

KTCode HeldFont::hold(IFontDisp& object)
{
    if (&object == m_object)
        return success;
    const Ref<Sink> sink = plat::makeObject<Sink>(*this);
    std::uint32_t cookie = 0;
    if (const HResult result = adviseConnectionSink(object, sink.get(), cookie); failed(result)) {
        // Keeps the sink's destructor from clearing the pointers of the connection still in place.
        sink->held = nullptr;
        return toCode(result);
    }
    release();
    m_sink = sink.get();
    m_object = &object;
    m_cookie = cookie;
    return success;
}

static KTResult<LogicalFont*> findFontOf(IFontDisp& object, FontManager& fonts)
{
    const Ref<plat::IFont> values = plat::query<plat::IFont>(&object);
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
    if (present == m_shown)
        return Ref<IFontDisp>(m_object);
    const Ref<IFontDisp> made = plat::query<IFontDisp>(present->getIFont().get());
    TRY(hold(*made));
    m_shown = present;
    return made;
}

KTResult<LogicalFont*> HeldFont::set(IFontDisp* object, FontManager& fonts)
{
    if (!object)
        return refusals::invalidArgument;
    // Looked up before hold, so an unknown font leaves the present connection alone.
    LogicalFont* font = TRY(findFontOf(*object, fonts));
    TRY(hold(*object));
    return m_shown = font;
}

// Needs a held font object, as there is during the change callback.
KTResult<LogicalFont*> HeldFont::find(FontManager& fonts) { return m_shown = TRY(findFontOf(*m_object, fonts)); }
