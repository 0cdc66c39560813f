// The points near the lines are taken out, so that the lines' segments have empty spheres and are Delaunay edges. The
// others are tetrahedrized as for Mesh3D, and ConstraintLinesExtractor finds the surface.
//
// That surface starts at all lines apart, and its parts only join if they face alike. Where the points have no normals
// to tell the side, a plain mesh of the cloud does.
#include "kyl/algo/reconstruction/constraint/MeshWithConstraintLines.h"

#include <array>
#include <numeric>
#include <set>

#include "kyl/algo/approximation/NormalsNearLines_internal.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor.h"
#include "kyl/algo/reconstruction/hole/FillHoleVolumic.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/selection/CombineSelection.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcMulti.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using Input = MeshWithConstraintLines::Input;
using Output = MeshWithConstraintLines::Output;
using ExitCode = MeshWithConstraintLines::ExitCode;

namespace {

constexpr unsigned UsualVertexCount = 100000;  // of the grid by which the distance between points is estimated
constexpr double UsualTriangleSize = 3.0;      // in distances between points
constexpr double Clearance = 0.5;              // the same: points that lie nearer to a line aren't meshed
constexpr std::uint32_t BoxCorners = 8;        // the vertices that every tetrahedrization has

double EstimateDistance(PointCloud& cloud) {
    unsigned count = UsualVertexCount;
    double side = 0.0;
    cloud.Convert().GetGridSize(count, side);
    return side;
}

// Visits the points within a distance of the lines, once for each such line. One octree serves all lines, where a
// selection of the cloud would copy it for each. False without an octree.
template <class Visit>
bool ForEachPointAtLines(const PointCloud& cloud, const std::vector<Multiline>& lines, double distance,
                         Thermometer* progress, const Visit& visit) {
    using namespace Partition::Selection;
    if (!cloud.Convert().GetOctree(true)) return false;
    General::ThermProgress steps(progress, double(lines.size()));
    for (const Multiline& line : lines) {
        steps.Progress(1.0, ProgressMode::Increment);
        const SelPrcMulti tube(line.Convert(), distance);
        SelectVoxels cells([&](VoxOcExplo3D* cell) {
            return tube.VoxSelected(cell) == SelProc_VoxAllOut ? SelProc_VoxAllOut : SelProc_VoxExplore;
        });
        SelectElements points([&](const PointInfo& point, SelectedComp* current) {
            if (tube.CompSelected(const_cast<GPointSimple*>(point.Point), point.Subset, current) == SelProc_CompIn)
                visit(point);
            return SelProc_CompIgnore;
        });
        CombineSelection both(cells, points);
        Select(Partition::Octree3D::ConstructVoxOcExplo3D(cloud), both);
    }
    return true;
}

Mesh3D::Input MeshingOf(const PointCloud& cloud, double distance) {
    return {.CloudOfPoints = cloud,
            .MiniAverageDist = distance,
            .UseOldVersionOfSurfaceExtraction = true,
            .MinimumTriangleNumber = 6,
            .ForceRecalculationOfCloudNormals = true,
            .SmoothingDistanceFactor = 1.5,
            .UnitLeafCount = true};  // else a thin cloud keeps one point in twenty, too far apart for the triangles
}

// The points within a distance of the lines, with the normals of a plain mesh. Without any, the cloud itself.
PointCloud WithNormalsAtLines(PointCloud& cloud, const std::vector<Multiline>& lines, double distance,
                              Thermometer* progress) {
    namespace Component = Data::Cloud::Component;
    using Projection::ProjectPointOnMesh;
    StopGauge onlyForStop(progress);
    Mesh plain =
        Mesh3D::Compute({.CloudOfPoints = cloud, .MiniAverageDist = distance, .ProgressBar = &onlyForStop}).Output.Mesh;
    ThrowIfStopped(progress);
    if (plain.IsEmpty()) return cloud;
    Data::Surface::Details::OptimStructWithProgress(plain.Convert(), &onlyForStop);
    PointCloud near;
    ForEachPointAtLines(cloud, lines, distance, nullptr, [&](const PointInfo& point) {
        near.AddPoint(point.Subset->GetMatrix() * GPointDouble(*point.Point));
    });
    if (near.IsEmpty()) return cloud;
    for (auto [p, normal] : Data::Cloud::CloudRange(near, Component::Coordinate(), Component::WriteNormal)) {
        const Triangle* const t =
            ProjectPointOnMesh::Compute({.Mesh = plain, .PointToProject = p}).Output.ProjectionTriangle;
        normal = t ? t->GetNormal(1) : GVector3();
    }
    return near;
}

// By faces of the tetrahedra around them. Patches that miss the mesh in a few corners stay: else long holes would stay
// open as a whole.
void FillHoles(Output& output, double triangleSize) {
    const std::vector<MeshHole> holes = MeshHole_Helpers::ExtractAllHoles(output.Mesh, nullptr);
    const std::uint32_t count = output.Mesh.GetTriangleCount();
    FillHoleVolumic::InOut inOut{output.Mesh};
    FillHoleVolumic::Compute({holes, triangleSize * triangleSize, 0.0, /*CheckBorderMatch=*/false}, inOut);
    if (output.NonInsertedLines.empty()) return;

    // A patch may have brought an edge that was missing.
    const auto keyOf = [](const GPointDouble& a, const GPointDouble& b) {
        return std::array{a.x, a.y, a.z, b.x, b.y, b.z};
    };
    std::set<std::array<double, 6>> edges;
    for (std::uint32_t i = count; i < output.Mesh.GetTriangleCount(); ++i) {
        const Triangle& t = output.Mesh.GetTriangle(i);
        for (int k = 0; k < 3; ++k) edges.insert(keyOf(t.Corner(k), t.Corner((k + 1) % 3)));
    }
    std::erase_if(output.NonInsertedLines, [&](const Multiline& line) {
        return edges.contains(keyOf(line[0], line[1])) || edges.contains(keyOf(line[1], line[0]));
    });
}

Result<Output, ExitCode> Run(const Input& iParam) {
    PointCloud cloud = iParam.Cloud.Clone();
    cloud.Convert().NormalTableReset();  // searches are to find all points
    const std::vector<Multiline>& given = iParam.MultilinesToInsert;
    DebugTool::Dump().Cloud("MeshWithConstraintLines_Cloud", cloud);
    DebugTool::Dump().ListOfMultilines("MeshWithConstraintLines_Multilines", given);
    if (cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (given.empty() || std::ranges::any_of(given, &Multiline::IsEmpty)) return {{}, ExitCode::EmptyMultilines};
    const double distance = iParam.AveragePointDistance > 0.0 ? iParam.AveragePointDistance : EstimateDistance(cloud);
    const double triangleSize = iParam.TriangleSize > 0.0 ? iParam.TriangleSize : UsualTriangleSize * distance;
    if (!(distance > 0.0)) return {{}, ExitCode::EmptyTetrahedrization};

    ProgressStages progress(iParam.ProgressBar, {0.1, 0.2, 0.5, 0.2});
    PointCloud filtered = cloud.Clone();
    filtered.Convert().OptimStructDisable();
    const auto remove = [&](const PointInfo& point) {
        filtered.Convert().SetBit({point.Subset->GetIndexInCloud(), point.Index}, false);
    };
    if (!ForEachPointAtLines(cloud, given, Clearance * distance, progress.Next(), remove) || filtered.IsEmpty())
        return {{}, ExitCode::SelectionFailed};
    DebugTool::Dump().Cloud("filteredCloud", filtered);

    Mesh3D_internal work(MeshingOf(filtered, distance), progress.Next());
    if (work.Input.CloudOfPoints.IsEmpty()) return {{}, ExitCode::EmptyTetrahedrization};
    work.CreateGPolyVolume();
    if (work.Volume->Vertices.size() <= BoxCorners) return {{}, ExitCode::EmptyTetrahedrization};

    if (!Approximation::HasNormalsOnAllPoints(cloud))
        cloud = WithNormalsAtLines(cloud, given, distance, iParam.ProgressBar);
    cloud.Translate(work.Translation);
    std::vector<Multiline> lines;
    for (const Multiline& line : given) lines.emplace_back(line.Clone()).Translate(work.Translation);

    Data::Surface::ConstraintLinesExtractor extractor(work.Volume.get());
    extractor.LineConstrainedMeshing(lines, {}, cloud, distance, triangleSize, progress.Next());
    Mesh strips = extractor.GetSurface();
    strips.Translate(-work.Translation);
    DebugTool::Dump().Mesh("FacesAroundLines", strips);
    extractor.ExtractGlobalSurface(triangleSize, progress.Next());

    Output output{extractor.GetSurface(), std::vector<std::uint32_t>(strips.GetTriangleCount()),
                  extractor.GetNonInsertedLines()};
    if (output.Mesh.IsEmpty()) return {{}, ExitCode::EmptySurface};
    std::iota(output.TrianglesAroundLines.begin(), output.TrianglesAroundLines.end(), 0u);
    if (iParam.FillHole) FillHoles(output, triangleSize);
    output.Mesh.Translate(-work.Translation);
    for (Multiline& line : output.NonInsertedLines) line.Translate(-work.Translation);
    DebugTool::Dump().Mesh("FinalMesh", output.Mesh);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> MeshWithConstraintLines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.MultilinesToInsert, iParam.AveragePointDistance, iParam.TriangleSize,
              iParam.FillHole, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Reconstruction
