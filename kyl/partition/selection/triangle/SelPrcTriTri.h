// The triangles of a mesh that may meet a given triangle: those in the leaves that it touches, each once, but for
// itself and the neighbours across its edges. Whether they really do is left to IntTriTri.
//
//     SelPrcTriTri around(triangle);
//     SelectedList candidates;
//     Select(ConstructVoxOcExplo3D(mesh), around, &candidates, nullptr, nullptr, nullptr);
//
// It serves one search, and marks the triangles: one search of a mesh at a time. A list of rejected triangles would
// hold selected ones, too.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcTriTri : SelectProc3D {
    const Triangle* m_Triangle;            // borrowed; of any mesh, or of none
    std::array<Triangle*, 3> m_Neighbors;  // as they were at the start
    std::uint32_t m_SearchNum;

    explicit SelPrcTriTri(const Triangle* triangle);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*,
                                            SelectedComp* current) const;
    // In a leaf with very many triangles, which ones come near. Nothing when all must be asked.
    std::optional<std::vector<std::uint32_t>> FindInCrowd(const VoxOcExplo3D& leaf) const;
};

}  // namespace kyl::Partition::Selection
