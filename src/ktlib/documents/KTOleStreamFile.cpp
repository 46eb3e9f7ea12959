/*
 * Lets code written for files work on a stream inside a storage. A stream has to be opened or
 * created first; before that, and after closing or aborting, reading, writing, seeking and setting
 * the length give invalidFileHandle, while flushing succeeds and the position and length are 0.
 * Results of the stream's calls go through codeOfStorage, or through codeOfWriting where the
 * failure may lie with the temporary files.
 */
#include "ktlib/documents/KTOleStreamFile.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFile.h"
#include "messages/ktlib.h"

// The default argument is evaluated where the function is called, so the record names the caller's
// place and not this one.
KTCode codeOfStorage(plat::HResult result, std::source_location location)
{
    if (!plat::failed(result))
        return success;
    return KTRStoreError(FileErrorFromHRESULT(result), {}, {}, location);
}

// Callers take a code for a stream that isn't there.
static void requireMemory(plat::HResult result)
{
    if (result == plat::E_OUTOFMEMORY)
        throw std::bad_alloc();
}

// What is written waits in a temporary file until the storage is committed.
static KTCode codeOfWriting(plat::HResult result)
{
    const KTCode code = codeOfStorage(result);
    return code == codes::diskFull || code == codes::accessDenied
        ? KTRStoreErrorAt(getPlaceOfTemporaryFiles(), code, code)
        : code;
}

KTCode KTOleStreamFile::openStream(plat::IStorage& storage, const KTString& name, std::uint32_t mode)
{
    // The name is set before the attempt, so getFileName also names a stream that couldn't be
    // opened.
    m_name = name;
    const plat::HResult result = storage.openStream(name, mode, m_stream);
    requireMemory(result);
    return result == plat::STG_E_FILENOTFOUND ? codes::fileNotFound : codeOfStorage(result);
}

KTCode KTOleStreamFile::createStream(plat::IStorage& storage, const KTString& name, std::uint32_t mode)
{
    m_name = name;
    const plat::HResult result = storage.createStream(name, mode, m_stream);
    requireMemory(result);
    return codeOfStorage(result);
}

KTCode KTOleStreamFile::read(void* buffer, std::size_t count, std::size_t& done)
{
    done = 0;
    if (!m_stream)
        return KTRStoreError(codes::invalidFileHandle);
    TRY(codeOfStorage(m_stream->read(buffer, count, done)));
    // A short read is the end of the file, but its bytes count: with 40 bytes left, a request for
    // 100 gives done = 40 and endOfFile.
    return done < count ? codes::endOfFile : success;
}

KTCode KTOleStreamFile::write(const void* bytes, std::size_t count)
{
    return m_stream ? codeOfWriting(m_stream->write(bytes, count)) : KTRStoreError(codes::invalidFileHandle);
}

KTCode KTOleStreamFile::seek(std::uint64_t position)
{
    return m_stream ? codeOfStorage(m_stream->seek(position)) : KTRStoreError(codes::invalidFileHandle);
}

std::uint64_t KTOleStreamFile::getPosition() const { return m_stream ? m_stream->getPosition() : 0; }

std::uint64_t KTOleStreamFile::getLength() const { return m_stream ? m_stream->getLength() : 0; }

KTCode KTOleStreamFile::setLength(std::uint64_t length)
{
    return m_stream ? codeOfWriting(m_stream->setLength(length)) : KTRStoreError(codes::invalidFileHandle);
}

KTCode KTOleStreamFile::flush() { return m_stream ? codeOfStorage(m_stream->flush()) : success; }

KTCode KTOleStreamFile::close()
{
    // The stream is released even if flushing fails, and the caller gets the code of the flush.
    // Closing twice does no harm, since flushing without a stream succeeds.
    KTCode code = flush();
    m_stream = nullptr;
    return code;
}

plat::HResult KTStgOpenStorage(const KTString& path, std::uint32_t mode, plat::Ref<plat::IStorage>& out)
{
    return plat::openStorage(path, mode, out);
}
