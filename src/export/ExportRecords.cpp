#include "export/ExportRecords.h"

#include "main/OptionGroups.h"
#include "platform/files/Path.h"

static std::u16string makeSuggestedFileName(
    const plat::PathParts& chosen, std::u16string_view documentName, const char16_t* extension)
{
    if (!chosen.name.empty() && !chosen.extension.empty())
        return chosen.name + chosen.extension;
    const std::u16string name = chosen.name.empty() ? plat::splitPath(documentName).name : chosen.name;
    return (name.empty() ? u"*" : name) + u"." + (extension ? extension : u"*");
}

const QPDJobRecord& makeDestinationJobRecord(ExportArena& arena, const QPFReportRecord& report,
    std::uint32_t formatIndex, QPFJob* formatJob, const QPFOutputFileList& files, std::u16string_view fileName)
{
    auto& record = arena.make<QPDJobRecord>();
    record.formatIndex = formatIndex;
    record.formatJob = formatJob;
    record.documentName = report.documentName;
    record.title = report.title;
    record.comments = report.comments;
    plat::PathParts chosen = plat::splitPath(fileName);
    if (files.files.count > 1)
        chosen.extension.clear(); // Each file has its own.
    record.files = arena.makeList(files.files, [&](const QPFOutputFile* file) {
        auto& described = arena.make<QPDOutputFileRecord>();
        described.isNamed = file->isNamed;
        described.name = file->name;
        std::ranges::copy(file->descriptions, described.descriptions);
        described.exportFolder = arena.copyText(getLastExportFolder());
        described.suggestedName = arena.copyText(makeSuggestedFileName(chosen, report.documentName, file->extension));
        described.extension = file->extension;
        return &described;
    });
    return record;
}
