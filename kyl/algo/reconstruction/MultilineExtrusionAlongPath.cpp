// Each copy of the profile is made from the one before, by the least turn that takes the path's tangent there to the
// next one (parallel transport): so the sweep doesn't twist, unless a guide asks for it. Round a closed path
// that isn't flat, the profile comes back turned about the tangent (holonomy); for a closed volume that turn is taken
// back, evenly along the way.
#include "kyl/algo/reconstruction/MultilineExtrusionAlongPath.h"

#include <cmath>
#include <deque>

#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/reconstruction/MeshFromMultilines.h"
#include "kyl/algo/toolbox/multiline/SplitMultiline.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/line/ShapeMeasures.h"
#include "kyl/data/line/ValidPoints_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using ExitCode = MultilineExtrusionAlongPath::ExitCode;
using Input = MultilineExtrusionAlongPath::Input;

namespace {

// Null when there is no guide to be found.
GVector3 TowardsGuide(const GPointDouble& p, const Multiline& guide) {
    const auto [foot, code] = Projection::ProjectPointOnMultiline::Compute({p, guide});
    return code == Projection::ProjectPointOnMultiline::ExitCode::Success ? foot.ProjectedPoint - p : GVector3();
}

// At a share of one of its segments.
GVector3 TangentOf(const Multiline& path, unsigned segment, double share) {
    return Approximation::MultilineTangentMeanOnPoint::Compute({path, segment, share}).Output;
}

GPointDouble OriginOfProfile(const Input& iParam) {
    GPointDouble centroid;
    MultilineToolbox::ExtractLinearCentroid(iParam.Profile, centroid);
    return iParam.ProfileOrigin.value_or(centroid);
}

// The motion along a segment of the path that takes the origin to the target. Where the guide touches the path it has
// no say, and where the path has no tangent the profile is only shifted.
Matrix3x4 MotionAlong(const Multiline& path, unsigned segment, const GPointDouble& origin, const GPointDouble& target,
                      const std::optional<Multiline>& guide) {
    const GVector3 before = TangentOf(path, segment, 0.0), after = TangentOf(path, segment, 1.0);
    Matrix3x3 turn;
    const bool isGuided = guide && turn.InitRot(after, TowardsGuide(path[segment + 1], *guide), before,
                                                TowardsGuide(path[segment], *guide)) == 0;
    if (!isGuided && turn.InitRot(after, before) != 0) turn = Matrix3x3();
    return Matrix3x4(turn, target - turn * origin);
}

// Adds a profile for each further point of the path, at one end of the list.
void SweepProfile(std::deque<Multiline>& profiles, bool appendAtBack, const Multiline& path, const Input& iParam) {
    Thermometer share(double(path.GetPointCount()) / iParam.PathToFollow.GetPointCount(), iParam.ProgressBar);
    General::ThermProgress steps(&share, path.GetPointCount());
    if (path.IsEmpty()) return;
    const GVector3 offset = OriginOfProfile(iParam) - path[0];
    for (unsigned i = 0; i + 1 < path.GetPointCount(); ++i) {
        Multiline profile = (appendAtBack ? profiles.back() : profiles.front()).Clone();
        if (iParam.TurnWithPath) {
            profile.Transform(MotionAlong(path, i, path[i] + offset, path[i + 1] + offset, iParam.SecondPath));
        } else {
            profile.Translate(path[i + 1] - path[i]);
        }
        profiles.insert(appendAtBack ? profiles.end() : profiles.begin(), profile);
        steps.Progress(1.0, ProgressMode::Increment);
    }
}

// Makes the last of the profiles round a closed path the same as the first.
void Untwist(std::deque<Multiline>& profiles, const Multiline& path, const GPointDouble& origin) {
    const GVector3 axis = TangentOf(path, 0, 0.0).Normalized();
    double sine = 0.0, cosine = 0.0;
    for (unsigned k = 0; k < profiles.front().GetPointCount(); ++k) {
        const GVector3 from = Cross(axis, profiles.back()[k] - origin), to = Cross(axis, profiles.front()[k] - origin);
        sine += Dot(axis, Cross(from, to));
        cosine += Dot(from, to);
    }
    const double anglePerLength = std::atan2(sine, cosine) / path.GetLength();
    double length = 0.0;
    for (unsigned i = 1; i + 1 < path.GetPointCount(); ++i) {
        length += (path[i] - path[i - 1]).Length();
        Matrix3x4 turn;
        if (turn.InitRot(origin + (path[i] - path[0]), TangentOf(path, i, 0.0), anglePerLength * length, 0) == 0)
            profiles[i].Transform(turn);
    }
    profiles.back() = profiles.front();
}

bool FillEnds(Mesh& mesh) {
    bool areFilled = true;
    for (MeshHole& hole : MeshHole_Helpers::ExtractAllHoles(mesh, nullptr))
        areFilled &= FillHole2D::Compute({}, {&mesh, &hole}) == FillHole::ExitCode::Success;
    return areFilled;
}

}  // namespace

Result<Mesh, ExitCode> MultilineExtrusionAlongPath::Compute(const Input& iParam) {
    KYL_TRACE(iParam.PathToFollow, iParam.Profile, iParam.ProgressBar, iParam.ClosedVolume,
              iParam.IntersectionProfileWithPath, iParam.SecondPath, iParam.TurnWithPath);
    if (iParam.PathToFollow.GetPointCount() < 2) return {{}, ExitCode::PathTooShort};
    if (iParam.Profile.GetPointCount() < 2) return {{}, ExitCode::ProfileTooShort};
    if (!HasOnlyValidPoints(iParam.PathToFollow) || !HasOnlyValidPoints(iParam.Profile) ||
        !iParam.ProfileOrigin.value_or(GPointDouble()).IsValid())
        return {{}, ExitCode::NoMesh};

    const bool turnsIntoRing = iParam.ClosedVolume && iParam.TurnWithPath && iParam.PathToFollow.IsClosed();
    Multiline forward = iParam.PathToFollow, backward;
    if (iParam.IntersectionProfileWithPath) {
        using MultilineToolbox::SplitMultiline;
        const auto [parts, code] = SplitMultiline::Compute({iParam.PathToFollow, *iParam.IntersectionProfileWithPath});
        if (code != SplitMultiline::ExitCode::Success) return {{}, ExitCode::IntersectionNotOnPath};
        forward = parts.SecondMultiline;
        if (turnsIntoRing) {  // once round: swept both ways, the two ends wouldn't meet
            for (unsigned i = 1; i < parts.FirstMultiline.GetPointCount(); ++i)
                forward.InsertBack(parts.FirstMultiline[i], 0.0);
        } else {
            backward = parts.FirstMultiline;
            backward.Reverse();
        }
    }
    std::deque<Multiline> profiles{iParam.Profile};
    SweepProfile(profiles, true, forward, iParam);
    SweepProfile(profiles, false, backward, iParam);
    if (turnsIntoRing) Untwist(profiles, forward, OriginOfProfile(iParam));

    auto [loft, code] = MeshFromMultilines::Compute(
        {.Multilines = std::vector<Multiline>(profiles.begin(), profiles.end()), .OrientNormals = true});
    if (code != MeshFromMultilines::ExitCode::Success) return {{}, ExitCode::NoMesh};
    Mesh& mesh = loft.OutputMesh;
    const bool isAsAsked = !iParam.ClosedVolume || iParam.PathToFollow.IsClosed() || FillEnds(mesh);
    if (!mesh.IsEmpty() && mesh.Convert().GetVolume(nullptr, false) < 0.0) mesh.FlipTriangleRotation(true, true);
    return {mesh, isAsAsked ? ExitCode::Success : ExitCode::NotClosed};
}

}  // namespace kyl::Algo::Reconstruction
