// Most vertices stand alone. Which ones don't is found out in parallel; those are then taken in order, each with all at
// its place.
//
// Normals of exact shapes (kind 0) go together in cones of directions, each of which becomes one vertex. All other
// vertices of a place become one.
#include "kyl/data/surface/repair/RemoveDuplicatedVertex.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <iterator>
#include <tuple>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Coordinates.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/partition/PointCells_internal.h"

namespace kyl::Algo::Fusion {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using ExitCode = RemoveDuplicatedVertex::ExitCode;
using Math::Algebra::GSolidAngle;
using Math::Utility::AreCoordinatesEqual;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// Vertices that become one.
struct Cluster {
    MeshVertex* kept;
    GSolidAngle directions;
    GVector3 normalSum;
    double weight = 0.0;

    void Add(const GVector3& normal, double w) {
        normalSum += normal * w;
        weight += w;
    }
    void StoreNormal(unsigned kind) const {
        GVector3 normal = normalSum;
        normal.Normalize();
        kept->SetCompressedNormal(normal, kind);
    }
};

void Replace(MeshVertex* v, MeshVertex* by) { v->Scratch = v == by ? nullptr : by; }

class Welder {
public:
    Welder(MeshCore& mesh, double minimumCosine)
        : m_Mesh(mesh),
          m_MinimumCosine(minimumCosine),
          m_Cells(mesh.Vertices.size(), Math::Utility::s_AbsoluteAccuracy),
          m_Replacements(mesh) {
        for (std::uint32_t i = 0; i < mesh.Vertices.size(); ++i)
            if (mesh.Vertices[i]) m_Cells.Add(i, mesh.Vertices[i]->Position);
    }

    // Returns how many vertices stay.
    std::size_t Weld() {
        std::vector<std::uint8_t> isAlone(m_Mesh.Vertices.size(), true);
        ParallelForEach(Indices(isAlone), [&](std::size_t i) {
            const MeshVertex* const v = m_Mesh.Vertices[i];
            if (!v) return;
            m_Cells.ForEachNear(v->Position, [&](std::uint32_t j) {
                return !(isAlone[i] = j == i || !AreCoordinatesEqual(v->Position, m_Mesh.Vertices[j]->Position));
            });
        });

        const bool showsValues = m_Mesh.GetType() & MeshCore::FloatValue;
        std::size_t keptCount = 0;
        std::vector<bool> isDone(isAlone.size());
        std::vector<MeshVertex*> nearby;
        for (std::uint32_t i = 0; i < isAlone.size(); ++i) {
            MeshVertex* const v = m_Mesh.Vertices[i];
            if (v && isAlone[i]) ++keptCount;
            if (isAlone[i] || isDone[i]) continue;
            nearby.clear();
            m_Cells.ForEachNear(v->Position, [&](std::uint32_t j) {
                MeshVertex* const other = m_Mesh.Vertices[j];
                if (!isDone[j] && (!showsValues || other->Colour.Word == v->Colour.Word)) nearby.push_back(other);
            });
            std::vector<MeshVertex*> group = GetVerticesWithSameCoordinates(*v, nearby);
            group.push_back(v);
            std::ranges::sort(group, showsValues ? CompareVrtxCoordsAndInspection : CompareVrtxCoordinates);
            MergeNormals(group, m_MinimumCosine, keptCount);
            for (const MeshVertex* const member : group) isDone[member->TableIndex] = true;
        }
        ParallelForEach(Indices(m_Mesh.Triangles), [&](std::size_t i) {
            if (!m_Mesh.Triangles[i]) return;
            for (MeshVertex*& v : m_Mesh.Triangles[i]->Vertex)
                if (m_Mesh.Vertices.IsPresent(v) && v->Scratch) v = static_cast<MeshVertex*>(v->Scratch);
        });
        return keptCount;
    }

private:
    MeshCore& m_Mesh;
    double m_MinimumCosine;
    Partition::PointCells m_Cells;
    Data::Surface::ScratchClaim<MeshVertex> m_Replacements;
};

// A triangle between vertices that became one is gone, and the triangles on its other sides are neighbours.
void RemoveCollapsedTriangles(MeshCore& mesh) {
    using Data::Surface::EdgeBack;
    std::vector<Triangle*> collapsed;
    for (Triangle* const t : mesh.Triangles)
        if (t && Data::Surface::HasRepeatedCorner(*t)) collapsed.push_back(t);
    for (Triangle* const t : collapsed) {
        int k = 0;  // of the edge that has no length
        while (t->Vertex[k] != t->Vertex[NextCorner(k)]) ++k;
        const int left = NextCorner(k), right = PreviousCorner(k);
        const int backOfLeft = EdgeBack(*t, left), backOfRight = EdgeBack(*t, right);
        if (backOfLeft >= 0 && backOfRight >= 0 && t->Neighbor[left] != t->Neighbor[right]) {
            t->Neighbor[left]->Neighbor[backOfLeft] = t->Neighbor[right];
            t->Neighbor[right]->Neighbor[backOfRight] = t->Neighbor[left];
            t->Neighbor[left] = t->Neighbor[right] = nullptr;
        }
        mesh.RemoveTriAndDel(t);
    }
}

ExitCode Run(const RemoveDuplicatedVertex::Input& iParam, RemoveDuplicatedVertex::InOut& ioParam) {
    MeshCore& mesh = CoreOf(ioParam.Mesh);
    if (mesh.Triangles.empty()) return ExitCode::EmptyMesh;
    const double minimumCosine = std::cos(iParam.LimitAngle);
    if (!(minimumCosine > -1.0)) return ExitCode::BadLimitAngle;

    const Data::Surface::MeshEdit edit(ioParam.Mesh.Convert());
    [[maybe_unused]] const std::size_t keptCount = Welder(mesh, minimumCosine).Weld();
    RemoveCollapsedTriangles(mesh);
    mesh.UpdateTriUsing(MeshCore::DeleteUnused);
    assert(mesh.Vertices.size() <= keptCount);
    DebugTool::Dump().Mesh("Mesh_afterRemoveDuplicatedVertex", ioParam.Mesh);
    return ExitCode::Success;
}

}  // namespace

std::vector<MeshVertex*> GetVerticesWithSameCoordinates(const MeshVertex& v, std::span<MeshVertex* const> nearby) {
    std::vector<MeshVertex*> others;
    std::ranges::copy_if(nearby, std::back_inserter(others), [&](const MeshVertex* other) {
        return other != &v && AreCoordinatesEqual(other->Position, v.Position);
    });
    return others;
}

bool CompareVrtxCoordinates(const MeshVertex* a, const MeshVertex* b) {
    const auto key = [](const MeshVertex* v) {
        return std::tie(v->Position.x, v->Position.y, v->Position.z, v->TableIndex);
    };
    return key(a) < key(b);
}

bool CompareVrtxCoordsAndInspection(const MeshVertex* a, const MeshVertex* b) {
    const auto key = [](const MeshVertex* v) {
        return std::tie(v->Position.x, v->Position.y, v->Position.z, v->Colour.Word, v->TableIndex);
    };
    return key(a) < key(b);
}

// The largest triangle around a vertex tells best where it faces.
double ComputeNormalWeight(const MeshVertex& v) {
    double area = 0.0;
    Data::Primitive::WalkFan(v.TriUsing, &v, [&area](const Triangle& t, int) { area = std::max(area, t.GetArea()); });
    return area;
}

void MergeNormals(std::span<MeshVertex* const> group, double minimumCosine, std::size_t& keptCount) {
    if (group.size() < 2) {
        keptCount += group.size();
        return;
    }
    std::vector<Cluster> clusters;                       // of exact normals
    Cluster common{nullptr, GSolidAngle(), GVector3()};  // of all others
    std::vector<MeshVertex*> inCommon;
    for (MeshVertex* const v : group) {
        const int kind = v->GetCompressedNormalType();
        if (kind != 0) {
            if (!common.kept) common.kept = v;
            inCommon.push_back(v);
            if (kind > 0) common.Add(v->GetCompressedNormal(), ComputeNormalWeight(*v));
            continue;
        }
        const GVector3 normal = v->GetCompressedNormal();
        auto cluster = std::find_if(clusters.begin(), clusters.end(),
                                    [&](Cluster& c) { return c.directions.Insert(normal) != GSolidAngle::Fit::No; });
        if (cluster == clusters.end())
            cluster = clusters.insert(clusters.end(), {v, GSolidAngle(normal, minimumCosine), GVector3()});
        cluster->Add(normal, ComputeNormalWeight(*v));
        Replace(v, cluster->kept);
    }
    keptCount += clusters.size();
    if (clusters.size() == group.size()) return;
    for (const Cluster& cluster : clusters) cluster.StoreNormal(MeshVertex::NormalKind::Exact);
    if (!common.kept) return;

    // Vertices without any normal follow the first that has one.
    const bool hasNormal = common.weight != 0.0, followsExact = !hasNormal && !clusters.empty();
    for (MeshVertex* const v : inCommon) Replace(v, followsExact ? clusters.front().kept : common.kept);
    if (!followsExact) ++keptCount;
    if (hasNormal) common.StoreNormal(unsigned(std::max(common.kept->GetCompressedNormalType(), 1)));
}

ExitCode RemoveDuplicatedVertex::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.LimitAngle);
    return RunAlgorithm(ExitCode::WeldFailed, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Fusion
