// The measure is that of FloorFlatnessInternal.cpp; here its heights become the values of a mesh.
#include "kyl/algo/analysis/MeshFloorFlatness.h"

#include "kyl/algo/analysis/FloorFlatness_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Analysis {

using ExitCode = MeshFloorFlatness::ExitCode;

namespace {

// By table index. A vertex without a triangle is no part of the floor, and gets an invalid point.
std::vector<GPointDouble> PointsOf(const Mesh& mesh) {
    std::vector<GPointDouble> points(mesh.GetVertexCount());
    for (GPointDouble& p : points) p.InitInvalid();
    for (const Triangle* const t : mesh.GetTriangles())
        for (const MeshVertex* const v : t->Vertex) points[v->TableIndex] = v->Position;
    return points;
}

void Store(const Details::Flatness& flatness, MeshCore& mesh) {
    const auto [min, max] = flatness.Range;
    const int type = mesh.GetType() | MeshCore::FloatValue;
    if (type != mesh.GetType()) mesh.SetType(type);  // setting CompressedValue once more would turn the colours grey
    mesh.SetGradientRange(min, max);
    for (MeshVertex* const v : mesh.Vertices) {
        if (type == MeshCore::CompressedValue)
            v->Colour.SetCompressedValue(flatness.Heights[v->TableIndex], min, max);
        else
            v->Colour.SetValueFloat(flatness.Heights[v->TableIndex]);
    }
}

ExitCode Run(const MeshFloorFlatness::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("MeshFloorFlatness", mesh);
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (!mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return ExitCode::NoSearchTree;
    if (!(iParam.RulerLength > 0.0)) return ExitCode::InvalidRulerLength;

    const auto flatness =
        Details::MeasureFlatness(PointsOf(mesh), iParam.RulerLength, Details::Rim::Outside, iParam.ProgressBar);
    if (!flatness) return ExitCode::InvalidRulerLength;
    if (flatness->Range.Max < flatness->Range.Min) return ExitCode::NothingMeasured;
    Store(*flatness, CoreOf(mesh));
    return ExitCode::Success;
}

}  // namespace

ExitCode MeshFloorFlatness::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.RulerLength, iParam.ProgressBar, ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Analysis
