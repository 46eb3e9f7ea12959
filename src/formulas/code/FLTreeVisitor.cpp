#include "formulas/code/FLTreeVisitor.h"

bool FLTreeVisitor::visit(FLNodePtr& root)
{
    enum class Next : std::uint8_t { first, second, leave };
    struct Open {
        FLNodePtr* slot;
        Next next;
    };
    std::vector<Open> open;
    auto descend = [&](FLNodePtr& slot) {
        if (slot) {
            enter(*slot);
            open.push_back({&slot, Next::first});
        }
    };
    descend(root);
    while (!open.empty()) {
        auto& [slot, next] = open.back();
        FLNode& node = **slot;
        switch (next) {
        case Next::first:
            next = Next::second;
            descend(node.first);
            break;
        case Next::second:
            next = Next::leave;
            enterSecondChild(node);
            descend(node.second);
            break;
        case Next::leave:
            FLNodePtr& left = *slot;
            open.pop_back();
            if (!leave(left))
                return false;
            break;
        }
    }
    return true;
}
