/*
 * Turns the points that the search finds for each pair of triangles into segments, one per entry
 * of the output. An empty mesh and a search without result leave early, each with its own exit
 * code and no segments.
 */
#include "kyl/algo/meshhealing/ComputeSelfIntersections.h"

#include "kyl/algo/meshhealing/SelfIntersection.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = ComputeSelfIntersections::ExitCode;
using SelfIntersection::IntersectionTriTri;

namespace {

Result<ComputeSelfIntersections::Output, ExitCode> Run(const ComputeSelfIntersections::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    std::vector<IntersectionTriTri> pairs;
    IntersectionTriTri::GetIntersections(iParam.IntersectionType, *iParam.Mesh, pairs, iParam.Tolerance,
                                         iParam.TheThermometer);
    if (pairs.empty()) return {{}, ExitCode::NoIntersectionDetected};

    ComputeSelfIntersections::Output output;
    for (const IntersectionTriTri& pair : pairs) {
        // Two points make one segment, not the same one there and back. Three make the closed
        // outline 0-1, 1-2, 2-0. A single one is joined to itself, without length.
        const std::size_t count = pair.Points.size(), sides = count == 2 ? 1 : count;
        for (std::size_t i = 0; i < sides; ++i) {
            const SimpleSegment side(pair.Points[i].Point, pair.Points[(i + 1) % count].Point);
            output.Intersections.push_back({{pair.First, pair.Second}, {side}});
        }
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ComputeSelfIntersections::Output, ExitCode> ComputeSelfIntersections::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
