// A coarse registration by trial. The boxes of both clouds are laid on each other in all sensible ways: by quarter
// turns about the axes, and by matching different sides. The pose in which most points find the reference wins.
#include "kyl/algo/registration/iS3_BestInertia.h"

#include <array>
#include <numbers>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Approximation {
namespace {

// Quarter turns about x, y and z; z comes first. These are 16 of the 24 ways to turn axes onto axes.
constexpr std::array<int, 3> AxisTurns[] = {{0, 0, 0},  {2, 0, 0},   {0, 2, 0},   {0, 0, 2},  {1, 0, 0},  {0, 1, 0},
                                            {0, 0, 1},  {1, 1, 0},   {1, 0, 1},   {1, 1, 1},  {-1, 0, 0}, {0, -1, 0},
                                            {0, 0, -1}, {-1, -1, 0}, {-1, 0, -1}, {0, -1, -1}};
constexpr std::size_t HalfTurnCount = 4;  // the first ones, with the identity

// Along which axes the upper sides of the boxes are brought together, and not the lower ones.
enum Axes : unsigned { None = 0, X = 1, Y = 2, Z = 4 };
constexpr unsigned Corners[] = {None, Y, X, X | Y, Z, Y | Z, X | Z};

Matrix3x4 TurnOf(const std::array<int, 3>& quarters) {
    Matrix3x4 x, y, z;
    x.InitRotX({}, quarters[0] * std::numbers::pi / 2.0);
    y.InitRotY({}, quarters[1] * std::numbers::pi / 2.0);
    z.InitRotZ({}, quarters[2] * std::numbers::pi / 2.0);
    return x * y * z;
}

bool AreAlike(double a, double b) { return a == b || (a > 0.9 * b && a < 1.1 * b); }

}  // namespace

// On one thread: the normal table computes its normals as they are asked for.
std::uint64_t iS3_BestInertia::FittingNumberAlign(const GCloud& reference, const GCloud& moving) {
    const double reach = reference.GetMaxDimension() / 10.0;
    std::uint64_t count = 0;
    for (const GPointDouble& p : Data::Cloud::CloudRange(moving, Data::Cloud::Component::Coordinate()))
        if (HasFootWithin(reference, p, reach)) ++count;
    return count;
}

GVector3 iS3_BestInertia::BestTranslationAlign(const GCloud& iReference, GCloud& ioMoving, bool iSameX, bool iSameY,
                                               bool iSameZ, int& oCount) {
    const unsigned alikeAxes = (iSameX ? X : None) | (iSameY ? Y : None) | (iSameZ ? Z : None);
    const GVector3 lower = iReference.GetLowerPoint() - ioMoving.GetLowerPoint(),
                   upper = iReference.GetUpperPoint() - ioMoving.GetUpperPoint();
    GVector3 best;
    oCount = 0;
    for (const unsigned corner : Corners) {
        if (corner & alikeAxes) continue;
        const GVector3 shift((corner & X ? upper : lower).x, (corner & Y ? upper : lower).y,
                             (corner & Z ? upper : lower).z);
        ioMoving += shift;
        const int count = int(FittingNumberAlign(iReference, ioMoving));
        ioMoving += -shift;
        if (count > oCount) best = shift, oCount = count;
    }
    return best;
}

Matrix3x4 iS3_BestInertia::FindBestAxisPose(const GCloud& reference, GCloud& moving, int threshold, int& bestCount,
                                            Thermometer* progress) {
    const GVector3 extent = reference.GetUpperPoint() - reference.GetLowerPoint(),
                   own = moving.GetUpperPoint() - moving.GetLowerPoint();
    General::ThermProgress steps(progress, double(std::size(AxisTurns)));
    Matrix3x4 best;
    bestCount = 0;
    for (const auto& quarters : AxisTurns) {
        Matrix3x4 pose = TurnOf(quarters);
        moving *= pose;
        int count = 0;
        const GVector3 shift = BestTranslationAlign(reference, moving, AreAlike(extent.x, own.x),
                                                    AreAlike(extent.y, own.y), AreAlike(extent.z, own.z), count);
        moving *= pose.Inverse();
        pose.t = shift;
        if (count > bestCount) best = pose, bestCount = count;
        if (bestCount > threshold) break;
        steps.Progress(1.0, ProgressMode::Increment);
    }
    return best;
}

Matrix3x4 iS3_BestInertia::FindBestHalfTurn(const GCloud& reference, GCloud& moving, int& bestCount) {
    Matrix3x4 best;
    bestCount = 0;
    for (std::size_t i = 0; i < HalfTurnCount; ++i) {
        const Matrix3x4 turn = TurnOf(AxisTurns[i]);
        moving *= turn;
        const int count = int(FittingNumberAlign(reference, moving));
        moving *= turn.Inverse();
        if (count > bestCount) best = turn, bestCount = count;
    }
    return best;
}

}  // namespace kyl::Algo::Approximation
