#include "platform/storage/Storage.h"
#include "platform/storage/PropertySet.h"

#include "Target.h"

#include <cstdlib>

using namespace plat;

static void readAll(IStorage& storage, std::size_t fileSize)
{
    for (const StorageElement& element : storage.getElements()) {
        Ref<IStorage> child;
        if (storage.openStorage(element.name, access::exclusive, child) == S_OK)
            readAll(*child, fileSize);
        Ref<IStream> stream;
        if (storage.openStream(element.name, access::exclusive, stream) != S_OK)
            continue;
        if (stream->getLength() > fileSize)
            std::abort(); // who reads it would take that much memory
        std::vector<std::byte> bytes(stream->getLength());
        std::size_t done = 0;
        (void)stream->read(bytes.data(), bytes.size(), done);
        PropertySet set;
        (void)set.load(storage, element.name);
    }
}

// Reads all streams, also as property sets, and writes the storage anew.
void readInput(std::span<const std::byte> input)
{
    Ref<IStorage> storage;
    if (storageFromBytes(input, storage) != S_OK)
        return;
    readAll(*storage, input.size());
    std::vector<std::byte> copy;
    (void)storageToBytes(*storage, copy);
}
