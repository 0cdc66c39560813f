// A vertex lies at its reference plus its motion, before the projection. Arc lengths are measured on the references, so
// a vertex's share of a move is the same in every step of a drag. Spans and counts are read off the states when needed.
#include "kyl/algo/stretch/KylStretchMultiLine.h"

#include <algorithm>

#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/LineVertex.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"

namespace kyl::Algo::Stretch {

using Projection::ProjectPointOnMesh;
using Projection::ProjectPointOnMultiline;

namespace {

// Success is zero, so the result must not be tested as if it were a boolean.
constexpr int Added = 0, NotAdded = 1;

// Turns a relative arc length t from 0 to 1 into a share of the move, 0 at the fixed end and 1 at
// the moving one. Both curves level out at t = 1; only Smooth also starts level at t = 0. At t =
// 0.25 Smooth gives 0.156 and any other mode 0.367.
double ShareAt(double t, short mode) {
    return mode == KylStretchMultiLine::Falloff::Smooth ? (3.0 - 2.0 * t) * t * t : (3.0 - t * t) * t / 2.0;
}

}  // namespace

// ---- One polyline

std::vector<unsigned> KylStretchMultiLine::MultiLine_Points::GetControlPoints() const {
    // The indices ascend, which BuildSpans relies on to pair neighbours. The closing point of a
    // closed polyline stays Ordinary, see Rebuild, so the first control is not listed twice.
    std::vector<unsigned> controls;
    for (unsigned i = 0; i < points.size(); ++i)
        if (points[i].IsControl()) controls.push_back(i);
    return controls;
}

// A span runs from one control to the next with both included, so adjacent spans share a control.
// With fewer than two controls there are none. On a closed polyline with 10 distinct points and
// controls 2 and 7, the first control is appended again as 12, giving 2 to 7 and then 7, 8, 9, 0,
// 1, 2.
std::vector<KylStretchMultiLine::Span> KylStretchMultiLine::MultiLine_Points::BuildSpans() const {
    std::vector<unsigned> controls = GetControlPoints();
    if (controls.size() < 2) return {};
    if (line.IsClosed()) controls.push_back(controls[0] + CountDistinct());
    std::vector<Span> spans(controls.size() - 1);
    for (std::size_t s = 0; s < spans.size(); ++s)
        for (unsigned i = controls[s]; i <= controls[s + 1]; ++i) spans[s].push_back(i % CountDistinct());
    return spans;
}

// Measures along the polyline from p, which lies on the given segment, to the nearest control on
// either side. The straight distance from the segment's start to p is added going back and
// subtracted going forward: on a segment of length 4 with p 1 into it and a control at its end,
// forward is 4 - 1 = 3.
bool KylStretchMultiLine::MultiLine_Points::IsNearControlPoint(const GPointDouble& p, unsigned segment,
                                                               double distance) const {
    const bool isClosed = line.IsClosed();
    // Without any control, the walks around a closed polyline would not end.
    if (isClosed && GetControlPoints().empty()) return false;
    const unsigned count = CountDistinct();
    const double intoSegment = (line[segment] - p).Length();

    double back = 0.0, forward = 0.0;
    unsigned i = segment;
    while (!points[i].IsControl() && (isClosed || i > 0)) {
        i = (i + count - 1) % count;
        back += (line[i + 1] - line[i]).Length();
    }
    if (!points[i].IsControl()) back = (line[0] - p).Length();
    // If no control lies ahead on an open polyline, the sum runs to its last vertex, which then
    // counts like a control.
    for (i = segment; isClosed || i + 1 < count;) {
        forward += (line[i + 1] - line[i]).Length();
        i = (i + 1) % count;
        if (points[i].IsControl()) break;
    }
    return back + intoSegment <= distance || forward - intoSegment <= distance;
}

// Falls back to p itself if there is no mesh or the projection fails, so a move is still carried
// out, just off the surface.
GPointDouble KylStretchMultiLine::MultiLine_Points::Projected(const GPointDouble& p) {
    if (mesh.IsEmpty()) return p;
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = p});
    return code == ProjectPointOnMesh::ExitCode::Success ? foot.ProjectedPoint : p;
}

// The motion adds up unprojected and the position is worked out afresh from the reference, so
// projections do not pile up over a drag. Moves of +1 and then -1 cancel out, and the vertex is
// back at its reference before projection.
void KylStretchMultiLine::MultiLine_Points::MovePoint(unsigned i, const GVector3& delta, bool project) {
    Point& point = points[i];
    point.motion += delta;
    line[i] = project ? Projected(point.reference + point.motion) : point.reference + point.motion;
    // The closing point repeats the first and has to follow it, or the polyline would come open.
    if (i == 0 && line.IsClosed()) {
        line.GetLastVertex().Position = line[0];
        line.GetLastVertex().Attrib = line.GetFirstVertex().Attrib;
    }
    line.InvalidateCache();
}

// All but its last vertex, which is the first of the next span.
void KylStretchMultiLine::MultiLine_Points::StretchSpan(const Span& span, const GVector3& delta, short mode,
                                                        bool project) {
    // Only a selected control moves; one that is merely a control holds its place, and a span
    // between two of those is left alone.
    const bool startMoves = points[span.front()].state == State::Selected;
    const bool endMoves = points[span.back()].state == State::Selected;
    if (!startMoves && !endMoves) return;
    std::vector<double> arc(span.size());
    for (std::size_t k = 1; k < span.size(); ++k)
        arc[k] = arc[k - 1] + (points[span[k]].reference - points[span[k - 1]].reference).Length();

    // Stops before the last vertex, since a shared control would otherwise receive the delta from
    // two spans.
    for (std::size_t k = 0; k + 1 < span.size(); ++k) {
        // Between two moving ends the whole span shifts rigidly. With one moving end, vertices get
        // a share by arc length: for arcs 0, 1, 4 in Smooth mode, the middle one gets 0.156 of the
        // delta if the end moves and 0.844 if the start does. A span of zero length is skipped, as
        // it would divide by zero.
        if (startMoves && (endMoves || k == 0))
            MovePoint(span[k], delta, project);
        else if (const double length = arc.back(); length > 0.0)
            MovePoint(span[k], ShareAt((startMoves ? length - arc[k] : arc[k]) / length, mode) * delta, project);
    }
}

// A point that the new polyline refuses, as a repeat, leaves its state to the one before it.
void KylStretchMultiLine::MultiLine_Points::Rebuild(const std::vector<Point>& wanted) {
    // Replaces the polyline and its states together, so indices taken earlier no longer hold. The
    // given places become the new references and the old motion is dropped.
    Multiline rebuilt;
    std::vector<Point> kept;
    for (const Point& point : wanted) {
        if (rebuilt.InsertBack(point.reference, 0.0) == Multiline::ExitCodeInsert::Inserted)
            kept.push_back({rebuilt.GetLastPoint(), point.state});
        else if (!kept.empty())
            kept.back().state = std::max(kept.back().state, point.state);
    }
    // Moves the state of the closing point to the first one and leaves the copy Ordinary, so that
    // a closed polyline has each control once.
    if (rebuilt.IsClosed()) kept[0].state = std::max(kept[0].state, std::exchange(kept.back().state, State::Ordinary));
    line = rebuilt;
    points = std::move(kept);
}

// Old controls are forgotten, but the vertices stay as ordinary points between the new ones. A
// closed polyline needs as many intervals as controls, an open one a control more than intervals.
void KylStretchMultiLine::MultiLine_Points::SpaceEvenly(int count, bool project) {
    if (points.empty()) return;
    const int intervals = line.IsClosed() ? count : count - 1;
    const double length = line.GetLength();
    std::vector<Point> wanted{{line[0], State::Control}};
    double arc = 0.0;
    int next = 1;
    for (unsigned i = 1; i < points.size(); ++i) {
        const GVector3 segment = line[i] - line[i - 1];
        // One segment may take several targets. With length 10, five controls and vertices at 0, 5
        // and 10, the targets are 2.5, 5 and 7.5. The one at 5 fails the strict comparison in the
        // first segment and lands at the start of the second, where Rebuild merges it into the
        // vertex.
        for (; next < intervals && next * length / intervals < arc + segment.Length(); ++next) {
            const GPointDouble target = line[i - 1] + (next * length / intervals - arc) * segment.Normalized();
            wanted.push_back({project ? Projected(target) : target, State::Control});
        }
        arc += segment.Length();
        wanted.push_back({line[i]});
    }
    wanted.back().state = State::Control;
    Rebuild(wanted);
}

// ---- The tool

KylStretchMultiLine::KylStretchMultiLine(const std::vector<Multiline>& lines) {
    for (const Multiline& line : lines) {
        m_Lines.push_back({line});
        for (const GPointDouble& p : line) m_Lines.back().points.push_back({p});
    }
    // Zero asks for a size derived from the polylines, so they have to be in place by now.
    CtrlPntSize(0.0);
}

KylStretchMultiLine::KylStretchMultiLine(const std::vector<Multiline>& lines, const std::vector<Mesh>& meshes)
    : KylStretchMultiLine(lines) {
    ChangePoly(meshes);
}

KylStretchMultiLine::KylStretchMultiLine(const std::vector<Multiline>& lines, const Mesh& mesh)
    : KylStretchMultiLine(lines) {
    ChangePoly(mesh);
}

// Meshes go to polylines by index. A polyline without one gets an empty mesh, which makes
// Projected return its points unchanged.
void KylStretchMultiLine::ChangePoly(const std::vector<Mesh>& meshes) {
    for (std::size_t i = 0; i < m_Lines.size(); ++i) m_Lines[i].mesh = i < meshes.size() ? meshes[i] : Mesh();
}

void KylStretchMultiLine::ChangePoly(const Mesh& mesh) {
    for (MultiLine_Points& each : m_Lines) each.mesh = mesh;
}

// A positive size is stored, a negative one only reads the current value, and zero takes a
// fortieth of the largest bounding box diagonal: 80 gives 2.
double KylStretchMultiLine::CtrlPntSize(double size) {
    if (size == 0.0)
        for (const MultiLine_Points& each : m_Lines)
            size = std::max(size, each.line.GetBoundingBox().GetDiagonalLength() / 40.0);
    if (size >= 0.0) m_CtrlPointSize = size;
    return m_CtrlPointSize;
}

// The projection only finds the segment; what is inserted is p itself, not its foot. An existing
// vertex at or near p is turned into a control in preference to adding a point. The new control is
// selected at once, so the next Stretch moves it.
int KylStretchMultiLine::CtrlPntAdd(const GPointDouble& p, const GVector3& direction, int line, double tolerance) {
    if (line < 0 || std::size_t(line) >= m_Lines.size()) return NotAdded;
    MultiLine_Points& edited = m_Lines[std::size_t(line)];
    ProjectPointOnMultiline::Input view{p, edited.line, direction};
    if (tolerance > 0.0) view.Aperture = tolerance;
    const auto [foot, code] = ProjectPointOnMultiline::Compute(view);
    if (code != ProjectPointOnMultiline::ExitCode::Success) return NotAdded;

    const unsigned start = unsigned(foot.SegmentIndex) % edited.CountDistinct();
    const unsigned end = start + 1 < edited.points.size() ? (start + 1) % edited.CountDistinct() : start;
    const auto distanceTo = [&](unsigned i) { return (edited.line[i] - p).Length(); };
    const auto select = [&](unsigned i) {
        if (edited.points[i].IsControl()) return NotAdded;
        edited.points[i].state = State::Selected;
        return Added;
    };
    for (const unsigned i : {start, end})  // the projection may name either segment at a vertex
        if (distanceTo(i) == 0.0) return select(i);
    // Comes after the exact hits, so a vertex picked precisely can become a control even close to
    // another. With a negative tolerance and a control size of 2, p is refused within 2 of a
    // control, and a vertex nearer than 1 is reused.
    if (edited.IsNearControlPoint(p, start, tolerance >= 0.0 ? tolerance : m_CtrlPointSize)) return NotAdded;
    for (const unsigned i : {start, end})
        if (distanceTo(i) < (tolerance >= 0.0 ? tolerance : 0.5 * m_CtrlPointSize)) return select(i);

    // Built from the present positions, so what has been dragged so far becomes the reference for
    // later moves.
    std::vector<Point> wanted;
    for (unsigned i = 0; i < edited.points.size(); ++i) {
        wanted.push_back({edited.line[i], edited.points[i].state});
        if (i == start) wanted.push_back({p, State::Selected});
    }
    edited.Rebuild(wanted);
    return Added;
}

void KylStretchMultiLine::CtrlPntEvenlySpaced(int count, bool project) {
    for (MultiLine_Points& each : m_Lines) each.SpaceEvenly(count > 0 ? count : 2, project);
}

// Only the state changes and the vertices stay in the polyline. The ends of an open polyline keep
// their control and are not counted.
int KylStretchMultiLine::CtrlPntDelSelected() {
    int count = 0;
    for (MultiLine_Points& each : m_Lines)
        for (const unsigned i : each.GetControlPoints()) {
            const bool isOpenEnd = !each.line.IsClosed() && (i == 0 || i + 1 == each.points.size());
            if (isOpenEnd || each.points[i].state != State::Selected) continue;
            each.points[i].state = State::Ordinary;
            ++count;
        }
    return count;
}

// An index out of range, such as -1, gives the controls of all polylines, in the order by which
// SetCtrlPointSelected numbers them.
std::vector<GPointDouble> KylStretchMultiLine::CtrlPntGet(int line) const {
    const bool ofAll = line < 0 || std::size_t(line) >= m_Lines.size();
    std::vector<GPointDouble> places;
    for (std::size_t k = 0; k < m_Lines.size(); ++k)
        if (ofAll || k == std::size_t(line))
            for (const unsigned i : m_Lines[k].GetControlPoints()) places.push_back(m_Lines[k].line[i]);
    return places;
}

// Numbers run on across polylines: if the first has 3 controls, index 4 is the second control of
// the next. Earlier selections stay, and an index too large selects nothing.
void KylStretchMultiLine::SetCtrlPointSelected(unsigned index) {
    unsigned number = 0;
    for (MultiLine_Points& each : m_Lines)
        for (Point& point : each.points)
            if (point.IsControl() && number++ == index) point.state = State::Selected;
}

void KylStretchMultiLine::SelectAllCtrlPoints() {
    for (MultiLine_Points& each : m_Lines)
        for (Point& point : each.points)
            if (point.IsControl()) point.state = State::Selected;
}

void KylStretchMultiLine::ClearSelection() {
    for (MultiLine_Points& each : m_Lines)
        for (Point& point : each.points)
            if (point.IsControl()) point.state = State::Control;
}

// The delta is the step since the last call, as MovePoint adds it up. A lone control, if selected,
// carries its whole polyline along.
void KylStretchMultiLine::Stretch(const GVector3& delta, short mode, bool project) {
    for (MultiLine_Points& each : m_Lines) {
        const std::vector<unsigned> controls = each.GetControlPoints();
        if (controls.empty()) continue;
        const bool isLastSelected = each.points[controls.back()].state == State::Selected;
        if (controls.size() == 1) {
            for (unsigned i = 0; isLastSelected && i < each.CountDistinct(); ++i) each.MovePoint(i, delta, project);
            continue;
        }
        for (const Span& span : each.BuildSpans()) each.StretchSpan(span, delta, mode, project);
        // The spans leave out the final control of an open polyline, so it is moved here; on a
        // closed one it has already moved as the start of a span. Vertices outside the outermost
        // controls of an open polyline stay put.
        if (isLastSelected && !each.line.IsClosed()) each.MovePoint(controls.back(), delta, project);
    }
}

// Moves just the end vertex, whether selected or not, so only the outermost segment changes.
// Closed polylines, those with fewer than two controls and those whose end is no control are
// passed over.
void KylStretchMultiLine::Extend(const GVector3& delta, bool atStart, bool project) {
    for (MultiLine_Points& each : m_Lines) {
        if (each.line.IsClosed() || each.GetControlPoints().size() < 2) continue;
        const unsigned end = atStart ? 0 : each.CountDistinct() - 1;
        if (each.points[end].IsControl()) each.MovePoint(end, delta, project);
    }
}

Multiline KylStretchMultiLine::CreateMultiLine(int line, bool) const {
    return line >= 0 && std::size_t(line) < m_Lines.size() ? m_Lines[std::size_t(line)].line.Clone() : Multiline();
}

}  // namespace kyl::Algo::Stretch
