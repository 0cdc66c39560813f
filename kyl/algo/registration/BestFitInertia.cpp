// A rough alignment without a start: poses are tried, and the one that lays the most points on the reference wins.
//
// Both components are thinned out. The poses are quarter and half turns about the axes, each with the corners of the
// two boxes brought together: first in the world, for components that were only turned about its axes, and then in the
// two frames of principal axes. These leave the signs of the axes open, so last come the half turns about the centroid.
#include <algorithm>
#include <array>
#include <numbers>
#include <vector>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Approximation {

using Points = std::vector<GPointDouble>;

namespace {

constexpr unsigned PointBudget = 5'000;
constexpr int ConvincingCount = 4'500;          // nine tenths of them
constexpr std::size_t FewestVertices = 10'000;  // a coarser mesh is sampled between its vertices
constexpr double CellsAlong = 100.0;            // of samples and of the normal table, along the longest side

// Quarter turns about x, y and z; z comes first. These are 16 of the 24 ways to turn axes onto axes.
constexpr std::array<int, 3> AxisTurns[] = {{0, 0, 0},  {2, 0, 0},   {0, 2, 0},   {0, 0, 2},  {1, 0, 0},  {0, 1, 0},
                                            {0, 0, 1},  {1, 1, 0},   {1, 0, 1},   {1, 1, 1},  {-1, 0, 0}, {0, -1, 0},
                                            {0, 0, -1}, {-1, -1, 0}, {-1, 0, -1}, {0, -1, -1}};
constexpr std::size_t HalfTurnCount = 4;  // the first ones, with the identity

// Along which axes the upper sides of the boxes are brought together, and not the lower ones.
enum Axes : unsigned { None = 0, X = 1, Y = 2, Z = 4 };
constexpr unsigned Corners[] = {None, Y, X, X | Y, Z, Y | Z, X | Z};

struct Pose {
    Matrix3x4 Matrix;
    int Count = 0;  // of the points that it lays on the reference
};

Matrix3x4 TurnOf(const std::array<int, 3>& quarters) {
    Matrix3x4 x, y, z;
    x.InitRotX({}, quarters[0] * std::numbers::pi / 2.0);
    y.InitRotY({}, quarters[1] * std::numbers::pi / 2.0);
    z.InitRotZ({}, quarters[2] * std::numbers::pi / 2.0);
    return x * y * z;
}

GBBox BoxOf(const Points& points, const Matrix3x4& pose) {
    GBBox box;
    for (const GPointDouble& p : points) box.Update(pose * p);
    return box;
}

namespace iS3_BestInertia {

// On one thread: the normal table computes its normals as they are asked for.
int FittingNumberAlign(const GCloud& reference, const Points& moving, const Matrix3x4& pose) {
    const double limit = reference.GetMaxDimension() / 10.0;
    return int(std::ranges::count_if(moving, [&](const GPointDouble& p) {
        GPointDouble foot;
        return reference.ProjectPoint(pose * p, foot, limit, nullptr, true, 0.0, nullptr) == GCloud::FootResult::Found;
    }));
}

// Along the axes where the boxes are alike, one side does.
Pose BestTranslationAlign(const GCloud& reference, const Points& moving, const Matrix3x4& turn, unsigned alikeAxes) {
    const GBBox box = BoxOf(moving, turn);
    const GVector3 lower = reference.GetLowerPoint() - box.GetLowerPt(),
                   upper = reference.GetUpperPoint() - box.GetUpperPt();
    Pose best{turn};
    for (const unsigned corner : Corners) {
        if (corner & alikeAxes) continue;
        Matrix3x4 pose = turn;
        pose.t = {(corner & X ? upper : lower).x, (corner & Y ? upper : lower).y, (corner & Z ? upper : lower).z};
        const int count = FittingNumberAlign(reference, moving, pose);
        if (count > best.Count) best = {pose, count};
    }
    return best;
}

Pose FindBestAxisPose(const GCloud& reference, const Points& moving, Thermometer* gauge) {
    const GVector3 extent = reference.GetUpperPoint() - reference.GetLowerPoint(),
                   own = BoxOf(moving, {}).GetDiagonal();
    unsigned alikeAxes = None;
    for (unsigned i = 0; i < 3; ++i)
        if (extent[i] == own[i] || (extent[i] > 0.9 * own[i] && extent[i] < 1.1 * own[i])) alikeAxes |= X << i;

    General::ThermProgress progress(gauge, double(std::size(AxisTurns)));
    Pose best;
    for (const auto& quarters : AxisTurns) {
        const Pose pose = BestTranslationAlign(reference, moving, TurnOf(quarters), alikeAxes);
        if (pose.Count > best.Count) best = pose;
        if (best.Count > ConvincingCount) break;
        progress.Progress(1.0, ProgressMode::Increment);
    }
    return best;
}

}  // namespace iS3_BestInertia

Pose BestHalfTurn(const GCloud& reference, const Points& moving) {
    Pose best;
    for (std::size_t i = 0; i < HalfTurnCount; ++i) {
        const Matrix3x4 turn = TurnOf(AxisTurns[i]);
        const int count = iS3_BestInertia::FittingNumberAlign(reference, moving, turn);
        if (count > best.Count) best = {turn, count};
    }
    return best;
}

// Empty for what is neither a cloud nor a mesh.
PointCloud WorkingCloudOf(const Data::GComp& component) {
    PointCloud working;
    if (const auto* const cloud = dynamic_cast<const GCloud*>(&component)) {
        working.Convert() = *cloud;
    } else if (const auto* const mesh = dynamic_cast<const GPolyhedron*>(&component)) {
        GPointDouble low, high;
        const bool isCoarse = mesh->Vertices.size() < FewestVertices && mesh->GetBoundingBox(low, high, 1) == 0;
        mesh->Sample(isCoarse ? (high - low).MaxAbs() / CellsAlong : 0.0, working.Convert(), 0, 0, nullptr);
    }
    if (working.GetPointCount() > PointBudget) working.Convert().Reduce(PointBudget, nullptr);
    return working;
}

short Align(Matrix3x4& result, const Data::GComp& iReference, const Data::GComp& iMoving, Thermometer* gauge) {
    PointCloud referenceHandle = WorkingCloudOf(iReference);
    const PointCloud movingHandle = WorkingCloudOf(iMoving);
    if (referenceHandle.IsEmpty() || movingHandle.IsEmpty()) return MatrixFit::InertiaResult::InvalidInput;
    GCloud& reference = referenceHandle.Convert();

    ProgressStages progress(gauge, {1, 1, 4, 4});
    Matrix3x4 referenceFrame, movingFrame;
    if (MatrixFit::Details::InertiaFrameOfCloud(reference, referenceFrame, nullptr, progress.Next()) != 0 ||
        MatrixFit::Details::InertiaFrameOfCloud(movingHandle.Convert(), movingFrame, nullptr, progress.Next()) != 0) {
        return MatrixFit::InertiaResult::NoFrame;
    }

    Points moving;
    for (const GPointDouble& p : movingHandle) moving.push_back(p);
    reference.NormalTableCreate(reference.GetMaxDimension() / CellsAlong, nullptr, 0);
    const Pose inWorld = iS3_BestInertia::FindBestAxisPose(reference, moving, progress.Next());
    if (inWorld.Count > ConvincingCount) {
        result = inWorld.Matrix;
        return MatrixFit::InertiaResult::Done;
    }

    reference *= referenceFrame;
    for (GPointDouble& p : moving) p *= movingFrame;
    Pose inFrames = iS3_BestInertia::FindBestAxisPose(reference, moving, progress.Next());
    bool isWorldBetter = inWorld.Count > inFrames.Count;
    if (inFrames.Count <= ConvincingCount) {
        reference.NormalTableCreate(reference.GetMaxDimension() / CellsAlong, nullptr, 0);
        const Pose flipped = BestHalfTurn(reference, moving);
        if (flipped.Count > std::max(inWorld.Count, inFrames.Count)) inFrames = flipped, isWorldBetter = false;
    }
    result = isWorldBetter ? inWorld.Matrix : referenceFrame.Inverse() * inFrames.Matrix * movingFrame;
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
