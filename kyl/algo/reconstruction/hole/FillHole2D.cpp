// Ear clipping in a projection. An ear is the triangle of three vertices that follow one another on the border. The
// filler walks around the border again and again, and cuts off each ear that passes the tests. At first its
// circumcircle must be empty, which gives Delaunay triangles. After a whole round without a cut, an empty triangle will
// do; after another one, filling has failed.
//
// Seen from the tip of the direction, the border turns anticlockwise, and the EdgeNormals of its cells point inwards.
#include "kyl/algo/reconstruction/hole/FillHole2D.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/algo/reconstruction/hole/HoleEars_internal.h"
#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/solver/MeanPlane.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using namespace Details;
using Cell = KylContTriExtCell;
using ExitCode = FillHole::ExitCode;

namespace {

const GPointDouble& PlaceOf(const Cell& cell) { return cell.BorderVertex->Position; }
bool IsNonZero(const GVector3& v) { return !v.equals({}); }

// ---- The border in the plane

GVector3 ComputeBorderMeanPlaneNormal(const MeshHole& hole) {
    std::vector<GPointDouble> points;
    hole.ForEachCell([&](const Cell& cell) { points.push_back(PlaceOf(cell)); });
    Data::Feature::FPlane plane;
    Math::Utility::MeanPlane(points, plane);
    return plane.Normal;
}

// A vertex is projected along its scanning direction, if it has one. These directions converge on the scanner, so the
// plane must pass through the hole: near the scanner all images would fall together.
void ProjectCell(Cell& cell, const GPointDouble& onPlane, const GVector3& direction) {
    using Math::Projection::ProjPtPlane;
    if (!IsNonZero(cell.ScanningDirection) ||
        ProjPtPlane(cell.ProjectedPoint, onPlane, direction, PlaceOf(cell), cell.ScanningDirection) != 0) {
        ProjPtPlane(cell.ProjectedPoint, onPlane, direction, PlaceOf(cell));
    }
}

void UpdateCellEdge(Cell& cell, const GVector3& direction) {
    cell.EdgeVector = PlaceOf(*cell.Next) - PlaceOf(cell);
    cell.EdgeNormal = Cross(direction, cell.EdgeVector);
}

void ProjectHoleBorder(const MeshHole& hole, const GPointDouble& onPlane, const GVector3& direction) {
    hole.ForEachCell([&](Cell& cell) {
        ProjectCell(cell, onPlane, direction);
        UpdateCellEdge(cell, direction);
    });
}

// By the sign of the border's area (the shoelace formula).
void OrientProjectionDirection(const MeshHole& hole, GVector3& direction) {
    const GPointDouble first = hole.GetContour()->First->ProjectedPoint;
    double area = 0.0;
    hole.ForEachCell([&](const Cell& cell) {
        area += Dot(Cross(cell.ProjectedPoint - first, cell.Next->ProjectedPoint - first), direction);
    });
    if (!(area < 0.0)) return;
    direction = -direction;
    hole.ForEachCell([](Cell& cell) { cell.EdgeNormal = -cell.EdgeNormal; });
}

// ---- Tests of the ear after a cell

// Null when none of its vertices has one.
const GVector3* ScanningDirectionOfEar(const Cell& cell) {
    for (const Cell* const c : {&cell, &std::as_const(*cell.Next), &std::as_const(*cell.Next->Next)})
        if (IsNonZero(c->ScanningDirection)) return &c->ScanningDirection;
    return nullptr;
}

// Convex, and neither too long nor flat.
bool IsEarValid2D(const Cell& cell, const GVector3& direction, const std::optional<double>& squareMaximum) {
    const Cell& corner = *cell.Next;
    GVector3 normal;
    if (normal.VectProdParal(cell.EdgeVector, corner.EdgeVector) || !RespectsMaxLength(cell, squareMaximum))
        return false;
    // A scanning direction tells along which line to look, but only the direction tells from which end.
    const GVector3* const scanning = ScanningDirectionOfEar(cell);
    const GVector3 view = !scanning ? direction : Dot(*scanning, direction) < 0.0 ? -*scanning : *scanning;
    if (!(Dot(normal, view) > 0.0)) return false;

    const GPointDouble& after = PlaceOf(*corner.Next);
    const double meanSquareSide =
        (cell.EdgeVector.SquareLength() + corner.EdgeVector.SquareLength() + (PlaceOf(cell) - after).SquareLength()) /
        3.0;
    return Math::Distance::SquareDistPtInfLine(after, PlaceOf(cell), cell.EdgeVector.Normalized()) >
           meanSquareSide * Math::Utility::s_AbsoluteAccuracySquare;
}

bool IsInCornerOfEar(const Cell& cell, const Cell& other) {
    const GVector3 fromCorner = PlaceOf(other) - PlaceOf(*cell.Next);
    return Dot(fromCorner, cell.EdgeNormal) > 0.0 && Dot(fromCorner, cell.Next->EdgeNormal) > 0.0;
}

// A vertex on the third side is in the way, too: what the cut left of the hole would have no width there.
bool IsEarFreeOfBorderVertices(const Cell& cell, const GVector3& direction, const Cell** blocker,
                               const RemainingCorners* corners) {
    const GVector3 side = PlaceOf(cell) - PlaceOf(*cell.Next->Next), inwards = Cross(direction, side).Normalized();
    const double margin = side.Length() * Math::Utility::s_AbsoluteAccuracy;  // as for flat ears
    const auto blocks = [&](const Cell& other) {
        return Dot(PlaceOf(other) - PlaceOf(cell), inwards) > -margin && IsInCornerOfEar(cell, other) &&
               PlaceOf(other) != PlaceOf(cell) && PlaceOf(other) != PlaceOf(*cell.Next->Next);
    };
    const Cell& corner = *cell.Next;
    return !AnyOtherCell(cell, blocks, blocker, corners,
                         {{PlaceOf(cell), margin, inwards},
                          {PlaceOf(corner), 0.0, cell.EdgeNormal},
                          {PlaceOf(corner), 0.0, corner.EdgeNormal}});
}

// Where all vertices are projected the same way, their images are in the corner of the ear as they are themselves.
bool IsEarCircleEmpty(const Cell& cell, const Cell** blocker, const RemainingCorners* images, bool isViewParallel) {
    const GPointDouble& corner = cell.Next->ProjectedPoint;
    GPointDouble centre;  // from the corner, since far from the origin it would be rounded by too much
    double squareRadius = 0.0;
    Math::Extraction::Circle3Points3D(centre, squareRadius, GPointDouble(cell.ProjectedPoint - corner), {},
                                      GPointDouble(cell.Next->Next->ProjectedPoint - corner));
    const GVector3 toCentre(centre);
    squareRadius *= 0.9999999999;  // points on the circle don't count
    const auto blocks = [&](const Cell& other) {
        return (other.ProjectedPoint - corner - toCentre).SquareLength() < squareRadius && IsInCornerOfEar(cell, other);
    };
    if (!isViewParallel) return !AnyOtherCell(cell, blocks, blocker, images, {{corner + toCentre, squareRadius}});
    const GVector3 &first = cell.EdgeNormal, &second = cell.Next->EdgeNormal;
    const double rounding = 1e-9 * std::sqrt(squareRadius) + 1e-13 * GVector3(corner).Length();
    return !AnyOtherCell(cell, blocks, blocker, images,
                         {{corner + toCentre, squareRadius},
                          {corner, rounding * first.Length(), first},
                          {corner, rounding * second.Length(), second}});
}

GVector3 NormalOfEar(const Cell& cell, bool isClockwise) {
    const GVector3 normal = Cross(PlaceOf(*cell.Next) - PlaceOf(cell), PlaceOf(*cell.Next->Next) - PlaceOf(cell));
    return isClockwise ? -normal : normal;
}

bool IsLastTriangleOriented(const Cell& cell, bool isClockwise, const std::optional<GVector3>& view) {
    const GVector3* front = ScanningDirectionOfEar(cell);
    if (!front && view) front = &*view;
    return !front || Dot(NormalOfEar(cell, isClockwise), *front) > 0.0;
}

// ---- Filling

class Filling {
public:
    Filling(const FillHole2DExt::Input& input, const FillHole2DExt::InOut& inOut)
        : m_Input(input),
          m_Hole(*inOut.Hole),
          m_Border(*m_Hole.GetContour()),
          m_Patch(*inOut.Mesh, m_Border, inOut.TriangleSearch,
                  {input.IsHoleClockwise, input.SetInternalAttribute, input.IsSimulation, input.StopIfIntersection,
                   input.Tension},
                  input.StopIfFolding ? NearTriangles::Covering::RefusedBesideHole : NearTriangles::Covering::Allowed),
          m_Ears(m_Border),
          m_NewVerticesLeft(m_Border.Count),
          m_NeedsEmptyCircle(input.DoVoronoi) {
        if (input.MaxTriLength) m_SquareMaximum = *input.MaxTriLength * *input.MaxTriLength;
    }

    ExitCode Run() {
        if (m_Border.Count > 3) ChooseView();
        if (!CutEars()) return ExitCode::FillingFailed;
        assert(m_Border.Count == 3);
        const ExitCode code = CloseLastTriangle(m_Ears.Cell(m_Current));
        if (code == ExitCode::Success) m_Patch.Complete(0.6, m_Input.ProgressBar);
        return code;
    }

private:
    void ChooseView() {
        const std::optional<GVector3>& view = m_Input.ViewDirection;
        if (!view && m_Input.DoConvexContour) throw Exception::BadDirectionPoly();
        m_Direction = !view ? ComputeBorderMeanPlaneNormal(m_Hole) : m_Input.DoConvexContour ? -*view : *view;
        m_OnPlane = m_Hole.GetBoundingBox().GetCenter();
        ProjectHoleBorder(m_Hole, m_OnPlane, m_Direction);
        m_Hole.ForEachCell([&](const Cell& cell) { m_IsViewParallel &= !IsNonZero(cell.ScanningDirection); });
        if (!view || (m_Input.CheckDirection && !m_Input.DoConvexContour))
            OrientProjectionDirection(m_Hole, m_Direction);
    }

    void JudgeAll() {
        for (std::uint32_t ear = 0; ear < m_Ears.GetCountAtFirst(); ++ear)
            if (m_Ears.IsLeft(ear)) m_Unjudged.insert(m_Unjudged.end(), ear);
        m_Corners.reset();
        if (m_Border.Count < RemainingCorners::FewestForSearch) return;
        const auto imageOf = [](const Cell& cell) -> const GPointDouble& { return cell.ProjectedPoint; };
        m_Corners = std::make_unique<RemainingCorners>(m_Ears, m_NeedsEmptyCircle ? imageOf : PlaceOf);
    }

    bool CutEars() {
        General::Thermometer cutting(m_Input.Tension > 0.0 && !m_Input.IsSimulation ? 0.4 : 1.0, m_Input.ProgressBar);
        General::ThermProgress steps(m_Input.ProgressBar ? &cutting : nullptr, double(m_Border.Count));
        std::uint32_t afterLastCut = 0;
        for (JudgeAll(); m_Border.Count > 3; m_Current = m_Ears.Next(m_Current)) {
            if (m_Unjudged.empty()) {
                if (!std::exchange(m_NeedsEmptyCircle, false)) return false;
                JudgeAll();
                m_Current = afterLastCut = m_Ears.Next(afterLastCut);
            }
            auto next = m_Unjudged.lower_bound(m_Current);
            if (next == m_Unjudged.end()) next = m_Unjudged.begin();
            m_Current = *next;
            m_Unjudged.erase(next);
            if (!PassesTests(m_Current) || !Close(m_Current)) continue;
            steps.Progress(1.0, ProgressMode::Increment);
            afterLastCut = m_Ears.Next(m_Current);
        }
        return true;
    }

    bool PassesTests(std::uint32_t ear) {
        const Cell& cell = m_Ears.Cell(ear);
        if (!IsEarValid2D(cell, m_Direction, m_SquareMaximum)) return false;
        const Cell* blocker = nullptr;
        if (m_NeedsEmptyCircle ? IsEarCircleEmpty(cell, &blocker, m_Corners.get(), m_IsViewParallel)
                               : IsEarFreeOfBorderVertices(cell, m_Direction, &blocker, m_Corners.get()))
            return true;
        m_Ears.WaitFor(ear, blocker);
        return false;
    }

    bool Close(std::uint32_t ear) {
        Cell& cell = m_Ears.Cell(ear);
        const std::uint32_t corner = m_Ears.Next(ear);
        const bool needsVertex = m_Input.CheckTopology && m_Patch.IsLinked(cell);
        if (needsVertex) {
            if (m_NewVerticesLeft == 0 || !m_Patch.AddDoubleTriangles(cell)) return false;
            --m_NewVerticesLeft;
            ProjectCell(*cell.Next, m_OnPlane, m_Direction);
            UpdateCellEdge(*cell.Next, m_Direction);
        } else if (!m_Patch.AddSingleTriangle(cell, false)) {
            return false;
        }
        if (!needsVertex) m_Unjudged.erase(corner);
        const std::vector<std::uint32_t>& changed = needsVertex ? m_Ears.CornerReplaced(ear) : m_Ears.Cut(ear);
        m_Unjudged.insert(changed.begin(), changed.end());
        if (m_Corners) needsVertex ? m_Corners->Move(corner) : m_Corners->Remove(corner);
        UpdateCellEdge(cell, m_Direction);
        return true;
    }

    ExitCode CloseLastTriangle(Cell& cell) {
        const std::optional<GVector3>& view = m_Input.ViewDirection;
        // An outline of three edges is convex, and no hole.
        if (m_Input.DoConvexContour && view && Dot(NormalOfEar(cell, true), *view) < 0.0)
            return ExitCode::FillingFailed;
        const bool isSound = !m_Input.IsSimulation || IsLastTriangleOriented(cell, m_Input.IsHoleClockwise, view);
        if (!m_Patch.AddSingleTriangle(cell, true)) return ExitCode::IntersectionDetected;
        m_Border.Delete();
        return isSound ? ExitCode::Success : ExitCode::FillingFailed;
    }

    const FillHole2DExt::Input& m_Input;
    const MeshHole& m_Hole;
    KylContTriExtList& m_Border;
    HolePatch m_Patch;
    HoleEars m_Ears;
    std::unique_ptr<RemainingCorners> m_Corners;  // of a long border: their images as long as circles count
    std::set<std::uint32_t> m_Unjudged;  // ears; the others were refused, and nothing has changed for them since
    std::uint32_t m_Current = 0;
    std::uint32_t m_NewVerticesLeft;  // an ear with a new vertex doesn't shorten the border, so these are limited
    bool m_NeedsEmptyCircle;
    std::optional<double> m_SquareMaximum;
    GPointDouble m_OnPlane;
    GVector3 m_Direction;
    bool m_IsViewParallel = true;  // without scanning directions
};

ExitCode Run(const FillHole2DExt::Input& iParam, const FillHole2DExt::InOut& ioParam) {
    if (const auto code = SettleWithoutTriangles(*ioParam.Mesh, *ioParam.Hole, iParam.MaxTriLength)) return *code;
    return Filling(iParam, ioParam).Run();
}

}  // namespace

ExitCode FillHole2DExt::Compute(const Input& iParam, const InOut& ioParam) {
    KYL_TRACE(iParam.MaxTriLength, iParam.CheckDirection, iParam.CheckTopology, iParam.DoConvexContour,
              iParam.StopIfIntersection, iParam.DoVoronoi, iParam.IsHoleClockwise, iParam.IsSimulation,
              iParam.SetInternalAttribute, iParam.Tension, iParam.ProgressBar, iParam.ViewDirection, ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

ExitCode FillHole2D::Compute(const Input& iParam, const InOut& ioParam) {
    return FillHole2DExt::Compute(
        {iParam.MaxTriLength, iParam.ViewDirection, iParam.StopIfIntersection, iParam.Tension, iParam.ProgressBar},
        {ioParam.Mesh, ioParam.Hole, nullptr});
}

}  // namespace kyl::Algo::Reconstruction
