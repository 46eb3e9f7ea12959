/*
 * Walks a tree with a stack of its own that holds slots: first child, second child, then the node
 * itself.
 */
#include "formulas/code/FLTreeVisitor.h"

bool FLTreeVisitor::visit(FLNodePtr& root)
{
    struct Open {
        FLNodePtr* slot;
        bool isInSecondChild = false;
    };
    std::vector<Open> open;
    open.reserve(usualHeight);
    for (FLNodePtr* slot = &root;;) {
        for (; *slot; slot = &(*slot)->first) {
            enter(**slot);
            open.push_back({slot});
        }
        while (!open.empty() && open.back().isInSecondChild) {
            FLNodePtr& left = *open.back().slot;
            // Popped before leave(), which may replace the node; `left` refers to the slot in the
            // tree, not to the popped entry.
            open.pop_back();
            if (!leave(left))
                return false;
        }
        if (open.empty())
            return true;
        open.back().isInSecondChild = true;
        FLNode& parent = **open.back().slot;
        enterSecondChild(parent);
        slot = &parent.second;
    }
}
