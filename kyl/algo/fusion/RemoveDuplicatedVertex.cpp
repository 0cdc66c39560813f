// Most vertices stand alone. Which ones don't is found out in parallel; those are then taken in order, each with all at
// its place.
//
// Normals of exact shapes (kind 0) go together in cones of directions, each of which becomes one vertex. All other
// vertices of a place become one.
#include "kyl/algo/fusion/RemoveDuplicatedVertex.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Coordinates.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/partition/PointCells_internal.h"

namespace kyl::Algo::Fusion {

using ExitCode = RemoveDuplicatedVertex::ExitCode;
using Math::Algebra::GSolidAngle;
using Math::Utility::AreCoordinatesEqual;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// The largest triangle around a vertex tells best where it faces.
double ComputeNormalWeight(const MeshVertex& v) {
    double area = 0.0;
    Data::Primitive::WalkFan(v.TriUsing, &v, [&area](const Triangle& t, int) { area = std::max(area, t.GetArea()); });
    return area;
}

// Vertices that become one.
struct Cluster {
    // The first to join, which has the lowest index of the cluster. The others are replaced by it.
    MeshVertex* kept;
    GSolidAngle directions;
    GVector3 normalSum;
    double weight = 0.0;

    // Adds up normals by weight: (0, 0, 1) with 2 and (1, 0, 0) with 1 give (1, 0, 2), which
    // StoreNormal brings to length 1.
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

// Weld first notes in m_Replaced who gives way to whom and changes the triangles only at the end.
// Till then the fans still match the triangles, which ComputeNormalWeight needs.
class Welder {
public:
    Welder(GPolyhedron& mesh, double minimumCosine)
        : m_Mesh(mesh),
          m_MinimumCosine(minimumCosine),
          m_Cells(mesh.Vertices.size(), Math::Utility::s_AbsoluteAccuracy),
          m_Replaced(mesh.Vertices.size()) {
        for (std::uint32_t i = 0; i < mesh.Vertices.size(); ++i)
            if (mesh.Vertices[i]) m_Cells.Add(i, mesh.Vertices[i]->Position);
    }

    void Weld() {
        // Bytes, not bool: a std::vector<bool> packs its flags, and threads writing neighbouring
        // ones would disturb each other.
        std::vector<std::uint8_t> isAlone(m_Mesh.Vertices.size(), true);
        ParallelForEach(Indices(isAlone), [&](std::size_t i) {
            // Meeting itself, a vertex keeps the flag true and looks on; the first other one sets
            // it to false and ends the search. Empty slots keep true and so are passed over below.
            if (const MeshVertex* const v = m_Mesh.Vertices[i])
                ForEachAtSamePlace(*v, [&](MeshVertex* other) { return !(isAlone[i] = other == v); });
        });
        std::vector<bool> isDone(isAlone.size());
        std::vector<MeshVertex*> group;
        for (std::uint32_t i = 0; i < isAlone.size(); ++i) {
            if (isAlone[i] || isDone[i]) continue;
            group.clear();
            ForEachAtSamePlace(*m_Mesh.Vertices[i], [&](MeshVertex* v) {
                group.push_back(v);
                return false;
            });
            // The cells give no order to rely on. Sorted, the lowest index leads and is kept,
            // whatever way the search went.
            std::sort(group.begin(), group.end(),
                      [](const MeshVertex* a, const MeshVertex* b) { return a->TableIndex < b->TableIndex; });
            if (group.front()->TableIndex != i) continue;  // it came with an earlier one
            MergeNormals(group);
            for (const MeshVertex* const v : group) isDone[v->TableIndex] = true;
        }
        // Each task writes to its own triangle and only reads m_Replaced, so no lock is needed.
        ParallelForEach(Indices(m_Mesh.Triangles), [&](std::size_t i) {
            if (!m_Mesh.Triangles[i]) return;
            for (MeshVertex*& v : m_Mesh.Triangles[i]->Vertex)
                if (m_Mesh.Vertices.IsPresent(v) && m_Replaced[v->TableIndex]) v = m_Replaced[v->TableIndex];
        });
    }

private:
    // visit(vertex) tells whether to end.
    template <class Visit>
    void ForEachAtSamePlace(const MeshVertex& v, const Visit& visit) const {
        // Where the mesh shows values, a jump in them is kept: vertices with 1.0 and 2.0 at the
        // same place stay two.
        const bool showsValues = m_Mesh.GetType() & GPolyhedron::FloatValue;
        m_Cells.ForEachNear(v.Position, [&](std::uint32_t i) {
            MeshVertex* const other = m_Mesh.Vertices[i];
            return AreCoordinatesEqual(v.Position, other->Position) &&
                   (!showsValues || v.Colour.Word == other->Colour.Word) && visit(other);
        });
    }

    // A kept vertex has no entry for itself, as null means that it stays.
    void Replace(const MeshVertex* v, MeshVertex* by) {
        if (v != by) m_Replaced[v->TableIndex] = by;
    }

    void MergeNormals(const std::vector<MeshVertex*>& group) {
        std::vector<Cluster> clusters;                       // of exact normals
        Cluster common{nullptr, GSolidAngle(), GVector3()};  // of all others
        std::vector<const MeshVertex*> inCommon;
        for (MeshVertex* const v : group) {
            // 0 is an exact normal, above 0 any other, below 0 none. A vertex without a normal
            // joins the common cluster but adds nothing to its sum.
            const int kind = v->GetCompressedNormalType();
            if (kind != 0) {
                if (!common.kept) common.kept = v;
                inCommon.push_back(v);
                if (kind > 0) common.Add(v->GetCompressedNormal(), ComputeNormalWeight(*v));
                continue;
            }
            const GVector3 normal = v->GetCompressedNormal();
            // A normal goes to the first cluster whose cone takes it. Insert may change the cone,
            // so the order of the group matters.
            auto cluster = std::find_if(clusters.begin(), clusters.end(), [&](Cluster& c) {
                return c.directions.Insert(normal) != Math::Algebra::GSolidAngle::Fit::No;
            });
            if (cluster == clusters.end())
                cluster = clusters.insert(clusters.end(), {v, GSolidAngle(normal, m_MinimumCosine), GVector3()});
            cluster->Add(normal, ComputeNormalWeight(*v));
            Replace(v, cluster->kept);
        }
        // Each vertex then has an exact normal and a cone of its own. Nothing is to be merged, and
        // the normals stay as they were stored.
        if (clusters.size() == group.size()) return;
        for (const Cluster& cluster : clusters) cluster.StoreNormal(MeshVertex::NormalKind::Exact);
        if (!common.kept) return;

        // Vertices without any normal follow the first that has one.
        const bool hasNormal = common.weight != 0.0;
        // The weight is also 0 if there are normals but all their triangles lack area. Without
        // clusters to follow, the first of the common ones is kept.
        MeshVertex* const kept = !hasNormal && !clusters.empty() ? clusters.front().kept : common.kept;
        for (const MeshVertex* const v : inCommon) Replace(v, kept);
        // The kept vertex may itself have had no normal while a later one did. Its kind below 0 is
        // then raised to 1, to go with the normal that it now gets.
        if (hasNormal) common.StoreNormal(unsigned(std::max(common.kept->GetCompressedNormalType(), 1)));
    }

    GPolyhedron& m_Mesh;
    double m_MinimumCosine;
    Partition::PointCells m_Cells;
    std::vector<MeshVertex*> m_Replaced;  // of each vertex: by which one; null: it stays
};

ExitCode Run(const RemoveDuplicatedVertex::Input& iParam, RemoveDuplicatedVertex::InOut& ioParam) {
    GPolyhedron& mesh = ioParam.Mesh.Convert();
    if (mesh.Triangles.empty()) return ExitCode::EmptyMesh;
    const double minimumCosine = std::cos(iParam.LimitAngle);
    // An angle of pi has the cosine -1 and is refused. Written with a negation, the test refuses
    // NaN as well, for which any comparison is false.
    if (!(minimumCosine > -1.0)) return ExitCode::BadLimitAngle;

    Welder(mesh, minimumCosine).Weld();
    // Replaced vertices are still in the table here, though triangles no longer point to them, and
    // the fans are from before the weld. This brings both up to date.
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    DebugTool::Dump().Mesh("Mesh_afterRemoveDuplicatedVertex", ioParam.Mesh);
    return ExitCode::Success;
}

}  // namespace

ExitCode RemoveDuplicatedVertex::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.LimitAngle);
    return RunAlgorithm(ExitCode::WeldFailed, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Fusion
