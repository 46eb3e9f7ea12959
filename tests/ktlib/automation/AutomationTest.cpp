/*
 * Exercises the way a host reaches engine objects: proxies, collections, error results, unique
 * names and notifications. A Tree makes a TreeProxy when an interface is asked for, and the
 * proxy's methods pass through answerWith to the tree or fail once it is gone. Trees offers a list
 * of such objects by index and as an enumeration. The fixture owns the name manager and the list,
 * which the trees and collections only refer to.
 */
#include "interfaces/RowCheck.h"
#include "ktlib/automation/KTChangeData.h"
#include "ktlib/automation/KTCollection.h"
#include "ktlib/automation/KTComError.h"
#include "ktlib/automation/KTNamedObjectWithProxy.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

// Recorders.h calls what RowCheck.h declares.
#include "orchard/Recorders.h"

TEST(InterfaceTable, anyRowCanBeCalledTypedAndLate) { visitRecorders(CheckRows()); }

namespace {

template <typename Base, typename Interface>
class KTDual : public plat::Dual<Base, Interface> {
public:
    using plat::Dual<Base, Interface>::Dual;
    // Names the interface given as the template argument, so that the classes below needn't each
    // override this.
    const plat::Guid& getDualIID() const override { return Interface::iid; }
};

// The engine's side.
class Tree final : public KTNamedObjectWithProxy {
public:
    // Keeps a reference, so the manager has to outlive the tree.
    explicit Tree(KTObjectNameManager& names)
        : m_names(names)
    {
    }
    KTDoc* getDocument() const override { return document; }
    KTObjectNameManager* getNameManager() const override { return &m_names; }
    // Also the stem of default names: a tree given an empty name becomes "Tree1", or the next
    // number that is free.
    KTString getKindName() const override { return u"Tree"; }

    // A negative height is refused before anything changes, so the old height stays.
    KTCode setHeight(double metres)
    {
        if (metres < 0)
            return KTRStoreError(codes::badSeek);
        height = metres;
        return success;
    }

    KTDoc* document = nullptr;
    double height = 0;
    // Not owned. Null means that there is no neighbour, which get_Neighbour reports as a null
    // result and not as a failure.
    Tree* neighbour = nullptr;

protected:
    // Defined after TreeProxy, because each of the two classes needs the other: the proxy's
    // methods use the members of Tree.
    Ref<KTProxy> createProxy() override;

private:
    KTObjectNameManager& m_names;
};

// What the host sees of it.
class TreeProxy final : public KTDual<KTProxy, ITree> {
public:
    using KTDual::KTDual;

    // Runs the body on the engine object, or gives E_POINTER without running it when that object
    // has been deleted. The cast is unchecked, so T must be the class whose createProxy made this
    // proxy. A body may return an HResult, or nothing if it can't fail.
    template <typename T, typename Body>
    HResult answerWith(Body&& body) const
    {
        return getRealObject() ? answer([&] { return body(static_cast<T&>(*getRealObject())); }) : E_POINTER;
    }
    HResult get_Name(Bstr& result) override
    {
        return answerWith<Tree>([&](Tree& tree) { result = tree.getName(); });
    }
    HResult put_Name(std::u16string_view name) override
    {
        // setName refuses a name that another object has, in any case of letters; the tree then
        // keeps its old one.
        return answerWith<Tree>([&](Tree& tree) { return tree.setName(name) ? S_OK : E_INVALIDARG; });
    }
    HResult get_Height(double& result) override
    {
        return answerWith<Tree>([&](Tree& tree) { result = tree.height; });
    }
    HResult put_Height(double metres) override
    {
        return answerWith<Tree>([&](Tree& tree) {
            const KTCode code = tree.setHeight(metres);
            // Turns the engine's code into a result for the host and leaves an error object that
            // names ITree as its source.
            return code.failed() ? setComErrorFromEngineCode(ITree::iid, code) : S_OK;
        });
    }
    HResult get_Neighbour(Ref<ITree>& result) override
    {
        return answerWith<Tree>(
            [&](Tree& tree) { result = tree.neighbour ? tree.neighbour->getInterface<ITree>() : nullptr; });
    }
};

Ref<KTProxy> Tree::createProxy() { return plat::makeObject<TreeProxy>(*this); }

using TreeList = std::vector<std::unique_ptr<Tree>>;

// Refers to the list and doesn't copy it, so a collection and its clones see trees that are added
// or removed later. The list must outlive them all.
class Trees final : public KTDual<KTCollection, ITrees> {
public:
    explicit Trees(TreeList& trees)
        : m_trees(trees)
    {
    }

    HResult get_NewEnum(Ref<IUnknown>& result) override
    {
        // Hands out a clone, so that walking doesn't disturb this collection or another walk over
        // it.
        result = clone()->getIdentity();
        return S_OK;
    }
    HResult get_Count(std::int32_t& result) override
    {
        return answer([&] { result = getCount(); });
    }
    HResult get_Item(std::int32_t index, Ref<ITree>& result) override
    {
        return answer([&] {
            // Hosts count from 1. With three trees, 1 to 3 become positions 0 to 2, while 0 and 4
            // give a null result and DISP_E_BADINDEX. The test comes first because the subtraction
            // is only valid within the range.
            bool isThere = index >= 1 && index <= getCount();
            result = isThere ? m_trees[static_cast<std::size_t>(index - 1)]->getInterface<ITree>() : nullptr;
            return isThere ? S_OK : DISP_E_BADINDEX;
        });
    }

    std::int32_t getCount() override { return static_cast<std::int32_t>(m_trees.size()); }
    Ref<IDispatch> getItemDispatch(std::int32_t position) override
    {
        // Stays null for a position outside the range, so the code of get_Item can be dropped. The
        // position counts from 1 as well, since it is passed on unchanged.
        Ref<ITree> tree;
        (void)get_Item(position, tree);
        return tree;
    }
    Ref<KTCollection> clone() override { return plat::makeObject<Trees>(m_trees); }

private:
    TreeList& m_trees;
};

class AutomationTest : public testing::Test {
protected:
    // An empty name makes the manager choose one. The list holds pointers, so the returned
    // reference stays valid when more trees are planted, until this tree is erased.
    Tree& plant(std::u16string_view name = {})
    {
        Tree& tree = *trees.emplace_back(std::make_unique<Tree>(names));
        EXPECT_TRUE(tree.setName(name));
        return tree;
    }

    // Declared before the trees and therefore destroyed after them, as they refer to it.
    KTObjectNameManager names;
    TreeList trees;
};

} // namespace

TEST_F(AutomationTest, proxyIsTheSameUntilNobodyHoldsIt)
{
    Tree& tree = plant(u"Oak");
    Ref<ITree> first = tree.getInterface<ITree>();
    Ref<IDispatch> second = tree.getIDispatch();
    // Two interfaces belong to the same COM object exactly when their IUnknown pointers are equal,
    // so the interfaces themselves aren't compared.
    EXPECT_EQ(plat::query<IUnknown>(first.get()), plat::query<IUnknown>(second.get()));
    EXPECT_EQ(KTProxy::RealObjectFromInterface<Tree>(second.get()), &tree);

    first = nullptr;
    second = nullptr;
    first = tree.getInterface<ITree>(); // destroyed first, and made anew
    Bstr name;
    EXPECT_EQ(first->get_Name(name), S_OK);
    EXPECT_EQ(name, u"Oak");

    // Deletes the tree while the host still holds its proxy. The proxy lives on, but its calls now
    // answer E_POINTER, which is 0x80004003.
    trees.clear();
    EXPECT_EQ(first->get_Name(name), HResult {0x80004003});
    EXPECT_EQ(first->put_Height(2), HResult {0x80004003});
    EXPECT_EQ(KTProxy::RealObjectFromInterface(first.get()), nullptr);
}

TEST_F(AutomationTest, foreignObjectsHaveNoRealObject)
{
    EXPECT_EQ(KTProxy::RealObjectFromInterface(nullptr), nullptr);
    // A collection is a COM object too, but no proxy with an engine object behind it, so the
    // answer is null and not a wrong cast.
    auto foreign = plat::makeObject<Trees>(trees);
    EXPECT_EQ(KTProxy::RealObjectFromInterface(foreign->getIdentity().get()), nullptr);
}

TEST_F(AutomationTest, failuresBecomeErrorsOfTheInterface)
{
    Ref<ITree> tree = plant().getInterface<ITree>();
    // The engine's number 14538 plus 0x200 is placed in the range for an interface's own errors,
    // which gives 0x80043ACA.
    EXPECT_EQ(tree->put_Height(-1), HResult {0x80040000 | (14538 + 0x200)});
    Ref<plat::IErrorInfo> info = plat::getErrorInfo();
    ASSERT_TRUE(info);
    EXPECT_EQ(info->getInterfaceId(), ITree::iid);
    Bstr text;
    EXPECT_EQ(info->getDescription(text), S_OK);
    EXPECT_EQ(text, u"Seek error.");

    auto support = plat::query<plat::ISupportErrorInfo>(tree.get());
    EXPECT_EQ(support->interfaceSupportsErrorInfo(ITree::iid), S_OK);
    EXPECT_EQ(support->interfaceSupportsErrorInfo(IDispatch::iid), S_FALSE);
}

TEST(KTComError, mapsCodesAndGivesTexts)
{
    for (const auto& [code, result] :
        {std::pair(codes::memoryFull, plat::E_OUTOFMEMORY), {codes::notImplemented, E_NOTIMPL}}) {
        (void)setComErrorInfo(ITree::iid, codes::diskFull, u"An older failure");
        EXPECT_EQ(setComErrorFromEngineCode(ITree::iid, code), result);
        EXPECT_FALSE(plat::getErrorInfo());
    }
    // The same sum as for engine codes: 30493 is 0x771D, and 0x200 more is 0x791D.
    EXPECT_EQ(setComErrorFromMessageId(ITree::iid, KTCode(30493)), HResult {0x8004791D});

    Bstr text;
    EXPECT_EQ(getDocumentation(codes::diskFull, nullptr), E_INVALIDARG);
    EXPECT_EQ(getDocumentation(codes::diskFull, &text), S_OK);
    EXPECT_EQ(text, u"Disk full.");
    // A code without a text is no failure, but the string comes back null and not merely empty.
    EXPECT_EQ(getDocumentation(KTCode(1), &text), S_OK);
    EXPECT_TRUE(text.isNull());
}

TEST_F(AutomationTest, collectionIsCountedIndexedAndWalked)
{
    plant(u"Oak");
    plant(u"Elm");
    plant(u"Ash");
    Ref<ITrees> collection = plat::makeObject<Trees>(trees);
    Variant item;
    // Index 2 counts from 1, so the late call has to give the tree at position 1.
    EXPECT_EQ(callByName(*collection, u"item", plat::CallKind::get, std::array<Variant, 1> {2}, &item), S_OK);
    EXPECT_TRUE(plat::equal(item, trees[1]->getInterface<ITree>()));
    Ref<ITree> none;
    EXPECT_EQ(collection->get_Item(0, none), DISP_E_BADINDEX);
    EXPECT_EQ(collection->get_Item(4, none), DISP_E_BADINDEX);

    Ref<IUnknown> unknown;
    EXPECT_EQ(collection->get_NewEnum(unknown), S_OK);
    EXPECT_NE(unknown, plat::query<IUnknown>(collection.get()));
    auto walk = plat::query<plat::IEnumVARIANT>(unknown.get());
    std::uint32_t fetched = 0;
    EXPECT_EQ(walk->next(1, &item, &fetched), S_OK);
    EXPECT_TRUE(plat::equal(item, trees[0]->getIDispatch()));
    Ref<plat::IEnumVARIANT> copy;
    // The copy takes over the position: both now stand behind the first tree.
    EXPECT_EQ(walk->cloneEnumerator(copy), S_OK);

    // Two trees are left, one of which has been walked. Asking for five therefore gives one and
    // S_FALSE.
    trees.pop_back(); // meanwhile
    Variant items[5];
    EXPECT_EQ(walk->next(5, items, &fetched), S_FALSE);
    EXPECT_EQ(fetched, 1u);
    EXPECT_TRUE(plat::equal(items[0], trees[1]->getIDispatch()));
    EXPECT_EQ(copy->skip(1), S_OK);
    EXPECT_EQ(copy->skip(1), S_FALSE);
    // After the reset both remaining trees can be skipped. Reaching the end exactly is still S_OK;
    // only going beyond it is S_FALSE.
    EXPECT_EQ(copy->reset(), S_OK);
    EXPECT_EQ(copy->skip(2), S_OK);
}

TEST_F(AutomationTest, namesAreUniqueWithoutCase)
{
    Tree& first = plant();
    Tree& second = plant(u"TREE2");
    // "TREE2" blocks the number 2 whatever its case, so this one becomes "Tree3".
    Tree& third = plant();
    EXPECT_EQ(first.getName(), u"Tree1");
    EXPECT_EQ(third.getName(), u"Tree3");
    EXPECT_EQ(names.lookupNamedObject(u"tree2"), &second);

    EXPECT_FALSE(third.setName(u"tree1"));
    EXPECT_EQ(third.getName(), u"Tree3");
    EXPECT_TRUE(third.setName(u"tree3")); // its own
    EXPECT_TRUE(third.isNamed(u"TREE3"));
    EXPECT_TRUE(third.setName(u"Pear"));
    // Renaming has to release the old name at once, and an empty name finds nothing.
    EXPECT_EQ(names.lookupNamedObject(u"tree3"), nullptr);
    EXPECT_EQ(names.lookupNamedObject(u""), nullptr);

    // A file may hold a name twice. The first object keeps it, and when that is deleted the other one has it.
    third.internalSetName(u"Tree1");
    EXPECT_EQ(names.lookupNamedObject(u"tree1"), &first);
    trees.erase(trees.begin());
    EXPECT_EQ(names.lookupNamedObject(u"tree1"), &third);

    // Releases "Tree1", which no other tree holds by now, so the next default name can use it.
    EXPECT_TRUE(third.setName(u"Plum"));
    EXPECT_EQ(plant().getName(), u"Tree1"); // free again
}

TEST_F(AutomationTest, namesFromFilesAreFoundInTheirOrder)
{
    for (const char16_t* name : {u"Oak", u"OAK", u"Elm", u"Ash"}) { // nobody looks for a name meanwhile
        Tree& tree = *trees.emplace_back(std::make_unique<Tree>(names));
        // Sets the name without asking whether it is free, which lets "Oak" and "OAK" stand side
        // by side.
        tree.internalSetName(name);
        tree.enlist(&names);
    }
    // Elm goes before the first lookup, so the manager must not find it later. Ash moves up to
    // position 2, and after the next erasure "OAK" is at position 0 and answers for the name.
    trees.erase(trees.begin() + 2);
    EXPECT_EQ(names.lookupNamedObject(u"oak"), trees[0].get());
    EXPECT_EQ(names.lookupNamedObject(u"elm"), nullptr);
    EXPECT_EQ(names.lookupNamedObject(u"ash"), trees[2].get());
    trees.erase(trees.begin());
    EXPECT_EQ(names.lookupNamedObject(u"oak"), trees[0].get());
}

namespace {

struct IHeightChange : IUnknown {
    static constexpr plat::Guid iid {"{5D0C1B20-4E1F-4C6E-8B5D-1A2B3C4D5E6F}"};
    virtual HResult getOldHeight(double& result) = 0;

protected:
    // Protected, so that nobody can delete the object through this interface; its life depends on
    // the reference count.
    ~IHeightChange() = default;
};

class HeightChange final : public plat::Implements<KTChangeData, IHeightChange> {
public:
    explicit HeightChange(double oldHeight)
        : m_oldHeight(oldHeight)
    {
    }
    const plat::Guid& getDualIID() const override { return IHeightChange::iid; }
    HResult getOldHeight(double& result) override
    {
        // There is no check here for a notification that has ended: answer() has to give E_POINTER
        // then instead of running the body.
        return answer([&] { result = m_oldHeight; });
    }

private:
    double m_oldHeight;
};

} // namespace

TEST(KTNotification, endsWithTheCallThatMadeIt)
{
    Ref<IHeightChange> kept;
    double height = 0;
    {
        KTNotification<HeightChange> change(2.5);
        EXPECT_EQ(change->flag, 0u);
        kept = change->getInterface<IHeightChange>();
        EXPECT_EQ(kept->getOldHeight(height), S_OK);
        EXPECT_EQ(height, 2.5);
    }
    // The reference keeps the object alive beyond the block, but its data may no longer be read.
    EXPECT_EQ(kept->getOldHeight(height), E_POINTER);
}
