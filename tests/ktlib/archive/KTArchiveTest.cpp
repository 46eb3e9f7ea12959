/*
 * Checks how linked objects and numbered side streams pass through archives. The object tests
 * write a small tree value by value in storedTree and read it with loadObject, which finds the
 * class by its registered name and lets Node::serialize fill the members. Because those bytes are
 * built by hand, loading is held to a fixed layout and not to whatever an archive stores itself.
 * The last test writes a main archive with slip streams into a memory file, closes it and reads it
 * again from the start.
 */
#include "ktlib/archive/KTArchiveLayout.h"
#include "ktlib/archive/KTArchivedClass.h"
#include "ktlib/archive/KTMainArchive.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

namespace {

// A node knows its parent, whose loading isn't over when the node refers to it.
class Node final : public KTObject {
public:
    KTCode serialize(KTArchive& archive) override
    {
        // The order of this table is the order of the stored values. The second entry takes 4
        // bytes that go to no member, and level takes 2 bytes in the stream though the member has
        // 4. A stream of version 0x500 has no level.
        static constexpr KTArchiveField fields[] = {
            archived<&Node::name>(),
            passedOver<std::uint32_t>(),
            archived<&Node::parent>(),
            archived<&Node::child>(),
            since(0x501, archived<&Node::level, std::int16_t>()),
        };
        return loadMembers(archive, {.oldest = 0x500, .newest = 0x501, .fields = fields}, this);
    }

    KTString name;
    Node* parent = nullptr;
    Node* child = nullptr;
    std::int32_t level = 0;
};

class KTArchiveTest : public testing::Test {
protected:
    void SetUp() override
    {
        static constexpr KTArchivedClass classes[] = {KTArchivedClass::of<Node>("TestNode")};
        registerArchivedClasses(classes);
    }
    // Two nodes, the first one again, and null. Objects and classes are numbered from 1.
    static std::vector<std::byte> storedTree()
    {
        KTMemFile file;
        {
            KTArchive archive(file, KTArchive::Mode::store);
            auto store = [&](auto... values) { EXPECT_TRUE((archive.store(values).succeeded() && ...)); };
            constexpr std::uint32_t none = 0, first = 1, second = 2;
            constexpr std::uint16_t version = 0x501;
            // An object begins with its own number and its class number. The class name follows
            // only where class 1 first appears, so the second node goes from the class number
            // straight to the version. The child is stored whole at the root's last reference, so
            // the root's level, 0, comes only after the child's -7.
            store(first, first, KTString(u"TestNode"), version, KTString(u"root"), none, none);
            store(second, first, version, KTString(u"child"), none, first, none, std::int16_t {-7});
            store(std::int16_t {0}, first, none);
        }
        return file.detach();
    }
};

} // namespace

TEST_F(KTArchiveTest, objectsShareIdentity)
{
    KTMemFile file(storedTree());
    KTArchive archive(file, KTArchive::Mode::load);
    Node* root = nullptr;
    ASSERT_EQ(archive.loadObject(root), success);
    ASSERT_TRUE(root && root->child);
    EXPECT_EQ(root->child->name, u"child");
    EXPECT_EQ(root->child->parent, root);
    EXPECT_EQ(root->child->level, -7);
    Node* again = nullptr;
    ASSERT_EQ(archive.loadObject(again), success);
    EXPECT_EQ(again, root);
    ASSERT_EQ(archive.loadObject(again), success);
    EXPECT_EQ(again, nullptr);
    EXPECT_EQ(archive.loadObject(again), codes::endOfFile);
}

TEST_F(KTArchiveTest, damagedObjectsGiveACode)
{
    std::vector<std::byte> whole = storedTree();
    // The last 8 bytes are the repeated reference and the null, 4 bytes each, which the first
    // loadObject doesn't need. A shorter length cuts into the root or its child, so it must fail.
    for (std::size_t length = 0; length < whole.size() - 8; ++length) {
        KTMemFile cut(std::vector(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length)));
        KTArchive archive(cut, KTArchive::Mode::load);
        Node* root = nullptr;
        EXPECT_TRUE(archive.loadObject(root).failed()) << length;
    }
    for (std::size_t i = 0; i < whole.size(); ++i) {
        // A changed byte can still leave a loadable tree, such as another letter in a name, so the
        // code isn't checked and loading only has to return. In the low byte of a reference to
        // object 1 the changes give 0, 3, 2 and 0x81.
        for (int change : {1, 2, 3, 0x80}) {
            std::vector<std::byte> changed = whole;
            changed[i] ^= static_cast<std::byte>(change);
            KTMemFile damaged(std::move(changed));
            KTArchive archive(damaged, KTArchive::Mode::load);
            Node* root = nullptr;
            (void)archive.loadObject(root);
        }
    }
}

TEST_F(KTArchiveTest, slipStreamsStandBesideTheMainPart)
{
    KTMemFile file;
    auto isValid = [](std::uint16_t number) { return number != 1292; };
    KTMainArchive writer(file, KTArchive::Mode::store, 64, nullptr, isValid);
    ASSERT_EQ(writer.store(std::uint16_t {0x500}), success);
    ASSERT_EQ(writer.getSlipStream(0x610)->store(KTString(u"addition")), success);
    ASSERT_EQ(writer.getSlipStream(0x502)->store(std::int32_t {1}), success);
    ASSERT_EQ(writer.store(std::uint16_t {7}), success);
    ASSERT_EQ(writer.getSlipStream(0x502)->store(std::int32_t {2}), success);
    // A number that isValid refuses gives null even when storing, where other numbers get their
    // stream on first use.
    EXPECT_EQ(writer.getSlipStream(1292), nullptr);
    ASSERT_EQ(writer.close(), success);

    ASSERT_EQ(file.seek(0), success);
    KTMainArchive reader(file, KTArchive::Mode::load, 64, nullptr, isValid);
    std::uint16_t word = 0;
    std::int32_t number = 0;
    KTString text;
    ASSERT_EQ(reader.load(word), success);
    EXPECT_EQ(word, 0x500);
    ASSERT_EQ(reader.getSlipStream(0x502)->load(number), success);
    EXPECT_EQ(number, 1);
    ASSERT_EQ(reader.load(word), success);
    EXPECT_EQ(word, 7);
    ASSERT_EQ(reader.getSlipStream(0x502)->load(number), success); // continues where it ended
    EXPECT_EQ(number, 2);
    ASSERT_EQ(reader.getSlipStream(0x610)->load(text), success);
    EXPECT_EQ(text, u"addition");
    // When loading, a valid number without a stored stream gives null too.
    EXPECT_EQ(reader.getSlipStream(0x601), nullptr);
    EXPECT_EQ(reader.load(word), codes::endOfFile); // slip streams are no part of the main one
}
