// An interpolating subdivision: the old vertices stay, and a new one lies in the middle of the cubic curve that their
// normals give to its edge. All edges are judged before any is split, so the order of the triangles doesn't matter.
#include <optional>

#include "kyl/algo/polish/ForEachRecord_internal.h"
#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVrtx_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/geometry/CubicEdge.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Surface::Details::IsFlat;
using Data::Surface::Details::RelativeHeight;
using State = iS3_ReorgInfoTri::RefinementState;

namespace {

constexpr short CurveSamples = 5;  // of the curve over an edge, on which its middle is looked for
constexpr double MostBow = 0.2;    // of a sliver's height; the strips of a cylinder stay below it up to right angles

enum class Shape : char { Excluded, Even, Bent };

// At a sharp edge the vertex's own normal leans to the other side, and would make a plane face bulge.
GVector3 NormalAtEnd(const Triangle& t, int edge, const MeshVertex& end) {
    const auto* const record = iS3_SmoothInfoVrtx::Of(&end);
    if (!record || !record->IsOnSharpEdge) return end.GetCompressedNormal();
    const auto* const other = iS3_ReorgInfoTri::Of(t.Neighbor[edge]);
    return (iS3_ReorgInfoTri::Of(&t)->Normal + (other ? other->Normal : GVector3())).Normalized();
}

// How far the curve over an edge departs from it. "middle" may be null.
double SquareBow(const Triangle& t, int edge, GPointDouble* middle) {
    const MeshVertex &a = *t.Vertex[edge], &b = *t.Vertex[NextCorner(edge)];
    return Math::ComputeCurveSplitPoint(a.Position, b.Position, NormalAtEnd(t, edge, a), NormalAtEnd(t, edge, b),
                                        middle, CurveSamples);
}

// A sliver whose edges bow by much of its height: its parts would face anywhere. The strips of a cylinder don't.
bool WouldCrumple(const Triangle& t) {
    const double relativeHeight = RelativeHeight(t.Corner(0), t.Corner(1), t.Corner(2));
    if (relativeHeight >= SliverHeight) return false;
    const double mostBow = MostBow * relativeHeight * t.LongestEdge();
    for (int k = 0; k < 3; ++k)
        if (!(SquareBow(t, k, nullptr) < mostBow * mostBow)) return true;
    return false;
}

// Only those bends count that splits can flatten. Across an edge that stays whole the angle stays too, and in a
// crumpled sliver it grows: there every pass would find twice as many bent triangles as the last.
Shape ShapeOf(const Triangle& t, const iS3_ReorgInfoTri& record, double cosMax) {
    if (!t.IsSelected() || IsFlat(t)) return Shape::Excluded;  // without area, it has no normal to judge by
    for (int k = 0; k < 3; ++k) {
        const auto* const other = iS3_ReorgInfoTri::Of(t.Neighbor[k]);
        if (other && record.GetEdgeState(k) == State::MaySplit && Dot(record.Normal, other->Normal) < cosMax &&
            !WouldCrumple(t) && !WouldCrumple(*t.Neighbor[k]))
            return Shape::Bent;
    }
    return Shape::Even;
}

// Nothing for an edge that stays whole.
std::optional<GPointDouble> SplitPoint(const Triangle& t, int edge, const std::vector<Shape>& shapes, double deviation,
                                       double accuracy) {
    const Triangle* const n = t.Neighbor[edge];
    const Shape own = shapes[t.TableIndex], other = n ? shapes[n->TableIndex] : own;
    if (own == Shape::Excluded || other == Shape::Excluded) return {};
    const bool isBent = own == Shape::Bent || other == Shape::Bent;
    if (!isBent && !(deviation >= 0.0)) return {};

    const double length = (t.Corner(NextCorner(edge)) - t.Corner(edge)).Length();
    if (length < 2.0 * accuracy) return {};  // its halves would have none
    GPointDouble middle;
    const double square = SquareBow(t, edge, &middle);
    if (middle.IsValid() && (isBent || square >= deviation * deviation)) return middle;
    return {};
}

// An edge between two triangles is the business of the first.
bool IsToBeJudged(const Triangle& t, int edge) {
    if (iS3_ReorgInfoTri::Of(&t)->GetEdgeState(edge) != State::MaySplit) return false;
    if (!iS3_SmoothInfoVrtx::Of(t.Vertex[edge]) && !iS3_SmoothInfoVrtx::Of(t.Vertex[NextCorner(edge)])) return false;
    const Triangle* const n = t.Neighbor[edge];
    return !n || (t.TableIndex < n->TableIndex && Data::Surface::EdgeBack(t, edge) >= 0);
}

}  // namespace

std::vector<EdgeSplitter::Origin> RefineTriangles(GPolyhedron& mesh, double cosMax, double deviation,
                                                  iS3_SmoothInfoVrtx::Table& vertexRecords,
                                                  iS3_ReorgInfoTri::Table& triangleRecords) {
    std::vector<Shape> shapes(mesh.Triangles.size(), Shape::Excluded);
    ForEachRecord<iS3_ReorgInfoTri>(mesh.Triangles, [&](const Triangle& t, const iS3_ReorgInfoTri& record) {
        shapes[t.TableIndex] = ShapeOf(t, record, cosMax);
    });

    const double accuracy = Data::Surface::Details::AccuracyWithin(mesh);
    EdgeSplitter splitter(mesh);
    for (Triangle* const t : mesh.Triangles) {
        for (int k = 0; k < 3 && iS3_ReorgInfoTri::Of(t); ++k) {
            if (!IsToBeJudged(*t, k)) continue;
            iS3_ReorgInfoTri::SetEdgeStateOnBothSides(*t, k, State::LeftWhole);  // halves get their own state
            if (const auto point = SplitPoint(*t, k, shapes, deviation, accuracy)) splitter.Add(*t, k, *point);
        }
    }
    splitter.AvoidFolds(EdgeSplitter::Remedy::LeaveWhole);
    for (MeshVertex* const v : splitter.Split(triangleRecords)) vertexRecords.emplace_back(*v);
    return splitter.GetOrigins();
}

}  // namespace kyl::Algo::Polish
