#pragma once

#include "export/interface/QPRecords.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"

class ExportDestinationLibrary;

// One file of an export. Until it is committed, no existing file is touched; destroying it discards what was written.
class ExportOutputFile {
public:
    // The format writes the file itself.
    static std::unique_ptr<ExportOutputFile> createNamed(KTString path);
    // It is written beside the path, and takes its place when it is committed.
    static KTResult<std::unique_ptr<ExportOutputFile>> createReplacing(const KTString& path);
    // It has a path until it is destroyed.
    static KTResult<std::unique_ptr<ExportOutputFile>> createTemporary();
    // The bytes go to the destination's stream functions.
    static KTResult<std::unique_ptr<ExportOutputFile>> createStream(
        ExportDestinationLibrary&, QPDJob*, const QPDStreamFunctions&, std::uint16_t number);

    virtual ~ExportOutputFile() = default;

    virtual const char16_t* getPath() const { return nullptr; } // null for a stream
    virtual KTCode write(std::span<const std::byte>) = 0;
    virtual KTResult<std::uint32_t> seek(QPSeekOrigin, std::int32_t offset) = 0; // returns the new position
    virtual KTCode commit() = 0;
};

// Conversions between the engine's codes and the statuses of plug-ins. The text is the plug-in's own.
QPStatus engineCodeToPluginCode(KTCode);
KTCode pluginCodeToEngineCode(QPStatus, const KTString& text);

// Records "Failed to export the report." with the text of its cause. A cancel is returned as it is.
KTCode recordExportError(KTCode cause);
