#pragma once

#include "ktlib/files/KTFileBase.h"

// A stream in memory. It takes bytes over and hands them out again without copying.
class KTMemFile final : public KTFileBase {
public:
    explicit KTMemFile(std::size_t growth = 1024) // a hint: what is expected to be written
        : m_growth(growth)
    {
    }
    explicit KTMemFile(std::vector<std::byte> content)
        : m_content(std::move(content))
    {
    }
    // Several streams may share the bytes. Such a one can only be read.
    explicit KTMemFile(std::shared_ptr<const std::vector<std::byte>> shared)
        : m_shared(std::move(shared))
    {
    }

    std::span<const std::byte> getContent() const { return m_shared ? *m_shared : m_content; }
    std::vector<std::byte> detach(); // leaves an empty stream

    using KTFileBase::read;
    KTCode read(void* buffer, std::size_t count, std::size_t& done) override;
    KTCode write(const void* bytes, std::size_t count) override;
    KTCode seek(std::uint64_t position) override;
    std::uint64_t getPosition() const override { return m_position; }
    std::uint64_t getLength() const override { return getContent().size(); }
    KTCode setLength(std::uint64_t) override;
    KTCode close() override { return success; } // the content stays until the object is destroyed
    void abort() override { }
    std::span<const std::byte> getFixedContent() const override
    {
        return m_shared ? std::span<const std::byte>(*m_shared) : std::span<const std::byte>();
    }

private:
    std::vector<std::byte> m_content;
    std::shared_ptr<const std::vector<std::byte>> m_shared; // when set, it stands in place of m_content
    std::uint64_t m_position = 0;
    std::size_t m_growth = 0;
};
