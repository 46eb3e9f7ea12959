/*
 * Prompt values are turned from text to variants and back, and a PromptManager is tested as the
 * store of parameters, groups and value sources. These refer to each other by URI: a parameter
 * names its group, and a group names its source. The manager therefore looks objects up by URI and
 * type, keeps names unique within a type, and removes a group or source once nothing names it. The
 * fixture's helpers add objects and return references into the manager, which the tests go on
 * using after further changes.
 */
#include "prompting/PromptManager.h"

#include "ktlib/files/KTMemFile.h"

// Each text has to come back unchanged, so only the exact written form can be listed. Strings keep
// their outer spaces, and an empty text is accepted for numbers and dates too.
TEST(PromptValue, comesBackFromItsText)
{
    using enum PromptValueKind;
    struct Case {
        PromptValueKind kind;
        const char16_t* text; // as it is written
    } const cases[] = {
        {number, u"-12.5"},
        {currency, u"0.07"},
        {boolean, u"true"},
        {boolean, u"false"},
        {date, u"2024-02-29"},
        {date, u"0031-01-01"},
        {dateTime, u"1850-12-31 23:59:59"},
        {PromptValueKind::time, u"06:00:01"},
        {string, u" any text "},
        {string, u""},
        {number, u""},
        {date, u""},
    };
    for (const Case& one : cases) {
        KTResult<plat::Variant> value = promptTextToValue(one.kind, one.text);
        ASSERT_TRUE(value.succeeded()) << KTString(one.text).toUtf8();
        EXPECT_EQ(*promptValueToText(one.kind, *value), one.text);
    }
    // A date alone is read as midnight and comes back longer than it was, so it can't be a case
    // above.
    EXPECT_EQ(*promptValueToText(dateTime, *promptTextToValue(dateTime, u"2024-02-29")), u"2024-02-29 00:00:00");
}

// Reading is strict: the whole text must fit the kind, without a trailing space or a missing part.
// 2023 has no 29 February, unlike 2024 above, there is no year 0, and a day ends at 23:59:59.
TEST(PromptValue, refusesWhatIsNoValue)
{
    using enum PromptValueKind;
    struct Case {
        PromptValueKind kind;
        const char16_t* text;
    } const cases[] = {
        {number, u"1,5"},
        {number, u"12 "},
        {currency, u"inf"},
        {boolean, u"1"},
        {date, u"2023-02-29"},
        {date, u"2023-02"},
        {date, u"2023-02-01 10:00:00"},
        {date, u"0000-01-01"},
        {PromptValueKind::time, u"24:00:00"},
        {PromptValueKind::time, u"2023-02-01"},
        {dateTime, u"2023-02-01 "},
        {dateTime, u"10:00:00"},
    };
    for (const Case& one : cases)
        EXPECT_TRUE(promptTextToValue(one.kind, one.text).failed()) << KTString(one.text).toUtf8();
    // The other direction can fail as well, when the variant holds no number.
    EXPECT_TRUE(promptValueToText(number, plat::Variant(u"many")).failed());
}

// Each test gets a fresh manager. The helpers dereference both the result and the pointer in it,
// so they may only be used where adding succeeds, which means with a name that its type doesn't
// have yet.
class Prompts : public testing::Test {
protected:
    PromptParameter& parameter(const KTString& name, const KTString& groupUri)
    {
        return **manager.addObject(PromptParameter {.uri = {}, .name = name, .groupUri = groupUri});
    }
    PromptGroup& group(const KTString& name, const KTString& sourceUri = {})
    {
        return **manager.addObject(
            PromptGroup {.uri = {}, .name = name, .prompts = {Prompt {.name = name}}, .sourceUri = sourceUri});
    }
    PromptValueSource& source(const KTString& name)
    {
        return **manager.addObject(PromptValueSource {.uri = {}, .name = name});
    }

    // The callback below writes to this counter, so it has to be declared before the manager and
    // outlive it.
    int changes = 0;
    PromptManager manager {[this] { ++changes; }};
};

TEST_F(Prompts, areFoundByTheirURIs)
{
    PromptGroup& cities = group(u"Cities");
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(isObjectUri(cities.uri));
    KTString lower = cities.uri;
    // URIs are compared without regard to case, but the type has to fit: the same URI asked for as
    // a parameter finds nothing.
    lower.makeLower();
    EXPECT_EQ(manager.find<PromptGroup>(lower), &cities);
    EXPECT_EQ(manager.find<PromptParameter>(cities.uri), nullptr);

    EXPECT_TRUE(manager.addObject(PromptGroup {.uri = {}, .name = u"CITIES"}).failed()); // names only once
    EXPECT_EQ(manager.getObjects<PromptGroup>().size(), 1);
    // The new name keeps the spelling that was asked for, though it clashes with Cities.
    EXPECT_EQ(manager.makeUniqueName<PromptGroup>(u"cities"), u"cities 2");

    group(u"Streets");
    EXPECT_TRUE(manager.updateObject(PromptGroup {.uri = cities.uri, .name = u"streets"}).failed());
    // An update replaces the whole object in place. The reference sees the new name, and the
    // prompts are gone because the new value has none.
    EXPECT_TRUE(manager.updateObject(PromptGroup {.uri = cities.uri, .name = u"Towns"}).succeeded());
    EXPECT_EQ(cities.name, u"Towns");
    EXPECT_TRUE(cities.prompts.empty());
    // An unknown URI is no error, but nothing is added for it either: the count stays 2.
    EXPECT_TRUE(manager.updateObject(PromptGroup {.uri = u"vxobj://none", .name = u"X"}).succeeded());
    EXPECT_EQ(manager.getObjects<PromptGroup>().size(), 2);
}

TEST_F(Prompts, areNumberedWhereNamesRecur)
{
    // The first group is plain City and the second is City 2, so twenty of them end with City 20,
    // and 21 is the next free number.
    for (int i = 0; i < 20; ++i)
        group(manager.makeUniqueName<PromptGroup>(u"City"));
    EXPECT_EQ(manager.makeUniqueName<PromptGroup>(u"CITY"), u"CITY 21");
    EXPECT_EQ(manager.getObjects<PromptGroup>().back().name, u"City 20");

    // A parameter may be called City although a group is, since names are unique only within a
    // type.
    PromptParameter& city = parameter(u"City", {});
    manager.rename(city, u"Town");
    EXPECT_TRUE(manager.isNameUnique<PromptParameter>(u"city"));
    EXPECT_FALSE(manager.isNameUnique<PromptParameter>(u"town"));
    // With its own URI given, a parameter doesn't stand in the way of its own name.
    EXPECT_TRUE(manager.isNameUnique<PromptParameter>(u"town", city.uri));
    // The URI is copied because the original belongs to the parameter that is being removed. The
    // reference must not be used afterwards.
    EXPECT_TRUE(manager.removeParameter(KTString(city.uri)).succeeded());
    EXPECT_TRUE(manager.isNameUnique<PromptParameter>(u"town"));
}

// A group is removed with the last parameter that names it, and a source of values with the last group.
TEST_F(Prompts, goWhenNothingNamesThem)
{
    // The URIs are kept as copies, since the objects that own them go away during the test.
    KTString values = source(u"Query").uri;
    KTString shared = group(u"Shared", values).uri;
    KTString other = group(u"Other", values).uri;
    KTString first = parameter(u"First", shared).uri;
    KTString second = parameter(u"Second", shared).uri;
    // No group has this URI, and the parameter can still be removed.
    KTString third = parameter(u"Third", u"eor://group").uri;

    EXPECT_TRUE(manager.removeParameter(first).succeeded());
    EXPECT_NE(manager.find<PromptGroup>(shared), nullptr);
    EXPECT_TRUE(manager.removeParameter(third).succeeded());

    PromptManager mainReport;
    // The first manager doesn't know the parameter, so the call has to find the one that does.
    PromptManager* managers[] = {&mainReport, &manager};
    EXPECT_TRUE(PromptManager::updatePromptGroup(managers, second, other).succeeded());
    // The second parameter was the last to name the shared group, which goes when it moves. The
    // source stays, as the other group still names it.
    EXPECT_EQ(manager.find<PromptGroup>(shared), nullptr);
    EXPECT_NE(manager.find<PromptValueSource>(values), nullptr);
    // One removal sets off the rest: the parameter takes the other group with it, and that group
    // the source.
    EXPECT_TRUE(manager.removeParameter(second).succeeded());
    EXPECT_TRUE(manager.dump().isEmpty()) << manager.dump().toUtf8();
    EXPECT_TRUE(manager.removeParameter(second).failed());
}

TEST_F(Prompts, findTheOneThatAsks)
{
    PromptGroup& both = group(u"Place");
    // This comes before any pointer to a prompt is taken, since growing the vector may move its
    // elements.
    both.prompts.push_back({.name = u"City"});
    PromptParameter& city = parameter(u"City", both.uri);
    // Without a binding the first prompt is found, even though the second one has the parameter's
    // name.
    EXPECT_EQ(manager.findPrompt(city), &both.prompts[0]);
    EXPECT_TRUE(manager.setParameterBinding(city.uri, {}).succeeded()); // says nothing
    EXPECT_FALSE(city.binding);

    struct Case {
        std::int32_t index;
        const Prompt* prompt;
    } const cases[] = {{1, &both.prompts[1]}, {2, nullptr}, {-1, nullptr}};
    // Indexes count from 0, so of two prompts only 0 and 1 exist. An index outside gives null and
    // doesn't fall back to the first prompt.
    for (const Case& one : cases) {
        PromptBinding binding {.first = {}, .second = {}, .third = {}, .promptIndex = one.index, .valueIndex = 0};
        EXPECT_TRUE(manager.setParameterBinding(city.uri, binding).succeeded());
        EXPECT_EQ(manager.findPrompt(city), one.prompt) << one.index;
    }
}

TEST_F(Prompts, comeBackFromStreams)
{
    PromptGroup& place = group(u"Place", source(u"Query").uri);
    place.prompts[0].rows = {{u"1", u"one"}, {u"2", u""}};
    place.prompts[0].kind = PromptValueKind::number;
    PromptParameter& city = parameter(u"City", place.uri);
    city.binding = PromptBinding {.first = u"a", .second = {}, .third = u"c", .promptIndex = 0, .valueIndex = 2};
    city.initialValues = {{.start = u"1", .end = u"5", .isRange = true}};

    PromptManager copy;
    KTMemFile parameters;
    ASSERT_TRUE(manager.saveObjects<PromptParameter>(parameters).succeeded());
    // The argument only tells the type. A failed ASSERT leaves just the lambda, and the test goes
    // on.
    auto pass = [&]<typename T>(T) {
        KTMemFile file;
        ASSERT_TRUE(manager.saveObjects<T>(file).succeeded());
        ASSERT_TRUE(file.seek(0).succeeded());
        ASSERT_TRUE(copy.loadObjects<T>(file).succeeded());
    };
    // Parameters are loaded before the groups they name, so a URI may lead nowhere while loading.
    pass(PromptParameter());
    pass(PromptGroup());
    pass(PromptValueSource());
    EXPECT_EQ(copy.dump(), manager.dump());

    std::vector<std::byte> content(parameters.getContent().begin(), parameters.getContent().end());
    // Each beginning of the stream, from none of its bytes to all but the last, has to be refused.
    // A changed byte may go unnoticed, for instance inside a name, so that result is ignored; but
    // whatever gets loaded must still have a kind within the enumeration.
    for (std::size_t i = 0; i < content.size(); ++i) {
        KTMemFile cut(std::vector<std::byte>(content.begin(), content.begin() + static_cast<std::ptrdiff_t>(i)));
        EXPECT_TRUE(copy.loadObjects<PromptParameter>(cut).failed());
        std::vector<std::byte> damaged = content;
        damaged[i] ^= std::byte {0xFF};
        KTMemFile changed(std::move(damaged));
        (void)copy.loadObjects<PromptParameter>(changed);
        for (const PromptParameter& loaded : copy.getObjects<PromptParameter>())
            EXPECT_LE(static_cast<int>(loaded.kind), static_cast<int>(PromptValueKind::time));
    }
}
