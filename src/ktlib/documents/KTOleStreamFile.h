#pragma once

#include "ktlib/files/KTFileBase.h"
#include "platform/storage/Storage.h"

// A stream of a storage. Modes are made of the bits in platform/files/Access.h.
class KTOleStreamFile final : public KTFileBase {
public:
    // Returns fileNotFound for a missing stream, without recording an error.
    KTCode openStream(plat::IStorage&, const KTString& name, std::uint32_t mode);
    KTCode createStream(plat::IStorage&, const KTString& name, std::uint32_t mode); // replaces an existing one

    using KTFileBase::read;
    KTCode read(void* buffer, std::size_t count, std::size_t& done) override;
    KTCode write(const void* bytes, std::size_t count) override;
    KTCode seek(std::uint64_t position) override;
    std::uint64_t getPosition() const override;
    std::uint64_t getLength() const override;
    KTCode setLength(std::uint64_t) override;
    KTCode flush() override;
    KTCode close() override;
    void abort() override { m_stream = nullptr; }
    KTString getFileName() const override { return m_name; }

private:
    plat::Ref<plat::IStream> m_stream;
    KTString m_name;
};

// Converts the result of a storage call into a code, and records a failure.
KTCode codeOfStorage(plat::HResult, std::source_location = std::source_location::current());

// For callers that need to distinguish the results of opening a storage file.
plat::HResult KTStgOpenStorage(const KTString& path, std::uint32_t mode, plat::Ref<plat::IStorage>& out);
