// Patches are flipped side by side while the separators between them are frozen. A triangle that may flip then has no
// vertex in common with another patch, so neither have its neighbours' edges towards it: the patches need no locks, and
// the result doesn't depend on the threads.
#include <algorithm>
#include <utility>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using namespace ReorganizationHelpers;
using Data::Surface::EdgeBack;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Record = iS3_ReorgInfoTri;
using Triangles = std::vector<Triangle*>;

namespace {

// Caps the result of Threshold, so that on a very rough mesh, where the mean of the high values is
// larger, edges from this value up are still tried.
constexpr double HighestThreshold = 0.2;  // edges that bend by 11 degrees are always worth a try

// Null for a triangle that isn't listed.
TriangleGroup* GroupOf(TriangleGroups& groups, const Triangle* t) {
    // The groups have one entry for each slot the triangle table had when the patches were made,
    // so an index beyond them can't belong to a listed triangle.
    if (!t || t->TableIndex >= groups.size()) return nullptr;
    TriangleGroup& group = groups[t->TableIndex];
    return group.Group == TriangleGroup::NotListed ? nullptr : &group;
}

// Breadth first. The list of a patch is its own queue.
void GrowPatches(const Triangles& triangles, Triangle* seed, TriangleGroups& groups, Patches& patches) {
    const auto isFree = [&groups](const Triangle* t) {
        const TriangleGroup* const group = GroupOf(groups, t);
        return group && group->Group == TriangleGroup::None;
    };
    // Moves forward only. A triangle that has got a patch is never free again in here, so all the
    // searches together pass over the list once.
    auto cursor = triangles.begin();
    const auto firstFree = [&] {
        cursor = std::find_if(cursor, triangles.end(), isFree);
        return cursor == triangles.end() ? nullptr : *cursor;
    };
    // One more than the quotient, so that the patches can hold every triangle. With 8 patches, 20
    // triangles give a size of 3: six patches of 3, one of 2, and one that stays empty.
    const std::size_t size = triangles.size() / PatchCount + 1;
    if (!isFree(seed)) seed = firstFree();

    for (int p = 0; p < PatchCount && seed; ++p) {
        Triangles& patch = patches[p];
        patch.reserve(size);
        // The triangle is marked when it is queued, not when its neighbours are visited. Otherwise
        // two neighbours could each put it into the list.
        const auto add = [&](Triangle* t) {
            groups[t->TableIndex].Group = static_cast<signed char>(p);
            patch.push_back(t);
        };
        add(seed);
        std::size_t front = 0;
        while (patch.size() < size) {
            // The connected piece is used up before the patch is full, so the patch goes on in
            // another piece. If nothing is free any more, every triangle has its patch.
            if (front == patch.size()) {
                if (!firstFree()) return;
                add(*cursor);
                continue;
            }
            for (Triangle* const n : patch[front++]->Neighbor)
                if (patch.size() < size && isFree(n)) add(n);
        }
        // The next patch starts beside this one if a triangle that is still waiting in the queue
        // has a free neighbour, else at the first free triangle of the list.
        for (seed = nullptr; !seed && front < patch.size(); ++front)
            for (Triangle* const n : patch[front]->Neighbor)
                if (!seed && isFree(n)) seed = n;
        if (!seed) seed = firstFree();
    }
}

// First each vertex learns whether the triangles around it are of one patch or of several, then
// the triangles with a vertex of the latter kind are listed. They stay in the list of their patch
// as well. If patches 2, 2, 5 and 2 meet at a vertex, its entry goes 2, 2, Shared, and remains
// Shared because no patch has the number -1.
void CollectSeparators(const Triangles& triangles, TriangleGroups& groups, Triangles& separators) {
    constexpr signed char Unseen = -2, Shared = -1;
    std::uint32_t vertexCount = triangles.front()->Owner->Vertices.size();
    // Vertices outside the table share one entry, so triangles of two patches that use such
    // vertices become separators even if the vertices differ. That errs on the side of fewer
    // parallel flips.
    std::vector<signed char> patchOf(vertexCount + 1, Unseen);  // the last for all vertices that aren't in the table
    const auto patchAt = [&](const MeshVertex* v) -> auto& { return patchOf[std::min(v->TableIndex, vertexCount)]; };
    for (Triangle* const t : triangles) {
        const signed char group = groups[t->TableIndex].Group;
        for (MeshVertex* const v : t->Vertex) {
            v->TriUsing = t;
            patchAt(v) = patchAt(v) == Unseen || patchAt(v) == group ? group : Shared;
        }
    }
    for (Triangle* const t : triangles)
        if (std::any_of(t->Vertex, t->Vertex + 3, [&](const MeshVertex* v) { return patchAt(v) == Shared; }) &&
            !std::exchange(groups[t->TableIndex].IsSeparator, true))
            separators.push_back(t);
}

// Computes the values that are 0. Both sides of an edge come to the same bits, so each triangle does its own.
void RefreshEdgeValues(const Triangles& triangles) {
    ParallelForEach(MakeBlockedRange(triangles), [](const Triangle* t) {
        double* const values = Record::Of(t)->EdgeValues;
        // A border edge keeps what it has. An edge whose value really is 0, as that of a marked
        // edge, is worked out again on each call with the same result.
        for (int k = 0; k < 3; ++k)
            if (t->Neighbor[k] && values[k] == 0.0) values[k] = Record::EdgeValue(*t, k);
    });
}

// All values anew; 0 for the edges that have no triangle from that index on.
void ComputeEdgeValuesFrom(unsigned firstIndex, const Triangles& triangles) {
    // The condition reads the same from both sides, so the two triangles of an edge agree. With
    // firstIndex 100 and records everywhere, the edge between triangles 40 and 120 gets its value
    // in both, and the one between 40 and 41 gets 0.
    const auto takesPart = [firstIndex](const Triangle* t) { return Record::Of(t) && t->TableIndex >= firstIndex; };
    ParallelForEach(MakeBlockedRange(triangles), [&](const Triangle* t) {
        for (int k = 0; k < 3; ++k)
            Record::Of(t)->EdgeValues[k] = takesPart(t) || takesPart(t->Neighbor[k]) ? Record::EdgeValue(*t, k) : 0.0;
    });
}

double WorstValue(const Triangle* t) {
    const double* const values = Record::Of(t)->EdgeValues;
    return std::max({0.0, values[0], values[1], values[2]});
}

// About the mean of the values that are above the mean.
double Threshold(const Triangles& triangles) {
    // One pass, so each value is compared with the mean of those up to and including itself, and
    // the order matters. The values 0.02, 0.06, 0.01, 0.1 have running means 0.02, 0.04, 0.03,
    // 0.0475; 0.06 and 0.1 lie above theirs, which gives 0.08. If none does, the result is 0 and
    // every triangle is tried.
    double sum = 0.0, count = 0.0, highSum = 0.0, highCount = 0.0;
    for (const Triangle* const t : triangles) {
        const double value = WorstValue(t);
        sum += value;
        if (value > sum / ++count) highSum += value, ++highCount;
    }
    return highCount > 0.0 ? std::min(highSum / highCount, HighestThreshold) : 0.0;
}

// refresh(list) brings the values of these triangles' edges up to date. False when there are no patches.
template <class Refresh>
bool FlipInPatches(const Triangles& triangles, Triangle* seed, int budget, double parallelTolerance,
                   Thermometer* progress, FlipChain* chain, const Refresh& refresh) {
    ProgressStages stages(progress, {2, 6, 2});
    stages.Next();
    refresh(triangles);
    const double threshold = Threshold(triangles);
    const auto flip = [&](Triangles& list) {
        // By index, so that the order of the flips doesn't hang on how the list was gathered.
        std::sort(list.begin(), list.end(), CompareTriangleIndex);
        for (Triangle* const t : list) {
            ThrowIfStopped(progress);
            // Flips change the stored values, so the value is read at the triangle's own turn. One
            // that earlier flips have improved enough is passed over.
            if (WorstValue(t) >= threshold) Record::FlipBestEdge(*t, budget, parallelTolerance, nullptr);
        }
    };

    TriangleGroups groups;
    Patches patches;
    // Nothing has been flipped yet when this gives up.
    if (Record::CreatePatchesFromMesh(triangles, seed, groups, patches) != 0) return false;
    Triangles& separators = patches[PatchCount];
    for (Triangle* const t : triangles)  // whoever is asked must know of all flips before
        if (chain && chain->IsNarrow(t) && !std::exchange(groups[t->TableIndex].IsSeparator, true))
            separators.push_back(t);
    {
        // Separators are also in the lists of their patches, and only the frozen edges keep them
        // from being flipped there. The block must end before the last pass, which is to flip
        // these very edges.
        const FrozenEdges frozen(separators);
        ParallelForEach(
            Multithread::Indices<int>(0, PatchCount, 1), [&](int p) { flip(patches[p]); }, stages.Next());
    }
    stages.Next();
    Record::ExpandSeparators(separators, budget, groups);
    // A value worked out while its edge was frozen would be 0, so the values are brought up to
    // date now that the old marks are back.
    refresh(separators);
    // Only the last pass runs on a single thread, so only there do the records lead to the chain,
    // which sees one flip after the other.
    for (const Triangle* const t : triangles) Record::Of(t)->Chain = chain;
    flip(separators);
    for (const Triangle* const t : triangles) Record::Of(t)->Chain = nullptr;
    return true;
}

}  // namespace

FrozenEdges::FrozenEdges(const Triangles& triangles) : m_Triangles(triangles) {
    // The flags hold the edge marks, so they must be saved before all edges are marked.
    for (const Triangle* const t : triangles) m_Flags.push_back(t->Flags);
    Record::SetAttribOnEdges(triangles, true, true);
}

FrozenEdges::~FrozenEdges() {
    for (std::size_t i = 0; i < m_Flags.size(); ++i) {
        Triangle& t = *m_Triangles[i];
        t.Flags = m_Flags[i];
        // A neighbour outside the list may have been flipped along its other edges meanwhile, so
        // old flags would no longer fit it. Its side of the shared edge is looked up now and takes
        // the mark from this side, which relies on both sides having had the same mark before.
        for (int k = 0; k < 3; ++k)
            if (const int back = EdgeBack(t, k); back >= 0) t.Neighbor[k]->SetAttribEdge(back, t.GetAttribEdge(k));
    }
}

Triangle* Record::FindFarthestTriangle(const GPolyhedron& mesh, const Triangles& triangles) {
    if (triangles.empty()) return nullptr;
    const auto centroid = mesh.GetCentroid();
    Triangle* farthest = triangles.front();
    // Less than any square, so the first triangle counts even at distance 0. Among equally far
    // ones the first is kept.
    double most = -1.0;
    for (Triangle* const t : triangles) {
        const double square = ((t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0 - centroid).SquareLength();
        if (square > most) most = square, farthest = t;
    }
    return farthest;
}

short Record::CreatePatchesFromMesh(const Triangles& triangles, Triangle* seed, TriangleGroups& groups,
                                    Patches& patches) {
    if (triangles.empty() || !triangles.front()->Owner || !seed) return 1;
    const auto& all = triangles.front()->Owner->Triangles;
    // From here on the table index of a listed triangle is used for the groups without a check, so
    // each must be in the table of this one mesh.
    if (!std::all_of(triangles.begin(), triangles.end(), [&all](Triangle* t) { return all.IsPresent(t); })) return 1;

    patches = {};
    groups.assign(all.size(), {});
    // All are entered before the first patch grows, since growth takes a neighbour only if it is
    // known as listed and free.
    for (const Triangle* const t : triangles) groups[t->TableIndex].Group = TriangleGroup::None;
    GrowPatches(triangles, seed, groups, patches);
    CollectSeparators(triangles, groups, patches[PatchCount]);
    return 0;
}

void Record::ExpandSeparators(Triangles& separators, int budget, TriangleGroups& groups) {
    // Adds one ring of neighbours more than the budget: 0 adds one ring, 1 adds two. It ends early
    // when a ring was empty.
    for (std::size_t next = 0; budget >= 0 && next < separators.size(); --budget) {
        // The end is fixed before the ring is gathered, so triangles that are appended meanwhile
        // wait for the next one.
        for (const std::size_t end = separators.size(); next < end; ++next) {
            for (Triangle* const n : separators[next]->Neighbor) {
                TriangleGroup* const group = GroupOf(groups, n);
                if (group && !std::exchange(group->IsSeparator, true)) separators.push_back(n);
            }
        }
    }
}

// Stored values other than 0 are taken as they are, so they must be current when this is called.
// MakeReorg computes them anew instead.
bool Record::FlipWorstEdges(const Triangles& triangles, Triangle* seed, int budget, double parallelTolerance,
                            Thermometer* progress, FlipChain* chain) {
    return FlipInPatches(triangles, seed, budget, parallelTolerance, progress, chain, RefreshEdgeValues);
}

short Record::MakeReorg(GPolyhedron& mesh, short budget, double parallelTolerance, Thermometer* progress,
                        unsigned firstIndex, FlipChain* chain) {
    return RunAlgorithm(short(ReorgResult::Exception), [&]() -> short {
        Triangles triangles;
        std::copy_if(mesh.Triangles.begin(), mesh.Triangles.end(), std::back_inserter(triangles), Of);
        // A mesh without records has nothing to do, which is success. CreatePatchesFromMesh would
        // refuse the empty list, and the result would be NoPatches.
        if (triangles.empty()) return ReorgResult::Done;
        const auto refresh = [firstIndex](const Triangles& list) { ComputeEdgeValuesFrom(firstIndex, list); };
        Triangle* const seed = FindFarthestTriangle(mesh, triangles);
        return FlipInPatches(triangles, seed, budget, parallelTolerance, progress, chain, refresh)
                   ? ReorgResult::Done
                   : ReorgResult::NoPatches;
    });
}

}  // namespace kyl::Algo::Polish
