// The slopes are read off the compressed normals of the vertices, and are as fine as those: some hundredths of a
// degree.
#include "kyl/algo/analysis/MeshSlope.h"

#include "kyl/algo/analysis/LocalPlane_internal.h"
#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Analysis {

using Inspection_internal::NoValue;
using ExitCode = MeshSlope::ExitCode;

namespace {

// By table index. Updating the normals gives the other vertices an arbitrary one, whose slope would mean nothing.
std::vector<bool> VerticesWithArea(const Mesh& mesh) {
    std::vector<bool> hasArea(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles()) {
        if (!t->GetNormal(1).IsValid()) continue;
        for (const MeshVertex* const v : t->Vertex) hasArea[v->TableIndex] = true;
    }
    return hasArea;
}

ExitCode Run(const MeshSlope::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("MeshSlope", mesh);
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;

    mesh.UpdateNormals();
    const std::vector<bool> hasArea = VerticesWithArea(mesh);
    std::vector<float> slopes(mesh.GetVertexCount());
    const auto measure = [&](const MeshVertex* v) {
        const GVector3 normal = v->GetCompressedNormal();
        slopes[v->TableIndex] = hasArea[v->TableIndex] && normal.IsValid() ? Details::SlopeOf(normal) : NoValue;
    };
    namespace TBBHelper = Multithread::TBBHelper;
    TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(CoreOf(mesh).Vertices), measure, iParam.ProgressBar);

    Inspection_internal::ValueRange range;
    for (MeshVertex* const v : mesh.GetVertices()) {
        const float slope = slopes[v->TableIndex];
        v->Colour.SetValueFloat(slope);
        if (slope != NoValue) range.Add(slope);
    }
    if (range.Max < range.Min) return ExitCode::NoValidNormal;
    CoreOf(mesh).SetType(MeshCore::FloatValue);
    CoreOf(mesh).SetGradientRange(range.Min, range.Max);
    return ExitCode::Success;
}

}  // namespace

ExitCode MeshSlope::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.ProgressBar, ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Analysis
