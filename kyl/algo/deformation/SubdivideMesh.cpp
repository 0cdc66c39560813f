#include "kyl/algo/deformation/SubdivideMesh.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/polish/TriangleSplit.h"
#include "kyl/data/surface/ElementPointerResetGuard.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Data::Surface::ElementPointerResetGuard;
using Polish::TriangleSplit;
using ExitCode = SubdivideMesh::ExitCode;

namespace {

constexpr double VisitsPerTriangle = 5.0;  // a guess, for the progress

void ClearMarks(GPolyhedron& mesh) {
    for (Triangle* const t : mesh.Triangles) t->Flags &= ~Triangle::EdgeFlags;
}

// Marks the sharp edges, and all those of triangles that aren't selected.
void MarkCreases(GPolyhedron& mesh, double cosineLimit) {
    ClearMarks(mesh);
    for (Triangle* const t : mesh.Triangles) {
        for (int k = 0; k < 3; ++k) {
            Triangle* const n = t->Neighbor[k];
            if (t->IsSelected() &&
                (!n || n->TableIndex <= t->TableIndex || Dot(t->GetNormal(1), n->GetNormal(1)) >= cosineLimit))
                continue;
            t->SetAttribEdge(k, 1);
            if (n) n->SetAttribEdge(Data::Surface::EdgeBack(*t, k), 1);
        }
    }
}

// The mesh while it is edited: without its octree, and with a list of the triangles that come in.
class Edit {
public:
    Edit(GPolyhedron& mesh, bool clearsMarks)
        : m_Mesh(mesh),
          m_ClearsMarks(clearsMarks),
          m_HadOctree(mesh.GetOptimStructState() != GPolyhedron::OptimStructState::None),
          m_FormerList(std::exchange(mesh.Inserted, &m_Inserted)) {
        mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
    }
    ~Edit() {
        m_Mesh.Inserted = m_FormerList;
        if (m_ClearsMarks) ClearMarks(m_Mesh);
        if (m_HadOctree) m_Mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    }

    // Splits the longest edge that can be. Gives the lowest index at which that leaves work for the next pass.
    std::uint32_t Split(TriangleSplit& splitter, Triangle& t) {
        TriangleSplit::SquareLengths lengths;
        const bool isWaiting = splitter.GetEdgesSquareLengths(t, lengths);
        for (short edge; (edge = splitter.GetEdgeToInvestigate(lengths)) >= 0; lengths[edge] = 0.0) {
            if (!splitter.SplitTriangleEdge(&t, edge)) continue;
            std::uint32_t lowest = Data::Primitive::NoTableIndex;
            for (const Triangle* const made : m_Inserted) lowest = std::min(lowest, made->TableIndex);
            m_Inserted.clear();
            return lowest;
        }
        return isWaiting ? t.TableIndex : Data::Primitive::NoTableIndex;
    }

private:
    GPolyhedron& m_Mesh;
    bool m_ClearsMarks, m_HadOctree;
    std::vector<Triangle*> m_Inserted;
    std::vector<Triangle*>* m_FormerList;
};

ExitCode Run(const SubdivideMesh::Input& iParam, Mesh& handle) {
    DebugTool::Dump().Mesh("SubdivideMesh_Mesh", handle);
    GPolyhedron& mesh = handle.Convert();
    ElementPointerResetGuard passNumbers(&mesh, ElementPointerResetGuard::Vertices);
    ElementPointerResetGuard(&mesh, ElementPointerResetGuard::Vertices).Reset(true);
    if (!(iParam.SizeMax > 0.0)) return ExitCode::InvalidSizeMax;
    if (handle.IsEmpty()) return ExitCode::EmptyMesh;
    const std::uint32_t selected = mesh.CountSelectedTriangles();
    if (selected == 0) return ExitCode::NoSelectedTriangle;

    const double cosineLimit = std::clamp(std::cos(iParam.LimitAngle.Value), -1.0, 1.0 - Math::Utility::EPSIL_DBLE);
    TriangleSplit splitter(iParam.SizeMax, cosineLimit, iParam.SplitFree);
    Edit edit(mesh, cosineLimit != -1.0);
    General::ThermProgress progress(iParam.Thermo, VisitsPerTriangle * selected);
    if (iParam.PreserveGeometry) splitter.SetTargetSurface(handle);
    if (cosineLimit != -1.0 || selected != mesh.Triangles.size()) MarkCreases(mesh, cosineLimit);
    splitter.SetupBordersConstraints(handle, iParam.BorderTable);

    for (std::uint32_t restart = 0; restart < mesh.Triangles.size();) {
        const std::uint32_t end = mesh.Triangles.size();
        splitter.NextIteration();
        for (std::uint32_t i = std::exchange(restart, end); i < end; ++i) {
            if (!mesh.Triangles[i]->IsSelected()) continue;
            progress.Progress(1, ProgressMode::Increment);
            restart = std::min(restart, edit.Split(splitter, *mesh.Triangles[i]));
        }
        DebugTool::Dump().Mesh("Intermediate_Result", handle);
    }
    return ExitCode::Success;
}

}  // namespace

ExitCode SubdivideMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(*ioParam.Mesh, iParam.SizeMax, iParam.SplitFree, iParam.LimitAngle, iParam.Thermo, iParam.BorderTable,
              iParam.PreserveGeometry);
    return RunAlgorithm(ExitCode::Error, Run, iParam, *ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
