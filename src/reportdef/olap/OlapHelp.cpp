/*
 * Translates a topic number from the provider's dialogs into a context of the engine's help and
 * shows that page.
 */
#include "reportdef/olap/OlapHelp.h"

#include "platform/system/UserInterface.h"

std::uint32_t getOlapHelpContext(std::int32_t topic)
{
    static constexpr std::uint32_t firstContext = 2010000000;
    static constexpr std::uint32_t generalOffset = 9;
    static const struct {
        std::uint32_t offset;
        std::vector<std::int32_t> topics;
    } contexts[] = {{0, {16}}, {1, {17}}, {2, {20}}, {8, {1}}, {10, {3, 15, 27}}, {11, {33}}, {12, {5, 28}},
        {13, {9, 31, 32}}, {14, {2, 30}}, {15, {25}}, {16, {23}}, {17, {24}}, {18, {11, 12, 13, 14}}, {19, {18, 19}},
        {20, {26}}, {21, {29}}, {22, {21}}};

    for (const auto& context : contexts) {
        // Topic 27 stands in the entry with offset 10 and gives 2010000010. Topic 4 is in no
        // entry, so it falls through to the general page, 2010000009.
        if (std::ranges::count(context.topics, topic) > 0)
            return firstContext + context.offset;
    }
    return firstContext + generalOffset;
}

void OlapHelpCallback::operator()(std::int32_t topic) const
{
    plat::userInterface().showHelp(getOlapHelpContext(topic));
}
