// Checks the mesh and hands it to the solver of ConformalMap.cpp.
#include "kyl/algo/parametrization/LSCM.h"

#include "kyl/algo/parametrization/ConformalMap_internal.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Parametrization {
namespace {

using Data::ExtraData::TriangleUVCoords;
using ExitCode = LSCM::ExitCode;
using Fan = Data::Primitive::TriangleFanCursor::State;

// Works on plain arrays and writes to the mesh only after the solver has succeeded. "pause" goes
// to the solver alone, so what it throws leaves the mesh without new coordinates.
ExitCode Run(const LSCM::InOut& ioParam, const std::function<void()>& pause) {
    Mesh& mesh = ioParam.Mesh;
    if (mesh.IsEmpty()) return ExitCode::Success;
    if (mesh.IsClosed() || mesh.CountPieces(false) > 1) return ExitCode::InvalidMesh;
    DebugTool::Dump().Mesh("LSCM_Mesh", mesh);

    // Filled in the order of the vertex list but looked up by TableIndex, so the two must agree.
    std::vector<GPointDouble> points;
    std::vector<std::uint32_t> border;
    bool hasLoneVertex = false;
    for (const MeshVertex* v : mesh.Convert().Vertices) {
        const Fan fan = Data::Primitive::WalkFan(v->TriUsing, v, [](Triangle&, int) {});
        if (fan == Fan::Broken) return ExitCode::InvalidMesh;
        if (fan == Fan::Border) border.push_back(v->TableIndex);
        hasLoneVertex |= !v->TriUsing;
        points.push_back(v->Position);
    }
    // Tested after the loop, so that a broken fan further down the list still gives InvalidMesh.
    if (hasLoneVertex) return ExitCode::SolverFailed;  // no equation tells where it goes
    std::vector<Details::Corners> triangles;
    for (const Triangle* t : mesh.Convert().Triangles)
        triangles.push_back({t->Vertex[0]->TableIndex, t->Vertex[1]->TableIndex, t->Vertex[2]->TableIndex});

    const auto [uvs, exitCode] = Details::SolveConformalMap(points, triangles, border, pause);
    if (exitCode != ExitCode::Success) return exitCode;

    const int type = General::GetFactoryTypeId<TriangleUVCoords>();
    // Must come before the loop, which dereferences the result of GetExtraData without a test.
    mesh.AddTriangleExtraData(type, nullptr);
    // Triangles that share a vertex get the same place for it: one with TableIndex 7 reads uvs[7]
    // whether it is corner 0 or corner 2.
    for (Triangle* t : mesh.Convert().Triangles)
        for (unsigned short k = 0; k < 3; ++k)
            static_cast<TriangleUVCoords*>(t->ExtraData.GetExtraData(type))
                ->SetCoords(k, uvs[t->Vertex[k]->TableIndex]);
    return ExitCode::Success;
}

}  // namespace

ExitCode Details::ComputeLSCM(const LSCM::InOut& ioParam, const std::function<void()>& pause) {
    KYL_TRACE(ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, ioParam, pause);
}

ExitCode LSCM::Compute(const InOut& ioParam) {
    // The empty function never throws, so this call can't be interrupted through it.
    return Details::ComputeLSCM(ioParam, [] {});
}

}  // namespace kyl::Algo::Parametrization
