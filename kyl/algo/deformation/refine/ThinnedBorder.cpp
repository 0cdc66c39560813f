// A vertex goes by becoming one with the nearest that stays, along the border. The triangles that lose a corner by that
// form strips between what is left, which is sound as long as no edge is there twice.
#include "kyl/algo/deformation/refine/ThinnedBorder_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <utility>

#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/Angles.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Data::Surface::Details {

using Collection::NoTableIndex;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

using Index = std::uint32_t;

constexpr std::size_t LeastShare = 2;  // it isn't worth while unless there are so many times fewer vertices
// This is about 9.9 degrees: a bend of 5 still counts as straight, one of 12 is a corner.
constexpr double Straight = 0.985;     // the least cosine between edges that run on, and with the one in their place

// A closed part of the border. Its last point is the first one again.
class Ring {
public:
    // The list has to end with the index it begins with. So n edges give n + 1 points and as many
    // lengths, and GetEnd() is both the number of edges and the index of the repeated point.
    Ring(const GPolyhedron& patch, const std::vector<Index>& vertices) : m_Lengths{0.0} {
        for (const Index i : vertices) m_Points.push_back(patch.Vertices[i]->Position);
        for (std::size_t i = 0; i < GetEnd(); ++i) m_Lengths.push_back(m_Lengths[i] + Along(i).Length());
        for (std::size_t i = 0; i <= GetEnd(); ++i) {
            const GVector3 before = Along(i ? i - 1 : GetEnd() - 1), after = Along(i % GetEnd());
            const bool isCorner = Dot(before, after) < Straight * before.Length() * after.Length();
            m_ToCorner.push_back(isCorner ? 0.0 : NoLimit);
        }
        const auto spread = [this](std::size_t from, std::size_t to) {
            m_ToCorner[to] = std::min(m_ToCorner[to], m_ToCorner[from] + std::abs(GetLength(from, to)));
        };
        for (int round = 0; round < 2; ++round) {  // to come past the seam
            for (std::size_t i = 0; i < GetEnd(); ++i) spread(i, i + 1);
            for (std::size_t i = GetEnd(); i > 0; --i) spread(i, i - 1);
            // The first and the last entry are the same vertex, so both take the nearer corner,
            // and the second round carries it on. With ten edges of length 1 and one corner at 9,
            // vertex 0 gets 1 here instead of 9, and then vertex 2 gets 3 instead of 7.
            m_ToCorner.front() = m_ToCorner.back() = std::min(m_ToCorner.front(), m_ToCorner.back());
        }
    }

    std::size_t GetEnd() const { return m_Points.size() - 1; }
    // Gives the first point at or past half the length, or the last one when the half lies within
    // the final edge. Binary search works here because the lengths can't decrease along the ring.
    std::size_t GetMiddle(std::size_t first, std::size_t last) const {
        const auto begin = m_Lengths.begin();
        const double half = 0.5 * (m_Lengths[first] + m_Lengths[last]);
        return std::size_t(std::lower_bound(begin + std::ptrdiff_t(first), begin + std::ptrdiff_t(last), half) - begin);
    }
    // Edges get shorter towards a corner, so that the triangles beside it are as they would be with the whole border.
    bool MayBecomeOneEdge(std::size_t first, std::size_t last, double longest) const {
        if (last - first == 1) return true;
        // At a corner the limit is 0, so a part that ends there is cut until a single edge is
        // left. On a side of 16 edges of length 1 between two corners, with a large enough
        // longest, this leaves 0-1, 1-2, 2-4, 4-8 and the same mirrored: 4-8 passes, being 4 long
        // and 4 from the corner.
        if (GetLength(first, last) > std::min({longest, m_ToCorner[first], m_ToCorner[last]})) return false;
        const GVector3 direction = (m_Points[last] - m_Points[first]).Normalized();
        // A slow curve has no corners, so it is held back here. In a plane, with equal edges that
        // turn by 5 degrees each, the outer ones of four are 7.5 degrees off the chord and pass;
        // those of five are 10 degrees off and don't.
        for (std::size_t i = first; i < last; ++i)
            if (Dot(Along(i), direction) < Straight * GetLength(i, i + 1)) return false;
        return true;
    }

private:
    GVector3 Along(std::size_t i) const { return m_Points[i + 1] - m_Points[i]; }
    double GetLength(std::size_t first, std::size_t last) const { return m_Lengths[last] - m_Lengths[first]; }

    std::vector<GPointDouble> m_Points;
    std::vector<double> m_Lengths;   // from the first point
    std::vector<double> m_ToCorner;  // along the border
};

}  // namespace

void FlipAtBorder(GPolyhedron& patch) {
    constexpr int MostRounds = 10;
    // The margin keeps rounding from flipping an edge to and fro where both diagonals are equally
    // good, as in a square, where the angles add up to 180 degrees either way.
    constexpr double HalfTurn = std::numbers::pi + 1e-6;
    const auto angleAcross = [](const Triangle& t, int edge) {
        const GPointDouble& tip = t.Corner(PreviousCorner(edge));
        return Math::Trigo::Angle(t.Corner(edge) - tip, t.Corner(NextCorner(edge)) - tip);
    };
    // A flip joins the two tips, and each new triangle keeps one end of the old edge, with one
    // outer edge from either old triangle. If both of these are free, the new triangle hangs on by
    // a single edge.
    const auto makesEar = [](const Triangle& t, int edge, int back) {
        const Triangle& other = *t.Neighbor[edge];
        return (!t.Neighbor[PreviousCorner(edge)] && !other.Neighbor[NextCorner(back)]) ||
               (!t.Neighbor[NextCorner(edge)] && !other.Neighbor[PreviousCorner(back)]);
    };
    // The edge back has to be checked first, as the tests after it dereference the neighbor.
    // SwitchEdge comes last because it changes the patch.
    const auto flip = [&](Triangle* t, int edge) {
        const int back = EdgeBack(*t, edge);
        return back >= 0 &&
               (t->Vertex[edge]->GetAttribFreeEdge() || t->Vertex[NextCorner(edge)]->GetAttribFreeEdge()) &&
               !makesEar(*t, edge, back) && angleAcross(*t, edge) + angleAcross(*t->Neighbor[edge], back) > HalfTurn &&
               GPolyhedron2::SwitchEdge(t, t->Neighbor[edge], 0) == GPolyhedron2::SwitchResult::Done;
    };
    patch.SetAttribFreeEdge();
    bool isAnyFlipped = true;
    for (int round = 0; round < MostRounds && std::exchange(isAnyFlipped, false); ++round)
        for (Triangle* const t : patch.Triangles)
            for (const int edge : {0, 1, 2}) isAnyFlipped |= flip(t, edge);
}

// The patch changes only in the two swaps at the end. Each earlier return leaves it alone and
// m_Whole empty, by which Complete knows that there is nothing to put back.
ThinnedBorder::ThinnedBorder(GPolyhedron& patch, double longest) {
    if (!FindBorder(patch)) return;
    std::size_t before = 0, after = 0;
    for (Index i = 0; i < m_Next.size(); ++i) {
        if (m_Next[i] == NoTableIndex) m_Images[i] = i;
        if (m_Images[i] != NoTableIndex) continue;
        std::vector<Index> ring{i};
        // Comes back to its start because FindBorder lets no vertex have two border edges going
        // out or two coming in.
        do ring.push_back(m_Next[ring.back()]);
        while (ring.back() != i);
        Thin(patch, ring, longest);
        before += ring.size() - 1;
        after += std::size_t(std::ranges::count_if(ring, [this](Index v) { return m_Images[v] == v; })) - 1;
    }
    GPolyhedron thinned;
    // With 64 border vertices, 32 may be left, but not 33.
    if (after * LeastShare > before || !Build(patch, thinned)) return;
    // The first triangles and vertices move to m_Whole, and the patch gets copies. Pointers into
    // the patch from before now lead into m_Whole.
    GPolyhedron::Swap(m_Whole, patch);
    GPolyhedron::Swap(patch, thinned);
}

// False where borders touch.
bool ThinnedBorder::FindBorder(const GPolyhedron& patch) {
    m_Next.assign(patch.Vertices.size(), NoTableIndex);
    m_Images = m_Next;
    std::vector<char> isReached(m_Next.size());
    for (const Triangle* const t : patch.Triangles) {
        for (int k = 0; k < 3; ++k) {
            if (t->Neighbor[k]) continue;
            const Index from = t->Vertex[k]->TableIndex, to = t->Vertex[NextCorner(k)]->TableIndex;
            // Where two borders meet at a vertex, two edges leave it or two arrive, and m_Next
            // could hold just one way on.
            if (m_Next[from] != NoTableIndex || std::exchange(isReached[to], true)) return false;
            m_Next[from] = to;
        }
    }
    return true;
}

void ThinnedBorder::Thin(const GPolyhedron& patch, const std::vector<Index>& vertices, double longest) {
    const Ring ring(patch, vertices);
    std::vector<std::pair<std::size_t, std::size_t>> parts{{0, ring.GetEnd()}};
    while (!parts.empty()) {
        const auto [first, last] = parts.back();
        parts.pop_back();
        // At least first + 1, so that the first vertex of a part stands for itself, also where
        // points coincide. As a part's last vertex begins the next part or closes the ring, the
        // vertices that stay are just the ends of the parts.
        const std::size_t middle = std::clamp(ring.GetMiddle(first, last), first + 1, last);
        if (ring.MayBecomeOneEdge(first, last, longest)) {
            // For the part 4-8 with equal edges the middle is 6: 4 and 5 go to 4, 6 and 7 go to 8.
            for (std::size_t i = first; i < last; ++i) m_Images[vertices[i]] = vertices[i < middle ? first : last];
        } else {
            // The middle can be the last point, when the final edge is longer than the rest
            // together. Cutting there would put the same part back for ever.
            const std::size_t cut = std::min(middle, last - 1);
            parts.emplace_back(first, cut);
            parts.emplace_back(cut, last);
        }
    }
}

// False when an edge would be there twice, or nothing would be left at a vertex.
bool ThinnedBorder::Build(const GPolyhedron& patch, GPolyhedron& thinned) const {
    const auto imageOf = [this](const MeshVertex* v) { return m_Images[v->TableIndex]; };
    const auto isWhole = [&](const Triangle& t) {
        const Index a = imageOf(t.Vertex[0]), b = imageOf(t.Vertex[1]), c = imageOf(t.Vertex[2]);
        return a != b && b != c && c != a;
    };
    // A triangle of a strip is entered by an edge whose ends have different images, so exactly one
    // of its other two edges has shrunk to a point, and the way on is through the remaining one.
    // With the images 4, 8, 8 one enters by 4-8 and leaves by 8-4. If the strip ends at the
    // border, the result is null and the edge becomes a free one.
    const auto beyond = [&](const Triangle* t, int k) {  // across the strip behind an edge
        for (const Triangle* n; (n = t->Neighbor[k]); t = n) {
            if (isWhole(*n)) return n;
            const int back = EdgeBack(*t, k);
            k = NextCorner(back);
            if (imageOf(n->Vertex[k]) == imageOf(n->Vertex[NextCorner(k)])) k = NextCorner(k);
        }
        return static_cast<const Triangle*>(nullptr);
    };

    thinned.SetType(patch.GetType());
    float low = 0.0f, high = 0.0f;
    if (patch.GetGradientRange(low, high) == 0) thinned.SetGradientRange(low, high);
    std::vector<MeshVertex*> vertices(patch.Vertices.size());
    // The copies keep the order of the first indices, on which Complete relies to tell which is
    // which.
    for (const MeshVertex* const v : patch.Vertices)
        if (imageOf(v) == v->TableIndex) thinned.Vertices.RecordNewElm(vertices[v->TableIndex] = new MeshVertex(*v));
    std::vector<Triangle*> triangles(patch.Triangles.size());
    std::vector<std::pair<Index, Index>> edges;
    for (const Triangle* const t : patch.Triangles) {
        if (!isWhole(*t)) continue;
        const auto corner = [&](int k) { return vertices[imageOf(t->Vertex[k])]; };
        Triangle* const copy = triangles[t->TableIndex] = new Triangle{corner(0), corner(1), corner(2)};
        thinned.InsertInTable(copy);
        copy->Flags = t->Flags;
        copy->Texture = t->Texture;
        copy->ExtraData = t->ExtraData;
        for (int k = 0; k < 3; ++k) edges.emplace_back(imageOf(t->Vertex[k]), imageOf(t->Vertex[NextCorner(k)]));
    }
    // The pairs are directed: neighbors give (4, 9) and (9, 4), which differ. The same pair twice
    // means two triangles on one side of an edge.
    std::ranges::sort(edges);
    if (edges.empty() || std::ranges::adjacent_find(edges) != edges.end()) return false;
    // Needs a pass of its own, as the copy of a neighbor may come later in the table.
    for (const Triangle* const t : patch.Triangles)
        for (int k = 0; k < 3 && triangles[t->TableIndex]; ++k)
            if (const Triangle* const n = beyond(t, k))
                triangles[t->TableIndex]->Neighbor[k] = triangles[n->TableIndex];
    thinned.UpdateTriUsing();
    const bool areAllUsed = std::ranges::all_of(thinned.Vertices, [](const MeshVertex* v) { return v->TriUsing; });
    assert(!areAllUsed || IsSoundOrTellsWhy(thinned));
    return areAllUsed;
}

// Looks up m_Next by the vertices' indices, so it holds only once Complete has put the first
// indices back, and only if no border edge was split in between.
bool ThinnedBorder::IsGap(const Triangle& t, int k) const {
    return !t.Neighbor[k] && m_Next[t.Vertex[k]->TableIndex] != t.Vertex[NextCorner(k)]->TableIndex;
}

// Makes a fan around the tip: a gap from 4 to 8 with 5, 6 and 7 missing takes three splits and
// becomes four triangles. The end and the tip are noted first because the splits change the
// corners of t. Each round goes on with the triangle that SplitEdge gives first, which has to be
// the one that still reaches the end of the gap.
void ThinnedBorder::Fill(GPolyhedron& patch, Triangle& t, int gap) const {
    const MeshVertex *const last = t.Vertex[NextCorner(gap)], *const tip = t.Vertex[PreviousCorner(gap)];
    TrackedMesh tracked(patch, nullptr);
    Triangle* rest = &t;
    for (Index v = m_Next[t.Vertex[gap]->TableIndex]; v != last->TableIndex; v = m_Next[v])
        rest = SplitEdge(tracked, rest, NextCorner(rest->FindVertexIndex(tip)), *patch.Vertices[v]).first;
}

void ThinnedBorder::Complete(GPolyhedron& patch) const {
    if (m_Whole.Triangles.empty() || patch.Triangles.empty()) return;
    FlipAtBorder(patch);  // or the ears would fold over when their gaps are filled
    // A copy, as the table grows below while this is read. The vertices that stayed must still
    // come first and in their order. If 1 and 4 of six were taken out and N was added, the table
    // holds 0, 2, 3, 5, N; the loop makes 0, 1, 2, 3, 4, 5, N of it, with 1 and 4 copied from
    // m_Whole.
    const std::vector<MeshVertex*> shaped(patch.Vertices.begin(), patch.Vertices.end());
    auto next = shaped.begin();
    std::vector<MeshVertex*> inOrder;
    for (const MeshVertex* const v : m_Whole.Vertices) {
        if (m_Images[v->TableIndex] == v->TableIndex) {
            inOrder.push_back(*next++);
        } else {
            patch.Vertices.RecordNewElm(new MeshVertex(*v));
            inOrder.push_back(patch.Vertices[patch.Vertices.size() - 1]);
        }
    }
    inOrder.insert(inOrder.end(), next, shaped.end());
    for (std::size_t i = 0; i < inOrder.size(); ++i) patch.Vertices.SetElm(i, inOrder[i]);

    // Goes by index because Fill adds triangles to the table. A second gap of t may end up in one
    // of those.
    for (Index i = 0; i < patch.Triangles.size(); ++i) {  // those that come are looked at, too
        Triangle& t = *patch.Triangles[i];
        for (int k = 0; k < 3;) {
            if (!IsGap(t, k)) {
                ++k;
                continue;
            }
            Fill(patch, t, k);
            k = 0;  // its corners have moved on
        }
    }
    assert(IsSoundOrTellsWhy(patch));
}

}  // namespace kyl::Data::Surface::Details
