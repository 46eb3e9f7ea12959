/*
 * Checks the nodes that the parser builds: lists, conversion to integers, copies and heights.
 * Nodes own their children through FLNodePtr, and a reference to a field counts as a use of it for
 * as long as its node lives. The tests build small trees by hand, with text positions of 0, as no
 * source text is involved.
 */
#include "formulas/base/FLNode.h"

#include "formulas/console/FLTableField.h"

static FLNodePtr numberNode(double value) { return newNumberLiteral(value * 100, false, 0, 0); }

// Item i holds the number i, so a wrong order shows up in the values.
static FLNodePtr list(int length)
{
    std::vector<FLNodePtr> items;
    for (int i = 0; i < length; ++i)
        items.push_back(numberNode(i));
    return makeList(FLNodeKind::listCell, std::move(items));
}

TEST(SyntaxTree, listsOfEveryLengthReadAlike)
{
    for (std::uint32_t length : {0, 1, 2, 5}) {
        FLNodePtr items = list(static_cast<int>(length));
        EXPECT_EQ(listLength(items.get()), length);
        EXPECT_EQ(listSlots(items).size(), length);
        // Asking past the end is allowed and gives null.
        EXPECT_EQ(listItem(items.get(), length), nullptr);
        for (std::uint32_t i = 0; i < length; ++i) {
            EXPECT_EQ(listItem(items.get(), i)->low.number, i * 100.0);
            EXPECT_EQ(listSlots(items)[i]->get(), listItem(items.get(), i));
        }
        // Left unset on purpose: unpackList has to fill the places that a short list lacks with
        // null. With 5 items it returns false, yet the third place still holds the third item.
        FLNode* three[3];
        EXPECT_EQ(unpackList(items.get(), three), length <= 3);
        EXPECT_EQ(three[2], listItem(items.get(), 2));
    }
}

TEST(SyntaxTree, onlyWholeNumbersThatFitBecomeIntegers)
{
    EXPECT_EQ(toInteger(2147483647.0 * 100), 2147483647);
    EXPECT_EQ(toInteger(-2147483648.0 * 100), INT32_MIN);
    EXPECT_EQ(toInteger(2147483648.0 * 100), std::nullopt);
    EXPECT_EQ(toInteger(150), std::nullopt);

    // Both ends must be whole. The refusal for 1 to 2.5 has to leave the range usable, since it is
    // tried again with 3.
    FLNode range(FLNodeKind::rangeTo, 0, 0);
    range.first = numberNode(1);
    range.second = numberNode(2.5);
    EXPECT_FALSE(makeIntegerRange(range));
    range.second = numberNode(3);
    EXPECT_TRUE(makeIntegerRange(range));
    EXPECT_EQ(dump(range), u"1 to 3");
}

TEST(SyntaxTree, copiesHoldTheirOwnUsesOfFields)
{
    FLTableField field(u"A.x", FLType::number);
    {
        FLNodePtr call = std::make_unique<FLNode>(FLNodeKind::negate, 0, 0);
        call->first = newFieldReference(&field, 0, 0);
        FLNodePtr copy = copyTree(*call);
        // The copied reference counts as a second use of the field.
        EXPECT_EQ(field.uses, 2);
        *copy = std::move(*copy->first); // a node may take the place of the one above it
        // The copy was a negation above the field and is now the reference itself. Moving the node
        // neither adds nor loses a use.
        EXPECT_EQ(dump(*copy), u"{A.x}");
        EXPECT_EQ(field.uses, 2);
    }
    EXPECT_EQ(field.uses, 0);
}

// What a chain hangs on counts, not its length.
TEST(SyntaxTree, heightsGrowWithNestingAlone)
{
    // Hangs 100,000 nodes below one another, on the left or the right side, each with a plain
    // number on the other side. The height is read from a copy, so copyTree has to keep it and
    // cope with the depth.
    auto grow = [](FLNodeKind kind, bool left) {
        FLNodePtr tree = numberNode(1);
        for (int i = 0; i < 100'000; ++i) {
            auto node = std::make_unique<FLNode>(kind, 0, 0);
            (left ? node->first : node->second) = std::move(tree);
            (left ? node->second : node->first) = numberNode(1);
            std::ignore = updateHeight(*node);
            tree = std::move(node);
        }
        return copyTree(*tree)->height;
    };
    // A chain of additions nested on the left counts as one level above its numbers, and so does a
    // sequence nested on the right.
    EXPECT_EQ(grow(FLNodeKind::add, true), 2U);
    EXPECT_EQ(grow(FLNodeKind::sequence, false), 2U);
    // Nested on the other side, each addition adds a level: 100,000 of them and the number at the
    // bottom. A comparison adds one even on the left.
    EXPECT_EQ(grow(FLNodeKind::add, false), 100'001U);
    EXPECT_EQ(grow(FLNodeKind::equal, true), 100'001U);
}
