// All five fits minimise the reprojection error by Levenberg-Marquardt, and differ only in which values of a trial
// camera they set free. The minimiser gets the misses along u and v apart: their squares add up to those of the
// distances, but distances have a crease at 0, just where the fit is to end.
#include "kyl/texture/Calibration.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/math/Matrix.h"
#include "kyl/texture/CameraFit_internal.h"

namespace kyl::Texture {
namespace {

using Math::LevenbergMarquardt::Control;
using Points = std::vector<KylTexRefPoint*>;

// With a tolerance below rounding, a fit goes on as long as it gains anything.
constexpr Control Thorough(double stepBound, int maxCalls) {
    return {.Tolerance = 1e-20, .Epsilon = 1e-20, .StepBound = stepBound, .MaxCalls = maxCalls};
}

// Whatever isn't copied here, such as the principal point and the distortion, falls back to its
// default.
CamInternalParams PinholeOf(const CamInternalParams& lens) {
    CamInternalParams pinhole;
    pinhole.FocalX = lens.FocalX;
    pinhole.SensorWidth = lens.SensorWidth;
    pinhole.SensorHeight = lens.SensorHeight;
    return pinhole;
}

// Unlike PinholeOf, this keeps the principal point and the terms K, P1 and P2.
CamInternalParams WithoutHigherTerms(CamInternalParams lens) {
    lens.Q = {};
    lens.T = {};
    lens.Skew = lens.Affinity = 0.0;
    return lens;
}

// A scratch copy of a camera for one fit. Unknowns are pointers into its Lens and Pose, so it must
// stay in place while they are in use. After a failed Improve its values are whatever the fit
// left, and callers take nothing from it.
class TrialCamera {
public:
    CamInternalParams Lens;
    MovablePose Pose;

    TrialCamera(const Points& points, const CamInternalParams& lens, const CamExternalParams& pose)
        : Lens(lens), Pose(pose, points), m_Points(points) {}

    // The unknowns are members of Lens and Pose. Whether the camera ends with a lower sum of distances than the least
    // so far, which that then becomes.
    bool Improve(const std::vector<Unknown>& unknowns, const Control& control, double& least) {
        constexpr double Rounding = 1e-13;  // of a texture coordinate: an exact camera is left alone
        // Each point gives two misses, yet as many points as unknowns are asked for. With no
        // points this ends here, too.
        if (m_Points.size() < unknowns.size()) return false;
        FitUnknowns(unknowns, m_Points.size(), std::bind_front(&TrialCamera::Evaluate, this), control);
        const double sum = SumOfDistances();
        // The fit lowers squares, but plain distances decide. Ten points must gain more than 1e-12
        // in sum. The negated comparison also turns down a sum that is not a number.
        if (!(sum < least - Rounding * double(m_Points.size()))) return false;
        least = sum;
        return true;
    }

    double SumOfDistances() {
        std::vector<double> misses(2 * m_Points.size());
        Evaluate(misses);
        double sum = 0.0;
        // Misses of 0.003 along u and 0.004 along v count as 0.005.
        for (std::size_t i = 0; i < misses.size(); i += 2) sum += std::hypot(misses[i], misses[i + 1]);
        return sum;
    }

private:
    void Evaluate(std::span<double> misses) {
        // Only FocalX is ever set free, so FocalY must follow before each projection. The fit
        // changes Lens through pointers, hence the map gets lens and pose anew each time.
        Lens.FocalY = Lens.FocalX;
        Lens.ForgetExtensionRadius();
        m_Map.SetInternalParams(Lens);
        m_Map.SetExternalParams(Pose.Local());
        for (std::size_t i = 0; i < m_Points.size(); ++i) {
            double uv[2] = {};
            // The point goes through the same Pose.Local frame as the camera above; mixing it with
            // world coordinates would give wrong misses.
            m_Map.ProjectPtToImage(Pose.Local(m_Points[i]->Point), uv, 0, true);
            misses[2 * i] = uv[0] - m_Points[i]->ImagePoint.x;
            misses[2 * i + 1] = uv[1] - m_Points[i]->ImagePoint.y;
        }
    }

    // A reference, so the list must outlive the trial.
    const Points& m_Points;
    KylTextureMap m_Map;
};

// The same position, turned so that the points lie in the directions in which a pinhole would show them.
CamExternalParams TurnedToPoints(const Points& points, const CamInternalParams& lens, const CamExternalParams& pose) {
    using Algo::Approximation::MatrixFit;
    std::vector<GPointDouble> inWorld, inCamera;
    for (const KylTexRefPoint* const point : points) {
        // From texture coordinates to a place on the sensor, with 0.5 as its middle: on a width of
        // 36, 0.75 gives 9 if PrincipalX is 0. The camera looks along -z, and v runs against its y
        // axis, hence the signs of y and of the focal length below.
        const double x = (point->ImagePoint.x - 0.5) * lens.SensorWidth - lens.PrincipalX;
        const double y = (point->ImagePoint.y - 0.5) * lens.SensorHeight + lens.PrincipalY;
        inCamera.emplace_back(GVector3(x, -y, -lens.FocalX).Normalized());
        inWorld.emplace_back((point->Point - pose.GetPosition()).Normalized());
    }
    const GPointDouble centre;
    Matrix3x4 turn;
    // Both lists hold directions from the camera, pair by pair, so a turn about the origin is
    // sought and nothing else. Distortion is left out, which is good enough for a start.
    MatrixFit::InitBestAlign(turn, inWorld, inCamera, MatrixFit::Rigid,
                             MatrixFit::TurnX | MatrixFit::TurnY | MatrixFit::TurnZ, &centre, nullptr);
    return {turn.Linear(), pose.GetPosition()};
}

// Adds up unit directions, so a far point counts no more than a near one. The camera looks along
// -z, so a positive product with its z axis means that the points lie mostly behind it.
bool HasItsBackTo(const Points& points, const CamExternalParams& pose) {
    GVector3 way;
    for (const KylTexRefPoint* const point : points) way += (point->Point - pose.GetPosition()).Normalized();
    return Dot(way, pose.GetOrientation().Column(2)) > 0.0;
}

// Points on a wall also fit a camera on its other side, which sees them behind itself: that one is passed over.
bool ImprovePose(const Points& points, const CamInternalParams& lens, CamExternalParams& pose,
                 OptimisationMatrixType sought, const Control& control) {
    const CamInternalParams known = WithoutHigherTerms(lens);
    std::vector<CamExternalParams> starts{pose};
    // The minimiser only goes downhill from where it starts, so a badly turned pose gets a second
    // start. If just the position is sought, the orientation has to stay and there is no such
    // start.
    if (sought != OptimisationMatrixType::Position) starts.push_back(TurnedToPoints(points, known, pose));
    // Measured with the same simplified lens as the trials, or the sums couldn't be compared.
    double least = TrialCamera(points, known, pose).SumOfDistances();
    bool isBetter = false;
    for (const CamExternalParams& start : starts) {
        TrialCamera trial(points, known, start);
        std::vector<Unknown> unknowns;
        if (sought != OptimisationMatrixType::Orientation) trial.Pose.AddPosition(unknowns);
        if (sought != OptimisationMatrixType::Position) trial.Pose.AddOrientation(unknowns);
        // A copy, so that a pose turned down below doesn't lower the bar: otherwise the small sum
        // of a camera behind the wall could shut out the right one from the next start.
        double sum = least;
        if (!trial.Improve(unknowns, control, sum)) continue;
        const CamExternalParams found = trial.Pose.InWorld();
        if (sought != OptimisationMatrixType::Position && HasItsBackTo(points, found)) continue;
        least = sum;
        pose = found;
        isBetter = true;
    }
    return isBetter;
}

}  // namespace

// Returns the sum of distances after the fit, or the one before if nothing was gained. Either
// belongs to a pinhole with this focal length and sensor, not to the lens with its distortion.
double OptimizeFocalFromRefPoints(const Points& points, const CamExternalParams& pose, CamInternalParams& lens) {
    TrialCamera trial(points, PinholeOf(lens), pose);
    const double before = trial.SumOfDistances();
    double least = before;
    // A focal length of 0 or less may fit by numbers alone, so it is refused even if the sum fell.
    // The lens is written only after both checks.
    if (!trial.Improve({{&trial.Lens.FocalX, lens.SensorWidth}}, {.Epsilon = 1e-10, .StepBound = 0.001}, least) ||
        trial.Lens.FocalX <= 0.0) {
        return before;
    }
    lens.FocalX = lens.FocalY = trial.Lens.FocalX;
    lens.ForgetExtensionRadius();
    return least;
}

bool OptimizeInternalFromRefPoints(const Points& points, const CamExternalParams& pose, CamInternalParams& lens) {
    constexpr std::size_t FewestPoints = 5;  // for the unknowns of a lens
    if (points.size() < FewestPoints) return false;
    TrialCamera trial(points, PinholeOf(lens), pose);
    CamInternalParams& found = trial.Lens;
    found.PrincipalX = lens.PrincipalX;
    found.PrincipalY = lens.PrincipalY;
    std::vector<Unknown> unknowns;
    // The sensor's width stays fixed: scaling focal length, sensor and principal point together
    // changes no picture, so with the width free too there would be no single answer. As FocalY
    // follows FocalX, the height takes up any difference in scale between u and v.
    for (double* const length : {&found.SensorHeight, &found.FocalX, &found.PrincipalX, &found.PrincipalY})
        unknowns.push_back({length, lens.SensorWidth});
    double least = trial.SumOfDistances();
    if (!trial.Improve(unknowns, Thorough(0.01, 100), least) || found.FocalX <= 0.0 || found.SensorHeight <= 0.0)
        return false;

    // Just the fitted values go back; the distortion of the lens stays, though the fit ran without
    // it.
    lens.SensorHeight = found.SensorHeight;
    lens.FocalX = lens.FocalY = found.FocalX;
    lens.PrincipalX = found.PrincipalX;
    lens.PrincipalY = found.PrincipalY;
    lens.ForgetExtensionRadius();
    return true;
}

// If it returns false, the pose is as before. The same holds for the two functions below.
bool OptimizeOrientationFromRefPoints(const Points& points, const CamInternalParams& lens, CamExternalParams& pose) {
    return ImprovePose(points, lens, pose, OptimisationMatrixType::Orientation, Thorough(1.0, 300));
}

bool OptimizePositionFromRefPoints(const Points& points, const CamInternalParams& lens, CamExternalParams& pose) {
    return ImprovePose(points, lens, pose, OptimisationMatrixType::Position, Thorough(1.0, 300));
}

bool OptimizePoseFromRefPoints(const Points& points, const CamInternalParams& lens, CamExternalParams& pose) {
    return ImprovePose(points, lens, pose, OptimisationMatrixType::Pose, Thorough(20.0, 800));
}

// Works in two steps: first the pose alone, as far as it isn't kept, then the focal length
// together with the same parts of the pose. If the second step gains too little, the result of the
// first stays. With position and orientation both kept, just the focal length is fitted.
void FitPhotograph(const Points& points, unsigned kept, CamInternalParams& lens, CamExternalParams& pose) {
    using Keep = KylTextureMap::Keep;
    constexpr double ClearlyLess = 0.8;  // any further unknown follows the noise a little
    const Control control = Thorough(20.0, 800);
    const bool seeksPosition = !(kept & Keep::Position), seeksOrientation = !(kept & Keep::Orientation);
    if (seeksPosition || seeksOrientation) {
        ImprovePose(points, lens, pose,
                    !seeksPosition      ? OptimisationMatrixType::Orientation
                    : !seeksOrientation ? OptimisationMatrixType::Position
                                        : OptimisationMatrixType::Pose,
                    control);
    }
    TrialCamera trial(points, WithoutHigherTerms(lens), pose);
    std::vector<Unknown> unknowns{{&trial.Lens.FocalX, lens.SensorWidth}};
    if (seeksPosition) trial.Pose.AddPosition(unknowns);
    if (seeksOrientation) trial.Pose.AddOrientation(unknowns);
    // Sets the bar a fifth lower: from a sum of 0.10, the fit must get below 0.08 for the focal
    // length to change.
    double least = ClearlyLess * trial.SumOfDistances();
    if (!trial.Improve(unknowns, control, least) || !(trial.Lens.FocalX > 0.0)) return;
    lens.FocalX = lens.FocalY = trial.Lens.FocalX;
    lens.ForgetExtensionRadius();
    // Focal length and pose were found together and balance each other, so they are taken over
    // together.
    pose = trial.Pose.InWorld();
}

// Writes a row for each point: five values of its own, then the camera's, the same in each row.
// The caller provides a matrix that is large enough; further rows and columns stay untouched.
void GetPoseEstimationLVMMatrix(Math::Algebra::Matrix& rows, const Points& points, const CamInternalParams& lens,
                                const CamExternalParams& pose, OptimisationMatrixType type) {
    std::vector<double> camera = {lens.FocalX,  lens.SensorWidth, lens.SensorHeight, lens.Aspect,    lens.PixelSize,
                                  lens.CentreX, lens.CentreY,     lens.PrincipalX,   lens.PrincipalY};
    camera.insert(camera.end(), lens.K.begin(), lens.K.end());
    camera.insert(camera.end(), {lens.P1, lens.P2});
    GPointDouble known = pose.GetPosition();
    // What is not sought goes along as known: the angles if the position is sought, the position
    // if the orientation is. For a whole pose these three columns are missing.
    if (type == OptimisationMatrixType::Position) pose.GetOrientation().GetEuler(known.x, known.y, known.z);
    if (type != OptimisationMatrixType::Pose) camera.insert(camera.end(), {known.x, known.y, known.z});

    for (unsigned i = 0; i < points.size(); ++i) {
        const GPointDouble &p = points[i]->Point, &seen = points[i]->ImagePoint;
        const std::array own = {p.x, p.y, p.z, seen.x, seen.y};
        assert(i < rows.nRows && own.size() + camera.size() <= rows.nCols);
        // The inner copy returns where it stopped, so the camera's values follow right behind the
        // point's five.
        std::ranges::copy(camera, std::ranges::copy(own, rows[i]).out);
    }
}

// Finds where a * x + b becomes 0, starting at x0: a = 2 and b = -6 lead to about 3. The parameter
// is a copy that serves as the minimiser's variable, so the caller's value stays.
double EstimateAXmB(double a, double b, double x0) {
    Math::LevenbergMarquardt::Minimize(
        {&x0, 1}, 1, [&](std::span<const double> x, std::span<double> residual) { residual[0] = a * x[0] + b; });
    return x0;
}

}  // namespace kyl::Texture
