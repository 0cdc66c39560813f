// The gauge of Mesh3D follows the time. Before each step, what is left is estimated anew from what is known by then:
// how many cells the octree has, how many points became vertices, how far the noise goes beyond the deviation. The
// times of single points and vertices were measured, and only their ratios count.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/cloud/RefinementWork_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/SurePatches_internal.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/CoarseToFine_internal.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Thread.h"

namespace kyl::Algo::Reconstruction {

using Partition::Octree3D::VoxBaseMulti;

namespace {

// How thick the cloud is at some places: noise, and what bends within the radius or as far as it takes to find points.
std::vector<double> FindThicknesses(const VoxBaseMulti& octree, const double radius) {
    constexpr int sampleCount = 100, mostSteps = 10;
    constexpr std::uint32_t few = 10, enough = 1000;  // neighbors; with more, a smaller radius will do
    std::vector<double> thicknesses;
    auto sample = CoarseToFine(&octree);
    for (int i = 0; i < sampleCount && !sample.IsAtEnd(); ++i, sample.Next()) {
        const PointInfo& point = sample.GetCurrent();
        const GPointDouble place = point.Subset->GetMatrix() * GPointDouble(*point.Point);
        double reach = radius;
        Partition::Selection::SelPrcNormalComputation near(reach, place, enough, nullptr);
        for (int steps = 0;; ++steps) {
            near.Init(reach, place, enough);
            Select({octree.rootSide, 0.0, octree.rootCentre, octree.GetRoot()}, near);
            if (steps == mostSteps || (!near.IsFull() && near.GetNumber() >= few)) break;
            reach *= near.IsFull() ? 0.5 : 1.5;
        }
        const auto spread = ComputeSymmetricEigenValues(SymmetricMatrixOf(near.GetMatrix(nullptr)));
        // Along a disc, the variance is a quarter of the squared radius.
        if (spread[1] > 0.0) thicknesses.push_back(std::sqrt(std::max(spread[2], 0.0) / spread[1]) * reach / 2.0);
    }
    return thicknesses;
}

double CountLeaves(const VoxBaseMulti& octree) {
    double count = 0.0;
    if (octree.GetRoot()) octree.GetRoot()->ForEachLeaf([&](const auto& leaf) { count += leaf.GetSubsetNumber() > 0; });
    return count;
}

}  // namespace

void Mesh3D_internal::LearnFromOctree() {
    if (!m_HasProgress || InsertsAllPoints()) return;
    m_LeafCount = CountLeaves(*Octree);
    if (Input.DeviationError == 0.0) return;
    constexpr double withThatOfMesh = 1.12;  // which has some of the noise, too
    double off = 0.0;
    const std::vector<double> thicknesses = FindThicknesses(*Octree, MeanSpacing);
    for (const double thickness : thicknesses)  // as for normally distributed noise
        if (thickness > 0.0)
            off += std::erfc(Input.DeviationError / (withThatOfMesh * thickness * std::numbers::sqrt2));
    if (!thicknesses.empty()) m_ShareOff = off / double(thicknesses.size());
}

bool Mesh3D_internal::InsertsAllPoints() const { return IsSpacingAutomatic && Input.DeviationError == 0.0; }

Details::RefinementWork Mesh3D_internal::ExpectRefinement(double vertexCount) const {
    const auto pointCount = double(Input.CloudOfPoints.GetPointCount());
    const double few = ShareOfFewInsertions * pointCount;
    if (!(Input.MiniAverageDist > 0.0)) return {pointCount, few, std::max(pointCount - vertexCount, 0.0) * m_ShareOff};
    constexpr double shareLeft = 0.2;  // most points of cells that lie off are vertices already
    return {m_LeafCount, few, m_LeafCount * shareLeft * m_ShareOff};
}

// Of the points that lie off the first tetrahedra.
double Mesh3D_internal::ExpectSecondInsertions() const {
    constexpr double shareInserted = 0.33;  // those near them then lie close enough
    const bool hasSecondPass = Input.DeviationError != 0.0 && Input.MiniAverageDist < 0.0;
    return hasSecondPass ? shareInserted * m_ShareOff * double(Input.CloudOfPoints.GetPointCount()) : 0.0;
}

// Of the tetrahedra, and then of the mesh.
double Mesh3D_internal::EstimateVertexCount(unsigned step) const {
    if (step >= Cleaning) return Output.Mesh.GetVertexCount();
    if (step > SecondPass) return Volume->Vertices.size();
    if (step == SecondPass) return Volume->Vertices.size() + ExpectSecondInsertions();
    const auto pointCount = double(Input.CloudOfPoints.GetPointCount());
    if (InsertsAllPoints()) return pointCount;
    if (IsSpacingAutomatic) return pointCount * (0.02 + 0.3 * m_ShareOff);
    constexpr double shareWithDeviation = 0.7;  // plain parts get few
    return ExpectSecondInsertions() +
           m_LeafCount * (Input.DeviationError != 0.0 && Input.MiniAverageDist > 0.0 ? shareWithDeviation : 1.0);
}

// In microseconds, as measured. The first figure of "time" is for what one thread does alone, and the second one for
// what all share.
double Mesh3D_internal::EstimateWork(unsigned step, double vertexCount) const {
    const auto time = [](double count, double alone, double shared) {
        return count * (alone + shared / Multithread::TBBHelper::GetThreadCount());
    };
    const auto pointCount = double(Input.CloudOfPoints.GetPointCount());
    const bool refines = Input.DeviationError != 0.0;
    switch (step) {
        case OctreeStep:
            return UseNormalTable() ? 0.0 : time(pointCount, 0.05, 0.1);
        case FirstPass:
            if (InsertsAllPoints()) return time(vertexCount, 1.6, 6.2);
            if (IsSpacingAutomatic) return time(pointCount, 0.5, 0.0) + time(vertexCount, 6.0, 0.0);
            // With a deviation, points of cells are offered twice, unless all others follow.
            return time(m_LeafCount, refines && Input.MiniAverageDist > 0.0 ? 2.5 : 0.5, 0.0) +
                   time(vertexCount - ExpectSecondInsertions(), 6.0, 0.0);
        case SecondPass:
            return refines && Input.MiniAverageDist < 0.0
                       ? time(pointCount, 1.5, 0.0) + time(ExpectSecondInsertions(), 8.0, 0.0)
                       : 0.0;
        case WallsStep:  // before, nobody knows whether there are any
            return time(vertexCount, 0.0, !m_HasWalls ? 2.0 : UsesScanningDirections ? 12.0 : 3.0);
        case Extraction:
            return time(vertexCount, 1.6 + 20.0 * ShareInDoubt, 4.4);
        case SidesStep:
            // As long as no surface is there, nobody knows whether it has a border.
            return UsesScanningDirections ? 0.0 : (Contour ? 1.0 : 0.5) * time(vertexCount, 1.6, 2.2);
        case Conversion:
            return time(vertexCount, 1.2, 0.6);
        case Cleaning:
            return time(vertexCount, 0.45, 0.2);
        case SearchStep:
            return refines ? time(vertexCount, 0.2, 2.7) : 0.0;
        case Refinement:
            return refines ? ExpectRefinement(vertexCount).GetTimeLeft() : 0.0;
        default:
            return UsesScanningDirections ? time(vertexCount, 2.0, 0.0) : 0.0;
    }
}

double Mesh3D_internal::GetRatioAtStep(unsigned step) const {
    const double vertexCount = EstimateVertexCount(step);
    double left = 0.0;
    for (unsigned i = step; i <= Orientation; ++i) left += EstimateWork(i, vertexCount);
    return left > 0.0 ? EstimateWork(step, vertexCount) / left : 1.0;
}

General::Thermometer* Mesh3D_internal::StartStep(unsigned step) {
    if (!m_HasProgress) return nullptr;
    m_HasWalls |= step == WallsStep;
    if (step == Extraction) ShareInDoubt = Data::Surface::FindSurface_internal::EstimateShareInDoubt(*Volume);
    m_Progress.ReInitChild(GetRatioAtStep(step), ThermoShare::OfRest);
    return &m_Progress;
}

}  // namespace kyl::Algo::Reconstruction
