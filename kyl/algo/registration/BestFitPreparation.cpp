// Each component that moves gets an octree with a normal in every leaf, from which its samples come. The leaves are
// never finer than a 70th of the component, so a pass of the fit costs the same for a million points as for 100,000.
#include "kyl/algo/registration/BestFitPreparation.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/algo/registration/BestFitPreparation_internal.h"
#include "kyl/algo/registration/CloudSurface_internal.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/filter/RepeatedPoints_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/PerThread.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Registration {

using Approximation::MatrixFit;
using Data::GComp;
using Partition::Octree3D::VoxBaseMulti;
using Partition::Octree3D::VoxOctree3D;

namespace {

// The vertices of a mesh or a polyline; for a mesh also points a step apart on its triangles, unless that is 0.
std::unique_ptr<GCloud> SamplesOf(GComp& component, double step, Thermometer* progress) {
    StopGauge onlyForStop(progress);
    auto samples = std::make_unique<GCloud>();
    if (const auto* const mesh = dynamic_cast<const GPolyhedron*>(&component))
        AddSamples(*mesh, step, *samples, {.Progress = &onlyForStop});
    else
        *samples += Multiline(&dynamic_cast<GMultiLine&>(component), Data::Conversion::DontTakeOwnership());
    ThrowIfStopped(progress);
    return samples;
}

// How the points nearest to a leaf's own one lie.
struct NearbyPlane {
    GVector3 Normal;         // null where they show no surface
    double OffLeaf = 0.0;    // mean square of their heights over the plane of the leaf
    double Thickness = 0.0;  // likewise, over this one
};

NearbyPlane FindNearbyPlane(const Partition::Octree3D::KDTree& tree, const VoxOctree3D& leaf) {
    const auto& [x, y, z] = leaf.leaf.normal;
    const GVector3 normal(x, y, z);
    GPointDouble place;
    if (!normal.IsValid() || !leaf.GetRepresentativePoint(place)) return {};
    thread_local PerThread<Partition::Octree3D::KNNResultSet> kept;
    Partition::Octree3D::KNNResultSet& near = *kept;
    near.Init(NeighborCount);
    tree.KnnSearch(place, near, false);
    const auto& points = near.GetResults();
    if (points.empty()) return {};

    const Neighborhood around = Measure(points);
    NearbyPlane plane{{}, 0.0, around.SquareThickness};
    for (const auto& point : points) {
        const double height = Dot(point.Point - around.Centre, normal);
        plane.OffLeaf += height * height / double(points.size());
    }
    if (around.IsSurface) plane.Normal = Dot(around.Up, normal) < 0.0 ? -around.Up : around.Up;
    return plane;
}

// The plane of a leaf goes through the leaves around it. So it slopes where these lie on two faces, though neither
// does, and may pass for a wall that nobody scanned. There the leaf takes the normal of the points nearest to its own.
void StraightenNormals(VoxBaseMulti& octree) {
    std::vector<VoxOctree3D*> leaves;
    std::vector<GPointDouble> points;  // as many of each leaf, for the lines of a scanner may be dense
    octree.GetRoot()->ForEachLeaf([&](VoxOctree3D& leaf) {
        const std::uint32_t all = leaf.GetPointCount(), count = std::min<std::uint32_t>(all, NeighborCount);
        if (count > 0) leaves.push_back(&leaf);
        for (std::uint64_t i = 0; i < count; ++i) {
            const Data::Cloud::PointInfo point = VoxOctree3D::GetLeafPoint(&leaf, std::uint32_t(i * all / count));
            points.push_back(point.Subset->GetMatrix() * GPointDouble(*point.Point));
        }
    });
    if (leaves.empty()) return;
    const Partition::Octree3D::KDTree tree(points);
    std::vector<NearbyPlane> planes(leaves.size());
    constexpr std::size_t Grain = 64;
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, leaves.size(), Grain),
                                            [&](std::size_t i) { planes[i] = FindNearbyPlane(tree, *leaves[i]); });

    // Noise alone hardly ever makes the nearby plane so much better. The usual height counts, too: the noisy points of
    // a single scan line lie in a plane across the surface.
    constexpr double FarBetter = 20.0;
    std::vector<double> heights;
    for (const NearbyPlane& plane : planes) heights.push_back(plane.OffLeaf);
    const auto usual = heights.begin() + std::ptrdiff_t(heights.size() / 2);
    std::ranges::nth_element(heights, usual);
    for (std::size_t i = 0; i < leaves.size(); ++i) {
        const auto& [normal, offLeaf, thickness] = planes[i];
        if (!normal.IsValid() || offLeaf <= FarBetter * std::max(thickness, *usual)) continue;
        for (int a = 0; a < 3; ++a) leaves[i]->leaf.normal[a] = float(normal[a]);
    }
}

// The cloud is taken for a square sheet of the area that its box suggests, and gets some ten points to a leaf.
double LeafSizeOf(const GCloud& cloud) {
    const GBBox box = Data::Cloud::ComputeBoxWithoutStrays(cloud);
    const double length = box.GetMaxDimension();
    const double diagonalSquare = box.GetDiagonal().SquareLength();
    const double width = std::sqrt(std::max(diagonalSquare - length * length, 0.0));
    const double leavesAlong = std::clamp(std::floor(0.3 * std::sqrt(double(cloud.GetNumber()))), 5.0, 70.0);
    return std::sqrt(length * width) / leavesAlong;
}

std::unique_ptr<VoxBaseMulti> OctreeWithNormals(const GCloud& cloud, double smallestLeaf,
                                                const Thermometer* onlyForStop) {
    if (cloud.GetNumber() == 0) return nullptr;
    std::unique_ptr<VoxBaseMulti> octree(CreateOctree(
        cloud, {.Leaf = std::max(smallestLeaf, LeafSizeOf(cloud)), .Flags = GCloud::OctreeFlag::NearCentroid}));
    ThrowIfStopped(onlyForStop);
    if (octree) octree->NormalCompute(VoxBaseMulti::NormalMode::WholeLeaf);
    return octree;
}

void Prepare(GComp& component, bool isSampledMesh, double scale, double smallestLeaf, Thermometer* progress) {
    const ComponentKind kind = KindOf(&component);
    if (kind == ComponentKind::Other || component.m_pBestFitData) return;
    auto data = std::make_unique<BestFitData>();
    if (kind == ComponentKind::Mesh) {
        data->m_pSearchOctree =
            std::make_unique<Data::Primitive::TriangleSearchOctree>(static_cast<GPolyhedron&>(component), progress);
    }
    if (kind == ComponentKind::Cloud) {
        data->m_pOctree = OctreeWithNormals(static_cast<GCloud&>(component), smallestLeaf, progress);
        if (!data->m_pOctree) return;
        StraightenNormals(*data->m_pOctree);
    } else if (kind == ComponentKind::Polyline || isSampledMesh) {
        data->m_pSampledCloud = SamplesOf(component, scale, progress);
        data->m_pOctree = OctreeWithNormals(*data->m_pSampledCloud, smallestLeaf, progress);
    }
    ThrowIfStopped(progress);
    component.m_pBestFitData = data.release();
}

}  // namespace

ComponentKind KindOf(const GComp* component) {
    if (dynamic_cast<const GCloud*>(component)) return ComponentKind::Cloud;
    if (dynamic_cast<const GMultiLine*>(component)) return ComponentKind::Polyline;
    return dynamic_cast<const GPolyhedron*>(component) ? ComponentKind::Mesh : ComponentKind::Other;
}

bool IsSampledMesh(const ComponentTable& components, std::size_t i, int mode) {
    if (KindOf(components[i]) != ComponentKind::Mesh) return false;
    if (mode == MatrixFit::BestFitMode::AllTogether && components.size() > 2) return true;
    return i > 0 && KindOf(components[0]) == ComponentKind::Mesh;  // nothing else is a better reference
}

double TimeToPrepare(const GComp& component) {
    if (const auto* const mesh = dynamic_cast<const GPolyhedron*>(&component)) return 0.8 * mesh->Triangles.size();
    const auto* const cloud = dynamic_cast<const GCloud*>(&component);
    return cloud ? 0.4 * cloud->GetNumber() : 0.0;
}

void AddIdentities(MatrixTable& matrices, std::size_t count) {
    matrices.Reserve(std::uint32_t(matrices.size() + count));
    for (std::size_t i = 0; i < count; ++i)
        matrices.Add(new (AllocatedObject::operator new(sizeof(Matrix3x4))) Matrix3x4);
}

double MeasureScale(const ComponentTable& components, std::span<const Matrix3x4> placements, Thermometer* progress) {
    General::ThermProgress steps(progress, components.size() + 1.0);
    PointCloud all;
    for (std::size_t i = 0; i < components.size(); ++i) {
        const auto* const cloud = dynamic_cast<const GCloud*>(components[i]);
        const auto points = cloud ? std::make_unique<GCloud>(*cloud) : SamplesOf(*components[i], 0.0, progress);
        if (placements[i] != Matrix3x4()) *points *= placements[i];
        all.Convert() += *points;
        steps.Progress(1.0, ProgressMode::Increment);
    }

    // Many points in one place, such as pulses without an echo, would pass for the only dense ones.
    constexpr std::uint64_t SampleSize = 1000;
    if (Data::Cloud::SamplePlaces(all.Convert(), SampleSize).size() < std::min(SampleSize, all.GetPointCount()))
        all = Data::Cloud::WithoutRepeatedPoints(all);

    constexpr unsigned NoiseLevel = 5;  // so low that only strays go
    GCloud dense, noise;
    const bool isSplit = all.Convert().NoiseReductionInit(nullptr) == 0 &&
                         all.Convert().NoiseReductionSplit(NoiseLevel, dense, noise) == 0;
    return (isSplit ? dense : all.Convert()).GetMaxDimension() / 100.0;
}

int InitTransformsAndScale(const ComponentTable& iComps, MatrixTable& ioMatrices, double& oScale,
                           Thermometer* iThermo) {
    const auto isUnfit = [](const GComp* c) { return KindOf(c) == ComponentKind::Other || c->m_pBestFitData; };
    if (std::ranges::any_of(iComps, isUnfit)) {
        ioMatrices.FreeAllAndClear();
        return MatrixFit::BestFitResult::InvalidInput;
    }
    try {
        if (ioMatrices.size() != iComps.size()) {
            ioMatrices.FreeAllAndClear();
            AddIdentities(ioMatrices, iComps.size());
        }
        std::vector<Matrix3x4> placements;
        for (const Matrix3x4* const matrix : ioMatrices) placements.push_back(*matrix);
        oScale = MeasureScale(iComps, placements, iThermo);
        return MatrixFit::BestFitResult::Done;
    } catch (...) {
        HandleException();
        ioMatrices.FreeAllAndClear();
        return MatrixFit::BestFitResult::Exception;
    }
}

void InitComponents(const ComponentTable& iComps, double iMaxDistance, double iScale, int iMode, Thermometer* iThermo) {
    const double smallestLeaf = iMode == MatrixFit::BestFitMode::AllTogether ? iMaxDistance : 0.0;
    double all = 0.0;
    for (const GComp* const c : iComps) all += c ? TimeToPrepare(*c) : 0.0;
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, iComps.size(), 1), [&](std::size_t i) {
        if (!iComps[i]) return;
        ThrowIfStopped(iThermo);
        Thermometer part(all > 0.0 ? TimeToPrepare(*iComps[i]) / all : 0.0, iThermo);
        Prepare(*iComps[i], IsSampledMesh(iComps, i, iMode), iScale, smallestLeaf, &part);
    });
}

int ReleaseComponents(const ComponentTable& iComps) {
    for (GComp* const component : iComps) {
        if (KindOf(component) != ComponentKind::Other)
            delete static_cast<BestFitData*>(std::exchange(component->m_pBestFitData, nullptr));
    }
    return MatrixFit::BestFitResult::Done;
}

}  // namespace kyl::Algo::Registration
