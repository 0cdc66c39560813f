/*
 * Lists the pairs of triangles that cross, by table index, and estimates whether the cuts of a
 * mesh would meet each other too often. The deep search filters what the plain one finds, so it
 * takes no less time. The estimate uses neither: it counts deep crossings for a sample of the
 * triangles, and only reads the mesh, while the searches drop its octree.
 */
#include "kyl/algo/meshhealing/CrossingPairs_internal.h"

#include <algorithm>
#include <numeric>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Algo::MeshHealing::Details {

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindCrossingPairs(MeshCore& mesh, Thermometer* progress) {
    using Crossing = Data::Surface::iS3_IntersectionTriTri;
    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);  // it may be that of other places
    // Spares the full search. If this test can't tell, that doesn't mean there are crossings.
    if (Data::Surface::Details::IsSurelyClear(mesh, progress)) return {};
    Collection::QuickTableOfBit isCrossing(mesh.Triangles.size());
    std::vector<Crossing> found;
    Crossing::GetIntersections(mesh, isCrossing, found, progress);
    std::vector<std::pair<std::uint32_t, std::uint32_t>> pairs;
    // Indices hold only as long as the triangles keep their places in the table.
    for (const Crossing& crossing : found) pairs.emplace_back(crossing.First->TableIndex, crossing.Second->TableIndex);
    return pairs;
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindDeepCrossingPairs(MeshCore& mesh, double depth,
                                                                           Thermometer* progress) {
    const auto cornersOf = [&mesh](std::uint32_t i) { return CornersOf(*mesh.Triangles[i]); };
    auto pairs = FindCrossingPairs(mesh, progress);
    std::erase_if(pairs, [&](const auto& pair) {
        return !Data::Surface::Details::DoCrossDeeply(cornersOf(pair.first), cornersOf(pair.second), depth);
    });
    return pairs;
}

bool IsTangle(const MeshCore& mesh) {
    constexpr double MostMeetings = 3e7;  // of two cuts in one triangle; each may make a vertex
    constexpr std::uint32_t Samples = 500;
    const std::uint32_t count = mesh.Triangles.size();
    // A triangle has at most about count cuts, which meet in at most half of count squared pairs.
    // So up to 310 triangles can't reach the limit, as 310 cubed is 29,791,000.
    if (double(count) * count * count < MostMeetings) return false;
    const auto cornersOf = [&mesh](std::uint32_t i) { return CornersOf(*mesh.Triangles[i]); };
    const auto boxAround = [&](std::uint32_t i) {
        Data::Primitive::GBBox box;
        for (const GPointDouble& p : cornersOf(i)) box.Update(p);
        return box;
    };
    std::vector<std::uint32_t> indices(count);
    std::iota(indices.begin(), indices.end(), 0u);
    const Data::Surface::Details::BoxTree tree(indices, boxAround);
    // From 500 triangles on, this takes 500 to 999 samples: 1999 triangles give a step of 3 and
    // 667 samples.
    const std::uint32_t step = std::max(1u, count / Samples);
    std::vector<double> meetings;
    for (std::uint32_t i = 0; i < count; i += step) {
        const Data::Surface::Details::TriangleWithNormal own(cornersOf(i));
        const Data::Primitive::GBBox box = boxAround(i);
        constexpr double Rounding = 1e-6;
        const double depth = Rounding * box.GetMaxDimension();
        double cuts = 0.0;
        tree.ForEachMeeting(box, [&](std::uint32_t other) {
            cuts += Data::Surface::Details::DoCrossDeeply(
                own, Data::Surface::Details::TriangleWithNormal(cornersOf(other)), depth);
        });
        // Every two cuts may meet, which is about half the square of their number, and each sample
        // stands for step triangles. With 200 cuts and a step of 4 that is 80,000.
        meetings.push_back(0.5 * cuts * cuts * step);
    }
    // Few triangles may be far larger than the others, as the ground under a town. The cuts there are many, but short.
    constexpr std::size_t FewOf = 50;
    // Sorted, so that the largest come last and are cut off: 10 of 500 samples, but none of fewer
    // than 50.
    std::ranges::sort(meetings);
    meetings.resize(meetings.size() - meetings.size() / FewOf);
    return std::accumulate(meetings.begin(), meetings.end(), 0.0) > MostMeetings;
}

}  // namespace kyl::Algo::MeshHealing::Details
