// A rough alignment without a start: poses are tried, and the one that lays the most points on the reference wins.
//
// Both components are thinned out. The poses are quarter and half turns about the axes, each with the corners of the
// two boxes brought together: first in the world, for components that were only turned about its axes, and then in the
// two frames of principal axes. These leave the signs of the axes open, so last come the half turns about the centroid.
#include <algorithm>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/algo/registration/iS3_BestInertia.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Approximation {
namespace {

constexpr unsigned PointBudget = 5'000;         // they give the axes of inertia to a fraction of a degree
constexpr int ConvincingCount = 4'500;          // nine tenths of them
constexpr std::size_t FewestVertices = 10'000;  // a coarser mesh is sampled between its vertices
constexpr double CellsAlong = 100.0;            // of samples and of the normal table, along the longest side

// Empty for what is neither a cloud nor a mesh.
PointCloud WorkingCloudOf(const Data::GComp& component) {
    PointCloud working;
    if (const auto* const cloud = dynamic_cast<const GCloud*>(&component)) {
        working.Convert() = *cloud;
    } else if (const auto* const mesh = dynamic_cast<const GPolyhedron*>(&component)) {
        const bool isCoarse = mesh->Vertices.size() < FewestVertices;
        AddSamples(*mesh, isCoarse ? BoxOfTriangles(*mesh).GetMaxDimension() / CellsAlong : 0.0, working.Convert());
    }
    if (working.GetPointCount() > PointBudget) working.Convert().Reduce(PointBudget, nullptr);
    return working;
}

short Align(Matrix3x4& result, const Data::GComp& iReference, const Data::GComp& iMoving, Thermometer* gauge) {
    PointCloud referenceHandle = WorkingCloudOf(iReference);
    PointCloud movingHandle = WorkingCloudOf(iMoving);
    if (referenceHandle.IsEmpty() || movingHandle.IsEmpty()) return MatrixFit::InertiaResult::InvalidInput;
    GCloud &reference = referenceHandle.Convert(), &moving = movingHandle.Convert();

    ProgressStages progress(gauge, {1, 1, 4, 4});
    Matrix3x4 referenceFrame, movingFrame;
    if (MatrixFit::Details::InertiaFrameOfCloud(reference, referenceFrame, nullptr, progress.Next()) != 0 ||
        MatrixFit::Details::InertiaFrameOfCloud(moving, movingFrame, nullptr, progress.Next()) != 0) {
        return MatrixFit::InertiaResult::NoFrame;
    }

    int countInWorld = 0, countInFrames = 0;
    reference.NormalTableCreate(reference.GetMaxDimension() / CellsAlong, nullptr, 0);
    const Matrix3x4 inWorld =
        iS3_BestInertia::FindBestAxisPose(reference, moving, ConvincingCount, countInWorld, progress.Next());
    if (countInWorld > ConvincingCount) {
        result = inWorld;
        return MatrixFit::InertiaResult::Done;
    }

    reference *= referenceFrame;
    moving *= movingFrame;
    Matrix3x4 inFrames =
        iS3_BestInertia::FindBestAxisPose(reference, moving, ConvincingCount, countInFrames, progress.Next());
    bool isWorldBetter = countInWorld > countInFrames;
    if (countInFrames <= ConvincingCount) {
        reference.NormalTableCreate(reference.GetMaxDimension() / CellsAlong, nullptr, 0);
        int countFlipped = 0;
        const Matrix3x4 flipped = iS3_BestInertia::FindBestHalfTurn(reference, moving, countFlipped);
        if (countFlipped > std::max(countInWorld, countInFrames)) inFrames = flipped, isWorldBetter = false;
    }
    result = isWorldBetter ? inWorld : referenceFrame.Inverse() * inFrames * movingFrame;
    return MatrixFit::InertiaResult::Done;
}

}  // namespace

int MatrixFit::Details::InertiaFrameOfCloud(const GCloud& iCloud, Matrix3x4& oFrame, const GPointDouble* iCentre,
                                            Thermometer* iProgress) {
    GPointDouble centre = iCentre ? *iCentre : GPointDouble();
    if (!iCentre && iCloud.GetCentroid(centre) != 0) return 1;
    Matrix3x3 axes;
    if (iCloud.GetInertiaOrientation(axes, &centre, iProgress, nullptr) != 0) return 1;
    oFrame = Matrix3x4(axes, -(axes * GVector3(centre)));
    return 0;
}

short MatrixFit::BestFitInertia(Matrix3x4& oMatrix, const Data::GComp& iReference, const Data::GComp& iMoving,
                                Thermometer* iProgress) {
    return RunAlgorithm(short(InertiaResult::Exception), Align, oMatrix, iReference, iMoving, iProgress);
}

}  // namespace kyl::Algo::Approximation
