// Triangles that cut each other stand together in some leaf of the search octree, so only those are paired. A repeated
// triangle needn't touch its original, and may lie in other leaves: it is found by its centroid, in a spatial hash.
#include "kyl/algo/meshrepair/ComputeMeshDefects_internal.h"

#include <algorithm>
#include <iterator>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/NearbyPairs_internal.h"
#include "kyl/data/surface/repair/PartedTriangles_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/PointCells_internal.h"

namespace kyl::Algo::MeshRepair {

using Defects = ComputeMeshDefects::Defects;
using Data::Surface::Details::AreFarApart;
using Data::Surface::Details::ArePartedAtCommonCorners;
using Data::Surface::Details::ArePartedInTheMiddle;
using Data::Surface::Details::NearbyTriangles;
using ExitCode = ComputeMeshDefects::ExitCode;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Pair = std::pair<std::uint32_t, std::uint32_t>;  // of triangles by their indices, the lower one first
// The highest value, so that both i < original and original > first hold for a triangle that
// repeats none.
constexpr std::uint32_t None = ~0u;

struct TriangleState {
    GBBox box;  // widened by the tolerance
    bool isDegenerate = false;
    std::uint32_t original = None;  // that it repeats
};

// Entry i belongs to the triangle with table index i, so each parallel task writes only its own.
// Boxes grow by the tolerance on every side: at 0.01, flat triangles at z = 0 and z = 0.005 reach
// from -0.01 to 0.01 and from -0.005 to 0.015, and so meet.
std::vector<TriangleState> ExamineTriangles(const GPolyhedron& mesh, double tolerance) {
    std::vector<TriangleState> states(mesh.Triangles.size());
    const GVector3 margin(tolerance, tolerance, tolerance);
    TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(mesh.Triangles), [&](const Triangle* t) {
        TriangleState& state = states[t->TableIndex];
        for (int k = 0; k < 3; ++k) state.box.Update(GBBox(t->Corner(k) - margin, t->Corner(k) + margin));
        state.isDegenerate = IsDegenerateTriangle(*t, tolerance);
    });
    return states;
}

// Goes through the triangles one after the other, since each is compared only with originals
// before it. Copies aren't added, so an original is never a copy itself: if 1 and 2 both repeat 0,
// both get 0.
void FindOriginals(const GPolyhedron& mesh, double tolerance, std::vector<TriangleState>& states) {
    Partition::PointCells originals(states.size(), 2.0 * tolerance, 8.0);  // twice, for the rounding of centroids
    for (const Triangle* const t : mesh.Triangles) {
        TriangleState& state = states[t->TableIndex];
        if (state.isDegenerate) continue;
        // A sum rounds differently in another order, and a copy may begin at another corner.
        GPointDouble corners[] = {t->Corner(0), t->Corner(1), t->Corner(2)};
        std::ranges::sort(corners, std::less<GPointDouble>());  // exact copies get exactly one centroid
        const GPointDouble centroid = (corners[0] + corners[1] + corners[2]) / 3.0;
        // Several originals may match within the tolerance. The lowest index wins, in whatever
        // order they are visited.
        originals.ForEachNear(centroid, [&](std::uint32_t i) {
            if (i < state.original && states[i].box.Intersects(state.box, false) &&
                AreTrianglesSimilar(*mesh.Triangles[i], *t, tolerance, true))
                state.original = i;
        });
        if (state.original == None) originals.Add(t->TableIndex, centroid);
    }
}

// Appends the pairs that may cut each other.
void PairUp(const NearbyTriangles& near, const std::vector<TriangleState>& states, double tolerance,
            std::vector<Pair>& pairs) {
    constexpr double Safety = 10.0;  // in tolerances: triangles that part at a common corner keep close beside it
    // The first FirstCount triangles are paired with all that follow them, the others not among
    // themselves: with 2 of 4, the pairs are 01, 02, 03, 12 and 13.
    for (std::size_t i = 0; i < near.FirstCount; ++i) {
        const std::uint32_t a = near.All[i]->TableIndex;
        if (states[a].isDegenerate) continue;
        for (const Triangle* const other : near.All.subspan(i + 1)) {
            const auto [first, second] = std::minmax(a, other->TableIndex);
            // A copy is paired only with triangles before its original. If 7 repeats 4, the pair
            // (3, 7) may stay, but (5, 7) fails at 4 > 5, and (7, 9) because 7 has an original.
            if (!states[other->TableIndex].isDegenerate && states[first].original == None &&
                states[second].original > first && states[first].box.Intersects(states[second].box, false) &&
                !AreFarApart(*near.All[i], *other, tolerance) &&
                !ArePartedInTheMiddle(*near.All[i], *other, Safety * tolerance) &&
                !ArePartedAtCommonCorners(*near.All[i], *other, Safety * tolerance))
                pairs.emplace_back(first, second);
        }
    }
}

Pair PairOf(const Intersections& record) { return {record.TriangleIndex1, record.TriangleIndex2}; }

// Blocks of groups are searched in parallel and joined. Sorting and removing repeats at the end
// leaves one record for each pair, in the order of the indices; only then is IntersectingPairs
// filled from the records.
Defects FindIntersections(const GPolyhedron& mesh, const std::vector<TriangleState>& states, double tolerance,
                          Thermometer* progress) {
    const auto search = [&](const auto& chunk, Defects found) {
        std::vector<Pair> pairs;  // leaves that lie side by side share many
        for (const NearbyTriangles& triangles : chunk) PairUp(triangles, states, tolerance, pairs);
        std::ranges::sort(pairs);
        // Repeats go before the costly computation, but only within this chunk. Another one may
        // still find the same pair.
        pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
        for (const auto& [i, j] : pairs) {
            Intersections record = ComputeIntersections(*mesh.Triangles[i], *mesh.Triangles[j], tolerance);
            if (!record.Segments.empty()) found.TriangleIntersections.push_back(std::move(record));
        }
        return found;
    };
    const auto join = [](Defects left, Defects right) {
        left.Append(std::move(right));
        return left;
    };
    using namespace Data::Surface::Details;
    const NearbyPairs near(mesh, tolerance, CommonCorner::AnyAtOnePlace, progress);
    Defects all = TBBHelper::ParallelDeterministicReduce(TBBHelper::MakeBlockedRange(near.GetGroups(), 256), Defects(),
                                                         search, join, progress);
    std::vector<Intersections>& records = all.TriangleIntersections;
    std::ranges::sort(records, {}, PairOf);
    // Records of the same pair come from the same two triangles, so it doesn't matter which one
    // stays.
    records.erase(std::ranges::unique(records, {}, PairOf).begin(), records.end());
    // The records are already in the order of the set, so its end is the right hint each time.
    for (const Intersections& record : records)
        all.IntersectingPairs.insert(all.IntersectingPairs.end(), PairOf(record));
    return all;
}

Result<Defects, ExitCode> Run(const ComputeMeshDefects::Input& iParam) {
    DebugTool::Dump().Mesh("ComputeMeshDefects_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return {{}, ExitCode::NoSpaceTree};
    // Written this way, the test refuses NaN as well.
    if (!(iParam.Tolerance > 0.0)) return {{}, ExitCode::InvalidTolerance};
    return {Details::FindMeshDefects(iParam.Mesh.Convert(), iParam.Tolerance, iParam.ProgressBar), ExitCode::Success};
}

}  // namespace

// The search for originals needs the boxes and the degenerate flags, and the search for
// intersections needs the originals, too. A degenerate triangle never gets an original, so no
// index is in both lists.
Defects Details::FindMeshDefects(const GPolyhedron& mesh, double tolerance, Thermometer* progress) {
    std::vector<TriangleState> states = ExamineTriangles(mesh, tolerance);
    FindOriginals(mesh, tolerance, states);
    Defects defects = FindIntersections(mesh, states, tolerance, progress);
    for (std::uint32_t i = 0; i < states.size(); ++i) {
        if (states[i].isDegenerate) defects.DegenerateTriangles.insert(i);
        if (states[i].original != None) defects.SimilarTriangles.insert(i);
    }
    return defects;
}

// A merge leaves behind what both sets contain, and the records are left moved-from, so the other
// one has to be emptied at the end.
void Defects::Append(Defects&& other) {
    DegenerateTriangles.merge(other.DegenerateTriangles);
    SimilarTriangles.merge(other.SimilarTriangles);
    IntersectingPairs.merge(other.IntersectingPairs);
    std::ranges::move(other.TriangleIntersections, std::back_inserter(TriangleIntersections));
    other = {};
}

// A stop leaves the search as an exception, which ends here as UnexpectedError.
Result<Defects, ExitCode> ComputeMeshDefects::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Tolerance, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::MeshRepair
