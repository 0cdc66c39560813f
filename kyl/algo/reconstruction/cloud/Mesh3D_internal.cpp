// From a cloud to tetrahedra. The octree of the cloud has leaves as large as the spacing wanted, and each gives the
// volume a point or two. Without a given spacing, every point goes in.
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "kyl/algo/reconstruction/cloud/iS3_GPolyMesh.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/PointSelection.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/PointInsertion_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/Thread.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Cloud;
using Data::Surface::GPolyCont;
using Data::Surface::GPolyVolum;
using Partition::Octree3D::VoxBaseMulti;

namespace {

// Strays widen the enclosing box, and beside its huge spheres those in a flat cloud are all ties. So points that lie a
// thousand times as far out as the bulk reaches stay out, unless they lie together as another object would. So do
// points that aren't numbers.
Mesh3D::Input WithValidPoints(Mesh3D::Input input) {
    constexpr double farthest = 1000.0;              // times the reach of the bulk
    constexpr std::ptrdiff_t fewestOfAnObject = 10;  // points; fewer are strays
    const PointCloud& given = input.CloudOfPoints;
    const Bulk bulk = FindBulk(given.Convert());
    const auto isNear = [&](const GPointDouble& p) { return bulk.IsNear(p, farthest); };
    const GBBox box = given.ComputeBoundingBox();
    if (given.ComputeCentroid().IsValid() && isNear(box.GetLowerPt()) && isNear(box.GetUpperPt())) return input;

    std::vector<GCloudPointRef> references;
    std::vector<GPointDouble> far;
    const CloudRange points(given, Component::Coordinate());
    for (auto it = points.begin(), end = points.end(); it != end; ++it) {
        if (isNear(*it)) continue;
        references.push_back({it.GetCursor().GetSubsetIndex(), std::uint32_t(it.GetCursor().GetPosition())});
        far.push_back(*it);
    }
    const Bulk other = FindMajority(far);
    const auto isInOther = [&](const GPointDouble& p) { return other.IsNear(p); };
    const bool isObject =
        other.Reach > 0.0 && other.Reach <= bulk.Reach && std::ranges::count_if(far, isInOther) >= fewestOfAnObject;

    PointCloud valid = given.Clone();
    for (std::size_t i = 0; i < far.size(); ++i)
        if (!(isObject && isInOther(far[i]))) valid.Convert().SetBit(references[i], false);
    input.CloudOfPoints = valid;
    return input;
}

// Strays would pull the centroid away.
GPointDouble MiddleOf(const PointCloud& cloud) {
    const GBBox box = ComputeBoxWithoutStrays(cloud.Convert());
    return box.Contains(cloud.ComputeBoundingBox()) ? cloud.ComputeCentroid() : box.GetCenter();
}

double SpacingOf(const Mesh3D::Input& input) {
    if (input.MiniAverageDist != 0.0) return std::abs(input.MiniAverageDist);
    return ComputeBoxWithoutStrays(input.CloudOfPoints.Convert()).GetMaxDimension() / 100.0;
}

double SquareVolumicToleranceOf(const Mesh3D::Input& input) {
    if (input.MiniAverageDist != 0.0) return input.MiniAverageDist * input.MiniAverageDist * 0.25;
    const double accuracy = input.EqualityAccuracy;
    return 10.0 * (accuracy == 0.0 ? Math::Utility::s_AbsoluteAccuracySquare : accuracy * accuracy);
}

}  // namespace

Mesh3D_internal::Mesh3D_internal(const Mesh3D::Input& input, Thermometer* progress)
    : Input(WithValidPoints(input)),
      UsesScanningDirections(!Input.IgnoreScanDir && Input.CloudOfPoints.IsScanningDirectionDefinedOnAllPoints()),
      Translation(-GVector3(MiddleOf(Input.CloudOfPoints))),
      IsSpacingAutomatic(Input.MiniAverageDist == 0.0),
      MeanSpacing(SpacingOf(Input)),
      SquareVolumicTolerance(SquareVolumicToleranceOf(Input)),
      m_Progress(0.0, ThermoShare::OfRest, progress ? progress : input.ProgressBar),
      m_HasProgress(progress || input.ProgressBar),
      m_LeafCount(double(Input.CloudOfPoints.GetPointCount()) / 10.0) {}

// Who asked for a stop waits for it, and millions of tetrahedra take a while to destroy.
Mesh3D_internal::~Mesh3D_internal() {
    if (!m_Progress.IsStopRequested() || !Volume) return;
    struct Dropped {
        std::unique_ptr<GPolyCont> Contour;
        std::unique_ptr<GPolyVolum> Volume;
    };
    try {
        const auto dropped = std::make_shared<Dropped>(std::move(Contour), std::move(Volume));
        Multithread::TBBHelper::SubmitGlobalTask([dropped] {
            dropped->Volume.reset();
            dropped->Contour.reset();
            PurgeMemory();
        });
    } catch (...) {
        HandleException();  // they are gone all the same
    }
}

// ---- Octree

bool Mesh3D_internal::UseNormalTable() const {
    if (!Input.CloudOfPoints.HasDensitySpaceTree()) return false;
    const double size = Input.CloudOfPoints.Convert().NormalTableGetSize(true);
    return Math::Utility::EqualR(MeanSpacing, size, 0.0001) || (Input.UseNormalTable && MeanSpacing >= size);
}

const VoxBaseMulti* Mesh3D_internal::GetOctree() {
    const GCloud& cloud = Input.CloudOfPoints.Convert();
    if (UseNormalTable()) return cloud.NormalTableGet();
    Thermometer* const progress = StartStep(OctreeStep);
    const int capacity = Input.UnitLeafCount ? 1 : cloud.GetNumber() < 1000 ? 12 : 20;
    m_OwnOctree.reset(CreateOctree(cloud, {.Leaf = MeanSpacing,
                                           .MaximumPerVoxel = capacity,
                                           .SecondLevel = 4,
                                           .Flags = GCloud::OctreeFlag::NearCentroid,
                                           .Progress = progress}));
    if (!m_OwnOctree) throw Exception::E_Exception("The cloud has no octree.");
    return m_OwnOctree.get();
}

// ---- Tetrahedra

namespace {

// The corners of the enclosing box sway the first normals. Farther out, they turn the sides of thin walls around; but
// they mustn't be nearer to a point than the others are.
GBBox EnclosingBox(const GBBox& box, std::size_t pointCount) {
    constexpr double ShareOfSize = 0.1;
    const double share = std::max(ShareOfSize, 1.0 / std::sqrt(double(pointCount)));
    const GVector3 margin = box.GetHalfExtents() + share * box.GetMaxDimension() * GVector3(1.0, 1.0, 1.0);
    return {box.GetLowerPt() - margin, box.GetUpperPt() + margin};
}

}  // namespace

void Mesh3D_internal::CreateGPolyVolume() {
    const PointCloud& cloud = Input.CloudOfPoints;
    Octree = GetOctree();
    LearnFromOctree();
    const GBBox box = EnclosingBox(cloud.ComputeBoundingBox() + Translation, cloud.Convert().GetNumber());
    const auto& [lower, upper] = box.GetLowerAndUpperPoints();
    Volume = std::make_unique<GPolyVolum>(lower.x, lower.y, lower.z, upper.x, upper.y, upper.z);

    PointSelection refused(cloud.Convert(), Translation);
    iS3_GPolyMesh inserter(*this);
    const int options = Input.IgnoreScanDir ? iS3_GPolyMesh::IgnoreScanDir : 0;
    const bool hasSecondPass = Input.MiniAverageDist < 0.0 && GetSqTolVolumic() != 0.0;
    int inserted = 0;
    if (Input.MiniAverageDist < 0.0) inserter.MinimumSquareDistance = 0.0;
    inserter.AddPointsTetra(IsSpacingAutomatic, UsesScanningDirections, inserted, StartStep(FirstPass), InsertionLimit,
                            refused, options);
    if (hasSecondPass) {
        inserter.MinimumSquareDistance = GetSqTolVolumic();
        inserter.AddPointsTetra(1, UsesScanningDirections, inserted, StartStep(SecondPass), InsertionLimit, refused,
                                options);
    }
    ReInsertRefusedPoints(refused, inserted);
}

void Mesh3D_internal::DropWhatInsertionNeeded() {
    Volume->DropSearch();
    if (Input.DeviationError == 0.0) {  // else the refinement walks the octree
        Octree = nullptr;
        m_OwnOctree.reset();
    }
    PurgeMemoryAfterMany();
}

void Mesh3D_internal::ConvertContour() {
    ProgressStages stages(StartStep(Conversion), {1, 8, 1});
    ThrowIfStopped(stages.Next());
    Volume.reset();  // more than half of all memory: the mesh can have it now
    auto mesh = std::make_unique<GPolyhedron>();
    GPolyCont::FillPolyFromTable(*mesh, {Contour->Triangles.begin(), Contour->Triangles.end()}, stages.Next());
    Output.Mesh = Mesh(std::move(mesh));
    ThrowIfStopped(stages.Next());
    Contour.reset();
    PurgeMemoryAfterMany();
}

void Mesh3D_internal::PurgeMemoryAfterMany() const {
    constexpr std::uint64_t many = 200'000;  // then it takes no time to speak of
    if (Input.CloudOfPoints.GetPointCount() >= many) PurgeMemory();
}

void Mesh3D_internal::ReInsertRefusedPoints(const PointSelection& refused, int inserted) {
    for (auto&& [point, scanner] :
         CloudRange(*refused.GetCloud(), Component::Coordinate(), Component::CloudScanningInfo())) {
        const GVector3 direction = UsesScanningDirections ? scanner.GetScanningDirection() : GVector3();
        const int result = InsertPoint(*Volume, point,
                                       {.FaceDistance = GetSqTolVolumic(),
                                        .VertexDistance = SquareVolumicTolerance,
                                        .Tolerance = Input.EqualityAccuracy,
                                        .Direction = UsesScanningDirections ? &direction : nullptr});
        if (result != GPolyVolum::Inserted) continue;
        if (InsertionLimit != 0 && std::uint64_t(++inserted) > InsertionLimit) return;
    }
}

}  // namespace kyl::Algo::Reconstruction
