/*
 * Loads objects from the input as an archive that knows one class, then tries to read a text from
 * each of four slip streams.
 */
#include "Target.h"

#include "ktlib/archive/KTArchiveLayout.h"
#include "ktlib/archive/KTArchivedClass.h"
#include "ktlib/archive/KTMainArchive.h"

namespace {

class Node final : public KTObject {
public:
    KTCode serialize(KTArchive& archive) override
    {
        // The third field is tied to version 2, so it belongs to only part of the accepted range
        // of 0 to 3.
        static constexpr KTArchiveField fields[] = {
            archived<&Node::m_name>(),
            archived<&Node::m_friend>(),
            since(2, archived<&Node::m_child>()),
        };
        return loadMembers(archive, {.oldest = 0, .newest = 3, .fields = fields}, this);
    }

private:
    KTString m_name;
    KTObject* m_friend = nullptr;
    Node* m_child = nullptr;
};

} // namespace

void readInput(std::span<const std::byte> input)
{
    // Registered before loading starts, so that the name "N" in the input can lead to Node.
    static constexpr KTArchivedClass classes[] = {KTArchivedClass::of<Node>("N")};
    registerArchivedClasses(classes);

    KTMemFile file(std::vector(input.begin(), input.end()));
    KTMainArchive archive(file, KTArchive::Mode::load);
    Node* node = nullptr;
    // Ends at the first failure or null object.
    while (archive.loadObject(node).succeeded() && node)
        continue;
    KTString text;
    for (std::uint16_t number = 0; number < 4; ++number) {
        if (KTArchive* slip = archive.getSlipStream(number))
            (void)slip->load(text);
    }
}
