/*
 * Keeps one set of font values and offers it to a host property by property and to the engine as a
 * whole. Reads go through get(), which copies a value out. Writes go through put(), which stores
 * the value first and then walks the connection point to tell each sink the member's id. A clone
 * starts with the same values but a connection point of its own.
 */
#include "platform/drawing/StandardFont.h"

#include "interfaces/IFontDisp.h"
#include "platform/com/Connections.h"
#include "platform/com/Dual.h"
#include "platform/com/Listeners.h"

namespace plat {

namespace {

constexpr std::int16_t normalWeight = 400;
constexpr std::int16_t boldWeight = 700;

class StandardFont final : public Dual<Object, IFontDisp, IFont> {
public:
    explicit StandardFont(const StandardFontValues& values)
        : m_values(values)
    {
    }

    HResult get_Name(Bstr& result) override { return get(result, Bstr(m_values.name)); }
    HResult put_Name(std::u16string_view value) override { return put(0, m_values.name, value); }
    HResult get_Size(Currency& result) override { return get(result, m_values.size); }
    HResult put_Size(Currency value) override { return put(2, m_values.size, value); }
    // The middle between the two weights is 550, so 550 still reads as not bold and 551 as bold.
    HResult get_Bold(bool& result) override { return get(result, m_values.weight > (normalWeight + boldWeight) / 2); }
    // Replaces the exact weight: 300 doesn't come back when bold is set and cleared, but becomes
    // 400.
    HResult put_Bold(bool value) override { return put(3, m_values.weight, value ? boldWeight : normalWeight); }
    HResult get_Italic(bool& result) override { return get(result, m_values.italic); }
    HResult put_Italic(bool value) override { return put(4, m_values.italic, value); }
    HResult get_Underline(bool& result) override { return get(result, m_values.underline); }
    HResult put_Underline(bool value) override { return put(5, m_values.underline, value); }
    HResult get_Strikethrough(bool& result) override { return get(result, m_values.strikethrough); }
    HResult put_Strikethrough(bool value) override { return put(6, m_values.strikethrough, value); }
    HResult get_Weight(std::int16_t& result) override { return get(result, m_values.weight); }
    HResult put_Weight(std::int16_t value) override { return put(7, m_values.weight, value); }
    HResult get_Charset(std::int16_t& result) override { return get(result, m_values.characterSet); }
    HResult put_Charset(std::int16_t value) override { return put(8, m_values.characterSet, value); }

    HResult getValues(StandardFontValues& out) override { return get(out, m_values); }
    HResult clone(Ref<IFont>& out) override { return get(out, createStandardFont(m_values)); }
    HResult isEqual(IFont* other) override
    {
        StandardFontValues values;
        if (!other)
            return E_POINTER;
        // Asks through the interface, so the other font needn't be a StandardFont. Its failure is
        // passed on, not reported as a difference.
        const HResult result = other->getValues(values);
        return failed(result) ? result : values == m_values ? S_OK : S_FALSE;
    }

private:
    template <typename T>
    static HResult get(T& result, const T& value)
    {
        result = value;
        return S_OK;
    }
    template <typename T, typename U>
    HResult put(std::int32_t member, T& place, U value)
    try {
        // Not compared with the old value: putting the same one again must still reach the sinks,
        // or a retry after E_OUTOFMEMORY would do nothing.
        place = value;
        HResult result = S_OK;
        const Ref<IUnknown> alive = getIdentity(); // a sink may release the font
        ConnectionPoint::Walk sinks(m_sinks);
        while (const Ref<IUnknown> sink = sinks.next()) {
            // Whoever shows the font lacked memory to follow, and does so when the value is put again.
            auto tell = [&] { return static_cast<IPropertyNotifySink*>(sink.get())->onChanged(member); };
            // The walk goes on after a failure, so that later sinks hear of the change too. The
            // new value stays even then.
            if (callListener(tell) == E_OUTOFMEMORY)
                result = E_OUTOFMEMORY;
        }
        return result;
    } catch (...) {
        // Assigning a name can throw for lack of memory; the caller gets that as a result code.
        return resultOfException();
    }

    StandardFontValues m_values;
    ConnectionPoint m_sinks {*this, IPropertyNotifySink::iid};
};

} // namespace

Ref<IFont> createStandardFont(const StandardFontValues& values)
{
    return Ref<IFont>(makeObject<StandardFont>(values).get());
}

} // namespace plat
