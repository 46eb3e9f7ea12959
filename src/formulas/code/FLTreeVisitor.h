#pragma once

#include "formulas/base/FLNode.h"

// Walks through a whole tree, first children first, without using the stack for its depth.
class FLTreeVisitor {
public:
    // Returns false if the walk was ended early.
    bool visit(FLNodePtr& root);

protected:
    static constexpr std::size_t usualHeight = 16; // of the trees of most formulas

    ~FLTreeVisitor() = default;

    virtual void enter(FLNode&) { }
    virtual void enterSecondChild(FLNode& /*parent*/) { } // after the first child
    virtual bool leave(FLNodePtr&) = 0; // after both; may put another node in its place; false ends the walk
};
