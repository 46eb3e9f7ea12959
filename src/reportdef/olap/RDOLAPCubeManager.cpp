/*
 * Keeps the list of cubes of a report definition, and writes and reads it as a series of records.
 * Cubes are compared by what they connect to and not by address, so an equal cube is found even if
 * it is another object. store purges the list first, which can shift the indexes, so those that go
 * into other records must be taken after a purge.
 */
#include "reportdef/olap/RDOLAPCubeManager.h"

#include "cube/OlapSession.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

// A cube that is still held outlives its report.
RDOLAPCubeManager::~RDOLAPCubeManager()
{
    // RDOlapCubeInfo tests its owner before using it, so such a cube can still be opened, though
    // without the report's folder and cancellation.
    for (const Cube& cube : m_cubes)
        cube->m_owner = nullptr;
}

RDOLAPCubeManager::Cube RDOLAPCubeManager::findEquivalent(const RDOlapCubeInfo& wanted) const
{
    auto found = std::ranges::find_if(m_cubes, [&](const Cube& cube) { return cube->matches(wanted); });
    return found == m_cubes.end() ? nullptr : *found;
}

RDOLAPCubeManager::Cube RDOLAPCubeManager::addOrFindCube(const RDOlapCubeInfo& wanted)
{
    if (Cube listed = findEquivalent(wanted)) {
        if (!listed->isConnected())
            listed->setCubeSession(wanted.getCubeSession());
        return listed;
    }
    Cube added = std::make_shared<RDOlapCubeInfo>(&m_owner);
    added->assignFrom(wanted);
    return m_cubes.emplace_back(std::move(added));
}

void RDOLAPCubeManager::purgeUnused()
{
    // A count of 1 is the list's own pointer.
    std::erase_if(m_cubes, [](const Cube& cube) { return cube.use_count() == 1; });
}

void RDOLAPCubeManager::refresh()
{
    for (const Cube& cube : m_cubes) {
        if (cube->isConnected())
            cube->getCubeSession()->refresh();
    }
}

std::uint16_t RDOLAPCubeManager::getIndexOf(const RDOlapCubeInfo* wanted) const
{
    // For null or an unlisted cube the result is the size of the list, for which getCube returns
    // null.
    auto found = std::ranges::find_if(m_cubes, [&](const Cube& cube) { return wanted && cube->matches(*wanted); });
    return static_cast<std::uint16_t>(found - m_cubes.begin());
}

RDOLAPCubeManager::Cube RDOLAPCubeManager::getCube(std::size_t index) const
{
    return index < m_cubes.size() ? m_cubes[index] : nullptr;
}

KTCode RDOLAPCubeManager::store(KTRecordArchive& archive)
{
    purgeUnused();
    // Keeps the index that stands for none, which equals the count, below 65,535.
    if (m_cubes.size() >= UINT16_MAX)
        return KTRStoreError(codes::notSupported);
    TRY(archive.startRecord(RecordType::cubeManager, 0x0700, 1));
    TRY(archive.store(static_cast<std::uint16_t>(m_cubes.size())));
    TRY(archive.endRecord());
    for (const Cube& cube : m_cubes)
        TRY(cube->store(archive));
    TRY(archive.startRecord(RecordType::endOfCubeManager, 0x0700, 0));
    return archive.endRecord();
}

KTCode RDOLAPCubeManager::load(KTRecordArchive& archive)
{
    auto findRecord = [&](RecordType type) {
        std::uint16_t version = 0x0700;
        std::uint32_t length = 0;
        return archive.loadNextRecordHeader(type, version, RecordType::endOfDocument, length);
    };
    std::uint16_t count = 0;
    TRY(findRecord(RecordType::cubeManager));
    TRY(archive.loadCountOfRecords(count));
    TRY(archive.skipRestOfRecord());
    // Cubes are listed without a search for equal ones, since other records refer to them by their
    // place. One that fails to load isn't listed, but those before it stay.
    for (; count > 0; --count) {
        Cube cube = std::make_shared<RDOlapCubeInfo>(&m_owner);
        TRY(cube->load(archive));
        m_cubes.push_back(std::move(cube));
    }
    TRY(findRecord(RecordType::endOfCubeManager));
    return archive.skipRestOfRecord();
}
