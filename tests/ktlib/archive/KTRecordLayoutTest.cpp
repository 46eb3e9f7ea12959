/*
 * Checks that objects described by tables of fields can be stored as records, loaded again and
 * dumped as text. A type's static layout() gives the record's type, version, level and fields, and
 * the store, load and dump functions work from it. Box takes in the record of its base Object and
 * adds fields and parts of its own, so one sample covers nesting, optional values, lists and owned
 * pointers. The archive is written, rewound and then read in the same order.
 */
#include "ktlib/archive/KTRecordLayout.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

namespace {

enum class Kind { none, line, box };

struct Hyperlink {
    KTString bookmark;
    KTString uri;
    bool operator==(const Hyperlink&) const = default;

    bool isSet() const { return !bookmark.isEmpty(); }
    static KTRecordLayout layout()
    {
        // Static because the returned layout refers to this array and doesn't own it. The bookmark
        // stands before the uri since isSet() looks at it.
        static constexpr KTRecordField fields[] = {
            stored<&Hyperlink::bookmark>("bookmark"),
            onlyIf<&Hyperlink::isSet>(stored<&Hyperlink::uri>("uri")),
        };
        return {.type = RecordType {357}, .version = 0x700, .level = 2, .fields = fields};
    }
};

struct Connection {
    std::int32_t place = 0;
    bool operator==(const Connection&) const = default;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {stored<&Connection::place>("place")};
        return {.type = RecordType {274}, .version = 0x700, .level = 1, .fields = fields};
    }
};

// The common part of an object, as older and newer writers know it.
class Object {
public:
    virtual ~Object() = default;
    virtual KTCode store(KTRecordArchive& archive) const { return storeRecord(archive, *this); }
    virtual KTCode load(KTRecordArchive& archive)
    {
        TRY(loadRecord(archive, *this));
        // The sample's -300 becomes 300 here. The dump of a loaded Box expects 300 too, so its
        // base part must pass through this method. If loading fails, TRY returns before this step.
        width = std::abs(width);
        return success;
    }

    std::int32_t width = 0;
    KTString name;
    std::optional<Hyperlink> link;
    // Stays -1 when a record ends before this field, which is how the tests tell a short record
    // from a whole one.
    std::int32_t repositoryResult = -1;

    static KTRecordLayout olderLayout() { return layoutOf(2); }
    static KTRecordLayout layout() { return layoutOf(4); }

private:
    // Both layouts share one array, so the older one is an exact beginning of the whole: width and
    // name. Type, version and level are equal. A count other than 2 gives the whole layout.
    static KTRecordLayout layoutOf(std::size_t count)
    {
        static constexpr KTRecordField fields[] = {
            stored<&Object::width>("width"),
            stored<&Object::name>("name"),
            stored<&Object::link>("link"),
            stored<&Object::repositoryResult>("repositoryResult"),
        };
        static constexpr KTRecordLayout whole {
            .type = RecordType {158}, .version = 0x700, .level = 4, .fields = fields};
        static constexpr KTRecordLayout older {
            .type = RecordType {158}, .version = 0x700, .level = 4, .fields = std::span(fields).first(2)};
        return count == 2 ? older : whole;
    }
};

class Box final : public Object {
public:
    // Repeated from Object because the layout follows the static type of *this; the inherited
    // method would store the Object part alone.
    KTCode store(KTRecordArchive& archive) const override { return storeRecord(archive, *this); }
    KTCode load(KTRecordArchive& archive) override { return loadRecord(archive, *this); }

    // Units are lost: 120 is stored as 12, but so is 125, which comes back as 120.
    KTCode storeDepth(KTRecordArchive& archive) const { return archive.store(depth / 10); }
    KTCode loadDepth(KTRecordArchive& archive)
    {
        TRY(archive.load(depth));
        // Clamped before the multiplication, so that a damaged number can't overflow: the result
        // lies between 0 and 10000.
        depth = std::clamp(depth, 0, 1000) * 10;
        return success;
    }

    Kind kind = Kind::none;
    double weight = 0;
    std::int32_t depth = 0; // kept in tens
    bool closes = false;
    std::uint32_t colour = 0;
    std::optional<std::uint32_t> child;
    std::vector<KTString> captions;
    std::vector<std::int16_t> numbers;
    std::vector<std::byte> picture;
    TwipPoint end;
    std::vector<Connection> connections;
    std::unique_ptr<Connection> first;
    std::unique_ptr<Hyperlink> none;

    // The count goes with the fields, ahead of the parts that hold the elements. The order of the
    // entries is also the order of the lines in the dump.
    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            baseRecord<Box, Object>("object"),
            stored<&Box::kind>("kind"),
            stored<&Box::weight>("weight"),
            byHand<&Box::storeDepth, &Box::loadDepth>("depth"),
            stored<&Box::closes>("closes"),
            compressed<&Box::colour>("colour"),
            stored<&Box::child>("child"),
            stored<&Box::captions>("captions"),
            stored<&Box::numbers, std::uint32_t>("numbers"),
            stored<&Box::picture, std::uint32_t>("picture"),
            stored<&Box::end>("end"),
            countOf<&Box::connections>("nConnections"),
        };
        static constexpr KTRecordField parts[] = {
            elementsOf<&Box::connections>("connections"),
            stored<&Box::first>("first"),
            stored<&Box::none>("none"),
        };
        return {.type = RecordType {172},
            .version = 0x700,
            .level = 1,
            .fields = fields,
            .parts = parts,
            .end = RecordType {173}};
    }
};

// Gives the fields values other than their defaults, so that one lost on the way is noticed. Only
// the pointer called none stays null, which the dump shows as "none none".
Box sample()
{
    Box box;
    box.width = -300; // stored by a faulty writer
    box.name = u"Box1";
    box.link = Hyperlink {u"b", u"http://a"};
    box.repositoryResult = 5;
    box.kind = Kind::box;
    box.weight = 1.5;
    box.depth = 120;
    box.closes = true;
    box.colour = 0xFFFFFF;
    box.child = 77;
    box.captions = {u"x", u""};
    box.numbers = {1, -2, 3};
    box.picture.resize(3);
    box.end = {10, 20};
    box.connections = {{1}, {2}};
    box.first = std::make_unique<Connection>(Connection {3});
    return box;
}

// The sample as it looks after loading, hence width 300. The depth is handled by two functions
// instead of a member, so it appears as dots and the test compares it separately.
const char* const sampleText =
    R"(object {width 300, name "Box1", link {bookmark "b", uri "http://a"}, repositoryResult 5}
kind 2
weight 1.5
depth ...
closes 1
colour 16777215
child 77
captions "x", ""
numbers 1, -2, 3
picture 3 bytes
end 10,20
nConnections 2
connections {place 1}, {place 2}
first {place 3}
none none
)";

} // namespace

TEST(KTRecordLayout, storesLoadsAndDumps)
{
    KTMemFile file;
    KTRecordArchive archive(file);
    ASSERT_EQ(sample().store(archive), success);
    // A second record behind the box: reading 9 from it later shows that loading the box took up
    // its parts and its end exactly.
    ASSERT_EQ(storeRecord(archive, Connection {9}), success);
    ASSERT_EQ(archive.rewind(), success);

    Box box;
    ASSERT_EQ(box.load(archive), success);
    EXPECT_EQ(dumpRecord(box).toUtf8(), sampleText);
    EXPECT_EQ(box.depth, 120);
    Connection next;
    ASSERT_EQ(loadRecord(archive, next), success);
    EXPECT_EQ(next.place, 9);
}

TEST(KTRecordLayout, olderAndNewerRecordsAreRead)
{
    KTMemFile file;
    KTRecordArchive archive(file);
    Object object;
    object.name = u"Old";
    object.repositoryResult = 5;
    ASSERT_EQ(storeRecord(archive, Object::olderLayout(), &object), success);
    ASSERT_EQ(storeRecord(archive, Object::layout(), &object), success);
    ASSERT_EQ(archive.rewind(), success);

    Object fromOlder; // members that the record lacks keep their values
    ASSERT_EQ(loadRecord(archive, fromOlder), success);
    EXPECT_EQ(fromOlder.name, u"Old");
    EXPECT_EQ(fromOlder.repositoryResult, -1);
    Object byOlder; // what the reader doesn't know is skipped
    ASSERT_EQ(loadRecord(archive, Object::olderLayout(), &byOlder), success);
    EXPECT_EQ(byOlder.repositoryResult, -1);
    EXPECT_EQ(archive.getNBytesLeftInRecord(), 0U);
}

TEST(KTRecordLayout, damagedRecordsGiveACode)
{
    KTMemFile file;
    KTRecordArchive archive(file);
    ASSERT_EQ(sample().store(archive), success);
    ASSERT_EQ(archive.flush(), success);
    std::vector<std::byte> whole(file.getContent().begin(), file.getContent().end());

    // Every proper beginning has to fail, from the empty file to the one that lacks just the last
    // byte.
    for (std::size_t length = 0; length < whole.size(); ++length) {
        KTMemFile cut(std::vector(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length)));
        KTRecordArchive reader(cut);
        EXPECT_TRUE(Box().load(reader).failed()) << length;
    }
    for (std::size_t i = 0; i < whole.size(); ++i) {
        // Flips the lowest bit, the highest bit and then all bits, so the byte differs from the
        // stored one in each case.
        for (int change : {1, 0x80, 0xFF}) {
            std::vector<std::byte> changed = whole;
            changed[i] ^= static_cast<std::byte>(change);
            KTMemFile damaged(std::move(changed));
            KTRecordArchive reader(damaged);
            (void)Box().load(reader); // may well succeed with another number, but must end
        }
    }
}
