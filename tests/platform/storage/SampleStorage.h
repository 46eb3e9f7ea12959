#pragma once

#include "platform/files/Text.h"
#include "platform/storage/Storage.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

// Storages as plain maps from "Storage/Stream" to bytes.
using SampleContent = std::map<std::string, std::string>;

inline constexpr std::uint32_t temporary = 0x4011012;
inline constexpr std::uint32_t createWrite = 0x1011;

inline std::string sampleBytes(std::size_t length)
{
    std::string bytes(length, '\0');
    std::uint32_t value = static_cast<std::uint32_t>(length);
    for (char& byte : bytes) {
        value = value * 1664525 + 1013904223;
        byte = static_cast<char>(value >> 24);
    }
    return bytes;
}

inline plat::HResult putStream(plat::IStorage& storage, std::u16string_view name, std::string_view bytes)
{
    plat::Ref<plat::IStream> stream;
    plat::HResult result = storage.createStream(name, createWrite, stream);
    return plat::failed(result) ? result : stream->write(bytes.data(), bytes.size());
}

inline void writeStream(plat::IStorage& storage, std::u16string_view name, std::string_view bytes)
{
    ASSERT_EQ(putStream(storage, name, bytes), plat::S_OK);
}

inline std::string readStream(plat::IStorage& storage, std::u16string_view name)
{
    plat::Ref<plat::IStream> stream;
    if (plat::failed(storage.openStream(name, plat::access::exclusive, stream)))
        return "missing or damaged";
    std::string bytes(stream->getLength(), '\0');
    std::size_t done = 0;
    if (plat::failed(stream->read(bytes.data(), bytes.size(), done)) || done != bytes.size())
        return "damaged";
    return bytes;
}

inline SampleContent readAll(plat::IStorage& storage)
{
    SampleContent content;
    for (const plat::StorageElement& element : storage.getElements()) {
        std::string name = plat::toUtf8(element.name);
        if (!element.isStorage) {
            content[name] = readStream(storage, element.name);
            continue;
        }
        plat::Ref<plat::IStorage> child;
        EXPECT_EQ(storage.openStorage(element.name, plat::access::exclusive, child), plat::S_OK);
        for (const auto& [inner, bytes] : readAll(*child))
            content[name + '/' + inner] = bytes;
    }
    return content;
}

inline SampleContent readSample(std::u16string_view path)
{
    plat::Ref<plat::IStorage> storage;
    plat::HResult result = plat::openStorage(path, 0x10040, storage);
    return result == plat::S_OK ? readAll(*storage) : SampleContent {{"not opened", ""}};
}

// Stops at the first failure.
inline plat::HResult writeElements(plat::IStorage& storage, const SampleContent& content)
{
    for (const auto& [name, bytes] : content) {
        plat::Ref<plat::IStorage> target = &storage;
        std::size_t start = 0;
        for (std::size_t end = 0; (end = name.find('/', start)) != name.npos; start = end + 1) {
            std::u16string child = plat::fromUtf8(name.substr(start, end - start));
            plat::Ref<plat::IStorage> inner;
            if (plat::failed(target->openStorage(child, 0x12, inner))) {
                EXPECT_EQ(target->createStorage(child, 0x1012, inner), plat::S_OK);
            }
            target = inner;
        }
        if (plat::HResult result = putStream(*target, plat::fromUtf8(name.substr(start)), bytes); plat::failed(result))
            return result;
    }
    return storage.commit(plat::Commit::onlyIfCurrent);
}

inline void writeSample(std::u16string_view path, const SampleContent& content)
{
    plat::Ref<plat::IStorage> storage;
    ASSERT_EQ(plat::createStorage(path, 0x11022, storage), plat::S_OK);
    ASSERT_EQ(writeElements(*storage, content), plat::S_OK);
}
