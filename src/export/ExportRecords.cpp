#include "export/ExportRecords.h"

#include "main/OptionGroups.h"
#include "platform/files/Path.h"

static std::u16string makeSuggestedFileName(std::u16string_view documentName, const char16_t* extension)
{
    const std::u16string name = plat::splitPath(documentName).name;
    return (name.empty() ? u"*" : name) + u"." + (extension ? extension : u"*");
}

const QPDJobRecord& makeDestinationJobRecord(ExportArena& arena, const QPFReportRecord& report,
    std::uint32_t formatIndex, QPFJob* formatJob, const QPFOutputFileList& files)
{
    auto& record = arena.make<QPDJobRecord>();
    record.formatIndex = formatIndex;
    record.formatJob = formatJob;
    record.documentName = report.documentName;
    record.title = report.title;
    record.comments = report.comments;
    record.files = arena.makeList(files.files, [&](const QPFOutputFile* file) {
        auto& described = arena.make<QPDOutputFileRecord>();
        described.isNamed = file->isNamed;
        described.name = file->name;
        std::ranges::copy(file->descriptions, described.descriptions);
        described.exportFolder = arena.copyText(getLastExportFolder());
        described.suggestedName = arena.copyText(makeSuggestedFileName(report.documentName, file->extension));
        described.extension = file->extension;
        return &described;
    });
    return record;
}
