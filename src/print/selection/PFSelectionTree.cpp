/*
 * Reduces a selection to a tree that a database can apply. Each added term is joined to the root
 * with AND, and the whole root is then simplified from the leaves up. Removing marks nodes as
 * unknown and simplifies again, which turns them into true. Such loosening clears m_isExact, and
 * nothing here sets it back.
 */
#include "print/selection/PFSelectionTree.h"

using Kind = PFSelectionNode::Kind;

PFSelectionNode PFSelectionNode::join(Kind kind, PFSelectionNode first, PFSelectionNode second)
{
    PFSelectionNode joined {kind};
    if (first.kind == kind)
        joined.children = std::move(first.children);
    else
        joined.children.push_back(std::move(first));
    if (second.kind == kind)
        std::ranges::move(second.children, std::back_inserter(joined.children));
    else
        joined.children.push_back(std::move(second));
    return joined;
}

KTString PFSelectionNode::dump() const
{
    if (condition)
        return condition->dump();
    if (!hasChildren())
        return kind == Kind::unknown ? u"?" : kind == Kind::alwaysTrue ? u"true" : u"false";
    KTString out;
    for (const PFSelectionNode& child : children)
        out += (out.isEmpty() ? u"(" : kind == Kind::all ? u" and " : u" or ") + child.dump();
    return out + u")";
}

// --- Simplifying

// Appends a child, unless it can be merged into a condition on the same field.
static void addChild(PFSelectionNode& parent, PFSelectionNode child)
{
    auto takesIt = [&](PFSelectionNode& sibling) {
        if (!sibling.condition)
            return false;
        return parent.kind == Kind::all ? sibling.condition->andWith(*child.condition)
                                        : sibling.condition->orWith(*child.condition);
    };
    // A child without a condition, such as a nested OR, is appended untested, so takesIt may
    // dereference the child's condition. Otherwise the search ends at the first sibling that
    // absorbs the child.
    if (!child.condition || std::ranges::none_of(parent.children, takesIt))
        parent.children.push_back(std::move(child));
}

// A formula rejects a record as soon as it reads a null value, whereas a database tries the next alternative.
static bool mayStopAtNull(const PFSelectionNode& alternative)
{
    return !alternative.condition || alternative.condition->getTest() != PFFieldValueCondition::Test::isNull;
}

void PFSelectionTree::simplifyChildren(PFSelectionNode& node)
{
    const bool isAny = node.kind == Kind::any;
    // The deciding constant settles the whole node: true for OR, false for AND. The neutral one
    // can be left out.
    PFSelectionNode deciding = PFSelectionNode::of(isAny);
    PFSelectionNode neutral = PFSelectionNode::of(!isAny);
    for (PFSelectionNode& child : std::exchange(node.children, {})) {
        simplify(child);
        if (child.kind == deciding.kind) {
            // A true alternative makes the OR true, but the formula may read a null in an
            // alternative before it and reject the record. Exactness therefore survives only if no
            // alternative was kept ahead of it.
            m_isExact &= !isAny || node.children.empty();
            node = std::move(deciding);
            return;
        }
        // A child can take on its parent's kind by collapsing: in `a and (false or (b and c))` the
        // OR shrinks to `b and c`, whose conditions then move up.
        if (child.kind == node.kind) {
            for (PFSelectionNode& grandchild : child.children)
                addChild(node, std::move(grandchild));
        } else if (child.kind != neutral.kind) {
            addChild(node, std::move(child));
        }
    }

    if (node.children.empty()) {
        node = std::move(neutral);
    } else if (node.children.size() == 1) {
        // The temporary is needed because the child lives in the vector that the assignment
        // replaces.
        node = PFSelectionNode(std::move(node.children.front()));
    } else {
        // `isNull(a) or a = 5` stays exact. `a = 5 or b = 3` does not, because a null in a ends
        // the formula before it reads b.
        m_isExact &= !isAny || std::none_of(node.children.begin(), node.children.end() - 1, mayStopAtNull);
        for (PFSelectionNode& child : node.children) {
            if (child.condition)
                child.condition->mergeOverlappingRanges();
        }
    }
}

void PFSelectionTree::simplify(PFSelectionNode& node)
{
    if (node.hasChildren())
        simplifyChildren(node);
    if (node.condition)
        node.condition->mergeOverlappingRanges();
    if (node.kind == Kind::unknown || (node.condition && node.condition->acceptsAnyValue())) {
        node = PFSelectionNode::of(true);
        m_isExact = false;
    }
}

void PFSelectionTree::addNode(PFSelectionNode node)
{
    m_root = isEmpty() ? std::move(node) : PFSelectionNode::join(Kind::all, std::move(m_root), std::move(node));
    simplify(m_root);
}

void PFSelectionTree::add(PFSelectionTree other)
{
    addNode(std::move(other.m_root));
    m_isExact &= other.m_isExact;
}

// --- Removing

static bool markUnknown(PFSelectionNode& node, const std::function<bool(const PFSelectionNode&)>& isToDrop)
{
    if (isToDrop(node)) {
        node = {};
        return true;
    }
    bool hasMarked = false;
    for (PFSelectionNode& child : node.children)
        hasMarked |= markUnknown(child, isToDrop);
    return hasMarked;
}

bool PFSelectionTree::dropNodes(const std::function<bool(const PFSelectionNode&)>& isToDrop)
{
    if (!markUnknown(m_root, isToDrop))
        return false;
    // Dropping `b = 2` leaves `a = 1` of `a = 1 and b = 2`, but nothing of `a = 1 or b = 2`, since
    // a true alternative decides an OR. So the tree comes to accept more records, not fewer.
    simplify(m_root);
    return true;
}

bool PFSelectionTree::dropAll()
{
    // The root itself matches unless it is already true, so even a tree that is always false ends
    // up accepting every record.
    return dropNodes([](const PFSelectionNode& node) { return node.kind != Kind::alwaysTrue; });
}

bool PFSelectionTree::dropOrTerms()
{
    return dropNodes([](const PFSelectionNode& node) { return node.kind == Kind::any; });
}

bool PFSelectionTree::dropConditions(const std::function<bool(const PFFieldValueCondition&)>& isToDrop)
{
    return dropNodes([&](const PFSelectionNode& node) { return node.condition && isToDrop(*node.condition); });
}

bool PFSelectionTree::dropNullTests()
{
    return dropConditions([](const auto& test) { return test.getTest() == PFFieldValueCondition::Test::isNull; });
}
