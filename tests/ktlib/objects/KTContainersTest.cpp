/*
 * Exercises the containers for objects, strings and bits: who destroys an element, in what order
 * elements are walked, and what a read outside the range gives. Item serves as the element
 * throughout; its static counter shows which elements an array has really destroyed. CountingArray
 * checks that changes in bulk still pass through the virtual methods for single elements. Misses
 * and reads past the end are expected to give null or false rather than fail.
 */
#include "ktlib/objects/KTArrays.h"
#include "ktlib/objects/KTAssociationItem.h"
#include "ktlib/objects/KTMaps.h"
#include "ktlib/objects/KTObArray.h"
#include "ktlib/objects/KTStatusSink.h"

#include "messages/ktlib.h"

namespace {

// Sorting looks at the key alone, equality at key and label. Items such as 5/1 and 5/2 therefore
// tie in order and can still be told apart.
struct Item : KTSortableObject {
    std::uint32_t key;
    int label;
    explicit Item(std::uint32_t itsKey, int itsLabel = 0)
        : key(itsKey)
        , label(itsLabel)
    {
    }
    ~Item() override { ++destroyed; }
    bool compare(const KTSortableObject& other) const override { return key < static_cast<const Item&>(other).key; }
    bool isEqual(const KTObject& other) const override
    {
        const auto& item = static_cast<const Item&>(other);
        return key == item.key && label == item.label;
    }
    std::uint32_t getKey() const override { return key; }

    static inline int destroyed = 0;
};

// An array that counts its uses of the elements.
struct CountingArray : KTObArray {
    int uses = 0;
    bool add(KTObject* element) override
    {
        ++uses;
        return KTObArray::add(element);
    }
    // The count comes out right only if remove, setSize and removeAll all take elements out
    // through this override.
    void removeAt(std::size_t index) override
    {
        --uses;
        KTObArray::removeAt(index);
    }
};

} // namespace

TEST(KTObArray, destroysOnlyWhatItIsToldTo)
{
    // The counter is shared by the whole program, so it starts from zero here.
    Item::destroyed = 0;
    // Lives on the stack, so the array must let go of it without deleting it.
    Item kept(1);
    KTObjectArray<Item> array;
    array.add(&kept);
    array.add(new Item(2));
    array.add(new Item(3));
    array.insert(0, new Item(4));
    EXPECT_EQ(array.indexOf(&kept), 1);
    EXPECT_TRUE(array.remove(&kept));
    EXPECT_FALSE(array.remove(&kept));
    // The array now holds 4, 2, 3. Detaching hands ownership of 4 to the caller, deleteAt then
    // destroys 2 and deleteAll destroys 3, which makes two.
    std::unique_ptr<Item> detached(array.detach(0));
    EXPECT_EQ(detached->key, 4u);
    array.deleteAt(0);
    EXPECT_EQ(Item::destroyed, 1);
    array.deleteAll();
    EXPECT_EQ(Item::destroyed, 2);
    EXPECT_EQ(array.getAt(0), nullptr);
}

TEST(KTObArray, tellsDerivedArraysOfEveryElement)
{
    Item item(1);
    CountingArray array;
    for (int i = 0; i < 5; ++i)
        array.add(&item);
    // Takes out one of five entries for the same object; setSize(3) then drops one more of the
    // four left.
    array.remove(&item);
    array.setSize(3);
    EXPECT_EQ(array.uses, 3);
    array.removeAll();
    EXPECT_EQ(array.uses, 0);
}

TEST(KTObArray, isFullAt65535)
{
    Item item(1);
    KTObArray array;
    for (std::size_t i = 0; i < KTObArray::maxCount; ++i)
        ASSERT_TRUE(array.add(&item));
    EXPECT_FALSE(array.add(&item));
    EXPECT_FALSE(array.insert(0, &item));
    EXPECT_EQ(array.getCount(), 65535);
}

TEST(KTSortedObArray, putsEqualsInTheirOrder)
{
    Item items[] = {Item(5, 1), Item(3), Item(5, 2), Item(9), Item(5, 3)};
    KTSortedObArray array;
    for (Item& item : items)
        EXPECT_TRUE(array.insertSorted(item));
    std::string order;
    for (KTObject* element : array.getElements())
        order +=
            std::to_string(static_cast<Item*>(element)->key) + std::to_string(static_cast<Item*>(element)->label) + " ";
    EXPECT_EQ(order, "30 51 52 53 90 ");

    std::size_t position = 0;
    EXPECT_EQ(array.find(Item(5, 3), position), &items[4]);
    EXPECT_EQ(position, 3u);
    // When nothing matches, the position tells where the element would go: behind the three fives,
    // at 4. Likewise key 4 belongs at 1, between 3 and 5.
    EXPECT_EQ(array.find(Item(5, 9), position), nullptr);
    EXPECT_EQ(position, 4u);
    EXPECT_EQ(array.findByKey(9, position), &items[3]);
    EXPECT_EQ(array.findByKey(4, position), nullptr);
    EXPECT_EQ(position, 1u);

    Item twin(5, 2);
    // An equal element is already there, so that one is returned and the twin stays outside.
    EXPECT_EQ(array.insertUnique(twin), &items[2]);
    Item fresh(5, 4);
    EXPECT_EQ(array.insertUnique(fresh), &fresh);
    EXPECT_EQ(array.getCount(), 6);
}

TEST(KTOrderedMap, isWalkedInOrderOfInsertion)
{
    KTOrderedMap<KTString, int> map;
    for (const char16_t* key : {u"zebra", u"ant", u"Zebra", u"cow"})
        map.set(key, map.getCount());
    map.set(u"zebra", 10); // keeps its place
    map.remove(u"ant");
    map.set(u"ant", 11); // a new one
    auto walk = [](const auto& of) {
        std::string keys;
        for (const auto& [key, value] : of)
            keys += key.toUtf8() + std::to_string(value) + " ";
        return keys;
    };
    EXPECT_EQ(walk(map), "zebra10 Zebra2 cow3 ant11 ");

    auto copy = map;
    auto moved = std::move(map);
    moved.removeAll();
    EXPECT_EQ(*copy.find(u"cow"), 3);
    // Removing returns the place that follows, so the loop steps on by itself only when it keeps
    // an entry. Values 10 and 11 go, 2 and 3 stay.
    for (auto place = copy.begin(); place != copy.end();)
        place = place->second > 9 ? copy.remove(place) : std::next(place);
    EXPECT_EQ(walk(copy), "Zebra2 cow3 ");
    EXPECT_EQ(copy.find(u"ant"), nullptr);
}

TEST(KTIndexMapStringToOb, keepsTheOrderInstalled)
{
    Item items[] = {Item(2), Item(1), Item(2), Item(3)};
    KTIndexMapStringToOb map;
    map.set(u"a", &items[0]);
    map.set(u"b", &items[1]);
    // True means that the first element belongs behind the second, so this comparison gives rising
    // keys: b 1, a 2, c 2, d 3.
    map.setOrder([](const KTObject* a, const KTObject* b) {
        return static_cast<const Item*>(a)->key > static_cast<const Item*>(b)->key;
    });
    map.set(u"d", &items[3]);
    map.set(u"c", &items[2]);
    auto keys = [&] {
        std::string all;
        for (const auto& entry : map.getSorted())
            all += entry.key->toUtf8();
        return all;
    };
    EXPECT_EQ(keys(), "bacd");
    // Now b has key 3 like d, and a newly set value goes behind its equals.
    map.set(u"b", &items[3]);
    EXPECT_EQ(keys(), "acdb");
    map.remove(u"c");
    // Without an order the entries stay as they were last sorted, which is why b remains behind d.
    map.setOrder(nullptr);
    EXPECT_EQ(keys(), "adb");
    EXPECT_EQ(map.find(u"d"), &items[3]);
}

TEST(KTBitArray, keepsTheBytesOfTheMasks)
{
    KTBitArray bits;
    // Setting a bit past the end grows the array to ten bits. Bit 9 is bit 1 of the second byte,
    // 0x02, as bits count from the lowest.
    bits.set(9);
    bits.set(0);
    EXPECT_EQ(bits.getCount(), 10u);
    EXPECT_THAT(bits.getBytes(), testing::ElementsAre(0x01, 0x02));
    EXPECT_FALSE(bits[1000]);

    std::uint8_t stored[] = {0xFF, 0xFF, 0xFF};
    KTBitArray loaded(11, stored); // bits behind the last don't count
    // Of the second byte only bits 8 to 10 were loaded, hence 0x07. Growing must not bring the
    // others back.
    loaded.setCount(24);
    EXPECT_THAT(loaded.getBytes(), testing::ElementsAre(0xFF, 0x07, 0x00));
}

TEST(KTObjectGrid, growsWithItsCells)
{
    Item item(1);
    KTObjectGrid grid;
    // Row 2 and column 3 count from zero, so the grid becomes three rows by four columns.
    grid.setAt(2, 3, &item);
    EXPECT_EQ(grid.getRowCount(), 3u);
    EXPECT_EQ(grid.getColumnCount(), 4u);
    EXPECT_EQ(grid.getAt(2, 3), &item);
    EXPECT_EQ(grid.getAt(0, 3), nullptr);
    EXPECT_EQ(grid.getAt(9, 9), nullptr);
}
