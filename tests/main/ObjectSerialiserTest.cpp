#include "main/designers/ObjectSerialiser.h"

#include "platform/com/Components.h"

using namespace plat;

namespace {

class Factory final : public Implements<Object, ISerialiserFactory> { };
class Serialisable final : public Implements<Object, ISerialisable> { };

// Succeeds only for the target 7, and only after it was given a factory.
class Serialiser final : public Implements<Object, IObjectSerialiser> {
public:
    HResult write(ISerialisable&, std::int32_t options, std::int32_t target) override
    {
        return m_factory && options == 0 && target == 7 ? S_OK : E_FAIL;
    }
    HResult setFactory(ISerialiserFactory& factory) override
    {
        // Kept as a counted reference, since write checks later that a factory was given.
        m_factory = &factory;
        return S_OK;
    }

private:
    Ref<ISerialiserFactory> m_factory;
};

} // namespace

TEST(ObjectSerialiser, needsBothComponentsAndAnObjectThatCanBeWritten)
{
    static constexpr Component serialiser[] = {{IObjectSerialiser::classId, createComponent<Serialiser>}};
    static constexpr Component factory[] = {{ISerialiserFactory::classId, createComponent<Factory>}};
    const Ref<IUnknown> object = makeObject<Serialisable>()->getIdentity();
    EXPECT_EQ(serialiseObject(*object, 7), REGDB_E_CLASSNOTREG);
    registerComponents(serialiser);
    // One component is not enough: without the factory the call still reports an unregistered
    // class.
    EXPECT_EQ(serialiseObject(*object, 7), REGDB_E_CLASSNOTREG);
    registerComponents(factory);
    EXPECT_EQ(serialiseObject(*object, 7), S_OK);
    EXPECT_EQ(serialiseObject(*object, 8), E_FAIL);
    // A Factory offers no ISerialisable, so it is refused although both components are now
    // registered.
    EXPECT_EQ(serialiseObject(*makeObject<Factory>()->getIdentity(), 7), E_UNEXPECTED);
}
