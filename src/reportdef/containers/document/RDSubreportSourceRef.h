#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"

class KTDoc;
struct KTRecordLayout;

// The file or repository object that a subreport was imported from.
class RDSubreportSourceRef {
public:
    enum class Mode : std::int32_t { onOpening = 0, onRequest = 1 }; // when it is imported again
    enum class Forced : bool { no, yes };

    explicit RDSubreportSourceRef(const KTString& path = {});

    const KTString& getPath() const { return m_path; }
    void setPath(const KTString&);
    bool hasPath() const { return !m_path.isEmpty(); }
    bool isRepositoryURI() const;
    // Returns whether the source has changed or, when forced, whether it can be imported at all.
    bool needsReimport(Forced) const;
    void refreshFileTime();
    void setTimeStamp(const KTDoc& source);
    bool timeStampDiffers(const KTDoc& source) const;

    static KTRecordLayout layout();

    Mode mode;

private:
    KTString m_path; // empty for a subreport that wasn't imported
    KTDate m_stampDate = noDate; // when the source report was saved
    KTTime m_stampTime = noTime;
    KTDate m_fileDate = 0; // when its file was modified; both 0 until the file was seen
    KTTime m_fileTime = 0;
};
