/*
 * Closes holes whose border lies in one plane, or nearly so for lids, with flat triangulated
 * patches, and lists the remaining holes for other treatment. Construction measures each hole as a
 * ring, groups rings into an outline with its islands, triangulates each group and keeps the
 * patches that fit the mesh. Patches sharing a vertex with a hole left over are then given up as
 * well. Only after that does AppendTo copy the surviving patches into a mesh, with fresh vertices
 * mapped back to the originals.
 */
#include "kyl/algo/reconstruction/hole/FlatRegions_internal.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/FillHoleVolumicStages.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/insertion/SegmentCut_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Algo::Reconstruction::Details {

using Math::Utility::AccuracyWithin;
using MeshVertex = Data::Primitive::MeshVertex;

namespace {

// Shares of the size.
constexpr double Flat = 1e-6;        // above what single precision does to a plane
constexpr double NearlyFlat = 0.05;  // for lids: where a patch stands steeply on the mesh, it hardly grows

struct Ring {
    const MeshHole* Hole;
    GVector3 Normal;  // of a patch
    double Area;
    GBBox Box;
    double Flatness = Flat;
    bool IsTaken = false;

    const GPointDouble& First() const { return Hole->GetContour()->First->BorderVertex->Position; }
    // Scales with the ring: a diagonal of 10 allows 0.00001 off the plane when flat, 0.5 when
    // nearly flat.
    double Tolerance() const { return Flatness * Box.GetDiagonalLength(); }
    GBBox Reach() const {  // rings in one plane have boxes that rounding parts
        const GVector3 margin = Tolerance() * GVector3(1.0, 1.0, 1.0);
        return {Box.GetLowerPt() - margin, Box.GetUpperPt() + margin};
    }

    // Whether it lies in the same plane, around most of a smaller one.
    bool IsAround(const Ring& other) const {
        const double flatness = std::max(Flatness, other.Flatness);
        // An equal area is refused too, so a ring is not around itself. The sign of the dot
        // product is dropped because islands run against their outline. The bound 1 - 0.05 = 0.95
        // admits a tilt of about 18 degrees, 1 - 1e-6 only about 0.08.
        if (other.Area >= Area || !Reach().Intersects(other.Box, false) ||
            std::abs(Dot(other.Normal, Normal)) < 1.0 - flatness ||
            std::abs(Dot(other.First() - First(), Normal)) > flatness * Box.GetDiagonalLength())
            return false;
        int inside = 0;
        // A majority vote, as corners shared with this ring or lying on it may fall on either
        // side; a tie counts as outside.
        other.Hole->ForEachCell(
            [&](const KylContTriExtCell& cell) { inside += Contains(cell.BorderVertex->Position) ? 1 : -1; });
        return inside > 0;
    }

private:
    // Even-odd test in the projection along the normal's largest component, which keeps the ring
    // from collapsing to a line. A normal of (0, 0, 1) gives up = 2, x = 0, y = 1.
    bool Contains(const GPointDouble& p) const {
        const std::size_t up = std::abs(Normal.x) > std::max(std::abs(Normal.y), std::abs(Normal.z)) ? 0
                               : std::abs(Normal.y) > std::abs(Normal.z)                             ? 1
                                                                                                     : 2;
        const std::size_t x = (up + 1) % 3, y = (up + 2) % 3;
        bool isInside = false;
        Hole->ForEachCell([&](const KylContTriExtCell& cell) {
            const GVector3 a = cell.BorderVertex->Position - p, b = cell.Next->BorderVertex->Position - p;
            // Toggles where the edge meets the ray from p towards +x. Comparing both ends with >
            // counts a corner at the ray's height once, and comparing products avoids a division.
            // With a = (2, -1), b = (2, 1), 2 < -2 and 1 < -1 are both false, so it toggles.
            if ((a[y] > 0.0) != (b[y] > 0.0) && (a[x] * b[y] < b[x] * a[y]) == (b[y] < a[y])) isInside = !isInside;
        });
        return isInside;
    }
};

bool IsLid(const Ring& ring) {
    constexpr double Steep = 0.7;  // the cosine of 45 degrees
    int steep = 0;
    // More than half of the border must be steep; a side without a triangle votes against.
    ring.Hole->ForEachCell([&](const KylContTriExtCell& cell) {
        const Triangle* const t = cell.BorderTriangle;
        steep += t && std::abs(Dot(t->GetNormal(1), ring.Normal)) < Steep ? 1 : -1;
    });
    return steep > 0;
}

std::optional<Ring> FlatRingOf(const MeshHole& hole) {
    if (hole.Size() < 3) return {};
    Ring ring{&hole, {}, 0.0, hole.GetBoundingBox()};
    GVector3 sum;
    // Sums to twice the area vector, even for a concave border, since signed parts cancel. Next
    // comes before current, so the normal is opposed to the border's walk: a unit square walked
    // counterclockwise in x, y gives (0, 0, -2), hence area 1 and normal (0, 0, -1).
    hole.ForEachCell([&](const KylContTriExtCell& cell) {
        sum += Cross(cell.Next->BorderVertex->Position - ring.First(), cell.BorderVertex->Position - ring.First());
    });
    ring.Area = 0.5 * sum.Length();
    const double size = ring.Box.GetDiagonalLength();
    // Slivers have no dependable normal. The negated comparison also turns away NaN and a ring
    // shrunk to a point, before the sum is normalized.
    if (!(ring.Area > Flat * size * size)) return {};
    ring.Normal = sum.Normalized();
    double farthest = 0.0;
    hole.ForEachCell([&](const KylContTriExtCell& cell) {
        farthest = std::max(farthest, std::abs(Dot(cell.BorderVertex->Position - ring.First(), ring.Normal)));
    });
    if (farthest <= ring.Tolerance()) return ring;
    // Tolerance() reads this, so it must be set before the second comparison.
    ring.Flatness = NearlyFlat;
    return farthest <= ring.Tolerance() && IsLid(ring) ? std::optional(ring) : std::nullopt;
}

// Whether a patch with that normal would lie on a triangle around the border.
bool IsFolded(const Ring& ring, const GVector3& normal) {
    constexpr double Folded = -0.9999995;  // a thousandth of a radian
    bool isFolded = false;
    ring.Hole->ForEachCell([&](const KylContTriExtCell& cell) {
        // A border side without a triangle counts as folded, which rules the ring out.
        isFolded |= !cell.BorderTriangle || Dot(cell.BorderTriangle->GetNormal(1), normal) < Folded;
    });
    return isFolded;
}

// The largest first. In a scan, thousands of holes may be flat, and few are around others.
std::vector<std::vector<const Ring*>> GroupByRegions(std::vector<Ring>& rings) {
    // Must come before any pointer is taken, as sorting moves the rings. The regions returned
    // point into this vector, so the caller has to keep it alive and unchanged.
    std::ranges::stable_sort(rings, std::greater(), &Ring::Area);
    const auto left = [](const Ring* ring) { return ring->Box.GetLowerPt().x; };
    std::vector<Ring*> fromLeft;
    for (Ring& ring : rings) fromLeft.push_back(&ring);
    std::ranges::stable_sort(fromLeft, {}, left);

    std::vector<std::vector<const Ring*>> regions;
    for (Ring& outline : rings) {
        if (outline.IsTaken || IsFolded(outline, outline.Normal)) continue;
        std::vector<Ring*> within, islands;
        const GBBox reach = outline.Reach();
        // A ring starting left of the reach cannot lie within it, and one starting beyond its
        // right end ends the scan.
        for (auto at = std::ranges::lower_bound(fromLeft, reach.GetLowerPt().x, {}, left);
             at != fromLeft.end() && left(*at) <= reach.GetUpperPt().x; ++at)
            if (!(*at)->IsTaken && outline.IsAround(**at)) within.push_back(*at);
        // For nested rings A > B > C > D with alternating directions, A gets only B: C runs the
        // same way as A, and D has C around it. C later becomes an outline with D as its island.
        std::ranges::copy_if(within, std::back_inserter(islands), [&](const Ring* ring) {
            return Dot(ring->Normal, outline.Normal) < 0.0 &&
                   std::ranges::none_of(within, [&](const Ring* other) { return other->IsAround(*ring); });
        });
        // The patch takes the outline's normal, so islands are tested against that one. Nothing is
        // marked as taken here, so the islands may still serve as outlines later.
        if (std::ranges::any_of(islands, [&](const Ring* ring) { return IsFolded(*ring, outline.Normal); })) continue;
        regions.push_back({&outline});
        regions.back().insert(regions.back().end(), islands.begin(), islands.end());
        outline.IsTaken = true;
        for (Ring* const island : islands) island->IsTaken = true;
    }
    return regions;
}

using Edge = std::pair<const MeshVertex*, const MeshVertex*>;

// As across a notch of the border that is one triangle deep.
bool IsInMesh(const Edge& edge) {
    using Data::Surface::Details::FindTriangleWithEdge;
    // Edges are ordered by address, which says nothing of the direction a triangle runs in, so
    // both are tried.
    return FindTriangleWithEdge(edge.first, edge.second) || FindTriangleWithEdge(edge.second, edge.first);
}

}  // namespace

FlatRegions::Patch::Patch(std::span<const MeshHole* const> holes, const GVector3& normal, double tolerance)
    : Holes(holes.begin(), holes.end()) {
    std::unordered_map<const MeshVertex*, std::uint32_t> numbers;
    std::vector<GPointDouble> places;
    std::vector<RegionSide> sides;
    // Holes of a region share one numbering: a vertex on two of them becomes one corner, and
    // Corners and places keep the same indices.
    const auto numberOf = [&](MeshVertex* v) {
        const auto [at, isNew] = numbers.emplace(v, std::uint32_t(places.size()));
        if (isNew) Corners.push_back(v), places.push_back(v->Position);
        return at->second;
    };
    for (const MeshHole* const hole : holes)
        hole->ForEachCell([&](const KylContTriExtCell& cell) {
            // Sides run against the border's walk, in agreement with the normal from FlatRingOf.
            const std::uint32_t start = numberOf(cell.Next->BorderVertex), end = numberOf(cell.BorderVertex);
            sides.push_back({start, end, std::uint32_t(sides.size())});
        });
    Inside = TriangulateRegion(std::move(sides), places, normal, tolerance);
}

bool FlatRegions::Patch::Crosses(Mesh& mesh) const {
    return std::ranges::any_of(Inside.Triangles, [&](const RegionTriangle& t) {
        const auto corner = [&](std::size_t k) { return MeshVertex(Corners[t.Corners[k]]->Position); };
        MeshVertex a = corner(0), b = corner(1), c = corner(2);
        return FillHoleVolumic_internal_helper::CrossesMesh(Triangle(&a, &b, &c), mesh,
                                                            [](const Triangle*) { return false; });
    });
}

FlatRegions::FlatRegions(const std::vector<const MeshHole*>& holes, double maxSqEdgeLength, Mesh& mesh) {
    std::vector<Ring> rings;
    for (const MeshHole* const hole : holes)
        if (const std::optional<Ring> ring = FlatRingOf(*hole)) rings.push_back(*ring);

    std::set<Edge> edges;  // new ones: two patches may touch in both ends of one
    std::unordered_set<const MeshHole*> filled;
    for (const std::vector<const Ring*>& region : GroupByRegions(rings)) {
        std::vector<const MeshHole*> around;
        for (const Ring* const ring : region) around.push_back(ring->Hole);
        const GBBox& box = region[0]->Box;
        Patch patch(around, region[0]->Normal, AccuracyWithin(box.GetDiagonalLength(), box.GetCenter()));
        bool fits = patch.Inside.IsSound;
        std::set<Edge> own;
        for (const auto& [corners, halfEdges] : patch.Inside.Triangles)
            for (std::size_t k = 0; k < 3; ++k) {
                // Skips border sides and one half of each new edge, whose two half-edges have
                // consecutive numbers.
                if (halfEdges[k] < NewHalfEdge || halfEdges[k] % 2 == 1) continue;
                // Edge copies the pointers; with auto, the pair would hold references to
                // temporaries.
                const Edge edge =
                    std::minmax<const MeshVertex*>(patch.Corners[corners[k]], patch.Corners[corners[(k + 1) % 3]]);
                const double length = (edge.second->Position - edge.first->Position).SquareLength();
                // A limit of 0 means none; otherwise it is squared, so 4 allows a length of 2. An
                // edge already in this patch, an accepted one or the mesh would get more than two
                // triangles.
                fits = fits && (maxSqEdgeLength == 0.0 || length <= maxSqEdgeLength) && !edges.contains(edge) &&
                       own.insert(edge).second && !IsInMesh(edge);
            }
        const bool isExact = std::ranges::all_of(region, [](const Ring* ring) { return ring->Flatness == Flat; });
        // A rejected region's rings are not regrouped; all its holes go to the others. The costly
        // crossing test runs last, and just for regions with a nearly flat ring.
        if (!fits || (!isExact && patch.Crosses(mesh))) continue;  // else there may be other faces that fit
        edges.merge(own);
        filled.insert(around.begin(), around.end());
        m_Patches.push_back(std::move(patch));
    }
    std::ranges::copy_if(holes, std::back_inserter(m_OtherHoles),
                         [&](const MeshHole* h) { return !filled.contains(h); });
    LeaveOutWhatTouchesOthers();
}

void FlatRegions::LeaveOutWhatTouchesOthers() {
    std::unordered_set<const MeshVertex*> ofOthers;
    std::size_t known = 0;
    const auto touchesOthers = [&](const Patch& patch) {
        if (std::ranges::none_of(patch.Corners, [&](const MeshVertex* v) { return ofOthers.contains(v); }))
            return false;
        // The predicate moves the holes over itself, relying on erase_if calling it once per
        // patch.
        m_OtherHoles.insert(m_OtherHoles.end(), patch.Holes.begin(), patch.Holes.end());
        return true;
    };
    // Repeats because a dropped patch brings in new vertices. If Q touches only P, and P touches a
    // leftover hole, P goes in the first round and Q in the second.
    while (known < m_OtherHoles.size()) {
        for (; known < m_OtherHoles.size(); ++known)
            m_OtherHoles[known]->ForEachCell(
                [&](const KylContTriExtCell& cell) { ofOthers.insert(cell.BorderVertex); });
        std::erase_if(m_Patches, touchesOthers);
    }
}

// Maps each copy to its original. A vertex shared by two patches is copied for both, so several
// copies may lead to one original.
std::unordered_map<const MeshVertex*, MeshVertex*> FlatRegions::AppendTo(Data::Surface::MeshCore& mesh) const {
    std::unordered_map<const MeshVertex*, MeshVertex*> originals;
    for (const Patch& patch : m_Patches) {
        std::vector<MeshVertex*> vertices;
        for (MeshVertex* const v : patch.Corners) {
            vertices.push_back(new MeshVertex(v->Position));
            mesh.Vertices.RecordNewElm(vertices.back());
            originals.emplace(vertices.back(), v);
        }
        std::vector<std::pair<Triangle*, int>> sides(patch.Inside.NewCount);  // by their half-edges
        for (const auto& [corners, halfEdges] : patch.Inside.Triangles) {
            auto* const t = new Triangle(vertices[corners[0]], vertices[corners[1]], vertices[corners[2]]);
            mesh.InsertInTable(t);
            for (int k = 0; k < 3; ++k) {
                t->Vertex[k]->TriUsing = t;
                if (halfEdges[k] >= NewHalfEdge) sides[halfEdges[k] - NewHalfEdge] = {t, k};
            }
        }
        // Partners differ in the last bit: entries 4 and 5 become each other's neighbors. This
        // needs an even NewCount. Border sides have no entry and are not linked here.
        for (std::size_t i = 0; i < sides.size(); ++i)
            if (sides[i].first) sides[i].first->Neighbor[sides[i].second] = sides[i ^ 1].first;
    }
    return originals;
}

}  // namespace kyl::Algo::Reconstruction::Details
