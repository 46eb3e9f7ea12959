#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/files/KTFile.h"

// A file in the user's temporary folder that only its owner can read.
class TempFile {
public:
    enum class OnClose { remove, keep };

    explicit TempFile(OnClose onClose = OnClose::remove)
        : m_onClose(onClose)
    {
    }
    ~TempFile();

    // Creates an empty file with a unique name and opens it for reading and writing. Others may open it meanwhile.
    KTCode createInTempFolder(const KTString& prefix);

    KTFile& getFile() { return m_file; }
    const KTString& getPath() const { return m_path; } // still valid after the file was closed
    // Returns what the file of that path holds now, also if somebody has replaced it.
    KTResult<std::vector<std::byte>> readAll() const;

    void keep() { m_onClose = OnClose::keep; } // for a file whose name is handed on after it was written completely
    void removeFile();

private:
    KTFile m_file;
    KTString m_path;
    OnClose m_onClose;
};
