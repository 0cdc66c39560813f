// Drops the search structures of a cloud while its points change, and rebuilds them at the end of the scope.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Data::Cloud {

// Scopes may be nested: the outermost one rebuilds.
class ScopeOctreeRegen {
public:
    explicit ScopeOctreeRegen(GCloud& cloud);
    ~ScopeOctreeRegen();
    ScopeOctreeRegen(const ScopeOctreeRegen&) = delete;
    ScopeOctreeRegen& operator=(const ScopeOctreeRegen&) = delete;

private:
    void RememberNormalTable();

    GCloud& m_Cloud;
    const bool m_WantedOctree;
    bool m_HadNormalTable = false;
    std::uint32_t m_MaximumPerVoxel = 0;  // of the normal table
    bool m_WorstPoint = false;
};

}  // namespace kyl::Data::Cloud
