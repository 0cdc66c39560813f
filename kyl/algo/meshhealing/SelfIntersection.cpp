// Candidates share a leaf of the mesh's octree, and their boxes and circumscribed spheres meet. A sound mesh has half a
// dozen of them for each triangle, so the search tests them chunk by chunk and keeps only the hits. A pair may come up
// in several chunks, with the same answer in each.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <optional>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/SelfIntersection.h"
#include "kyl/algo/meshhealing/SimpleGeometry.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/NearbyPairs_internal.h"
#include "kyl/data/surface/repair/PartedTriangles_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details::SelfIntersection {

using Data::Surface::Details::AreFarApart;
using Data::Surface::Details::CommonCorner;
using Data::Surface::Details::NearbyPairs;
using Data::Surface::Details::NearbyTriangles;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Candidates = std::vector<PotentialIntersection>;
using Pair = std::uint64_t;  // of table indices, the smaller one first: such numbers are soon sorted

Pair PairOf(const Triangle& a, const Triangle& b) {
    const auto [first, second] = std::minmax(a.TableIndex, b.TableIndex);
    // Made wider before the shift, which would be undefined for 32 bits. Triangles 7 and 3 give 3
    // * 2^32 + 7 in either order, and FindCandidates takes the two halves apart again.
    return Pair(first) << 32 | second;
}

constexpr std::size_t LeavesPerChunk = 256;  // so that the work of a task outweighs its start

// One for each table index; where the table has no triangle, the box stays as it was made. The
// sphere isn't widened, so AddPairs allows it twice the tolerance, as much as two widened boxes
// get together.
struct Bounds {
    SimpleSphere sphere;
    GBBox box;  // widened by the tolerance
};

std::vector<Bounds> BoundTriangles(const MeshCore& mesh, double tol) {
    std::vector<Bounds> all(mesh.Triangles.size());
    const GVector3 margin(tol, tol, tol);
    TBBHelper::ParallelForEach(Indices(0, mesh.Triangles.size()), [&](std::uint32_t i) {
        const Triangle* const t = mesh.Triangles[i];
        all[i].sphere = SimpleSphere(t);
        for (int k = 0; t && k < 3; ++k) all[i].box.Update(GBBox(t->Corner(k) - margin, t->Corner(k) + margin));
    });
    return all;
}

// Each of the first FirstCount triangles is paired with those that follow it in the group; the
// ones after them aren't paired with each other here. The bounds are compared before isWanted,
// which may need more geometry. A triangle whose sphere counts as null gets into no pair, neither
// as the first nor as the other.
template <class IsWanted>
void AddPairs(const NearbyTriangles& near, const std::vector<Bounds>& bounds, double tol, const IsWanted& isWanted,
              std::vector<Pair>& pairs, const Thermometer* onlyForStop) {
    for (std::size_t i = 0; i < near.FirstCount; ++i) {
        const Triangle* const first = near.All[i];
        const Bounds& a = bounds[first->TableIndex];
        if (a.sphere.IsNull(tol)) continue;
        ThrowIfStopped(onlyForStop);
        for (const Triangle* const other : near.All.subspan(i + 1)) {
            const Bounds& b = bounds[other->TableIndex];
            if (a.box.Intersects(b.box, false) && b.sphere.IsNotNull(tol) && a.sphere.Intersects(b.sphere, 2.0 * tol) &&
                isWanted(*first, *other))
                pairs.push_back(PairOf(*first, *other));
        }
    }
}

// As most pairs do that a search brings up: they lie side by side around a vertex.
bool OnlyShareCorner(const Triangle& a, const Triangle& b, double margin) {
    const auto corner = std::ranges::find_if(a.Vertex, [&](const MeshVertex* v) { return b.FindVertexIndex(v) >= 0; });
    // Both must hold: the triangles are parted by the margin, and they hang together around the
    // corner. If either fails, or there is no common corner, this doesn't rule the pair out: a
    // needless test costs only time.
    return corner != std::end(a.Vertex) && Data::Surface::Details::ArePartedInTheMiddle(a, b, margin) &&
           AreConnectedAround(**corner, a, b);
}

// True only means that the pair has to be tested. So the margin is ten times the tolerance: with
// 0.001, both checks work with 0.01.
bool MayTouch(const Triangle& a, const Triangle& b, double tol) {
    constexpr double Safety = 10.0;  // for all that is computed on the way to a contact
    return !AreFarApart(a, b, Safety * tol) && !OnlyShareCorner(a, b, Safety * tol);
}

std::optional<PotentialIntersection> FindContact(ComputeIntersectionTriTriType type, const Triangle& a,
                                                 const Triangle& b, double tol) {
    PotentialIntersection candidate = MakeCandidate(a, b, tol);
    return TestCandidate(type, candidate, tol) ? std::optional(std::move(candidate)) : std::nullopt;
}

template <class List, class Key>
void SortWithoutRepeats(List& list, const Key& key) {
    std::ranges::sort(list, {}, key);
    // Only neighbours are compared, so the sort must come first, by the same key. What unique
    // gives is the leftover tail, and its beginning is the new end of the list.
    list.erase(std::ranges::unique(list, {}, key).begin(), list.end());
}

// Those that judge(first, second) gives, of the pairs that are wanted.
template <class IsWanted, class Judge>
Candidates FindCandidates(const Mesh& mesh, const NearbyPairs& near, double tol, const IsWanted& isWanted,
                          const Judge& judge, Thermometer* progress) {
    const std::vector<Bounds> bounds = BoundTriangles(CoreOf(mesh), tol);
    const auto search = [&](const auto& chunk, Candidates kept) {
        std::vector<Pair> pairs;
        for (const NearbyTriangles& triangles : chunk) AddPairs(triangles, bounds, tol, isWanted, pairs, progress);
        // A pair that shares several leaves of this chunk is judged once. Repeats in other chunks
        // are judged there again, and go after the join.
        SortWithoutRepeats(pairs, std::identity());
        for (const Pair pair : pairs) {
            ThrowIfStopped(progress);
            const Triangle &first = mesh.GetTriangle(std::uint32_t(pair >> 32)),
                           &second = mesh.GetTriangle(std::uint32_t(pair));
            if (std::optional<PotentialIntersection> candidate = judge(first, second))
                kept.push_back(std::move(*candidate));
        }
        return kept;
    };
    const auto join = [](Candidates left, Candidates right) {
        std::ranges::move(right, std::back_inserter(left));
        return left;
    };
    Candidates all = TBBHelper::ParallelDeterministicReduce(
        TBBHelper::MakeBlockedRange(near.GetGroups(), LeavesPerChunk), Candidates(), search, join, progress);
    // Two chunks may both have kept a pair. Sorting by its number also settles the order of the
    // result: by the smaller index, then by the larger one.
    SortWithoutRepeats(all, [](const PotentialIntersection& c) { return PairOf(*c.First, *c.Second); });
    return all;
}

}  // namespace

// The shortest edge of all. Squares are compared, and the root is taken once at the end. Without
// triangles, it gives the root of the largest double, about 1.3e154, and not zero.
double ComputeMinTriangleDimension(const Mesh& mesh) {
    return std::sqrt(TBBHelper::ParallelReduce(
        Indices(0, mesh.GetTriangleCount()), std::numeric_limits<double>::max(),
        [&](const auto& range, double least) {
            for (const std::uint32_t i : range) {
                const Triangle* const t = CoreOf(mesh).Triangles[i];
                for (int k = 0; t && k < 3; ++k)
                    least = std::min(least, (t->Corner(Data::Primitive::NextCorner(k)) - t->Corner(k)).SquareLength());
            }
            return least;
        },
        [](double a, double b) { return std::min(a, b); }));
}

void IntersectionTriTri::GetPotentialIntersections(const Mesh& mesh, std::vector<PotentialIntersection>& out,
                                                   Thermometer* progress, double tol) {
    ThrowIfStopped(progress);
    const auto any = [](const auto&...) { return true; };
    const auto take = [tol](const Triangle& a, const Triangle& b) { return std::optional(MakeCandidate(a, b, tol)); };
    // No contact is tested here: pairs whose bounds meet are taken as they are, and added to what
    // out already holds.
    std::ranges::move(FindCandidates(mesh, NearbyPairs(CoreOf(mesh)), tol, any, take, progress),
                      std::back_inserter(out));
}

std::int16_t IntersectionTriTri::GetIntersections(ComputeIntersectionTriTriType type, const Mesh& mesh,
                                                  std::vector<IntersectionTriTri>& out, double tol,
                                                  Thermometer* progress) {
    if (mesh.IsEmpty()) return SearchResult::EmptyMesh;
    const auto isNear = [&](const Triangle& a, const Triangle& b) { return MayTouch(a, b, tol); };
    const auto findContact = [&](const Triangle& a, const Triangle& b) { return FindContact(type, a, b, tol); };
    ThrowIfStopped(progress);
    // MayTouch weeds out pairs while they are gathered, and the full test runs only on what is
    // left in a chunk once its repeats are gone.
    for (const PotentialIntersection& hit : FindCandidates(
             mesh, NearbyPairs(CoreOf(mesh), tol, CommonCorner::Linked, progress), tol, isNear, findContact, progress))
        out.push_back(FromPotentialIntersection(hit));
    CoreOf(mesh).OptimStruct(MeshCore::Operation::Delete, MeshCore::WaitMode::Wait);
    return SearchResult::Done;
}

void UniteTouching(const Mesh& mesh, double tol, const std::function<std::uint32_t(const Triangle&)>& partOf,
                   Collection::DisjointSets& parts, Thermometer* progress) {
    // Asked twice: when pairs are gathered, and again just before the test, as the parts may have
    // been joined since. Where two parts touch in a hundred places, one contact is enough, and
    // later tests can be skipped. An answer that is out of date costs only a needless test, for
    // uniting twice changes nothing.
    const auto areApart = [&](const Triangle& a, const Triangle& b) {
        return parts.find(partOf(a)) != parts.find(partOf(b));
    };
    const auto isWanted = [&](const Triangle& a, const Triangle& b) { return areApart(a, b) && MayTouch(a, b, tol); };
    const auto unite = [&](const Triangle& a, const Triangle& b) -> std::optional<PotentialIntersection> {
        if (areApart(a, b) && FindContact(ComputeIntersectionTriTriType::All, a, b, tol))
            parts.unite_lock_free(partOf(a), partOf(b));
        // Leaves nothing to keep, so the list from FindCandidates is empty and can be dropped: the
        // result is in parts.
        return {};
    };
    ThrowIfStopped(progress);
    FindCandidates(mesh, NearbyPairs(CoreOf(mesh), tol, CommonCorner::Linked, progress), tol, isWanted, unite,
                   progress);
    CoreOf(mesh).OptimStruct(MeshCore::Operation::Delete, MeshCore::WaitMode::Wait);
}

}  // namespace kyl::Algo::MeshHealing::Details::SelfIntersection
