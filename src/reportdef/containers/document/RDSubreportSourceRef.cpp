/*
 * Remembers which file a subreport was imported from and decides whether it should be imported
 * again. Two marks are kept: the modification time of the file, which can be checked without
 * opening it, and the time stamp of the document inside, which can be compared only once it is
 * open. The first serves as a quick test, the second as the final one.
 */
#include "reportdef/containers/document/RDSubreportSourceRef.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/files/KTFile.h"
#include "ktlib/files/KTPaths.h"
#include "main/OptionGroups.h"
#include "platform/com/VariantDate.h"

RDSubreportSourceRef::RDSubreportSourceRef(const KTString& path)
    : mode(getNewObjectOptionGroup().reimportSubrptsOnFileOpen ? Mode::onOpening : Mode::onRequest)
{
    // The current time stands in until setTimeStamp supplies that of the source document.
    GetToday(m_stampDate, m_stampTime);
    setPath(path);
}

void RDSubreportSourceRef::setPath(const KTString& path)
{
    m_path = path;
    // Only a file path is converted. An empty path and a repository address are kept as given.
    if (hasPath() && !isRepositoryURI())
        m_path = GetUNCPathName(path);
}

bool RDSubreportSourceRef::isRepositoryURI() const
{
    return m_path.startsWith(u"vecuid:///", KTCase::ignore) || m_path.startsWith(u"veruid:///", KTCase::ignore);
}

// Empty if the file doesn't exist or its times can't be read.
static std::optional<std::pair<KTDate, KTTime>> getModificationTime(const KTString& path)
{
    plat::VariantDate created {};
    plat::VariantDate accessed {};
    plat::VariantDate modified {};
    if (!KTFile::Exists(path) || KTFile::GetTimes(path, created, accessed, modified).failed())
        return {};
    // The value counts days, with the time of day as the fraction: 2.75 is 1 January 1900, 18:00.
    return std::pair(COleToDate(modified.days), COleToTime(modified.days));
}

bool RDSubreportSourceRef::needsReimport(Forced forced) const
{
    if (!hasPath())
        return false;
    // For a repository address the mode alone decides, forced or not.
    if (isRepositoryURI())
        return mode == Mode::onOpening;
    // Forcing ignores the mode and the file time, but the file must exist.
    if (forced == Forced::yes)
        return KTFile::Exists(m_path);
    // In the mode onRequest the file isn't looked at. Otherwise a different time is enough, even
    // an earlier one, as when an old copy was put back.
    auto modified = mode == Mode::onRequest ? std::nullopt : getModificationTime(m_path);
    return modified && *modified != std::pair(m_fileDate, m_fileTime);
}

void RDSubreportSourceRef::refreshFileTime()
{
    // Zeros stand for a file that couldn't be read, so once it can be, its time will normally
    // count as changed.
    std::tie(m_fileDate, m_fileTime) = getModificationTime(m_path).value_or(std::pair(0, 0));
}

void RDSubreportSourceRef::setTimeStamp(const KTDoc& source)
{
    m_stampDate = source.timeStampDate;
    m_stampTime = source.timeStampTime;
}

bool RDSubreportSourceRef::timeStampDiffers(const KTDoc& source) const
{
    return m_stampDate != source.timeStampDate || m_stampTime != source.timeStampTime;
}

KTRecordLayout RDSubreportSourceRef::layout()
{
    using Source = RDSubreportSourceRef;
    static constexpr KTRecordField fields[] = {
        stored<&Source::m_path>("path"),
        stored<&Source::m_stampDate>("stampDate"),
        stored<&Source::m_stampTime>("stampTime"),
        stored<&Source::mode>("mode"),
        stored<&Source::m_fileDate>("fileDate"),
        stored<&Source::m_fileTime>("fileTime"),
    };
    return {.type = RecordType::subreportSource, .level = 2, .fields = fields};
}
