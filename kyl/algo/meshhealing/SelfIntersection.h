// The search for the pairs of triangles of one mesh that touch or cross. TriangleContact.h judges each pair.
//
// Pairs come by the table indices of their triangles, on any number of threads. Degenerate triangles are in none. When
// the progress bar asks to stop, a search throws E_Escape and appends nothing.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/algo/meshhealing/TriangleContact.h"
#include "kyl/Fwd.h"

namespace kyl::Collection {
class DisjointSets;
}

namespace kyl::Algo::MeshHealing::Details::SelfIntersection {

// The length of the shortest edge; without triangles the root of the largest double.
double ComputeMinTriangleDimension(const Mesh& mesh);

struct IntersectionTriTri : PotentialIntersection {
    bool Mark = false;  // for the caller

    struct SearchResult {
        enum : std::int16_t { Done = 0, EmptyMesh = 55 };
    };

    static IntersectionTriTri FromPotentialIntersection(const PotentialIntersection& candidate) { return {candidate}; }

    // Appends, untested, the pairs that lie close enough to touch. The mesh has its search octree afterwards.
    static void GetPotentialIntersections(const Mesh& mesh, std::vector<PotentialIntersection>& out,
                                          Thermometer* progress, double tol = 1e-6);

    // Appends those that touch in a way that is asked for, and gives a SearchResult. The mesh has no octree afterwards.
    static std::int16_t GetIntersections(ComputeIntersectionTriTriType type, const Mesh& mesh,
                                         std::vector<IntersectionTriTri>& out, double tol, Thermometer* progress);
};

// Unites the parts of triangles that touch in any way. Where thousands do so, the first ones tell. Several threads call
// partOf. The mesh has no octree afterwards.
void UniteTouching(const Mesh& mesh, double tol, const std::function<std::uint32_t(const Triangle&)>& partOf,
                   Collection::DisjointSets& parts, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details::SelfIntersection
