#include "main/TempFile.h"

#include "ktlib/base/KTScope.h"
#include "platform/files/Access.h"

TempFile::~TempFile()
{
    if (m_onClose == OnClose::remove)
        KTDoIfPossible([this] { removeFile(); });
}

KTCode TempFile::createInTempFolder(const KTString& prefix)
{
    TRY(m_file.makeTempFile({}, plat::access::readWrite | plat::access::denyNone, prefix));
    m_path = m_file.getFileName();
    return success;
}

KTResult<std::vector<std::byte>> TempFile::readAll() const
{
    KTFile file;
    TRY(file.open(m_path, plat::access::read | plat::access::denyNone));
    std::vector<std::byte> bytes(file.getLength());
    TRY(file.read(bytes.data(), bytes.size()));
    return bytes;
}

void TempFile::removeFile()
{
    m_file.abort();
    if (!m_path.isEmpty())
        (void)plat::removeFile(m_path);
    m_path.clear();
}
