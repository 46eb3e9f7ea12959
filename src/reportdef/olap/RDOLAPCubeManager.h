#pragma once

#include "reportdef/olap/RDOlapCubeInfo.h"

// The cubes of one report definition, each of them once. A cube is in use while somebody else holds it, too.
class RDOLAPCubeManager {
public:
    using Cube = std::shared_ptr<RDOlapCubeInfo>;

    explicit RDOLAPCubeManager(RDReportDefinition& owner)
        : m_owner(owner)
    {
    }
    RDOLAPCubeManager(const RDOLAPCubeManager&) = delete;
    RDOLAPCubeManager& operator=(const RDOLAPCubeManager&) = delete;
    ~RDOLAPCubeManager();

    std::span<const Cube> getCubes() const { return m_cubes; }
    Cube findEquivalent(const RDOlapCubeInfo&) const; // null when there is none
    // Returns the listed cube that matches, or lists a copy. A listed cube that is closed takes the session.
    Cube addOrFindCube(const RDOlapCubeInfo&);
    void purgeUnused();
    void refresh(); // the open cubes read their members and figures again

    // Other records refer to a cube by its index. The number of cubes stands for none.
    std::uint16_t getIndexOf(const RDOlapCubeInfo*) const;
    Cube getCube(std::size_t index) const; // null past the end

    KTCode store(KTRecordArchive&); // purges first
    KTCode load(KTRecordArchive&);

private:
    RDReportDefinition& m_owner;
    std::vector<Cube> m_cubes;
};
