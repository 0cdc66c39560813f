// One point of a surface (AA). A thick ray along the nominal normal finds the sheet among the points; those in a sphere
// around the hit are meshed; and a thin ray finds the point on that mesh. Of a sheet that was scanned on both sides
// only the skin that the normal leaves is meshed.
#include <optional>
#include <utility>

#include "kyl/algo/feature/qzmm/DataAround_internal.h"
#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/algo/feature/qzmm/Skins_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/measured/MF_SurfacePoint.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"

namespace kyl::Data::Feature {

using namespace QZMM;
using Algo::Projection::ProjectPointOnMesh;
using Steps = ProcessingSpecificities;

namespace {

constexpr double ApertureShare = 0.25;        // of the sphere's radius
constexpr int RayAttempts = 4;                // in the log; all are alike, so the search itself runs once
constexpr int SphereGrowthLimit = 10;         // times its radius: the vertices of an accurate mesh may lie far apart
constexpr double NormalFilterDegrees = 90.0;  // leaves out what faces the other way

// The nominal normal, laid into the nominal plane if there is one.
GVector3 SearchDirection(const InputParameter& params, const FSurfacePoint& nominal) {
    if (params.IsParameterMissing(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL)) return nominal.Normal;
    LogStep(params, "nominal plane is specified: projection nominal normal on it");
    const GVector3 across = params.GetVectorValue(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL).Normalized();
    // Takes out the part along the plane's normal: (0.6, 0, 0.8) with across = (0, 0, 1) leaves
    // (0.6, 0, 0), which is normalized to (1, 0, 0). A nominal normal parallel to across leaves
    // nothing; such a direction finds no points in ProjectOnCloudAlongNormal, and FindSheet
    // throws.
    const GVector3 inPlane = nominal.Normal - across * Dot(nominal.Normal, across);
    DumpPoint(params, "ComputeNormalOnPlane_projectedPoint", nominal.Center + inPlane, across);
    DumpPoint(params, "ComputeNormalOnPlane_newNormalDir", nominal.Center, inPlane.Normalized());
    return inPlane.Normalized();
}

// The foot on a ray of the first point within the aperture. For one ray, a pass over the points is cheaper than the
// octree that a search would need.
std::optional<GPointDouble> ProjectOnCloudAlongNormal(const PointCloud& cloud, const GPointDouble& origin,
                                                      const GVector3& direction, double aperture) {
    if (!direction.IsValid()) return {};
    std::optional<double> first;
    for (const GPointDouble& p : cloud) {
        // direction has to be of unit length, as ahead is used as a distance.
        const double ahead = Dot(p - origin, direction);
        // The ray is a cylinder that starts at the origin. Going along z with an aperture of 0.5,
        // (0.6, 0, 1) lies outside, (0.3, 0, 2) and (0, 0, 3) inside; the nearer one wins, and the
        // result is (0, 0, 2), on the ray and not at the point.
        const bool isHit = ahead >= 0.0 && (p - origin - direction * ahead).SquareLength() <= aperture * aperture;
        if (isHit && (!first || ahead < *first)) first = ahead;
    }
    if (!first) return {};
    return origin + direction * *first;
}

// The nearest on the normal. What faces the sheet, such as the other side of a hole, lies farther off. But between the
// two skins of a scanned sheet, the one ahead is meant.
GPointDouble FindSheet(const InputParameter& params, const PointCloud& cloud, const GPointDouble& origin,
                       const GVector3& direction) {
    const double reach = params.GetDoubleValue(QZ_CLOUD_EXTRACTION_STRATEGY__SPHERE_SIZE);
    const double aperture = ApertureShare * reach;
    // Example with a reach of 2, a hit 1.5 ahead and one 0.4 behind: on noisy data 1.5 is within
    // max(0.4, 2), and the one ahead is taken; on accurate data 1.5 exceeds max(0.4, 0), so the
    // one behind is.
    const double skinAhead = params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA) ? reach : 0.0;
    const auto ahead = ProjectOnCloudAlongNormal(cloud, origin, direction, aperture);
    const auto behind = ProjectOnCloudAlongNormal(cloud, origin, -direction, aperture);
    const auto distance = [&](const GPointDouble& hit) { return (hit - origin).Length(); };
    // The first pass returns if there is a hit on either side, so later passes are reached just
    // when there is none; they repeat the log lines and lead to the exception.
    for (int attempt = 0; attempt < RayAttempts; ++attempt) {
        LogStep(params, "project nominal point on the cloud along its associated normal, aperture: {:.3f}", aperture);
        LogStep(params, "its associated normal");
        if (ahead && (!behind || distance(*ahead) <= std::max(distance(*behind), skinAhead))) return *ahead;
        if (!ahead) LogStep(params, "no point projected!");
        LogStep(params, "try to project using the opposite normal");
        if (behind) return *behind;
    }
    throw E_QZMM_Exception(QZ_EXIT_CODE__NO_POINTS_TO_PROCESS,
                           "no point found around the nominal center along its (unsigned) associated normal");
}

// Of an accurate mesh, however large, the spheres hold enough samples. False for a member that has no points to give.
bool GatherPoints(const InputParameter& params, const GGroup& data, PointCloud& points) {
    const bool isAccurate = !params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA);
    const double widest = params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE);
    for (GComp* const member : data.Members) {
        // Null for noisy data too, so that their meshes go through insertPointInCloud like the
        // other members.
        const auto* const mesh = isAccurate ? dynamic_cast<GPolyhedron*>(member) : nullptr;
        if (mesh) {
            GPointDouble low, high;
            mesh->GetBoundingBox(low, high);
            // The sampling distance is a hundredth of the box diagonal, but at most widest: a
            // diagonal of 50 mm gives 0.5, and with widest at 0.2 it is 0.2.
            AddSamples(*mesh, std::min((high - low).Length() / 100.0, widest), points.Convert());
        } else {
            // The group borrows the member; were it to own it, the end of the scope would delete
            // the input data.
            GGroup alone(GGroup::Deletes::None);
            alone.Members.Add(member);
            // A failure ends the loop, with what was gathered so far still in points;
            // ExtractCloud_AA turns it into an exception.
            if (alone.insertPointInCloud(points, 0) != 0) return false;
        }
    }
    return true;
}

PointCloud PointsInSphere(const InputParameter& params, const PointCloud& cloud, const GPointDouble& center,
                          double radius) {
    const FSphere sphere(center, radius);
    DumpOf(params).Feature(General::KylStringUtils::FormatBraces("SphereOfSelection__radius_{:.3f}", radius), sphere);
    PointCloud inside;
    SplitByShape(cloud.Convert(), sphere, {.Inside = &inside.Convert()});
    return inside;
}

Mesh MeshOf(const InputParameter& params, OutputInformation& output, const PointCloud& points,
            const GVector3& direction) {
    const Mesh mesh = params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA)
                          ? Steps::Compute2DMesh(params, output, points, direction, false, true)
                          : Steps::Compute3DMesh(points);
    if (mesh.IsEmpty()) throw E_QZMM_Exception(QZ_EXIT_CODE__MESH_CREATION, "error while meshing selected point cloud");
    LogStep(params, "number of triangles in the mesh: {}", mesh.GetTriangleCount());
    LogStep(params, "number of vertices in the mesh: {}", mesh.GetVertexCount());
    DumpOf(params).Mesh("SubMeshUsedByTheProcessing", mesh);
    return mesh;
}

std::optional<GPointDouble> ProjectOnMesh(const InputParameter& params, const Mesh& mesh, const GPointDouble& origin,
                                          const GVector3& direction) {
    const auto along = [&](const GVector3& way) -> std::optional<GPointDouble> {
        // With the point as origin the ray goes one way, which is why both directions are tried
        // below.
        const auto [hit, code] = ProjectPointOnMesh::Compute({.Mesh = mesh,
                                                              .PointToProject = origin,
                                                              .ProjDirection = way,
                                                              .ConsiderThePointToProjectAsTheOriginOfProjDir = true});
        if (code != ProjectPointOnMesh::ExitCode::Success) return {};
        return hit.ProjectedPoint;
    };
    LogStep(params, "project nominal point on the mesh (along its associated normal)");
    // A hit ahead is taken without comparing distances, unlike in FindSheet.
    if (const auto hit = along(direction)) return hit;
    LogStep(params, "no projection found, try in the other direction");
    return along(-direction);
}

// The points, and the result if there is one, with their signed distances from the mesh as values.
PointCloud ComputeCloudToMeshDeviation(const PointCloud& points, const std::optional<GPointDouble>& result,
                                       Mesh& mesh) {
    namespace Component = Cloud::Component;
    // The values go to a new cloud, so that the feature's own points stay without them.
    PointCloud valued;
    for (const GPointDouble& p : points) valued.AddPoint(p);
    if (result) valued.AddPoint(*result);
    GCloud& cloud = valued.Convert();
    SetValueType(cloud, GCloud::FloatValue, {.Max = 1.0f});

    // The loop below projects once per point; the tree is built first and waited for, so that
    // those searches can use it.
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (auto&& [p, value] : Cloud::CloudRange(cloud, Component::Coordinate(),
                                               Component::WriteExtraData<ExtraData::CloudInspectionExtraData>())) {
        const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = p});
        const Triangle* const triangle = foot.ProjectionTriangle;
        // Positive on the side that the triangle's normal points to: 0.2 mm above gives 0.2, as
        // much below gives -0.2. A point without a triangle gets 0, which reads the same as a
        // point on the mesh.
        value.SetValueFloat(triangle ? float(Dot(p - foot.ProjectedPoint, triangle->GetNormal(1))) : 0.0f);
    }
    cloud.UpdateGradientRange();
    return valued;
}

// Two searches start from the nominal center: the thick one on the cloud just places the sphere,
// the thin one on the mesh gives the result. ExtractCloud_AA has to run between them, since it
// fills MeasuredCloud, which the mesh is made of.
void ComputeProcessingAA(MF_SurfacePoint& feature, const InputParameter& params, OutputInformation& output) {
    const FSurfacePoint* const nominal = feature.getNominal();
    if (!nominal)
        throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER,
                               "nominal feature is not a compatible type");
    const GVector3 direction = SearchDirection(params, *nominal);

    const double reach = params.GetDoubleValue(QZ_CLOUD_EXTRACTION_STRATEGY__SPHERE_SIZE);
    const DataAround near(feature.MeasuredOnTable.get(), nominal->Center, direction, reach);
    const PointCloud cloud = Steps::GetInputDataAsCloud(params, output, &near.Group());
    {
        // The folder applies while this object lives; the braces end it before the later dumps.
        const auto folder = params.GetLogger().SetTemporaryFolderToDump(
            params.GetStringValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY) / "ProcessedInputData");
        DumpOf(params).Cloud("CloudUsedByTheProcessing", cloud);
    }
    const GPointDouble onSheet = FindSheet(params, cloud, nominal->Center, direction);
    LogStep(params, "projected point found!");
    DumpPoint(params, "ClosestProjectedPoint", onSheet, direction);

    LogStep(params, "extract a sub-point cloud around this projected point (sphere)");
    feature.ExtractCloud_AA(params, output, onSheet);
    LogStep(params, "check point cloud");
    Steps::CheckDensityWithKdTree(params, output, feature.MeasuredCloud, true);

    Mesh mesh = MeshOf(params, output, feature.MeasuredCloud, direction);
    const std::optional<GPointDouble> result = ProjectOnMesh(params, mesh, nominal->Center, direction);
    // Filled in when the caller asked for them, and before the throw below, so that cloud and mesh
    // are there to look at when the projection failed. The line then has both ends at the nominal
    // center.
    if (output.SurfaceOutputs) {
        output.SurfaceOutputs = {ComputeCloudToMeshDeviation(feature.MeasuredCloud, result, mesh), mesh,
                                 Multiline{nominal->Center, result.value_or(nominal->Center)}};
    }
    if (!result)
        throw E_QZMM_Exception(QZ_EXIT_CODE__IMPOSSIBLE_TO_PROJECT,
                               "impossible to project nominal point on the computed mesh");

    LogStep(params, "save result");
    // The normal is the nominal one, neither measured nor laid into the nominal plane.
    feature.ActualFeature = std::make_unique<FSurfacePoint>(*result, nominal->Normal, 0.0);
}

}  // namespace

int MF_SurfacePoint::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    if (params.GetProcessingName() != QZ_PROCESSING_AA) ThrowUnsupported(params.GetProcessingName());
    ComputeProcessingAA(*this, params, output);
    return 0;
}

// Fills MeasuredCloud: gathers the data around the normal, takes a sphere of them or all, and then
// leaves out what faces the other way or belongs to the far skin. The steps work on MeasuredCloud
// in turn, so their order matters.
void MF_SurfacePoint::ExtractCloud_AA(const InputParameter& params, OutputInformation& output,
                                      const GPointDouble& center) {
    const double radius = params.GetDoubleValue(QZ_CLOUD_EXTRACTION_STRATEGY__SPHERE_SIZE);
    const bool isComplete = params.GetBooleanValue(QZ_CLOUD_EXTRACTION_STRATEGY__USE_COMPLETE_CLOUD);
    const GVector3 axis = isComplete ? GVector3() : GetNormalDir(MF_NOMINAL);  // null: everything is near it
    // Gathered once, wide enough for the spheres of the enlargement below: with a radius of 2 mm,
    // up to 20 mm.
    const DataAround near(MeasuredOnTable.get(), center, axis, SphereGrowthLimit * radius);
    PointCloud all;
    if (!MeasuredOnTable || !GatherPoints(params, near.Group(), all))
        throw E_QZMM_Exception(QZ_EXIT_CODE__POINT_CLOUD_EXTRACTION, "error during global point cloud creation");

    const int fewest = params.GetIntValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE);
    // Reads MeasuredCloud anew at each call, so the loop below sees what take has stored. cmp_less
    // compares signed with unsigned numbers by value; with a plain < a negative number could turn
    // into a huge one.
    const auto isTooSmall = [&] { return std::cmp_less(MeasuredCloud.GetPointCount(), fewest); };
    const auto take = [&](const PointCloud& points) {
        MeasuredCloud = points;
        LogStep(params, "number of points in the sub point cloud: {}", points.GetPointCount());
    };
    if (isComplete) {
        take(all);
    } else {
        LogDetail(params, "extract sub point cloud in a sphere of radius: {}", radius);
        take(PointsInSphere(params, all, center, radius));
    }
    if (isTooSmall() && !params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA)) {
        LogStep(params,
                "no points have been found, enlarge the selection iteratively to find some, with max radius equals "
                "{:.3f} (accurate mode)",
                SphereGrowthLimit * radius);
        // With a radius of 2 mm the spheres have 4, 6, 8 mm and so on. Each is cut from all and
        // replaces the last, and the first with enough points ends the loop.
        for (int times = 2; times < SphereGrowthLimit && isTooSmall(); ++times) {
            LogDetail(params, "extract sub point cloud in a sphere of radius: {:.3f}", times * radius);
            take(PointsInSphere(params, all, center, times * radius));
        }
    }

    Steps::CheckDensityWithKdTree(params, output, MeasuredCloud, true);
    // Empty is told apart from too few: it throws here, while a small cloud is left to
    // ManageException, and the code goes on if that returns.
    if (MeasuredCloud.IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__NO_POINTS_TO_PROCESS,
                               "restriction sphere does not contain any points from the cloud");
    if (isTooSmall()) {
        Steps::ManageException(params, output, QZ_EXIT_CODE__NOT_ENOUGH_POINTS_TO_PROCESS,
                               "restriction sphere does not contain enough points from the cloud");
    }

    if (FilterByNormal && getNominal() && MeasuredCloud.IsScanningDirectionDefinedOnAllPoints()) {
        // The filter compares normals, so a cloud without them gets estimated ones first.
        if (!HasNormals(MeasuredCloud)) EstimateNormals(MeasuredCloud.Convert());
        FilterCloudByNominalNormal(params, MeasuredCloud, *getNominal(), NormalFilterDegrees,
                                   std::to_string(MeasuredCloud.GetPointCount()), "SubPointCloudUsed_after_filtering");
    }
    // The plane needs the axis, which is null for the complete cloud; that is why this step is
    // left out there. The skins are split on what the normal filter has left.
    if (getNominal() && !isComplete && params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA))
        MeasuredCloud = FindSkins(MeasuredCloud, FPlane(center, axis)).front().Points;
    DumpOf(params).Cloud("SubPointCloudUsedByTheProcessing", MeasuredCloud);
}

}  // namespace kyl::Data::Feature
