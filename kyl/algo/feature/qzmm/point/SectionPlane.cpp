// The plane in which the points of an extended surface point are measured.
#include <algorithm>
#include <cmath>

#include "kyl/algo/feature/qzmm/point/PointRun_internal.h"
#include "kyl/algo/intersection/IntersectionMultilinePlane.h"

namespace kyl::Data::Feature::QZMM {

namespace {

using Types = std::vector<SurfacePointTypeId>;

constexpr double CoplanarityTolerance = 0.01;  // nominal points are often written with two or three decimals

// The points that are given, and measured directly.
Types UsableTypes(const PointRun& run, const PointList& points) {
    // The order of the list is kept, and it matters: the first usable point becomes the origin of
    // a plane made from points, and the first three distinct ones decide whether they are
    // collinear.
    Types types;
    for (const auto& point : points)
        if (run.Has(point.Type) && !point.IsDerived) types.push_back(point.Type);
    return types;
}

// Of points that coincide, the first is kept: a drawing may give one place for two purposes.
Types KeepDistinctNominalPoints(const PointRun& run, const Types& types) {
    Types distinct;
    for (const SurfacePointTypeId type : types) {
        const auto coincides = [&](SurfacePointTypeId other) {
            return (run.Nominal(other).Center - run.Nominal(type).Center).SquareLength() <
                   Math::Utility::s_AbsoluteAccuracySquare;
        };
        // Compared with the points already kept, so A, B and a second point at A's place give A,
        // B.
        if (std::ranges::none_of(distinct, coincides)) distinct.push_back(type);
    }
    return distinct;
}

GVector3 Direction(const PointRun& run, SurfacePointTypeId from, SurfacePointTypeId to) {
    return (run.Nominal(to).Center - run.Nominal(from).Center).Normalized();
}

bool AreFirstThreePointsCollinear(const PointRun& run, const Types& types) {
    if (types.size() < 3) return false;
    // The cosine tells the side as well as the line: points at x = 0, 5 and 9 give 1 and count as
    // collinear, points at 0, 5 and -9 give -1 and don't.
    const double cosine = Dot(Direction(run, types[0], types[1]), Direction(run, types[0], types[2]));
    // Negated, so that a cosine that is not a number counts as not collinear.
    if (!(1.0 - cosine < Math::Utility::s_AbsoluteAccuracy)) return false;
    const auto name = ProcessingSpecificities::GetSurfacePointTypeName;
    LogWarning(run.Params, "following points are collinear: {}', '{}' and '{}'", name(types[0]), name(types[1]),
               name(types[2]));
    return true;
}

}  // namespace

// DefineSectionPlane takes the answer as an argument; asking anew would log the warning once more.
bool AreNominalPointsCollinear(const PointRun& run, const PointList& points) {
    return AreFirstThreePointsCollinear(run, KeepDistinctNominalPoints(run, UsableTypes(run, points)));
}

FPlane DefineSectionPlane(const PointRun& run, const PointList& points, bool areCollinear) {
    const Types usable = UsableTypes(run, points), distinct = KeepDistinctNominalPoints(run, usable);
    GPointDouble origin;
    GVector3 normal;
    if (run.Has(SECTION_PLN)) {
        // A given plane wins over the points, which still have to pass the check for coplanarity
        // below.
        LogStep(run.Params, "use given section plane from 'SECTION_PLN'");
        origin = run.Nominal(SECTION_PLN).Center;
        normal = run.Nominal(SECTION_PLN).Normal;
    } else if (usable.size() <= 2) {
        // Usable points are counted here, not distinct ones: three points of which two coincide go
        // on to the last branch, which makes a plane from their line.
        return {};
    } else if (distinct.size() >= 3 && !areCollinear) {
        origin = run.Nominal(distinct[0]).Center;
        normal = Cross(Direction(run, distinct[0], distinct[1]), Direction(run, distinct[0], distinct[2]));
    } else {  // the points give only a line: the plane also holds the normal of the first
        const SurfacePointTypeId first = distinct[0];
        origin = run.Nominal(first).Center;
        // The farthest point gives the direction that is least disturbed by rounding. If all
        // points coincide it has no length, and the check below throws.
        const SurfacePointTypeId farthest = std::ranges::max(
            usable, {}, [&](SurfacePointTypeId type) { return (run.Nominal(type).Center - origin).Length(); });
        normal = Cross(run.Nominal(first).Normal, Direction(run, first, farthest));
    }
    // One check for all branches: a given normal of zero length, or a cross product of parallel
    // vectors, ends here.
    if (!normal.Normalized().IsValid())
        throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_DATA, "impossible to define section plane");

    const FPlane plane(origin, normal.Normalized());
    DumpOf(run.Params).Feature("ComputedSectionPlane", plane);
    // Points from the fourth on had no part in making the plane, so this is where they are tested:
    // one that lies 0.02 mm off it throws, one at 0.005 mm passes.
    for (const SurfacePointTypeId type : usable) {
        if (std::abs(Dot(run.Nominal(type).Center - origin, plane.Normal)) > CoplanarityTolerance)
            throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_DATA, "input points are not coplanar");
    }
    return plane;
}

GPointDouble ProjectLineOnSectionPlane(const InputParameter& params, const Multiline& line, const FPlane& plane,
                                       const std::string& name) {
    using General::KylString;
    DumpOf(params).Multiline("iLineToIntersect", line);
    DumpOf(params).Feature("iSectionPlane", plane);
    const auto crossings = Algo::Intersection::IntersectionMultilinePlane::Compute({line, plane}).Output.Points;
    // The crossings are dumped before their count is judged, so that a failed run shows them too.
    for (std::size_t i = 0; i < crossings.size(); ++i)
        DumpPoint(params, KylString::Format("%s_%02d", name, int(i)).ToUTF8(), crossings[i], {});
    if (crossings.size() == 1) return crossings[0];

    const char* const message =
        crossings.empty() ? "impossible to compute point '%s', result of the line projection on section plane"
                          : "multiple possible points '%s' found, result of the line projection on section plane";
    throw E_QZMM_Exception(QZ_EXIT_CODE__IMPOSSIBLE_TO_PROJECT, KylString::Format(message, name));
}

}  // namespace kyl::Data::Feature::QZMM
