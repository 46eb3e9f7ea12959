/*
 * Checks a font object through the interfaces a host uses, and the translation of host colours.
 * One font is queried for its property, dispatch and connection interfaces, so a change made
 * through one of them has to reach the advised sink and show in the values read through another.
 * The colour test is a plain table of inputs and results.
 */
#include "platform/drawing/StandardFont.h"
#include "interfaces/IFontDisp.h"
#include "platform/com/Connections.h"
#include "platform/drawing/SystemColours.h"

namespace plat {
namespace {

class Listener final : public Implements<Object, IPropertyNotifySink> {
public:
    HResult onChanged(std::int32_t member) override
    {
        // Keeps the order of arrival, so that order and number of the notifications can be
        // compared.
        members.push_back(member);
        return S_OK;
    }
    std::vector<std::int32_t> members;
};

TEST(StandardFont, tellsItsSinksWhatTheHostChanged)
{
    Ref<IFont> font = createStandardFont({.name = u"Arial", .size = {100000}});
    Ref<IFontDisp> disp = query<IFontDisp>(font.get());
    Ref<IConnectionPointContainer> container = query<IConnectionPointContainer>(font.get());
    Ref<IConnectionPoint> point;
    ASSERT_EQ(container->findConnectionPoint(IPropertyNotifySink::iid, point), S_OK);
    Ref<Listener> listener = makeObject<Listener>();
    std::uint32_t cookie = 0;
    ASSERT_EQ(point->advise(listener.get(), cookie), S_OK);

    Ref<IFont> old;
    // The copy is taken before the changes; the S_FALSE at the end shows that it doesn't follow
    // the original.
    ASSERT_EQ(font->clone(old), S_OK);
    EXPECT_EQ(font->isEqual(old.get()), S_OK);

    EXPECT_EQ(disp->put_Name(u"Calibri"), S_OK);
    const Variant bold[] = {Variant(true)};
    EXPECT_EQ(callByName(*disp, u"bold", CallKind::put, bold), S_OK);
    EXPECT_EQ(listener->members, (std::vector<std::int32_t> {0, 3}));

    StandardFontValues values;
    ASSERT_EQ(font->getValues(values), S_OK);
    // Bold comes back as weight 700, and the size is untouched.
    EXPECT_EQ(values, (StandardFontValues {.name = u"Calibri", .size = {100000}, .weight = 700}));
    EXPECT_EQ(font->isEqual(old.get()), S_FALSE);
}

TEST(SystemColours, refusesWhatIsNoColour)
{
    struct {
        std::uint32_t given;
        HResult result;
        Colour colour;
    } const cases[] = {
        {0x00123456, S_OK, 0x123456},
        {0x80000008, S_OK, 0}, // window text
        {0x80000005, S_OK, 0xFFFFFF}, // window
        {0x800000FF, E_INVALIDARG, 1},
        {0x02123456, E_INVALIDARG, 1},
        {0xFFFFFFFF, E_INVALIDARG, 1},
    };
    for (const auto& [given, result, colour] : cases) {
        // Starts at 1, which no successful case yields, so a refusal must leave it alone.
        Colour found = 1;
        EXPECT_EQ(translateColour(given, found), result) << given;
        EXPECT_EQ(found, colour);
    }
}

} // namespace
} // namespace plat
