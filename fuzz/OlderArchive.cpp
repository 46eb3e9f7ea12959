#include "Target.h"

#include "ktlib/archive/KTArchiveLayout.h"
#include "ktlib/archive/KTArchivedClass.h"
#include "ktlib/archive/KTMainArchive.h"
#include "ktlib/objects/KTObArray.h"

namespace {

class Node final : public KTObject {
public:
    ~Node() override { m_children.deleteAll(); }

    KTCode serialize(KTArchive& archive) override
    {
        static constexpr KTArchiveField fields[] = {
            archived<&Node::m_name>(),
            archived<&Node::m_friend>(),
            since(2, archived<&Node::m_child>()),
        };
        TRY(loadMembers(archive, {.oldest = 0, .newest = 3, .fields = fields}, this));
        return archive.loadArray(m_children, &isA<Node>);
    }

private:
    KTString m_name;
    KTObject* m_friend = nullptr;
    std::unique_ptr<Node> m_child;
    KTObArray m_children;
};

} // namespace

void readInput(std::span<const std::byte> input)
{
    static constexpr KTArchivedClass classes[] = {KTArchivedClass::of<Node>("N")};
    registerArchivedClasses(classes);

    KTMemFile file(std::vector(input.begin(), input.end()));
    KTMainArchive archive(file, KTArchive::Mode::load);
    std::vector<std::unique_ptr<Node>> nodes(1);
    while (archive.loadObject(nodes.back()).succeeded() && nodes.back())
        nodes.emplace_back();
    KTString text;
    for (std::uint16_t number = 0; number < 4; ++number) {
        if (KTArchive* slip = archive.getSlipStream(number))
            (void)slip->load(text);
    }
}
