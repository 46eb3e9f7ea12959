/*
 * Works out new connection texts for cubes whose file names depend on the folder of the report,
 * and swaps them in and out. The constructor changes no cube; it lists those whose text would
 * differ, and exchangeNames applies the list. The list shares ownership of its cubes, so
 * RDOLAPCubeManager::purgeUnused leaves them alone while it exists.
 */
#include "reportdef/olap/RDCubeFiles.h"

#include "cube/OlapConnectionText.h"
#include "ktlib/files/KTPaths.h"
#include "platform/files/Path.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

static KTString getCubeFolder(const KTString& path)
{
    const plat::PathParts parts = plat::splitPath(path);
    return parts.drive + parts.folder;
}

static KTString renameFiles(const KTString& connectionText, const KTString& from, const KTString& to)
{
    using Text = OlapConnectionText;
    Text text = Text::parse(connectionText);
    const bool isDataFile = text.head.view() == Text::sqliteHead;
    if (!isDataFile && text.head.view() != Text::odbcHead)
        return connectionText;
    bool hasChanged = false;
    for (const std::u16string_view key : {Text::cubeKey, isDataFile ? Text::dataSourceKey : Text::cubeKey}) {
        const KTString given = text.get(key);
        const KTString name = keepPath(given, plat::makeAbsolutePath(given, from), to);
        if (name != given)
            text.set(key, name);
        hasChanged |= name != given;
    }
    // The given text itself goes back when no name changed, so that the constructor finds it equal
    // and skips the cube.
    return hasChanged ? text.format() : connectionText;
}

RDCubeFiles::RDCubeFiles(RDReportDocument& report, const KTString& newPath)
{
    // This folder serves for the cubes of the subreports, too.
    const KTString from = getCubeFolder(report.getPathName());
    const KTString to = getCubeFolder(keepPath(newPath, newPath, {}));
    for (const RDReportDocument* document : report.getAllDocuments()) {
        for (const RDOLAPCubeManager::Cube& cube : document->getDefinition().getCubeManager().getCubes()) {
            const KTString former = cube->getConnectionText();
            if (KTString text = renameFiles(former, from, to); text != former)
                m_texts.emplace_back(cube, std::move(text));
        }
    }
}

void RDCubeFiles::exchangeNames()
{
    for (auto& [cube, text] : m_texts) {
        KTString present = cube->getConnectionText();
        // The replaced text takes the place of the new one in the list, so the next call puts it
        // back.
        cube->setConnectionText(std::exchange(text, std::move(present)));
    }
}
