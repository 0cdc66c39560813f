/*
 * Lists the pairs of triangles that cross, and estimates from a sample how many meetings cutting
 * them all would bring. The searches ask IsSurelyClear first and go on to FindCrossingsOfMarked
 * when that can't rule crossings out, either with the whole mesh marked or with the neighbourhood
 * that FindAround gathers. The search for deep pairs filters the result of the full one. The
 * estimate takes another path: SampleCrossings counts the cuts in some triangles by way of a
 * FanTree, EstimateMeetings turns the counts into one sum, and IsTangle compares that with a
 * limit.
 */
#include "kyl/data/surface/repair/CrossingPairs_internal.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <numeric>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/FanTree_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface::Details {

using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

namespace {

// With each triangle marked, the condition that one of a pair be marked holds for all pairs, so
// the search for some gives the whole result.
Pairs FindPairs(const MeshCore& mesh, Thermometer* progress) {
    std::vector<std::uint32_t> all(mesh.Triangles.size());
    std::iota(all.begin(), all.end(), 0u);
    return FindCrossingsOfMarked(mesh, all, std::vector<char>(all.size(), true), progress);
}

void KeepDeepPairs(const MeshCore& mesh, double depth, Pairs& pairs) {
    const auto cornersOf = [&mesh](std::uint32_t i) { return CornersOf(*mesh.Triangles[i]); };
    // Erasing keeps the order of the rest, so the pairs stay ascending.
    std::erase_if(
        pairs, [&](const auto& pair) { return !DoCrossDeeply(cornersOf(pair.first), cornersOf(pair.second), depth); });
}

// Whether two triangles of one plane overlap: no side of either parts them.
bool DoOverlap(const TriangleWithNormal& a, const TriangleWithNormal& b, double depth) {
    // The way points out of the triangle, square to one of its sides. The other is beyond that
    // side if none of its corners reaches inwards by the depth or more. Neighbours in a plane that
    // share a side have corners at distance 0 from it, so with a depth above 0 they don't overlap.
    const auto isBeyond = [depth](const GPointDouble& start, const GVector3& way, const TriangleWithNormal& t) {
        return std::ranges::all_of(t.Corners, [&](const GPointDouble& p) { return Dot(p - start, way) > -depth; });
    };
    const auto isInPlane = [&](const GPointDouble& p) { return std::abs(Dot(p - a.Corners[0], a.Normal)) <= depth; };
    if (!std::ranges::all_of(b.Corners, isInPlane)) return false;
    for (const auto& [own, other] : {std::pair(&a, &b), std::pair(&b, &a)})
        for (std::size_t k = 0; k < 3; ++k) {
            const GVector3 side = own->Corners[(k + 1) % 3] - own->Corners[k];
            if (isBeyond(own->Corners[k], Cross(side, own->Normal).Normalized(), *other)) return false;
        }
    return true;
}

using Wanted = SliverTree::Wanted;  // Near: also those that overlap in one plane

// How many triangles cut one. Those that overlap it in its plane, but not each other, part it into strips, as the
// slivers of a disc do that lies on another one: such cuts don't meet.
struct Cuts {
    std::size_t Meeting = 0, Apart = 0;
};

// Sorts the triangles that lie on one bottom triangle into meeting and apart, as they come. The
// first is always apart; a later one is meeting if it overlaps one of the last eight kept, so a
// heap of two gives one of each. Holds the bottom by reference, which must outlive this object.
class Overlapping {
public:
    Overlapping(const TriangleWithNormal& bottom, double depth) : m_Bottom(bottom), m_Depth(depth) {}

    void Add(const TriangleWithNormal& t, Cuts& cuts) {
        constexpr std::size_t Few = 8;  // in a heap, most overlap one of so many
        if (!DoOverlap(m_Bottom, t, m_Depth)) return;
        const auto isOnIt = [&](const TriangleWithNormal& other) { return DoOverlap(other, t, m_Depth); };
        ++(std::ranges::any_of(m_Last, isOnIt) ? cuts.Meeting : cuts.Apart);
        if (m_Last.size() == Few) m_Last.pop_front();
        m_Last.push_back(t);
    }

private:
    const TriangleWithNormal& m_Bottom;
    const double m_Depth;
    std::deque<TriangleWithNormal> m_Last;
};

// Calls visit(cuts) for some of the triangles, evenly spread, with those by triangles that cross each by more than
// depthFor(box); until that returns false.
template <class DepthFor, class Visit>
void SampleCrossings(const MeshCore& mesh, Wanted wanted, std::uint32_t step, const DepthFor& depthFor,
                     const Thermometer* onlyForStop, const Visit& visit) {
    const auto cornersOf = [&mesh](std::uint32_t i) { return CornersOf(*mesh.Triangles[i]); };
    const auto boxAround = [&](std::uint32_t i) {
        Primitive::GBBox box;
        for (const GPointDouble& p : cornersOf(i)) box.Update(p);
        return box;
    };
    std::vector<std::uint32_t> indices(mesh.Triangles.size());
    std::iota(indices.begin(), indices.end(), 0u);
    const MeshShape shape(mesh);
    ThrowIfStopped(onlyForStop);
    const FanTree tree(shape, indices, 0.0, onlyForStop);
    // The tree holds the whole mesh, so a sampled triangle also meets those that aren't sampled.
    // The step must be at least 1, or the loop would never move on.
    for (std::uint32_t i = 0; i < indices.size(); i += step) {
        ThrowIfStopped(onlyForStop);
        const TriangleWithNormal own(cornersOf(i));
        const double depth = depthFor(boxAround(i));
        Overlapping overlapping(own, depth);
        Cuts cuts;
        tree.ForEach(wanted, i, [&](std::uint32_t other) {
            if (other == i) return true;
            const TriangleWithNormal met(cornersOf(other));
            if (DoCrossDeeply(own, met, depth))
                ++cuts.Meeting;
            else if (wanted == Wanted::Near)
                overlapping.Add(met, cuts);
            return true;
        });
        if (!visit(cuts)) return;
    }
}

// The triangles whose boxes meet that of a marked one.
std::vector<std::uint32_t> FindAround(const MeshCore& mesh, const std::vector<char>& isMarked) {
    constexpr double Margin = 10.0;  // in accuracies
    std::vector<std::uint32_t> all(mesh.Triangles.size()), marked;
    std::iota(all.begin(), all.end(), 0u);
    std::ranges::copy_if(all, std::back_inserter(marked), [&](std::uint32_t i) { return isMarked[i]; });
    // With 6 of 10 marked, all are returned without building a tree; with 5 of 10 the tree is
    // used.
    if (2 * marked.size() > all.size()) return all;
    Primitive::GBBox bounds;
    for (const MeshVertex* const v : mesh.Vertices) bounds.Update(v->Position);
    const double margin = Margin * Math::Utility::AccuracyWithin(bounds.GetDiagonalLength(), bounds.GetCenter());
    const auto boxAround = [&](std::uint32_t i) {
        Primitive::GBBox box;
        for (const GPointDouble& p : CornersOf(*mesh.Triangles[i])) box.Update(p);
        return Widened(box, margin);
    };
    const BoxTree tree(marked, boxAround);
    std::vector<char> isNear = isMarked;
    // Each pass writes its own element alone. This needs a vector of char: in a vector<bool>,
    // neighbours share a byte, and threads would overwrite each other's bits.
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(all), [&](std::size_t i) {
        isNear[i] = isNear[i] || tree.MeetsAny(boxAround(std::uint32_t(i)));
    });
    std::erase_if(all, [&](std::uint32_t i) { return !isNear[i]; });
    return all;
}

}  // namespace

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindCrossingPairsOf(const MeshCore& mesh,
                                                                         const std::vector<char>& isMarked,
                                                                         Thermometer* progress) {
    const std::vector<std::uint32_t> around = FindAround(mesh, isMarked);
    // A crossing between two unmarked triangles of the neighbourhood also makes this false. That
    // costs a search but adds no pair, as the search keeps those with a marked one.
    if (around.empty() || IsSurelyClear(mesh, around, progress)) return {};
    return FindCrossingsOfMarked(mesh, around, isMarked, progress);
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindCrossingPairs(MeshCore& mesh, Thermometer* progress) {
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);  // it may be that of other places
    return IsSurelyClear(mesh, progress) ? Pairs() : FindPairs(mesh, progress);
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindDeepCrossingPairs(MeshCore& mesh, double depth,
                                                                           Thermometer* progress) {
    Pairs pairs = FindCrossingPairs(mesh, progress);
    KeepDeepPairs(mesh, depth, pairs);
    return pairs;
}

double EstimateMeetings(const MeshCore& mesh, const Thermometer* onlyForStop) {
    constexpr std::uint32_t Samples = 500;
    // Below 500 triangles the division gives 0, which the sampling can't take as a step. 1200
    // triangles give a step of 2 and 600 samples.
    const std::uint32_t step = std::max(1u, mesh.Triangles.size() / Samples);
    std::vector<double> meetings;
    const auto depthFor = [](const Primitive::GBBox& box) { return 1e-6 * box.GetMaxDimension(); };  // rounding
    constexpr double MostForStrip = 15.0;  // so many meetings take as long as to cut a strip off
    SampleCrossings(mesh, Wanted::Near, step, depthFor, onlyForStop, [&](const Cuts& cuts) {
        const double meeting = double(cuts.Meeting), apart = double(cuts.Apart);
        // Meeting cuts pair up with each other and with those apart, while the ones apart cost at
        // most 15 each. With 4 meeting and 2 apart that is 4 * (2 + 2) + 2 * 1 = 18; with 40 apart
        // alone, 40 * 15 = 600 instead of 800. The step scales it up to the triangles left out.
        meetings.push_back((meeting * (0.5 * meeting + apart) + apart * std::min(0.5 * apart, MostForStrip)) * step);
        return true;
    });
    // Few triangles may be far larger than the others, as the ground under a town. The cuts there are many, but short.
    constexpr std::size_t FewOf = 50;
    // Ascending order puts the largest last, where the resize cuts them off: 12 of 600. Fewer than
    // 50 samples all stay.
    std::ranges::sort(meetings);
    meetings.resize(meetings.size() - meetings.size() / FewOf);
    return std::accumulate(meetings.begin(), meetings.end(), 0.0);
}

bool IsTangle(const MeshCore& mesh, const Thermometer* onlyForStop) {
    constexpr double MostMeetings = 3e6;
    const double count = mesh.Triangles.size();
    // A triangle has fewer than count other ones to cut it, so the sum stays below about half the
    // cube of count. Up to 144 triangles, whose cube is 2985984, the answer is thus false without
    // a sample.
    return count * count * count >= MostMeetings && EstimateMeetings(mesh, onlyForStop) > MostMeetings;
}

}  // namespace kyl::Data::Surface::Details
