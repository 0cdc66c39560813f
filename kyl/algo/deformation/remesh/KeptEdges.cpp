// A crease is told by how far a new edge across it would sink, not by its angle: noise bends by as much, but only as
// deep as its triangles are wide.
#include "kyl/algo/deformation/remesh/KeptEdges_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation::RemeshInternal {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// Of the edge between two triangles.
struct Bend {
    double Angle, Width;  // the mean height of the triangles

    Bend(const Triangle& t, int edge) {
        const Triangle& n = *t.Neighbor[edge];
        const double along = (t.Corner(NextCorner(edge)) - t.Corner(edge)).Length();
        Angle = std::acos(std::clamp(Dot(t.GetNormal(1), n.GetNormal(1)), -1.0, 1.0));
        Width = along > 0.0 ? (t.GetNormal(0).Length() + n.GetNormal(0).Length()) / (2.0 * along) : 0.0;
    }
    double GetCurvature() const { return Width > 0.0 ? Angle / Width : 0.0; }
    // How deep an edge across it would lie below it. A round face has several bends within the length.
    double GetDepth(double length) const {
        const double around = Width < length ? std::min(GetCurvature() * length, std::numbers::pi) : 0.0;
        return length / 2.0 * std::max(std::sin(Angle / 2.0), std::tan(around / 4.0));
    }
};

// Where one gets from the middle of an edge, straight across its triangle and on over the surface, until that ends.
GPointDouble WalkFrom(const Triangle* t, int edge, double length) {
    constexpr int MostTriangles = 1000;
    GVector3 normal = t->GetNormal(1);
    const auto inwards = [&] { return Cross(normal, t->Corner(NextCorner(edge)) - t->Corner(edge)).Normalized(); };
    GPointDouble place = t->Corner(edge) + (t->Corner(NextCorner(edge)) - t->Corner(edge)) * 0.5;
    GVector3 direction = inwards();
    for (int i = 0; i < MostTriangles; ++i) {
        double nearest = length;
        int exit = -1;
        for (const int k : {NextCorner(edge), PreviousCorner(edge)}) {
            const GVector3 outwards = Cross(t->Corner(NextCorner(k)) - t->Corner(k), normal);
            const double speed = Dot(direction, outwards);
            const double distance = speed > 0.0 ? std::max(0.0, Dot(t->Corner(k) - place, outwards) / speed) : length;
            if (distance < nearest) nearest = distance, exit = k;
        }
        place += direction * nearest;
        length -= nearest;
        const int back = exit < 0 ? -1 : Data::Surface::EdgeBack(*t, exit);
        if (back < 0) break;
        const GVector3 along = (t->Corner(NextCorner(exit)) - t->Corner(exit)).Normalized();
        const double share = Dot(direction, along);
        t = t->Neighbor[exit];
        normal = t->GetNormal(1);
        edge = back;
        direction = along * share + inwards() * std::sqrt(std::max(0.0, 1.0 - share * share));
    }
    return place;
}

// Finds what lies on the other side of a wall, or of a gap.
class Walls {
public:
    explicit Walls(const Mesh& mesh, Thermometer* onlyForStop)
        : m_Mesh(mesh),
          m_Tree(
              AllOf(mesh), [&](std::uint32_t t) { return BoxOf(mesh.GetTriangle(t)); }, onlyForStop) {}

    // Whether a line upright on the triangle meets another part of the surface within a distance, about level with it.
    bool HasOpposite(const Triangle& t, double distance) const {
        const GPointDouble place = t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
        const GVector3 normal = t.GetNormal(1);
        bool isFound = false;
        m_Tree.ForEachWhere([&](const GBBox& box) { return !isFound && IsOnLine(box, place, normal, distance); },
                            [&](std::uint32_t i) {
                                isFound = i != t.TableIndex && IsMet(m_Mesh.GetTriangle(i), place, normal, distance);
                            });
        return isFound;
    }

private:
    static std::vector<std::uint32_t> AllOf(const Mesh& mesh) {
        std::vector<std::uint32_t> all(mesh.GetTriangleCount());
        std::iota(all.begin(), all.end(), 0u);
        return all;
    }
    static GBBox BoxOf(const Triangle& t) {
        GBBox box;
        for (const MeshVertex* const v : t.Vertex) box.Update(v->Position);
        return box;
    }
    static bool IsOnLine(const GBBox& box, const GPointDouble& place, const GVector3& direction, double distance) {
        double from = -distance, to = distance;
        for (const std::size_t axis : {0, 1, 2}) {
            const double low = box.GetLowerPt()[axis] - place[axis], high = box.GetUpperPt()[axis] - place[axis];
            if (direction[axis] == 0.0) {
                if (low > 0.0 || high < 0.0) return false;
                continue;
            }
            const auto [first, last] = std::minmax({low / direction[axis], high / direction[axis]});
            from = std::max(from, first);
            to = std::min(to, last);
        }
        return from <= to;
    }
    static bool IsMet(const Triangle& t, const GPointDouble& place, const GVector3& direction, double distance) {
        constexpr double Level = 0.5;  // a cosine; noise doesn't tilt the sides of a right angle as far
        const GVector3 normal = t.GetNormal(1);
        const double cosine = Dot(normal, direction);
        if (std::abs(cosine) < Level) return false;
        if (std::abs(Dot(t.Corner(0) - place, normal)) > distance * std::abs(cosine)) return false;
        for (int k = 0; k < 3; ++k)
            if (Dot(Cross(t.Corner(k) - place, t.Corner(NextCorner(k)) - t.Corner(k)), direction) * cosine < 0.0)
                return false;
        return true;
    }

    const Mesh& m_Mesh;
    Data::Surface::Details::BoxTree m_Tree;
};

class Creases {
public:
    Creases(const Mesh& mesh, const Remesh::Input& iParam, double length, Thermometer* gauge)
        : m_Param(iParam),
          m_Length(length),
          m_Depths(3 * std::size_t(mesh.GetTriangleCount())),
          m_IsThin(mesh.GetTriangleCount()) {
        const auto measure = [&](std::uint32_t i) {
            for (int k = 0; k < 3; ++k)
                m_Depths[3 * std::size_t(i) + std::size_t(k)] = MeasureDepth(mesh.GetTriangle(i), k);
        };
        ParallelForEach(Indices<std::uint32_t>(0, mesh.GetTriangleCount()), measure, gauge);
        constexpr double MostOfThickness = 0.25;
        const auto reachAt = [this](const Triangle& t) {  // edges may be longer than wanted
            return SplitAbove * std::max({TakenAt(t, 0), TakenAt(t, 1), TakenAt(t, 2)}) / MostOfThickness;
        };
        const std::vector<std::uint32_t> narrow = Data::Surface::Details::FindNarrow(mesh.Convert(), reachAt, gauge);
        if (narrow.empty()) return;
        // Beside the edges of a thick part, noise turns triangles back, too.
        const Walls walls(mesh, gauge);
        for (const std::uint32_t i : narrow) {
            const Triangle& t = mesh.GetTriangle(i);
            m_IsThin[i] = walls.HasOpposite(t, reachAt(t));
        }
    }
    bool IsCrease(const Triangle& t, int edge) const {
        const bool isThin = m_IsThin[t.TableIndex] || m_IsThin[t.Neighbor[edge]->TableIndex];
        return isThin ? DepthAt(t, edge) > 0.0 : m_Param.Adaptive && IsOutOfTolerance(t, edge);
    }

private:
    double LengthAt(const Triangle& t, int edge) const {
        return m_Param.Adaptive ? std::min(SizingOf(t.Vertex[edge]), SizingOf(t.Vertex[NextCorner(edge)])) : m_Length;
    }
    double DepthAt(const Triangle& t, int edge) const {
        return m_Depths[3 * std::size_t(t.TableIndex) + std::size_t(edge)];
    }
    double MeasureDepth(const Triangle& t, int edge) const {  // 0 where the surface hardly bends
        constexpr double Negligible = 0.01;                   // of the length
        if (!t.Neighbor[edge]) return 0.0;
        const double length = LengthAt(t, edge), least = Negligible * length, depth = Bend(t, edge).GetDepth(length);
        const int back = Data::Surface::EdgeBack(t, edge);
        if (back < 0 || !(depth > least)) return 0.0;
        const GPointDouble from = WalkFrom(&t, edge, length / 2.0), to = WalkFrom(t.Neighbor[edge], back, length / 2.0);
        const GVector3 across = (to - from).Normalized(), toEdge = t.Corner(edge) - from;
        const GVector3 toMiddle = toEdge + (t.Corner(NextCorner(edge)) - t.Corner(edge)) * 0.5;
        const double sunk = (toMiddle - across * Dot(toMiddle, across)).Length();  // noise bends, but sinks little
        return sunk > least ? std::min(depth, sunk) : 0.0;
    }
    // How far a new edge across this one cuts into a wall, upright on one of its faces.
    double TakenAt(const Triangle& t, int edge) const { return 2.0 * DepthAt(t, edge); }
    // So far from the surface lie triangles whose edges suit its curvature.
    bool IsOutOfTolerance(const Triangle& t, int edge) const {
        constexpr double MostTolerances = 2.0, MostRounded = 0.6;
        const double reach = std::max(MostTolerances * m_Param.Tolerance, MostRounded * m_Param.MinEdgeLength);
        return TakenAt(t, edge) > reach;
    }

    const Remesh::Input& m_Param;
    double m_Length;
    std::vector<double> m_Depths;  // at the triangles' edges: between long slivers, each one takes a long walk
    std::vector<bool> m_IsThin;    // a wall, by the triangles' indices
};

// Edges at the same place as another one, with vertices of their own.
class Contacts {
public:
    explicit Contacts(const Mesh& mesh) {
        for (const Triangle* const t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k)
                if (!t->Neighbor[k] || t->Neighbor[k]->TableIndex > t->TableIndex) m_Places.push_back(PlaceOf(*t, k));
        std::ranges::sort(m_Places);
    }
    bool Has(const Triangle& t, int edge) const {
        return std::ranges::equal_range(m_Places, PlaceOf(t, edge)).size() > 1;
    }

private:
    static std::uint64_t PlaceOf(const Triangle& t, int edge) {
        return Math::Algebra::PlaceHash(t.Corner(edge)) + Math::Algebra::PlaceHash(t.Corner(NextCorner(edge)));
    }

    std::vector<std::uint64_t> m_Places;
};

}  // namespace

double CurvatureAcross(const Triangle& t, int edge) { return Bend(t, edge).GetCurvature(); }

KeptEdges FindKeptEdges(const Mesh& mesh, const Remesh::Input& iParam, double length, Thermometer* gauge) {
    StopGauge onlyForStop(gauge);
    const double cosine = std::cos(iParam.SharpEdgeAngle * Degree);
    const Creases creases(mesh, iParam, length, &onlyForStop);
    const Contacts contacts(mesh);
    KeptEdges kept;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            if (!n || n->TableIndex < t->TableIndex) continue;
            const bool isSharp = iParam.PreserveSharpEdges && Dot(t->GetNormal(1), n->GetNormal(1)) < cosine;
            const bool mustStay = isSharp || Data::Surface::IsSeam(*t, k) || contacts.Has(*t, k);
            if (!mustStay && !creases.IsCrease(*t, k)) continue;
            kept.All.emplace_back(t->Vertex[k], t->Vertex[NextCorner(k)]);
            if (mustStay) kept.StayingVertices.insert({t->Vertex[k], t->Vertex[NextCorner(k)]});
        }
    return kept;
}

}  // namespace kyl::Algo::Deformation::RemeshInternal
