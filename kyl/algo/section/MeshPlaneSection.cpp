// Plane sections are the iso-lines of the height along the normal. For a single plane the mesh's octree, if there is
// one, names the triangles near it, and the height is taken at their corners only.
#include "kyl/algo/section/MeshPlaneSection.h"

#include "kyl/algo/section/ClosedPieces_internal.h"
#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/GradientLinesAtValue.h"
#include "kyl/algo/section/MeshSection_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelectProcTri.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Section {

namespace {

using LineTable = GMultiLine::MultiLineTable;
using Input = MeshPlaneSection::Input;
using ExitCode = MeshPlaneSection::ExitCode;

// Those within the accuracy of the plane, by TableIndex. None when that is the whole octree.
std::vector<const Triangle*> TrianglesNearPlane(const Mesh& mesh, const GPointDouble& point, const GVector3& normal,
                                                double accuracy) {
    using namespace Partition::Selection;
    const GVector3 down = -normal;
    const GPointDouble floor = point + accuracy * down, ceiling = point + accuracy * normal;
    SelPrcTriPlane slab(mesh.Convert(), {&floor, &ceiling}, {&normal, &down}, SelectProcTri::WithInside);
    SelectedList found;
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(mesh), slab, {.Selected = &found});

    std::vector<std::uint32_t> indices;
    indices.reserve(found.size());
    for (const SelectedComp& comp : found) indices.push_back(static_cast<const Triangle*>(comp.m_Comp)->TableIndex);
    std::ranges::sort(indices);
    std::vector<const Triangle*> triangles(indices.size());
    std::ranges::transform(indices, triangles.begin(), [&](std::uint32_t i) { return &mesh.GetTriangle(i); });
    return triangles;
}

std::unique_ptr<LineTable> CutThroughOctree(const Input& iParam, const GradientPlan& field) {
    const double accuracy = AccuracyOfSection(iParam.Mesh, {});
    std::vector<const Triangle*> triangles =
        TrianglesNearPlane(iParam.Mesh, iParam.PointOnTheFirstPlane, *field.GetDirection(), accuracy);
    const double level = field.ReferenceValue(MeshVertex(iParam.PointOnTheFirstPlane));

    // Not cleared: so only the pages that are written cost anything.
    const auto values = std::make_unique_for_overwrite<double[]>(iParam.Mesh.GetVertexCount());
    bool leavesPlane = false;
    for (const Triangle* t : triangles) {
        for (const MeshVertex* v : t->Vertex) {
            values[v->TableIndex] = field.Value(*v, nullptr);
            leavesPlane = leavesPlane || std::abs(values[v->TableIndex] - level) >= accuracy;
        }
    }
    if (!leavesPlane) return nullptr;

    const int minimum = AsMinimum(iParam.MinPointsInExtractedLine);
    std::vector<GMultiLine*> lines;
    auto table = std::make_unique<LineTable>();
    GradientLinesAtValue(field, values.get(), level, minimum, minimum, iParam.Mode, 0.0, triangles, lines, accuracy,
                         0.0, ClosedPieces(CoreOf(iParam.Mesh)));
    for (GMultiLine* line : lines) table->Add(line);
    return table;
}

std::unique_ptr<LineTable> CutWholeMesh(const Input& iParam, const GradientPlan& field) {
    const int minimum = AsMinimum(iParam.MinPointsInExtractedLine);
    return TraceIsoLines(iParam.Mesh.Convert(), field, MeshVertex(iParam.PointOnTheFirstPlane),
                         {.Count = int(iParam.NumberOfParallelPlanes),
                          .Step = iParam.DistanceBetweenPlanes,
                          .MinClosed = minimum,
                          .MinOpen = minimum,
                          .Mode = iParam.Mode,
                          .Offset = iParam.OffsetDistance,
                          .Accuracy = AccuracyOfSection(iParam.Mesh, iParam.AbsoluteAccuracy),
                          .Progress = iParam.Thermo});
}

Result<MeshPlaneSection::Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Mesh("MeshPlaneSection_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Normal.IsValid()) return {{}, ExitCode::InvalidNormal};
    if (iParam.NumberOfParallelPlanes == 0) return {{}, ExitCode::InvalidNumberOfPlanes};
    if (!(iParam.DistanceBetweenPlanes >= 0.0)) return {{}, ExitCode::InvalidDistance};
    if (!(iParam.AbsoluteAccuracy > 0.0)) return {{}, ExitCode::InvalidAccuracy};

    const GVector3 normal = iParam.Normal.Normalized();
    const GradientPlan field(normal);
    const bool usesOctree =
        iParam.NumberOfParallelPlanes == 1 && iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const std::unique_ptr<LineTable> lines = usesOctree ? CutThroughOctree(iParam, field) : CutWholeMesh(iParam, field);
    if (!lines) return {{}, ExitCode::NoSection};

    for (GMultiLine* line : *lines) line->SetNormal(normal);
    return {{Data::Line::ToMultilineVector(*lines)}, ExitCode::Success};
}

}  // namespace

bool GradientPlan::IsWellOriented(const GPointDouble& from, const GPointDouble& to, const Triangle* triangle) const {
    return Dot(m_Normal, Cross(to - from, triangle->GetNormal(0))) > 0.0;
}

Result<MeshPlaneSection::Output, ExitCode> MeshPlaneSection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Normal, iParam.PointOnTheFirstPlane, iParam.NumberOfParallelPlanes,
              iParam.DistanceBetweenPlanes, iParam.MinPointsInExtractedLine, iParam.Mode, iParam.AbsoluteAccuracy,
              iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Section
