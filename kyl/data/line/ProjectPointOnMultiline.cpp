// Along a direction, each segment is looked at as on a screen across the line: there, its point nearest to the line's
// own place is sought. On a parallel screen, places are those across the direction; in a perspective view they are
// divided by the depth, and what lies behind the eye is cut off first.
#include "kyl/data/line/ProjectPointOnMultiline.h"

#include <algorithm>
#include <limits>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/PolylineFeet_internal.h"
#include "kyl/data/primitive/GPointComp.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Point2D.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/selection/GCompSel.h"

namespace kyl::Algo::Projection {

using Math::Algebra::Vector2D;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Math::Utility::ZERO_DBLE;
using Input = ProjectPointOnMultiline::Input;
using Output = ProjectPointOnMultiline::Output;
using ExitCode = ProjectPointOnMultiline::ExitCode;

namespace {

constexpr double Largest = std::numeric_limits<double>::max();

bool IsVisible(const GPointDouble& p, const Input& iParam) {
    return !iParam.ClippingPlane || iParam.ClippingPlane->IsPointVisible(p, s_AbsoluteAccuracy);
}

Result<Output, ExitCode> ProjectOnSinglePoint(const GPointDouble& p, const Input& iParam) {
    const GVector3* const direction = iParam.Direction ? &*iParam.Direction : nullptr;
    const Selection::GCompSel pick(iParam.Point, direction, iParam.Aperture.value_or(0.0), 0,
                                   iParam.ScreenNormal ? &*iParam.ScreenNormal : nullptr, nullptr);
    if (!Selection::GPointComp_IsSelected(Data::GComp::GCompType::Point, p, pick)) return {{}, ExitCode::NoProjection};
    const GVector3 way = p - iParam.Point;
    const double depth = direction ? Dot(way, *direction) : 0.0;
    return {{p, direction ? depth * depth : way.SquareLength(), 0}, ExitCode::Success};
}

Result<Output, ExitCode> FindClosest(const GMultiLine& line, const Input& iParam) {
    Output best{{}, Largest, -1};
    const auto offer = [&](const GPointDouble& p, std::size_t segment) {
        const double distance = (p - iParam.Point).SquareLength();
        if (distance < best.SquaredDistance && IsVisible(p, iParam)) best = {p, distance, std::int32_t(segment)};
    };
    const std::size_t last = line.GetPointCount() - 1;
    for (std::size_t i = 0; i < last; ++i) {  // the end of a segment is left to the next one
        const SegmentFoot foot = FootOnSegment(iParam.Point, line.GetPoint(i), line.GetPoint(i + 1));
        if (!foot.IsEnd)
            offer(foot.Point, i);
        else if (i + 1 == last && !line.IsClosed())
            offer(foot.Point, last);
    }
    if (best.SegmentIndex < 0) return {{}, ExitCode::NoProjection};
    return {best, ExitCode::Success};
}

class RaySearch {
public:
    explicit RaySearch(const Input& iParam)
        : m_Input(iParam),
          m_IsPerspective(iParam.ScreenNormal),
          m_Limit(iParam.OnlyIntersection ? s_AbsoluteAccuracySquare : Largest) {
        m_Frame.InitLandmarkZ(m_IsPerspective ? *iParam.ScreenNormal : *iParam.Direction);
    }

    Result<Output, ExitCode> Run(const GMultiLine& line) {
        if (m_IsPerspective) {
            GPointDouble target;
            if (Math::Projection::ProjPtPlane(target, GPointDouble(0, 0, 1), GVector3::ZDir, GPointDouble(),
                                              m_Frame * *m_Input.Direction) != 0) {
                return {{}, ExitCode::NoProjection};
            }
            m_Target = {target.x, target.y};
        }
        const std::size_t last = line.GetPointCount() - 1;
        Seen a = Look(line.GetPoint(0));
        for (std::size_t i = 0; i < last; ++i) {
            const Seen b = Look(line.GetPoint(i + 1));
            TestSegment(a, b, std::int32_t(i), i + 1 == last && !line.IsClosed());
            a = b;
        }
        if (m_Best.SegmentIndex < 0) return {{}, ExitCode::NoProjection};
        return {m_Best, ExitCode::Success};
    }

private:
    struct Seen {
        GPointDouble World;
        GVector3 View;  // from the point, in the frame: z is the depth
    };

    Seen Look(const GPointDouble& p) const { return {p, m_Frame * (p - m_Input.Point)}; }
    static Seen Between(const Seen& a, const Seen& b, double t) {
        return {a.World + t * (b.World - a.World), a.View + t * (b.View - a.View)};
    }
    Vector2D OnScreen(const GVector3& v) const {
        return m_IsPerspective ? Vector2D{v.x / v.z, v.y / v.z} - m_Target : Vector2D{v.x, v.y};
    }

    void TestSegment(Seen a, Seen b, std::int32_t index, bool endsLine) {
        if (m_IsPerspective) {
            const double depthA = a.View.z - s_AbsoluteAccuracy, depthB = b.View.z - s_AbsoluteAccuracy;
            if (depthA < 0.0 && depthB < 0.0) return;
            if (depthA < 0.0 || depthB < 0.0) {
                Seen& behind = depthA < 0.0 ? a : b;
                behind = Between(a, b, depthA / (depthA - depthB));
                behind.View.z = s_AbsoluteAccuracy;
            }
        }
        const Vector2D start = OnScreen(a.View), d = OnScreen(b.View) - start;
        const double square = d.SquareLength();
        double t = -1.0;
        if (square >= ZERO_DBLE)
            t = -Dot(d, start) / square;
        else if (m_IsPerspective && b.View.z < a.View.z)
            t = 1.0;

        const bool isEnd = t >= 1.0;
        // The next segment starts there, and has the same point; but with planes, it may be hidden as a whole.
        if (isEnd && square >= ZERO_DBLE && !endsLine && !m_Input.ClippingPlane) return;
        t = std::clamp(t, 0.0, 1.0);
        double distance = (start + t * d).SquareLength();
        if (distance < s_AbsoluteAccuracySquare && t > 0.0 && t < 1.0) distance = 0.0;
        const double inSpace = m_IsPerspective ? t * a.View.z / (b.View.z - (b.View.z - a.View.z) * t) : t;
        if (isEnd && endsLine) ++index;
        Offer(Between(a, b, inSpace), distance, index, a.World, b.World);
    }

    void Offer(Seen found, double distance, std::int32_t index, const GPointDouble& a, const GPointDouble& b) {
        const auto isBehind = [&] { return m_Input.SignedDirection && !m_IsPerspective && found.View.z < 0.0; };
        if (isBehind()) return;
        const bool isNearer = std::abs(found.View.z) < std::abs(m_Depth);
        if (m_Input.Aperture) {
            const double aperture = *m_Input.Aperture;
            if (distance > aperture * aperture || !isNearer || !IsVisible(found.World, m_Input)) return;
            m_Best.SquaredDistance = found.View.z * found.View.z;
        } else {
            const bool isAsClose = !m_IsPerspective && isNearer && distance - m_Limit <= s_AbsoluteAccuracySquare;
            if (!(distance < m_Limit) && !isAsClose) return;
            if (!IsVisible(found.World, m_Input)) {
                const std::optional<GPointDouble> onPlane = ClosestCut(a, b);
                if (!onPlane) return;
                found = Look(*onPlane);
                distance = OnScreen(found.View).SquareLength();
                if (isBehind() || !(distance < m_Limit)) return;
            }
            m_Limit = m_Best.SquaredDistance = distance;
        }
        m_Depth = found.View.z;
        m_Best.ProjectedPoint = found.World;
        m_Best.SegmentIndex = index;
    }

    // Where the segment leaves what is visible, as near to the line as possible.
    std::optional<GPointDouble> ClosestCut(const GPointDouble& a, const GPointDouble& b) const {
        std::optional<GPointDouble> closest;
        double best = Largest;
        for (const auto& plane : *m_Input.ClippingPlane) {
            GPointDouble cut;
            if (Math::Intersection::IntPlaneLine(cut, plane.Center, plane.Normal, a, b,
                                                 Math::Intersection::WriteCrossing::OnlyBetween) !=
                Math::Intersection::PlaneCrossing::Between)
                continue;
            if (!IsVisible(cut, m_Input)) continue;
            const double distance =
                Math::Distance::SquareDistPtInfLine(cut, m_Input.Point, m_Input.Point + *m_Input.Direction);
            if (distance < best) best = distance, closest = cut;
        }
        return closest;
    }

    const Input& m_Input;
    const bool m_IsPerspective;
    Matrix3x3 m_Frame;
    Vector2D m_Target;  // the place of the line on a perspective screen
    double m_Limit;     // the smallest distance so far
    double m_Depth = Largest;
    Output m_Best{{}, 0.0, -1};
};

Result<Output, ExitCode> Run(const Input& iParam) {
    const GMultiLine& line = iParam.Multiline.Convert();
    if (line.IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    if (!IsFinite(iParam.Point)) return {{}, ExitCode::NoProjection};
    if (iParam.Direction && iParam.Direction->equals({})) return {{}, ExitCode::NullDirection};
    if (iParam.Aperture && !(*iParam.Aperture > 0.0)) return {{}, ExitCode::InvalidAperture};
    if (iParam.ScreenNormal && iParam.ScreenNormal->equals({})) return {{}, ExitCode::NullScreenNormal};

    if (line.GetPointCount() == 1) return ProjectOnSinglePoint(line.GetPoint(0), iParam);
    return iParam.Direction ? RaySearch(iParam).Run(line) : FindClosest(line, iParam);
}

}  // namespace

Result<Output, ExitCode> ProjectPointOnMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, iParam.Point, iParam.Direction, iParam.SignedDirection, iParam.OnlyIntersection,
              iParam.ScreenNormal, iParam.Aperture, iParam.ClippingPlane);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Projection
