// A region starts at the best seed that is still free, and grows breadth first under the vote of its mean normal. That
// turns as the region grows, so a triangle that was refused is asked again when it is reached across another edge.
#include "kyl/algo/segmentation/mesh/RegionGrowing_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <iterator>
#include <ranges>
#include <tuple>

#include "kyl/algo/segmentation/mesh/MergeCriteria_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Invariants_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation::Details {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

// ---- Regions

bool Region::Boundary::Add(const Edge& edge) {
    // An edge that is met again must not add to the length twice.
    if (!Edges.insert(edge).second) return false;
    Length += (edge.first->Position - edge.second->Position).Length();
    return true;
}

GVector3 Region::GetSumOfNormals() const {
    // Unnormalised normals let large triangles weigh more: two in one plane, with areas 1 and 3,
    // give a sum of length 2 + 6 = 8.
    GVector3 sum;
    for (const Triangle* const t : Triangles) sum += t->GetNormal(0);
    return sum;
}

bool CompatibilityScore::operator>(const CompatibilityScore& other) const {
    // Compared in this order, a compatible answer beats an incompatible one whatever their scores.
    // Size and then Id settle ties, so the choice doesn't depend on the order of evaluation.
    return std::tie(Compatible, Score, Size, Id) > std::tie(other.Compatible, other.Score, other.Size, other.Id);
}

// ---- Neighbours, and removal

void RegionGrowing::UpdateNeighborhood() {
    const Data::Surface::Mesh& withSides = Patches ? *Patches : *Mesh;  // a rim's vertices have a normal for each side
    // Stays null for triangles of removed regions, which then count as no neighbour, like an open
    // border. The loop that fills it must end before the next one reads it.
    std::vector<const Region*> owners(Mesh->GetTriangleCount());
    ParallelForEach(MakeBlockedRange(Regions, RegionGrain), [&](const Region& region) {
        for (const Triangle* const t : region.Triangles) owners[t->TableIndex] = &region;
    });
    ParallelForEach(MakeBlockedRange(Regions, RegionGrain), [&](Region& region) {
        region.Neighbors.clear();
        for (const Triangle* const t : region.Triangles) {
            for (int k = 0; k < 3; ++k) {
                const Region* const other = t->Neighbor[k] ? owners[t->Neighbor[k]->TableIndex] : nullptr;
                if (!other || other == &region) continue;
                const auto& corners = withSides.GetTriangle(t->TableIndex).Vertex;
                const MeshVertex *a = corners[k], *b = corners[Data::Primitive::NextCorner(k)];
                // Gives an edge one key whichever way it is walked: corners 7 and 4 become (4, 7).
                if (b->TableIndex < a->TableIndex) std::swap(a, b);
                region.Neighbors[other].Add({a, b});
            }
        }
    });
}

void RegionGrowing::RemoveRegions(const std::function<bool(const Region&)>& isRemoved) {
    std::vector<Region> kept;
    kept.reserve(Regions.size());
    for (Region& region : Regions) {
        if (isRemoved(region)) continue;
        // Changes only after isRemoved has been asked, since the caller may look up the region by
        // its old Id, as CleanRegions does.
        region.Id = kept.size();
        kept.push_back(std::move(region));
    }
    Regions = std::move(kept);
    // Neighbors is keyed by the addresses of regions, which have just moved.
    UpdateNeighborhood();
}

void RegionGrowing::CleanRegions(double minimumArea) {
    // The Ids index the areas below, and since they differ, parallel tasks write to different
    // elements.
    assert(IsPermutation(std::views::transform(Regions, &Region::Id), Regions.size()));
    std::vector<double> areas(Regions.size());
    ParallelForEach(MakeBlockedRange(Regions, RegionGrain), [&](const Region& region) {
        for (const Triangle* const t : region.Triangles) areas[region.Id] += t->GetArea();
    });
    // With a minimum of 0, this still removes regions that are empty or have no area.
    RemoveRegions([&](const Region& region) { return areas[region.Id] <= minimumArea; });
}

void RegionGrowing::QuickMerge(std::uint32_t smallCount) {
    const auto isEmpty = [](const Region& region) { return region.Triangles.empty(); };
    // Also renews Ids and Neighbors, on which the rest relies, and keeps the division by the
    // triangle count below from meeting a zero.
    RemoveRegions(isEmpty);

    std::vector<GVector3> meanNormals(Regions.size());  // shorter than 1 where a region is bent
    ParallelForEach(MakeBlockedRange(Regions, RegionGrain), [&](const Region& region) {
        GVector3 sum;
        for (const Triangle* const t : region.Triangles) sum += t->GetNormal(1);
        meanNormals[region.Id] = sum / double(region.Triangles.size());
    });

    // Sizes are read as they stand after earlier moves. With a smallCount of 1 and two lone
    // neighbours that face alike, the first joins the second, which then has 2 triangles and
    // stays.
    for (Region& region : Regions) {
        if (region.Triangles.size() > smallCount) continue;
        Region* largest = nullptr;
        for (const auto& [neighbour, boundary] : region.Neighbors) {
            // The negated form also turns away a cosine that isn't a number.
            if (!(Dot(meanNormals[neighbour->Id], meanNormals[region.Id]) >= Math::Utility::s_AbsoluteAccuracy))
                continue;
            if (!largest || neighbour->Triangles.size() > largest->Triangles.size()) largest = &Regions[neighbour->Id];
        }
        // The largest can be empty only if the other candidates are, too: they have all been
        // handed over already.
        if (!largest || isEmpty(*largest)) continue;
        std::ranges::copy(region.Triangles, std::back_inserter(largest->Triangles));
        region.Triangles.clear();
    }
    if (std::ranges::any_of(Regions, isEmpty)) RemoveRegions(isEmpty);
}

// ---- Growth

std::vector<unsigned> RegionGrowing::DetermineSeedTriangles() const {
    std::vector<std::pair<double, unsigned>> ranks(Mesh->GetTriangleCount());  // the negated score, and the index
    ParallelForEach(Multithread::Indices(0, Mesh->GetTriangleCount()), [&](unsigned i) {
        const Triangle& t = Mesh->GetTriangle(i);
        const GVector3 normal = t.GetNormal(1);
        double cosines = 0.0;
        for (const MeshVertex* const v : t.Vertex) cosines += Dot(normal, v->GetCompressedNormal());
        // The sum of three cosines runs from -3 to 3, and is mapped to 0 to 1. Corner normals that
        // lean by 60 degrees give 1.5, so a flatness of 0.75; with an area of 2 the score is 1.5,
        // and the rank -1.5.
        const double flatness = std::clamp((cosines + 3.0) / 6.0, 0.0, 1.0), score = flatness * t.GetArea();
        // A NaN would break the ordering that sort needs, so it ranks last, with the scores of 0.
        ranks[i] = {std::isnan(score) ? 0.0 : -score, i};
    });
    // Equal scores fall back on the index, which keeps the seeds the same from run to run.
    std::ranges::sort(ranks);
    std::vector<unsigned> seeds;
    seeds.reserve(ranks.size());
    for (const auto& [rank, index] : ranks) seeds.push_back(index);
    return seeds;
}

void GrowRegions(RegionGrowing& growing, Thermometer* gauge, const double& threshold) {
    const auto& triangles = CoreOf(*growing.Mesh).Triangles;
    const NormalVoting prototype(growing, threshold);
    General::ThermProgress progress(gauge, triangles.size());
    std::vector<bool> isAssigned(triangles.size());
    for (const unsigned seed : growing.DetermineSeedTriangles()) {
        if (isAssigned[seed]) continue;
        // The reference holds until the next region is added, which may move them all; nothing in
        // this round adds one.
        Region& region = growing.Regions.emplace_back();
        region.Id = growing.Regions.size() - 1;
        const auto take = [&](const Triangle& t) {
            region.Triangles.push_back(&t);
            for (const MeshVertex* const v : t.Vertex) region.BoundingBox.Update(v->Position);
        };
        // The seed is taken by hand, before NewSeed looks at the region; the flood only asks about
        // neighbours.
        take(*triangles[seed]);

        NormalVoting voting = prototype.NewSeed(region);
        // Asked only across edges that have a neighbour. Taking a triangle and updating the vote
        // go together, so the next candidate is judged by the region as it has become.
        const auto takeIfCompatible = [&](const Triangle& from, int edge) {
            const Triangle& candidate = *from.Neighbor[edge];
            if (!voting.IsCompatible(candidate).Compatible) return false;
            take(candidate);
            voting.Update(candidate);
            return true;
        };
        Data::Surface::FloodTriangles(triangles[seed], takeIfCompatible, isAssigned);
        progress.Progress(double(region.Triangles.size()), ProgressMode::Increment);
    }
    // Each triangle is also a seed, so one that no region took starts its own.
    assert(std::ranges::find(isAssigned, false) == isAssigned.end());
    // Hands lone triangles to a neighbour, and fills Neighbors, which growth leaves empty.
    growing.QuickMerge(1);
}

}  // namespace kyl::Algo::Segmentation::Details
