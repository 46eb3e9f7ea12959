#pragma once

#include "main/TempFile.h"

// The switches in the settings section "QueryEngine". They are read once.
struct DBDebugSwitches {
    bool writesRowset = false;
    bool writesSession = false;
    bool writesQueryInfo = false;
};
const DBDebugSwitches& getQueryEngineDebugSwitches();

// An XML file in the temporary folder that only its owner can read. It is written under a unique name and gets its real
// name when this object is destroyed. Failures are ignored: a debug file never stops a report.
class DBDebugFile {
public:
    explicit DBDebugFile(KTString name); // without ".xml"; also the name of the root element
    ~DBDebugFile();

    void open(std::u16string_view element);
    void close(std::u16string_view element);
    void add(std::u16string_view element, KTString text);

private:
    void write(const KTString& line);

    KTString m_name;
    TempFile m_file;
    bool m_isGood;
};
