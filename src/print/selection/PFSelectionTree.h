#pragma once

#include "print/selection/PFFieldValueCondition.h"

struct PFSelectionNode {
    enum class Kind : std::uint8_t {
        all, // of its children
        any,
        condition,
        unknown, // a term that isn't a simple condition
        alwaysTrue,
        alwaysFalse,
    };

    Kind kind = Kind::unknown;
    std::vector<PFSelectionNode> children = {};
    std::optional<PFFieldValueCondition> condition = {};

    static PFSelectionNode of(PFFieldValueCondition condition) { return {Kind::condition, {}, std::move(condition)}; }
    static PFSelectionNode of(bool constant) { return {constant ? Kind::alwaysTrue : Kind::alwaysFalse}; }
    // Returns `first` and `second` under a node of the kind. Chains of one kind become a single node.
    static PFSelectionNode join(Kind, PFSelectionNode first, PFSelectionNode second);
    bool hasChildren() const { return kind == Kind::all || kind == Kind::any; }
    KTString dump() const;
};

// A record selection reduced to AND and OR over conditions on single fields, so that a database can apply it. It
// accepts every record that the selection accepts. Unless it is exact, it also accepts others.
class PFSelectionTree {
public:
    const PFSelectionNode& getRoot() const { return m_root; }
    bool isEmpty() const { return m_root.kind == PFSelectionNode::Kind::alwaysTrue; } // it accepts every record
    bool isFalse() const { return m_root.kind == PFSelectionNode::Kind::alwaysFalse; }
    bool isExact() const { return m_isExact; }
    void markInexact() { m_isExact = false; }

    // These add a term that must hold as well.
    void addNode(PFSelectionNode);
    void add(PFSelectionTree);
    void addCondition(PFFieldValueCondition condition) { addNode(PFSelectionNode::of(std::move(condition))); }

    // These remove what a database can't evaluate, and return whether there was any.
    bool dropAll();
    bool dropOrTerms();
    bool dropNullTests();
    bool dropConditions(const std::function<bool(const PFFieldValueCondition&)>&);

    KTString dump() const { return m_root.dump(); }

private:
    bool dropNodes(const std::function<bool(const PFSelectionNode&)>&);
    void simplify(PFSelectionNode&);
    void simplifyChildren(PFSelectionNode&);

    PFSelectionNode m_root = PFSelectionNode::of(true);
    bool m_isExact = true;
};
