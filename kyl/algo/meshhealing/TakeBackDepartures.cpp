// Moving the corners of a triangle moves each of its places by a mean of their moves. So both surfaces are near each
// other, both ways, where the corners have moved little, or only within the planes of their former triangles: they
// slid. That tells for most triangles. On the others, places are measured; also where a corner has slid off a tip that
// is hardly larger than the distance.
#include "kyl/algo/meshhealing/TakeBackDepartures_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "kyl/algo/meshhealing/Retreat_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::MeshHealing::Details {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using Places = std::vector<GPointDouble>;

namespace {

constexpr int Divisions = 4;  // of the edges, for the places that are measured

// Whether isWanted(triangle) holds for any other triangle around a vertex. It goes both ways at once, as the one that
// is wanted is mostly close by, and a fan may have thousands.
template <class IsWanted>
bool HasAnyBeside(const Triangle& t, const MeshVertex* v, const IsWanted& isWanted) {
    Data::Primitive::TriangleFanCursor ahead(&t, v), behind = ahead;
    while (ahead.IsInside() || behind.IsInside()) {
        if (ahead.IsInside()) ahead.Forward();
        if (ahead.IsInside() && ahead.GetTriangle() == behind.GetTriangle()) return false;
        if (ahead.IsInside() && isWanted(*ahead.GetTriangle())) return true;
        if (behind.IsInside()) behind.Backward();
        if (behind.IsInside() && ahead.GetTriangle() == behind.GetTriangle()) return false;
        if (behind.IsInside() && isWanted(*behind.GetTriangle())) return true;
    }
    return false;
}

class Departures {
public:
    Departures(const MeshCore& mesh, const Places& former, const Mesh& surface, bool isFormerMesh, double distance)
        : m_Mesh(mesh), m_Former(former), m_Surface(surface), m_IsFormerMesh(isFormerMesh), m_Distance(distance) {}

    // The indices of triangles that have departed, among those that may have.
    std::vector<std::uint32_t> Find(const std::vector<char>& mayHave) const {
        std::vector<char> has(m_Mesh.Triangles.size());
        ParallelForEach(Indices(has), [&](std::size_t i) { has[i] = mayHave[i] && HasDeparted(*m_Mesh.Triangles[i]); });
        return IndicesOf(has);
    }

    // Whether a corner has left the plane of any of its former triangles, or has slid off a tip.
    std::vector<char> FindSuspects() const {
        constexpr double Flat = 0.1;  // the sine of an angle
        std::vector<std::array<char, 3>> leavesPlane(m_Mesh.Triangles.size(), {0, 0, 0});
        ParallelForEach(Indices(leavesPlane), [&](std::size_t i) {
            const Triangle& t = *m_Mesh.Triangles[i];
            const GVector3 normal(FormerCorner(t, 0), FormerCorner(t, 1), FormerCorner(t, 2), true);
            for (int k = 0; k < 3; ++k) {
                const GVector3 move = t.Corner(k) - FormerCorner(t, k);
                if (move.SquareLength() <= m_Distance * m_Distance) continue;
                const double height = std::abs(Dot(normal, move));
                const bool hasSlid = height <= m_Distance && normal.SquareLength() > 0.0;
                const bool isAtTip = height > Flat * move.Length();  // on a flat sheet, others cover its former place
                leavesPlane[i][std::size_t(k)] =
                    !hasSlid || (m_IsFormerMesh && isAtTip && !IsNearTriangles(FormerCorner(t, k), t));
            }
        });
        return FindAround([&](const Triangle& t, int k) { return leavesPlane[t.TableIndex][std::size_t(k)] != 0; });
    }

    // Triangles with a vertex that is marked(triangle, corner) in any of its triangles.
    template <class IsMarked>
    std::vector<char> FindAround(const IsMarked& isMarked) const {
        std::vector<char> marks(m_Mesh.Vertices.size());
        for (const Triangle* const t : m_Mesh.Triangles)
            for (int k = 0; k < 3; ++k)
                if (isMarked(*t, k)) marks[t->Vertex[k]->TableIndex] = true;
        std::vector<char> around(m_Mesh.Triangles.size());
        ParallelForEach(Indices(around), [&](std::size_t i) {
            around[i] = std::ranges::any_of(m_Mesh.Triangles[i]->Vertex,
                                            [&](const MeshVertex* v) { return marks[v->TableIndex]; });
        });
        return around;
    }

private:
    static std::vector<std::uint32_t> IndicesOf(const std::vector<char>& chosen) {
        std::vector<std::uint32_t> indices;
        for (std::uint32_t i = 0; i < chosen.size(); ++i)
            if (chosen[i]) indices.push_back(i);
        return indices;
    }
    const GPointDouble& FormerCorner(const Triangle& t, int k) const { return m_Former[t.Vertex[k]->TableIndex]; }

    bool HasDeparted(const Triangle& t) const {
        const auto placeIn = [](const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, int i, int j) {
            return a + (b - a) * (double(i) / Divisions) + (c - a) * (double(j) / Divisions);
        };
        for (int i = 0; i <= Divisions; ++i) {
            for (int j = 0; i + j <= Divisions; ++j) {
                const GPointDouble now = placeIn(t.Corner(0), t.Corner(1), t.Corner(2), i, j);
                const GPointDouble before = placeIn(FormerCorner(t, 0), FormerCorner(t, 1), FormerCorner(t, 2), i, j);
                if ((now - before).SquareLength() <= m_Distance * m_Distance) continue;
                const double departure = DistanceToSurface(now);
                if (m_IsFormerMesh ? departure > m_Distance || !IsNearTriangles(before, t)
                                   : departure > std::max(m_Distance, DistanceToSurface(before)))
                    return true;
            }
        }
        return false;
    }
    double DistanceToSurface(const GPointDouble& p) const {
        using Projection::ProjectPointOnMesh;
        const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = m_Surface, .PointToProject = p});
        return code == ProjectPointOnMesh::ExitCode::Success ? (foot.ProjectedPoint - p).Length() : 0.0;
    }
    // Among a triangle and those around its corners, beyond which smoothing doesn't push it.
    bool IsNearTriangles(const GPointDouble& p, const Triangle& t) const {
        const double limit = m_Distance * m_Distance;
        const auto isNear = [&](const Triangle& each) {
            signed char where = 0;
            GVector3 normal;
            return each.SquareDistPtTri(p, where, normal, limit) <= limit;
        };
        if (isNear(t)) return true;
        return std::ranges::any_of(t.Vertex, [&](const MeshVertex* v) { return HasAnyBeside(t, v, isNear); });
    }

    const MeshCore& m_Mesh;
    const Places& m_Former;
    const Mesh& m_Surface;
    const bool m_IsFormerMesh;
    const double m_Distance;
};

}  // namespace

void TakeBackDepartures(MeshCore& mesh, const Places& formerPlaces, const Mesh& surface, bool isFormerMesh,
                        double distance, Thermometer* progress) {
    const Departures departures(mesh, formerPlaces, surface, isFormerMesh, distance);
    std::vector<char> suspects = departures.FindSuspects();
    std::vector<std::uint32_t> departed = departures.Find(suspects);
    if (departed.empty()) return;
    const Data::Surface::MeshEdit edit(mesh);
    Retreat retreat(mesh, formerPlaces, /*leastShare=*/1.0 / 32.0);
    for (; !departed.empty(); departed = departures.Find(suspects)) {
        ThrowIfStopped(progress);
        bool hasMoved = false;
        for (const std::uint32_t t : departed) hasMoved |= retreat.StepBack(*mesh.Triangles[t]);
        if (!hasMoved) break;
        retreat.UnfoldTriangles();
        suspects = departures.FindAround([&](const Triangle& t, int) { return retreat.HasSteppedBack(t); });
    }
    for (const Triangle* const t : mesh.Triangles)
        if (retreat.HasSteppedBack(*t))
            for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
    mesh.UpdateCompressedNormal(MeshCore::NormalUpdate::MissingVertices);
}

}  // namespace kyl::Algo::MeshHealing::Details
