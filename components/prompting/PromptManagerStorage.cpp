// The objects in the report file.
#include "prompting/PromptManager.h"

#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/prompting.h"
#include "platform/files/Access.h"

// The one stream in the report's storage that holds all the blocks. load opens it by this name, so
// a changed name would cut off the objects in existing files.
static constexpr const char16_t* streamName = u"PromptManager";

// This small record goes into the archive itself, while the objects go into the stream. Each place
// says where one block starts there and how long it is.
struct PromptManager::Places {
    Place parameters;
    Place groups;
    Place sources;
    Place latestGroups; // older files lack it; it takes precedence if present

    static KTRecordLayout layout();
};

// Offset first, then length; load reads them back in the same order.
KTCode PromptManager::Place::store(KTRecordArchive& archive) const
{
    TRY(archive.store(offset));
    return archive.store(length);
}

KTCode PromptManager::Place::load(KTRecordArchive& archive)
{
    TRY(archive.load(offset));
    return archive.load(length);
}

KTRecordLayout PromptManager::Places::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&Places::parameters>("parameters"),
        stored<&Places::groups>("groups"),
        stored<&Places::sources>("sources"),
        stored<&Places::latestGroups>("latestGroups"),
    };
    return {.type = RecordType::promptManager, .level = 1, .fields = fields, .stopType = RecordType::fieldSet};
}

// --- Writing

// Attachments mean nothing in a group without a source. Returns whether there were any.
static bool detachPromptAttachments(std::list<PromptGroup>& groups)
{
    bool hasDetached = false;
    for (PromptGroup& group : groups) {
        if (!group.sourceUri.isEmpty())
            continue;
        // std::exchange empties the attachment and returns the old one. The |= does not
        // short-circuit, so later attachments are still cleared once hasDetached is true.
        for (Prompt& prompt : group.prompts)
            hasDetached |= std::exchange(prompt.attachment, std::nullopt).has_value();
    }
    return hasDetached;
}

// Saves the objects of one type to memory, then appends them, compressed and enciphered, at the
// stream's current position. For an empty list the place stays as the caller passed it.
template <typename T>
KTCode PromptManager::storeBlock(KTFileBase& stream, const KTRecordArchive& archive, Place& place) const
{
    if (getObjects<T>().empty())
        return success;
    KTMemFile plain;
    TRY(saveObjects<T>(plain));
    const std::uint64_t offset = stream.getPosition();
    // The place keeps 32 bits. Without this check an offset of 4294967296 would be cut to 0 and
    // point to the start of the stream.
    if (offset > UINT32_MAX)
        return KTRStoreError(codes::promptStorageFailed);
    place.offset = static_cast<std::uint32_t>(offset);
    return KTZCompressor().compress(&plain, 0, plain.getLength(), stream, place.length, KTZCompressor::Encipher::yes,
        getEncipheringKey(), archive.getEncryptionIV());
}

KTCode PromptManager::store(KTRecordArchive& archive) const
{
    Places places;
    // True as soon as one list has an object. If all are empty, no stream is made and only the
    // record of places is stored.
    if (std::apply([](const auto&... lists) { return !(lists.empty() && ...); }, m_objects)) {
        if (!archive.getDocument())
            return KTRStoreError(codes::promptStorageFailed);
        KTOleStreamFile stream;
        constexpr std::uint32_t mode = plat::access::create | plat::access::readWrite | plat::access::exclusive;
        TRY(stream.createStream(*archive.getDocument()->getStorage(), streamName, mode));
        TRY(storeBlock<PromptParameter>(stream, archive, places.parameters));
        TRY(storeBlock<PromptGroup>(stream, archive, places.groups));
        TRY(storeBlock<PromptValueSource>(stream, archive, places.sources));
        // Both places name the same block at first. A second block is written only if the copy
        // below lost an attachment, and then latestGroups points to that one.
        places.latestGroups = places.groups;
        PromptManager detached;
        detached.objects<PromptGroup>() = getObjects<PromptGroup>();
        if (detachPromptAttachments(detached.objects<PromptGroup>()))
            TRY(detached.storeBlock<PromptGroup>(stream, archive, places.latestGroups));
        TRY(stream.close());
    }
    return storeRecord(archive, places);
}

// --- Reading

template <typename T>
KTCode PromptManager::loadBlock(KTFileBase& stream, const KTRecordArchive& archive, const Place& place)
{
    clearObjects<T>();
    // Both must be zero, since offset 0 with a length can be a block at the start of the stream.
    if (place.offset == 0 && place.length == 0)
        return success;
    const std::unique_ptr<KTMemFile> plain =
        TRY(decompressOnce(stream, place.offset, place.length, getEncipheringKey(), archive.getEncryptionIV()));
    return loadObjects<T>(*plain);
}

KTCode PromptManager::load(KTRecordArchive& archive)
{
    // Cleared before anything can fail, so that a record that can't be read leaves no objects of
    // an earlier load.
    clearObjects<PromptParameter>();
    clearObjects<PromptGroup>();
    clearObjects<PromptValueSource>();
    Places places;
    TRY(loadRecord(archive, places));
    if (places.latestGroups.length > 0)
        places.groups = places.latestGroups;
    // store makes no stream when there are no objects, so opening one here would fail for such a
    // report.
    if (places.parameters.length == 0 && places.groups.length == 0 && places.sources.length == 0)
        return success;

    if (!archive.getDocument())
        return KTRStoreError(codes::promptStorageFailed);
    KTOleStreamFile stream;
    TRY(stream.openStream(
        *archive.getDocument()->getStorage(), streamName, plat::access::read | plat::access::exclusive));
    TRY(loadBlock<PromptParameter>(stream, archive, places.parameters));
    TRY(loadBlock<PromptGroup>(stream, archive, places.groups));
    return loadBlock<PromptValueSource>(stream, archive, places.sources);
}
