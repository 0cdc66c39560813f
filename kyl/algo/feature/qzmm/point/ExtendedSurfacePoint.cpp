// The points of an edge or a flange (AC and the B codes). Each code is a list of points, and one routine runs them all.
//
// It works as a measuring machine does on a part that lies a little off: it probes a point, shifts its frame by the
// deviation, and so meets the next point at the right distance from the edge. Here the data are shifted, a copy of
// them. There are thus two frames: the nominal points and all that is being computed lie in the shifted one, and
// results are shifted back when they are stored.
#include <algorithm>
#include <cassert>
#include <cmath>

#include "kyl/algo/extraction/contour/ExtractMultilineHighestVertex.h"
#include "kyl/algo/feature/qzmm/point/PointRun_internal.h"
#include "kyl/algo/intersection/IntersectionBetweenPlanes.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Data::Feature {

using namespace QZMM;
using Steps = ProcessingSpecificities;
using Point = MF_ExtendedSurfacePoint::PointComputation;

// The reference points into the feature's own nominal data, which no shift touches: the scan is
// moved towards the nominal points, not the other way round. A missing point throws, so callers
// use the result without a test.
const FSurfacePoint& PointRun::Nominal(SurfacePointTypeId type) const {
    if (!Has(type)) throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_DATA, "missing input point");
    return *Feature.GetInputData(type)->getNominal();
}

// For lines that a computation can't do without. Where a missing line is allowed, as in
// ComputeRightAnglePoint, the feature's own getter is used and the result tested for being empty.
const Multiline& PointRun::Line(LineForSplineComputationTypeId type) const {
    const auto entry = Feature.InputLineData.find(type);
    if (entry == Feature.InputLineData.end())
        throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_DATA, "missing input line");
    return entry->second;
}

namespace {

// ---- The lists

using enum Point::Shift;

Point Probed(SurfacePointTypeId type, Point::Shift shift) { return {.Type = type, .AlignmentMode = shift}; }

Point Optional(SurfacePointTypeId type) { return {.Type = type, .IsOptional = true}; }

// RightAngle is the mode that IsCutAtCorner looks for. A point of this kind may thus be taken from
// the corner even if the input points are not collinear.
Point Cut(SurfacePointTypeId type, Point::Shift shift) {
    return {.Type = type, .AlignedMode = Point::IfCollinear::RightAngle, .AlignmentMode = shift};
}

// The section passes through the centre of the first point. Its normal is that of the first point
// if second is None, else the cross product of both normals, so these two must not be parallel.
Point Highest(SurfacePointTypeId type, SurfacePointTypeId first, SurfacePointTypeId second) {
    return {.Type = type,
            .Method = Point::Way::HighestPoint,
            .AlignmentMode = AlongNormal,
            .FirstType = first,
            .SecondType = second};
}

// The first and second type must stand earlier in the same list and be output, as their computed
// results are read back; of the plane only the nominal is used.
Point Corner(SurfacePointTypeId type, Point::Shift shift, SurfacePointTypeId first, SurfacePointTypeId second,
             SurfacePointTypeId plane) {
    return {.Type = type,
            .Method = Point::Way::EdgePoint,
            .AlignmentMode = shift,
            .IsDerived = true,
            .FirstType = first,
            .SecondType = second,
            .ThirdType = plane};
}

// Serves only to shift the data. As it isn't stored, the same type can come again later in the
// list and deliver the real result, as CORNER_PT does in BD.
Point ProbedCorner(SurfacePointTypeId type) {
    Point point = Corner(type, AlongNormal, PRE_PROBING_PT1, PRE_PROBING_PT2, CORNER_PLN);
    point.IsOutput = false;
    return point;
}

// The order matters: each probing point shifts the data before the form and middle points are
// measured. BP starts from this list too, so a change here alters both codes.
const PointList PointsOfBH{Probed(PRE_PROBING_PT1, Fully),
                           Probed(PRE_PROBING_MID_PT, Fully),
                           Probed(FORM_PT1, Fully),
                           Probed(MID_PT, Fully),
                           Optional(TNG_PT),
                           Optional(MID_TNG_PT)};

// ---- Checks of the input

constexpr double SameNormalCosine = 0.99999;  // a quarter of a degree

std::string NameOf(SurfacePointTypeId type) { return Steps::GetSurfacePointTypeName(type); }

// An optional point passes whatever it lacks, and Run skips it if it isn't there. For the others
// the points they refer to must exist too, unless the reference is None.
bool HasRequiredInputData(const PointRun& run, const PointList& points) {
    const auto isThere = [&](SurfacePointTypeId type) { return type == Point::None || run.Has(type); };
    return std::ranges::all_of(points, [&](const Point& p) {
        return p.IsOptional ||
               (run.Has(p.Type) && isThere(p.FirstType) && isThere(p.SecondType) && isThere(p.ThirdType));
    });
}

void CheckSameNormals(const PointRun& run, SurfacePointTypeId a, SurfacePointTypeId b) {
    if (!run.Has(a) || !run.Has(b)) return;
    // The absolute value lets opposite normals pass, as they describe the same plane. Normals one
    // degree apart give 0.99985 and are reported.
    if (std::abs(Dot(run.Nominal(a).Normal.Normalized(), run.Nominal(b).Normal.Normalized())) >= SameNormalCosine)
        return;
    Steps::ManageException(run.Params, run.Output, QZ_EXIT_CODE__BAD_INPUT_DATA,
                           "input points '" + NameOf(a) + "' and '" + NameOf(b) + "' have different normals");
}

// ---- Geometry

constexpr double LargestSquareMiss = 0.01;  // between the normal of a point and the section: 0.1 mm
constexpr double CrossingSlack = 1e-9;      // of a segment, lest rounding lose a crossing at a vertex

// Height is signed and counts from the origin along the axis. SquareMiss is the squared distance
// that remains between the place on the line and the axis, so it must be compared with squared
// limits.
struct Crossing {
    GPointDouble Point;
    double Height = 0.0;
    double SquareMiss = 0.0;
};

// Where a line passes an axis, as seen along that; of several places the highest that is within reach.
std::optional<Crossing> HighestCrossing(const Multiline& line, const GPointDouble& origin, const GVector3& axis,
                                        double reach) {
    // Removes the part of a vector along the axis, which holds only if the axis has unit length.
    const auto across = [&](const GVector3& v) { return v - axis * Dot(v, axis); };
    std::optional<Crossing> best;
    // Adding to i rather than subtracting from the count matters: the count of an empty line less
    // one would wrap round if unsigned.
    for (unsigned i = 0; i + 1 < line.GetPointCount(); ++i) {
        const GVector3 segment = line[i + 1] - line[i], step = across(segment);
        // A segment parallel to the axis shrinks to a point in this view, and the division below
        // would be by nearly zero.
        if (step.SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare) continue;
        // The place on the segment nearest to the axis, as a fraction of its length. If the
        // segment runs from 1 to 5 across the axis and the origin lies at 3, this gives 2 * 4 / 16
        // = 0.5.
        const double t = Dot(origin - line[i], step) / step.SquareLength();
        // A vertex at t = 1 is left to the following segment, where it has t = 0. The negated form
        // also refuses a t that is not a number.
        if (!(t >= -CrossingSlack && t < 1.0)) continue;
        const GPointDouble p = line[i] + segment * t;
        const double height = Dot(p - origin, axis);
        // With crossings at heights -2 and 3, a reach of 5 yields the one at 3, but a reach of 2.5
        // the one at -2. The limit applies in both directions, the choice goes by signed height.
        if (std::abs(height) <= reach && (!best || height > best->Height))
            best = {p, height, across(p - origin).SquareLength()};
    }
    return best;
}

// Picks one of the line's own vertices and doesn't interpolate, so the result is as fine as the
// spacing of the line. If the extraction fails it throws, and no caller here needs to handle a
// missing vertex.
GPointDouble HighestVertex(const Multiline& line, const GVector3& up) {
    using Highest = Algo::Extraction::ExtractMultilineHighestVertex;
    const auto [vertex, code] = Highest::Compute({line, up});
    if (code != Highest::ExitCode::Success) {
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                               "impossible to create section line: no points have been found");
    }
    return line[vertex.VertexIndex];
}

// Keeps only the deviation along the normal, which must have unit length. For a centre at (0, 0,
// 0) with normal (0, 0, 1), the point (2, 3, 0.5) becomes (0, 0, 0.5).
GPointDouble FootOnNormal(const GPointDouble& p, const FSurfacePoint& nominal) {
    return nominal.Center + nominal.Normal * Dot(p - nominal.Center, nominal.Normal);
}

// Whatever is not one of the three types named here counts as PPP1, also middle, tangent and cut
// points.
SubprocessingData::Role SurfaceRole(SurfacePointTypeId type) {
    using enum SubprocessingData::Role;
    return type == PRE_PROBING_PT2 ? PPP2 : type == FORM_PT1 ? M : type == FORM_PT2 ? N : PPP1;
}

// Other covers the edge that BP cuts with SECTION_PLN, and also the last corner of BN, which rests
// on TNG_PT and FORM_PT2.
EdgePointData::Role EdgeRole(const Point& point) {
    using enum EdgePointData::Role;
    if (point.ThirdType != CORNER_PLN) return Other;
    if (point.FirstType == PRE_PROBING_PT1 && point.SecondType == PRE_PROBING_PT2) return OfProbingPoints;
    return point.FirstType == FORM_PT1 && point.SecondType == FORM_PT2 ? OfFormPoints : Other;
}

// ---- One run

class Probing : PointRun {
public:
    Probing(const PointRun& run, const PointList& points);
    // Meant for one call per object: m_Shift keeps what it has gathered, while the caller's data
    // are put back at the end.
    void Run();

private:
    using Result = std::optional<FSurfacePoint>;  // none: the failure is logged or recorded

    Result ComputeSurfacePoint(const Point& point);
    bool IsCutAtCorner(const Point& point) const;
    // The lowering concerns projections only; highest and edge points ignore it.
    Result ComputeByMethod(const Point& point, const GVector3& lowering);
    Result ComputeRightAnglePoint(const Point& point);
    Result ComputeHighestPoint(const Point& point);
    Result ComputeEdgePoint(const Point& point);
    // These two probe lower by a vector, and raise the result by it again.
    Result ProjectPointOnComputedSection(const Point& point, const GVector3& lowering);
    Result ComputeWithSubprocessingAA(const Point& point, const GVector3& lowering);

    FSurfacePoint Found(const Point& point, const GPointDouble& position, const std::string& dumpName) const;
    Result NotFound(const Point& point, const std::string& message);
    void StoreResultAndAlign(const Point& point, const FSurfacePoint& result);

    // A reference to the caller's list, which must outlive this object. ComputeSurfacePoints sees
    // to that by running the object within the call that receives the list.
    const PointList& m_Points;
    bool m_IsFlipped = false;  // there is no section plane
    // Decided once from the nominal points, hence not affected by any shift.
    bool m_AreCollinear = false;
    // Keeps its default value for a flipped contour. It belongs to the nominal frame and is not
    // moved when the data are.
    FPlane m_Plane;
    // Computed once from the data before any shift, then moved along with them instead of being
    // cut anew.
    std::optional<VirtualSection> m_Section;
    GVector3 m_Shift;  // of the data so far
};

Probing::Probing(const PointRun& run, const PointList& points) : PointRun(run), m_Points(points) {
    // Comes before the plane is defined, as that works on the nominal points. It also means that
    // Run can meet a missing point only where the point is optional.
    if (!HasRequiredInputData(run, points))
        throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_DATA, "missing input point");
    m_IsFlipped = Params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__IS_A_FLIPPED_CONTOUR);
    LogStep(Params, m_IsFlipped ? "contour is flipped: specific mode without taking into account any section plane"
                                : "contour is not flipped: default mode");
    m_AreCollinear = AreNominalPointsCollinear(run, points);
    if (!m_IsFlipped) m_Plane = DefineSectionPlane(run, points, m_AreCollinear);
    // An edge point gets the normal of its third plane, not that of its own input point, so the
    // two should agree. Pairs that a code doesn't use are absent and pass without a message.
    CheckSameNormals(run, CORNER_PT, CORNER_PLN);
    CheckSameNormals(run, CORNER_TNG_PT, CORNER_PLN);
    CheckSameNormals(run, EDGE_MID_PT, SECTION_PLN);
}

void Probing::Run() {
    // Must be declared before the guard: locals are destroyed in reverse order, so the guard can
    // still move the caller's data back out of this pointer, also when an exception ends the run.
    std::unique_ptr<GGroup> callersData;
    ScopeBase restore;
    const auto shifts = [](const Point& point) { return point.AlignmentMode != Point::Shift::Never; };
    if (Feature.MeasuredOnTable && std::ranges::any_of(m_Points, shifts)) {
        // The copy is made before anything is changed, so if it throws, the feature still holds
        // the caller's data. Without a shifting point no copy is needed and the data are used as
        // they are.
        auto copy = std::make_unique<GGroup>(*Feature.MeasuredOnTable);
        restore.Add([&] { Feature.MeasuredOnTable = std::move(callersData); });
        callersData = std::exchange(Feature.MeasuredOnTable, std::move(copy));
    }
    for (const Point& point : m_Points) Feature.OutputData.erase(point.Type);  // lest an old result pass for a new one

    // With a line given, AC needs no section of the scan: the edge is where that line meets the
    // section plane. The first point of the list takes the result and the rest is not run. Lines
    // that lack the one for the right angle make Line throw.
    if (Params.GetProcessingName() == QZ_PROCESSING_AC && !m_IsFlipped && !Feature.InputLineData.empty() &&
        !m_Points.empty()) {
        const GPointDouble edge =
            ProjectLineOnSectionPlane(Params, Line(LINE_FOR_RIGHT_ANGLE_COMPUTATION), m_Plane, "edgePoint");
        return StoreResultAndAlign(m_Points[0], FSurfacePoint(edge, Nominal(m_Points[0].Type).Normal, 0.0));
    }

    // Has to wait until here, while m_Shift is still zero, so that from now on the section and the
    // data carry the same shift.
    if (!m_IsFlipped) m_Section = ComputeVirtualSection(*this, m_Plane);
    LogStep(Params, "projection of input points on the section");
    // The caller asks for these outputs by having the optional filled; if it is empty, nothing is
    // collected in the whole run.
    if (Output.ContourPointOutputs) {
        Output.ContourPointOutputs.emplace();  // without the entries of an earlier run
        Output.ContourPointOutputs->SectionPlane = m_Plane;
    }
    for (const Point& point : m_Points) {
        if (!Has(point.Type)) continue;
        // A point without a result shifts nothing, and the points after it are probed in the frame
        // reached so far.
        if (const Result result = ComputeSurfacePoint(point)) StoreResultAndAlign(point, *result);
    }
}

Probing::Result Probing::ComputeSurfacePoint(const Point& point) {
    if (point.Method == Point::Way::Missing)
        throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR, "missing computation method");
    // Tested before collinearity, since a cut point close to the corner is computed this way on a
    // part with points out of line as well.
    if (IsCutAtCorner(point)) return ComputeRightAnglePoint(point);
    if (m_AreCollinear) {
        if (point.AlignedMode == Point::IfCollinear::Skip) {
            LogStep(Params, "input points are aligned => do not compute current point");
            return {};
        }
        LogStep(Params, "input points are aligned => try to compute current point as if they were not aligned");
    }
    return ComputeByMethod(point, {});
}

Probing::Result Probing::ComputeByMethod(const Point& point, const GVector3& lowering) {
    switch (point.Method) {
        case Point::Way::Projection:
            // Without a section, as for a flipped contour, the point is measured on the data
            // themselves by a run of AA.
            return m_Section ? ProjectPointOnComputedSection(point, lowering)
                             : ComputeWithSubprocessingAA(point, lowering);
        case Point::Way::HighestPoint:
            return ComputeHighestPoint(point);
        case Point::Way::EdgePoint: {
            Output.SetCurrentItermediateStep("ProbeEdgePoint");
            const Result result = ComputeEdgePoint(point);
            Output.ResetItermediateStep();
            return result;
        }
        default:
            throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR, "unknown computation method");
    }
}

// In line with the points on a flat face, or less than halfway down to where the edge is probed. The face may bend on
// its way there, which the mean of its normals at both ends takes into account.
bool Probing::IsCutAtCorner(const Point& point) const {
    if (point.AlignedMode != Point::IfCollinear::RightAngle) return false;
    // The depth test below would need a face point; collinear points lie in line with the face
    // anyway.
    if (m_AreCollinear) return true;
    // Without a point on the face there is nothing to measure the depth from, so the cut counts as
    // an ordinary point.
    if (!Has(FORM_PT1)) return false;
    const FSurfacePoint &onFace = Nominal(FORM_PT1), &cut = Nominal(point.Type);
    // The face normal at the corner is the normal at FORM_PT1 less its part along the cut's
    // normal. With (0, 0, 1) on the face and (1, 0, 0) at the cut it stays (0, 0, 1), and the
    // depth is the plain difference in z.
    const GVector3 up = onFace.Normal.Normalized(), atCorner = PartAcross(up, cut.Normal.Normalized()).Normalized();
    const double depth = std::abs(Dot(cut.Center - onFace.Center, (up + atCorner).Normalized()));
    // With an offset of 4 the limit is 2: a cut point 1 below the face is taken at the corner, one
    // at exactly 2 is probed in the ordinary way.
    return depth < 0.5 * Params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__OFFSET_PROBING_POINT);
}

// The normal of a cut point on the corner, in line with those on the face, only grazes the sheet.
Probing::Result Probing::ComputeRightAnglePoint(const Point& point) {
    // Tries the sources in order: the additional line on the section plane, then the outermost
    // vertex of the section, and last an ordinary probing lower down the sheet.
    const FSurfacePoint& nominal = Nominal(point.Type);
    const Multiline edge = Feature.GetInputLineData(LINE_FOR_RIGHT_ANGLE_COMPUTATION);
    if (!edge.IsEmpty() && !m_IsFlipped) {
        LogStep(Params, "input points are aligned => compute intersection with right angle additional data");
        // The line is the caller's input and is not moved with the data, so the shift is added
        // here to bring the corner into the shifted frame.
        const GPointDouble corner = ProjectLineOnSectionPlane(Params, edge, m_Plane, "IntersectionPoint") + m_Shift;
        return Found(point, FootOnNormal(corner, nominal), "ProjectedPoint_" + NameOf(point.Type));
    }
    if (m_Section) {
        LogStep(Params, "compute the right angle position on section line");
        // No shift is added, as the section has been moved already. The highest vertex along the
        // cut's normal is where the section reaches furthest out; its foot keeps just that
        // distance.
        return Found(point, FootOnNormal(HighestVertex(m_Section->Line, nominal.Normal), nominal),
                     "Aligned_" + NameOf(point.Type));
    }
    // An additional line gets this far only for a flipped contour, as it has been used above
    // otherwise.
    if (!edge.IsEmpty()) {
        LogWarning(Params,
                   "input points are aligned => impossible to compute intersection with right angle additional data "
                   "without a section plane");
    }
    LogStep(Params, "input points are aligned => move down current point and compute as if they were not aligned");
    const GVector3 depth =
        Nominal(PRE_PROBING_PT1).Normal * Params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__OFFSET_PROBING_POINT);
    // Only the part of the depth across the cut's normal is used, so that probing lower doesn't
    // alter the distance measured along that normal. An offset of 2 along (0, 0, 1) with a cut
    // normal of (1, 0, 0) gives (0, 0, 2): the point is probed 2 lower and its result raised by 2.
    return ComputeByMethod(point, PartAcross(depth, nominal.Normal.Normalized()));
}

Probing::Result Probing::ComputeHighestPoint(const Point& point) {
    const FSurfacePoint& first = Nominal(point.FirstType);
    FPlane plane;
    plane.Center = first.Center;
    // A single reference is the section plane itself, so its normal serves directly. With two, the
    // plane contains both normals and so cuts straight through the bend between them.
    plane.Normal = point.SecondType == Point::None ? first.Normal
                                                   : Cross(first.Normal, Nominal(point.SecondType).Normal).Normalized();
    const GVector3& up = Nominal(point.Type).Normal;
    // Cut anew from the data as shifted so far, which matches the nominal centre used for the
    // plane.
    Multiline profile = ComputeSectionLine(*this, plane, up);

    LogStep(Params, "compute highest point");
    const GPointDouble highest = HighestVertex(profile, up);
    LogStep(Params, "save result");
    if (Output.SectionOutputs && Params.GetProcessingName() == QZ_PROCESSING_AC) {
        // Must follow the search for the vertex: the profile goes back to the caller's frame here,
        // while the point returned has to stay in the shifted one.
        profile.Translate(-m_Shift);
        Output.SectionOutputs->SectionLine = profile;
    }
    return Found(point, highest, NameOf(point.Type) + "_highestPoint");
}

// Intersects three planes: two through results computed earlier, with their normals, and the
// nominal third one. The corner itself is thus never probed, which works even where the scan is
// rounded or torn there.
Probing::Result Probing::ComputeEdgePoint(const Point& point) {
    using Intersection = Algo::Intersection::IntersectionBetweenPlanes;
    const auto fail = [&]() -> Result {
        Steps::ManageException(Params, Output, QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                               "impossible to compute edge point");
        return {};
    };
    // Run has erased old entries, so a null here means that the point failed in this run or stands
    // later in the list.
    const FSurfacePoint *first = Feature.GetOutputData(point.FirstType),
                        *second = Feature.GetOutputData(point.SecondType);
    if (!first || !second) return fail();
    const FSurfacePoint& third = Nominal(point.ThirdType);

    // The two results were shifted back when they were stored.
    const GPointDouble a = first->Center + m_Shift, b = second->Center + m_Shift, c = third.Center;
    // Both the extent of the planes and the tolerance follow from this value. Squared distances of
    // 9, 16 and 25 give an extent of 100 and a tolerance of 1e-10.
    const double size = 4.0 * std::max({(a - b).SquareLength(), (a - c).SquareLength(), (b - c).SquareLength()});
    std::vector<FPlane> planes = {FPlane(a, first->Normal), FPlane(b, second->Normal), FPlane(c, third.Normal)};
    for (FPlane& plane : planes) plane.Length = plane.Width = size;
    DumpOf(Params).Feature("firstPlane", planes[0]);
    DumpOf(Params).Feature("secondPlane", planes[1]);
    DumpOf(Params).Feature("cornerPlane", planes[2]);
    const auto [common, code] = Intersection::Compute({planes, size * 1e-12});
    // Success alone is not enough, as the planes may have something in common other than a single
    // point.
    if (code != Intersection::ExitCode::Success || !common.Point) return fail();

    const FSurfacePoint result(*common.Point, third.Normal, 0.0);
    DumpOf(Params).SurfacePoint("edgePoint", result);
    if (Output.ContourPointOutputs) {
        // The two centres are in the caller's frame already, so only the new point is shifted back
        // for the output. The result returned stays in the shifted frame, since
        // StoreResultAndAlign does the same to it.
        const GPointDouble edge = result.Center - m_Shift;
        Output.ContourPointOutputs->EdgePoints.push_back(
            {EdgeRole(point), Multiline{first->Center, edge}, Multiline{second->Center, edge}, edge});
    }
    return result;
}

Probing::Result Probing::ProjectPointOnComputedSection(const Point& point, const GVector3& lowering) {
    const FSurfacePoint& nominal = Nominal(point.Type);
    const std::string name = NameOf(point.Type);
    // An optional point is taken only from a stretch of section near its nominal place, lest it
    // latch on to some distant part of the line. A required point accepts any distance.
    const double reach = point.IsOptional ? m_Section->MaxDistance : std::numeric_limits<double>::max();
    const std::optional<Crossing> crossing =
        HighestCrossing(m_Section->Line, nominal.Center - lowering, nominal.Normal, reach);
    if (!crossing) return NotFound(point, "no projection found on computed section for point '" + name + "'");

    // A normal that leaves the section plane passes the line at some distance, even at the best
    // place. Limits apply to the square: a miss of 0.2 mm gives 0.04 and is an error, one of 0.05
    // mm gives 0.0025 and stays below this limit.
    if (crossing->SquareMiss >= LargestSquareMiss) {
        Steps::ManageException(
            Params, Output, QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
            InputParameter::LogFormat("error during projection of point '%s' on computed section (error distance: %f)",
                                      name.c_str(), crossing->SquareMiss));
    } else if (crossing->SquareMiss >= Math::Utility::s_AbsoluteAccuracy) {
        LogWarning(Params, "projection of point '{}' seems too far: {} (wrong associated normal?)", name,
                   crossing->SquareMiss);
    }
    return Found(point, crossing->Point + lowering, "ProjectedPoint_" + name);
}

Probing::Result Probing::ComputeWithSubprocessingAA(const Point& point, const GVector3& lowering) {
    const std::string name = NameOf(point.Type);
    LogStep(Params, "launch subprocessing AA on '{}'", name);
    // A copy, as the settings below are for this one point and must not reach the caller or the
    // next point.
    InputParameter params(Params);
    params.SetProcessingName(QZ_PROCESSING_AA);
    // Cleared first, so that an offset set by the caller doesn't act on a point that isn't
    // lowered. The plane normal is treated likewise.
    params.UnSetValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT);
    if (lowering.IsValid()) params.SetValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT, lowering);
    params.UnSetValue(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL);
    if (!m_IsFlipped) params.SetValue(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL, m_Plane.Normal);
    // A directory for each point name keeps the files of the single AA runs apart.
    params.SetValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY,
                    Params.GetStringValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY) / name);
    OutputInformation output(QZ_PROCESSING_AA);
    if (Output.ContourPointOutputs) output.SurfaceOutputs.emplace();

    MF_SurfacePoint& input = Feature.InputData.at(point.Type);
    const ScopeBase forgetData([&] { input.ClearMeasuredOnTable(); });  // they are a copy that dies with the run
    // Measures on the shifted copy, hence the centre read from the input below lies in the shifted
    // frame too.
    input.SpecificCompute(ComputationMethod::Automotive, &params, &output, Feature.MeasuredOnTable.get());

    if (const auto& surface = output.SurfaceOutputs; surface && !surface->Surface.IsEmpty()) {
        assert(Output.ContourPointOutputs);  // else the surface wasn't asked for
        // Cloned, since the entry is shifted back for the caller while the output it comes from is
        // kept as it is in SubprocessingOutputs.
        SubprocessingData entry{{surface->Cloud.Clone(), surface->Surface.Clone(), surface->Line.Clone()},
                                SurfaceRole(point.Type)};
        entry.Cloud.Translate(-m_Shift);
        entry.Surface.Translate(-m_Shift);
        entry.Line.Translate(-m_Shift);
        Output.ContourPointOutputs->Surfaces.push_back(entry);
    }
    // Tested only after the surface was collected, so the surface of a failed attempt can still be
    // looked at in the outputs.
    if (output.Code != QZ_EXIT_CODE__OK) return NotFound(point, "error during AA computation for point '" + name + "'");
    Output.SubprocessingOutputs[point.Type] = output;
    const FSurfacePoint result = Found(point, input.GetCenter(MF_ACTUAL) + lowering, "AA_result_" + name);
    LogStep(Params, "AA computation done");
    return result;
}

// Takes the normal from the nominal point, not from the measurement. The planes of an edge point
// therefore have measured positions but nominal directions.
FSurfacePoint Probing::Found(const Point& point, const GPointDouble& position, const std::string& dumpName) const {
    const FSurfacePoint result(position, Nominal(point.Type).Normal, 0.0);
    DumpOf(Params).SurfacePoint(dumpName, result);
    return result;
}

Probing::Result Probing::NotFound(const Point& point, const std::string& message) {
    if (point.IsOptional)
        LogWarning(Params, "{}", message);
    else
        Steps::ManageException(Params, Output, QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE, message);
    return {};
}

void Probing::StoreResultAndAlign(const Point& point, const FSurfacePoint& result) {
    // Has to come before m_Shift grows, as the result was measured with the old shift. If the
    // first point is found at 0.3 for a nominal 0, the data move by -0.3; a second one found at
    // 0.1 is then stored as 0.1 + 0.3 = 0.4.
    if (point.IsOutput) (Feature.OutputData[point.Type] = result) += -m_Shift;
    if (point.AlignmentMode == Point::Shift::Never) return;

    const FSurfacePoint& nominal = Nominal(point.Type);
    GVector3 shift;
    // For a nominal (0, 0, 0) with normal (0, 0, 1) and a result at (0.2, 0, 0.5), Fully shifts by
    // (-0.2, 0, -0.5), AlongNormal by (0, 0, -0.5) only.
    if (point.AlignmentMode == Point::Shift::Fully) {
        shift = nominal.Center - result.Center;
    } else if (point.AlignmentMode == Point::Shift::AlongNormal) {
        const GPointDouble foot = FootOnNormal(result.Center, nominal);
        DumpPoint(Params, "projectedPointOnNormal", foot, {});
        shift = nominal.Center - foot;
    }
    // The sum, the data and the section must all move by the same vector. If one were left out,
    // later points would be compared in different frames or shifted back wrongly.
    m_Shift += shift;
    if (Feature.MeasuredOnTable) {
        *Feature.MeasuredOnTable += shift;
        Steps::DumpGGroup(Params, *Feature.MeasuredOnTable, "AlignedMesh_" + NameOf(point.Type));
    }
    if (m_Section) {
        m_Section->Line.Translate(shift);
        DumpOf(Params).Multiline("AlignedSection_" + NameOf(point.Type), m_Section->Line);
    }
}

}  // namespace

// The return value is 0 for each supported code; failures show in the output or as exceptions.
int MF_ExtendedSurfacePoint::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    const ProcessingName code = params.GetProcessingName();
    switch (code) {
        case QZ_PROCESSING_AC:
            ComputeSurfacePoints(params, output, {Highest(ON_SECTION_PT, SECTION_PLN, Point::None)});
            break;
        case QZ_PROCESSING_BA:
            ComputeProcessingBA(params, output);
            break;
        case QZ_PROCESSING_BD:
            ComputeProcessingBD(params, output);
            break;
        case QZ_PROCESSING_BF:
            ComputeProcessingBF(params, output);
            break;
        case QZ_PROCESSING_BH:
            ComputeProcessingBH(params, output);
            break;
        case QZ_PROCESSING_BK:
            ComputeProcessingBK(params, output);
            break;
        case QZ_PROCESSING_BM:
            ComputeProcessingBM(params, output);
            break;
        case QZ_PROCESSING_BN:
            ComputeProcessingBN(params, output);
            break;
        case QZ_PROCESSING_BP:
            ComputeProcessingBP(params, output);
            break;
        default:
            ThrowUnsupported(code);
    }
    return 0;
}

// Both probing points remove their whole deviation before the form points are measured. FORM_PT2
// comes last and has nothing left to align.
void MF_ExtendedSurfacePoint::ComputeProcessingBA(const InputParameter& params, OutputInformation& output) {
    ComputeSurfacePoints(params, output,
                         {Probed(PRE_PROBING_PT1, Fully), Probed(PRE_PROBING_PT2, Fully), Probed(FORM_PT1, Fully),
                          Probed(FORM_PT2, Never)});
}

// The probing corner needs both probing points, so it follows them and shifts the data once more.
// The form points are then measured without further shifts, and the final corner is built from
// them.
void MF_ExtendedSurfacePoint::ComputeProcessingBD(const InputParameter& params, OutputInformation& output) {
    ComputeSurfacePoints(
        params, output,
        {Probed(PRE_PROBING_PT1, AlongNormal), Probed(PRE_PROBING_PT2, Never), ProbedCorner(CORNER_PT),
         Probed(FORM_PT1, Never), Probed(FORM_PT2, Never), Corner(CORNER_PT, Never, FORM_PT1, FORM_PT2, CORNER_PLN)});
}

// Each highest point names itself as first reference, so its section passes through its own
// nominal centre. The first pair aligns the data for the second.
void MF_ExtendedSurfacePoint::ComputeProcessingBF(const InputParameter& params, OutputInformation& output) {
    ComputeSurfacePoints(
        params, output,
        {Highest(PRE_PROBING_TNG_PT, PRE_PROBING_TNG_PT, PRE_PROBING_FORM_PT1),
         Probed(PRE_PROBING_FORM_PT1, AlongNormal), Highest(TNG_PT, TNG_PT, FORM_PT1), Probed(FORM_PT1, AlongNormal)});
}

void MF_ExtendedSurfacePoint::ComputeProcessingBH(const InputParameter& params, OutputInformation& output) {
    ComputeSurfacePoints(params, output, PointsOfBH);
}

// The cut points depend on the face points: PRE_PROBING_PT1 gives the direction for probing lower,
// FORM_PT1 the depth below the face.
void MF_ExtendedSurfacePoint::ComputeProcessingBK(const InputParameter& params, OutputInformation& output) {
    ComputeSurfacePoints(
        params, output,
        {Probed(PRE_PROBING_PT1, Fully), Cut(PRE_PROBING_CUT_PT, Fully), Probed(FORM_PT1, Fully), Cut(CUT_PT, Never)});
}

void MF_ExtendedSurfacePoint::ComputeProcessingBM(const InputParameter& params, OutputInformation& output) {
    ComputeSurfacePoints(params, output,
                         {Probed(PRE_PROBING_PT1, AlongNormal), Probed(PRE_PROBING_PT2, AlongNormal),
                          Probed(FORM_PT1, Fully), Probed(TNG_PT, Never), Probed(FORM_PT2, Never)});
}

// TNG_PT and FORM_PT2 have to stand before the final corner, which is built from their stored
// results. The first corner isn't output, so CORNER_TNG_PT is stored once.
void MF_ExtendedSurfacePoint::ComputeProcessingBN(const InputParameter& params, OutputInformation& output) {
    ComputeSurfacePoints(params, output,
                         {Probed(PRE_PROBING_PT1, AlongNormal), Probed(PRE_PROBING_PT2, Never),
                          ProbedCorner(CORNER_TNG_PT), Probed(FORM_PT2, Never), Probed(TNG_PT, Never),
                          Probed(FORM_PT1, Never), Corner(CORNER_TNG_PT, AlongNormal, TNG_PT, FORM_PT2, CORNER_PLN)});
}

void MF_ExtendedSurfacePoint::ComputeProcessingBP(const InputParameter& params, OutputInformation& output) {
    // A copy, as the shared list is constant. The edge point goes at the end because it needs the
    // results of FORM_PT1 and MID_PT.
    PointList points = PointsOfBH;
    points.push_back(Corner(EDGE_MID_PT, Never, FORM_PT1, MID_PT, SECTION_PLN));
    ComputeSurfacePoints(params, output, points);
}

void MF_ExtendedSurfacePoint::ComputeSurfacePoints(const InputParameter& params, OutputInformation& output,
                                                   const PointList& points) {
    Probing({*this, params, output}, points).Run();
}

}  // namespace kyl::Data::Feature
