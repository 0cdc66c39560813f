// A watershed. The distance from the feature lines is a landscape over the mesh. Regions start at its peaks and grow
// downhill, all at the same level, so they meet in the valleys: on the feature lines. Where the pass between two peaks
// is hardly lower than they are, there is no feature, and the regions merge.
#include <algorithm>
#include <queue>

#include "kyl/algo/analysis/GeodesicDistance_internal.h"
#include "kyl/algo/parametrization/Log_internal.h"
#include "kyl/algo/parametrization/UVUnwrapper.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"

namespace kyl::Algo::Parametrization::Details {

using Analysis::GeodesicDistance;
using Data::Surface::Details::FanOf;
using Data::Surface::Details::SeparateFans;
using MeshToolbox::GetSubMesh;

// ---- Seeds

void UVUnwrapper::AddSeed(const Triangle* t) {
    // The triangle is marked as taken here, so Grow doesn't join it again, and its count starts at
    // 1. The index is the seed's place in m_Seeds. m_AbsorbedBy gets its entry in the same call,
    // which keeps the two in step and makes the new region its own root.
    const int index = RegionOf(t).Region = int(m_Seeds.size());
    m_Seeds.push_back({t, std::max(RegionOf(t).Value, 0.0), index, 1});
    m_AbsorbedBy.push_back(index);
}

// Turns the distances of the vertices into one value for each triangle, and then seeds the
// triangles that are higher than all around them. It needs the feature lines, whose vertices are
// the sources.
void UVUnwrapper::ComputeFeatureSeedPoints() {
    std::vector<std::uint32_t> sources;
    for (const auto& line : m_FeatureLines)
        for (const HalfEdge& h : line) sources.push_back(h.StartVertex()->TableIndex);
    auto [output, exitCode] =
        Analysis::Details::ComputeGeodesicDistance({m_Mesh, sources}, [this] { ThrowIfStopped(); });
    ThrowIfStopped();
    if (exitCode != GeodesicDistance::ExitCode::Success)
        Say(Verbosity::Error, "ComputeFeatureSeedPoints: GeodesicDistance returned: {}", int(exitCode));
    // After a failure the list may be short. Filling it up keeps the lookup by TableIndex within
    // range, and the added vertices count as unreached.
    output.Distances.resize(m_Mesh.GetVertexCount(), GeodesicDistance::UnreachedDistance);

    const auto& triangles = CoreOf(m_Mesh).Triangles;
    for (const Triangle* t : triangles)
        for (const MeshVertex* v : t->Vertex) {
            // A triangle's value is the mean of its corners: distances of 1, 2 and 6 give 3. An
            // unreached corner adds nothing but still counts in the division, so 1, 2 and an
            // unreached one give 1.
            const double distance = output.Distances[v->TableIndex];
            if (distance == GeodesicDistance::UnreachedDistance)
                Say(Verbosity::Warning, "ComputeFeatureSeedPoints: invalid geodesic distance.");
            else
                RegionOf(t).Value += distance / 3;
        }

    for (const Triangle* t : triangles) {
        bool isPeak = true;
        for (const MeshVertex* v : t->Vertex)
            Data::Primitive::WalkFan(t, v, [&](const Triangle& other, int) {
                // The comparison is strict over all triangles that share a corner with t, so of
                // two equal neighbours neither is a peak, and a plateau gets no seed.
                isPeak &= &other == t || RegionOf(&other).Value < RegionOf(t).Value;
                return !isPeak;
            });
        if (isPeak) AddSeed(t);
    }
    // Without a peak, triangle 0 becomes the single seed. With one peak, triangle 0 becomes the
    // second seed, or triangle 1 if the peak is triangle 0 itself, since a triangle can't seed two
    // regions.
    if (m_Seeds.size() < 2) AddSeed(triangles[RegionOf(triangles[0]).Region == TriangleRegion::None ? 0 : 1]);

    // On a symmetric mesh the highest triangles tie, and none is a peak. A lone seed would never divide it.
    if (m_Seeds.size() < 2 && IsRetry())
        AddSeed(*std::max_element(triangles.begin() + 1, triangles.end(), [&](const Triangle* a, const Triangle* b) {
            // The search begins at triangle 1 because triangle 0 is the lone seed whenever this
            // point is reached.
            return RegionOf(a).Value < RegionOf(b).Value;
        }));
}

// ---- Growth

int UVUnwrapper::FindRegion(int region) {
    while (m_AbsorbedBy[region] != region) region = m_AbsorbedBy[region] = m_AbsorbedBy[m_AbsorbedBy[region]];
    // The loop links each region it passes to the one two steps up, which shortens later searches.
    // With 3 absorbed by 2, 2 by 1 and 1 by 0, a call for 3 links 3 to 1, then finds 0.
    return region;
}

// Both must be roots, and different ones, or the reset below would wipe the region that is kept.
// The triangles still carry the absorbed number, which FindRegion translates from then on.
void UVUnwrapper::MergeRegions(int kept, int absorbed) {
    m_Seeds[kept].MaxValue = std::max(m_Seeds[kept].MaxValue, m_Seeds[absorbed].MaxValue);
    m_Seeds[kept].TriangleCount += m_Seeds[absorbed].TriangleCount;
    // The reset comes after the peak and the count are read. It leaves an index of -1, by which
    // ConsolidateRegions knows an absorbed seed.
    m_Seeds[absorbed] = {};
    m_AbsorbedBy[absorbed] = kept;
}

// The region must be a root: the count and peak of an absorbed one are no longer read.
void UVUnwrapper::Join(const Triangle* t, int region) {
    RegionOf(t).Region = region;
    ++m_Seeds[region].TriangleCount;
    m_Seeds[region].MaxValue = std::max(m_Seeds[region].MaxValue, RegionOf(t).Value);
}

// Crosses the half-edge of the highest priority, and among equals the one that has waited longest. Where another region
// lies across, calls meet(half-edge, its region, the other).
template <class Priority, class Meet>
void UVUnwrapper::Grow(const Priority& priorityOf, const Meet& meet) {
    struct Entry {
        double priority;
        std::size_t serial;
        HalfEdge edge;
        bool operator<(const Entry& b) const {
            // The queue hands out the greatest entry, so at equal priority the later serial has to
            // be the lesser: of serials 4 and 7, 4 comes out first. As no two serials are equal,
            // the order is fully determined.
            return priority != b.priority ? priority < b.priority : serial > b.serial;
        }
    };
    std::priority_queue<Entry> queue;
    std::size_t serial = 0;
    const auto push = [&](const HalfEdge& h) { queue.push({priorityOf(h), serial++, h}); };
    for (const RegionSeed& seed : m_Seeds)
        for (signed char k = 0; seed.SeedTriangle && k < 3; ++k) push({seed.SeedTriangle, k});

    while (!queue.empty()) {
        // The half-edge is copied, since pop ends the life of the entry that top refers to.
        const HalfEdge h = queue.top().edge, across = h.OppositeHalfEdge();
        queue.pop();
        if (!across.IsValid()) continue;
        // The region is looked up now and not at the push, as it may have been absorbed while the
        // half-edge waited. The other stays untranslated until it is known not to be None, which
        // is no valid index for FindRegion.
        const int region = FindRegion(RegionOf(h.Face).Region), other = RegionOf(across.Face).Region;
        if (other == TriangleRegion::None) {
            Join(across.Face, region);
            // The third side is the one just crossed, so it needn't be pushed.
            push(across.NextHalfEdge());
            push(across.PreviousHalfEdge());
        } else if (FindRegion(other) != region) {
            meet(h, region, FindRegion(other));
        }
    }
}

void UVUnwrapper::GrowRegions(double threshold) {
    const auto valueOf = [&](const HalfEdge& h) { return RegionOf(h.Face).Value; };
    Grow(valueOf, [&](const HalfEdge& h, int a, int b) {
        // With a threshold of 2, peaks of 10 and 9 merge across a triangle of value 8.5, but not
        // across one of 7.5, as 10 - 7.5 is too much. Region a holds the triangle, so its peak
        // can't be lower; that of b can, and without the absolute value a peak of 1 met at 8 would
        // pass as -7.
        if (m_Seeds[a].MaxValue - valueOf(h) < threshold && std::abs(m_Seeds[b].MaxValue - valueOf(h)) < threshold)
            MergeRegions(std::min(a, b), std::max(a, b));
    });
}

// The angle is negated because Grow takes the highest priority first: angles of 0.1 and 1.2 become
// -0.1 and -1.2, so the flatter edge is crossed first. Regions that meet stay apart.
void UVUnwrapper::GrowRegionsByAngle() {
    Grow([&](const HalfEdge& h) { return -InfoOf(h).Angle; }, [](const HalfEdge&, int, int) {});
}

// With equal priorities the serial alone decides, which makes the queue first in, first out.
void UVUnwrapper::GrowRegionsEvenly() {
    Grow([](const HalfEdge&) { return 0.0; }, [](const HalfEdge&, int, int) {});
}

// ---- Meshes of the regions

bool UVUnwrapper::ConsolidateRegions() {
    std::vector<RegionSeed> live;
    std::vector<int> numbers(m_Seeds.size(), TriangleRegion::None);
    for (const RegionSeed& seed : m_Seeds) {
        if (seed.Index < 0) continue;
        // Maps old numbers to new ones: of three seeds with the second absorbed, the first stays 0
        // and the third becomes 1. The absorbed one keeps None, so a triangle's number must go
        // through FindRegion before it is used here.
        numbers[seed.Index] = int(live.size());
        live.push_back(seed);
        live.back().Index = numbers[seed.Index];
    }
    std::vector<std::vector<unsigned>> members(live.size());
    for (unsigned i = 0; i < m_TriangleRegions.size(); ++i) {
        int& region = m_TriangleRegions[i].Region;
        if (region == TriangleRegion::None) {
            Say(Verbosity::Error, "ConsolidateRegions: a triangle do not belong to any region.");
            continue;
        }
        region = numbers[FindRegion(region)];
        members[region].push_back(i);
    }
    m_Seeds = std::move(live);
    // Can be rebuilt only now, as FindRegion needed the old links for the loop above. Each
    // remaining region is its own root again.
    m_AbsorbedBy.clear();
    for (const RegionSeed& seed : m_Seeds) m_AbsorbedBy.push_back(seed.Index);

    for (const std::vector<unsigned>& triangles : members) {
        const auto [output, exitCode] = GetSubMesh::Compute({m_Mesh, triangles, true});
        // Stops at the first region that fails; the charts of those before it are already in
        // m_Charts.
        if (exitCode != GetSubMesh::ExitCode::Success) return false;
        m_Charts.push_back(output.ExtractedMesh);
        SeparateFans(m_Charts.back().Convert(), FanOf::Links);  // a region may touch itself
    }
    return true;
}

}  // namespace kyl::Algo::Parametrization::Details
