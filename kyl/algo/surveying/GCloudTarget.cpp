// The centre of a survey target: a dark disc on a bright face.
//
// The two part by their intensities. Scans are noisy at the edge between them, and what lies behind the target may be
// dark too: so only the dark points within the outline of the bright ones count. They are meshed, and a circle is
// fitted to the border of the mesh.
#include <algorithm>
#include <optional>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshClosestContour.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBox.h"
#include "kyl/algo/surveying/TargetIntensity.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ProjectMultilineOnPlane.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Cloud {

using namespace Algo;
using Segmentation::CloudSeparateWithBox;

namespace {

bool HasIntensities(const GCloud& cloud, int typeId) {
    if (typeId == -1) return cloud.GetType() == GCloud::FloatValue || cloud.GetType() == GCloud::Intensity;
    return ExtraData::Details::GetCloudExtraDataConversionPolicy<float>(typeId) &&
           cloud.IsExtraDataDefinedOnAllPoints(typeId);
}

GCloud PickWithin(const GCloud& cloud, const GPointDouble& centre, double radius) {
    GCloud picked;
    GCloud::SubsetsMap subsets;
    GCloud::CopyWithSubsetsMap(cloud, picked, subsets);
    for (auto&& [info, point] : CloudRange(cloud, Component::CloudPointInfo(), Component::Coordinate())) {
        if ((point - centre).SquareLength() <= radius * radius) subsets[info.Subset]->SetBit(info.Index, true);
    }
    return picked;
}

// A flat cloud, meshed as seen along the normal of its best plane.
struct FlatMesh {
    GPointDouble Point;
    GVector3 Normal;
    Surface::Mesh Mesh;
};
std::optional<FlatMesh> MeshFlatCloud(const PointCloud& cloud) {
    FlatMesh flat;
    if (cloud.Convert().BestPlane(flat.Point, flat.Normal, nullptr) != 0) return {};
    flat.Mesh = Algo::Reconstruction::MeshSeenAlong(flat.Normal, cloud,
                                                    {.Flags = Surface::GPolyhedron::Mesh2DFlag::WithoutBadAspect});
    return flat;
}

}  // namespace

short GCloud::ExtractCircularTarget(const GPointDouble& approximateCentre, double targetSize, GPointDouble& centre,
                                    int valueType) {
    if (!HasIntensities(*this, valueType)) return 1;
    GCloud target = PickWithin(*this, approximateCentre, 0.75 * targetSize);
    SetValueType(target, Intensity);
    PointCloud bright, dark;
    const float threshold = Surveying::FindThreshold(target, valueType);
    Surveying::SeparateTargetByIntensity(target, bright.Convert(), dark.Convert(), threshold, valueType);
    if (bright.IsEmpty() || dark.IsEmpty()) return 1;

    // The bright face may have a second border, around the disc.
    const std::optional<FlatMesh> face = MeshFlatCloud(bright);
    if (!face) return 1;
    const std::vector<Multiline> borders = Extraction::ExtractMeshAllFreeContour::Compute({face->Mesh}).Output.Contours;
    if (borders.empty()) return 1;
    const auto sizeOf = [](const Multiline& line) { return line.GetBoundingBox().GetDiagonalLength(); };
    const Multiline& outline = *std::max_element(
        borders.begin(), borders.end(), [&](const Multiline& a, const Multiline& b) { return sizeOf(a) < sizeOf(b); });

    const auto [parts, exitCode] = CloudSeparateWithBox::Compute(
        {CloudSeparateWithBox::SeparationRequest::InsideOnly, dark, outline, face->Normal});
    if (exitCode != CloudSeparateWithBox::ExitCode::Success || parts.InsideCloud.IsEmpty()) return 1;
    const std::optional<FlatMesh> disc = MeshFlatCloud(parts.InsideCloud);
    if (!disc) return 1;
    Multiline rim = Extraction::ExtractMeshClosestContour::Compute({disc->Mesh, disc->Point}).Output.Contour;
    if (rim.IsEmpty()) return 1;
    Projection::ProjectMultilineOnPlane::InOut flattened{rim};
    Projection::ProjectMultilineOnPlane::Compute({Feature::FPlane(disc->Point, disc->Normal)}, flattened);

    GCloud onRim;
    onRim += rim;
    centre = (onRim.GetLowerPoint() + onRim.GetUpperPoint()) / 2.0;
    GVector3 normal = face->Normal;
    double radius = 0.0;
    return BestCircleOf(onRim, centre, normal, radius, {.Flags = CircleFit::KeepNormal, .InPlane = true}) == 0 ? 0 : 1;
}

}  // namespace kyl::Data::Cloud
