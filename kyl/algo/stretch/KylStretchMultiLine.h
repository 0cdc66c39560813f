// Drags polylines by control points. Between a selected control point and the next one the vertices follow smoothly.
//
//     KylStretchMultiLine tool({line}, mesh);
//     tool.CtrlPntEvenlySpaced(5, false);
//     tool.SetCtrlPointSelected(2);
//     tool.Stretch({0, 0, 1}, KylStretchMultiLine::Falloff::Smooth, true);
//     const Multiline result = tool.CreateMultiLine(0, false);
//
// The tool starts on the caller's own polylines, and moves them; nobody else may add or remove their points meanwhile.
// Once it has to insert a vertex, it goes on with a polyline of its own, which has positions only. Moves add up from
// the shape at the start, or at the last such insertion: dragging back restores it.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/MultilineExt.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Stretch {

class KylStretchMultiLine {
public:
    // The share of the move at t, which runs by arc length from 0 at an unselected control point to 1 at a selected
    // one.
    struct Falloff {
        enum : short {
            Kinked = 0,  // (3 - t^2) t / 2, with a kink at 0; so is any other value
            Smooth = 1,  // (3 - 2 t) t^2
        };
    };

    // Each polyline may have a mesh. With "project", what moves goes to its nearest point, and it gets a search octree.
    // A list of meshes is cut, or filled up with empty ones, which take no projection.
    explicit KylStretchMultiLine(const std::vector<Multiline>& lines);
    KylStretchMultiLine(const std::vector<Multiline>& lines, const std::vector<Mesh>& meshes);
    KylStretchMultiLine(const std::vector<Multiline>& lines, const Mesh& mesh);
    void ChangePoly(const std::vector<Mesh>& meshes);
    void ChangePoly(const Mesh& mesh);

    // ---- Control points
    // The default distance of snapping. Above 0 sets it, and 0 makes it a fortieth of the largest diagonal of a
    // polyline's box, as at the start. Returns the size in force.
    double CtrlPntSize(double size);
    // A new, selected control point at p, on the segment that is seen there along the direction; a vertex nearer than
    // the tolerance takes its place. 0; or 1 when the polyline is missed by more than a tolerance above 0, or when
    // another control point or an open end lies within the tolerance along it and p isn't itself a vertex. A negative
    // tolerance stands for the size, and for half of it towards vertices.
    int CtrlPntAdd(const GPointDouble& p, const GVector3& direction, int line, double tolerance);
    // Replaces all by so many on each polyline, unselected; 2 for a count below 1. Open ends always get one.
    void CtrlPntEvenlySpaced(int count, bool project);
    int CtrlPntDelSelected();                              // but not at open ends; returns how many went
    std::vector<GPointDouble> CtrlPntGet(int line) const;  // of all polylines when there is no such one

    void SetCtrlPointSelected(unsigned index);  // counted through all polylines; the others stay as they are
    void SelectAllCtrlPoints();
    void ClearSelection();

    // ---- Moves
    // A polyline's only control point takes all of it along. Else vertices before the first or beyond the last control
    // point of an open polyline stay put.
    void Stretch(const GVector3& delta, short mode, bool project);
    // Moves one end of each open polyline, if that is one of several control points.
    void Extend(const GVector3& delta, bool atStart, bool project);

    Multiline CreateMultiLine(int line, bool) const;  // a copy as it is now; empty when there is no such one

private:
    enum class State : std::uint8_t { Ordinary, Control, Selected };
    struct Point {
        GPointDouble reference;
        State state = State::Ordinary;
        GVector3 motion = {};

        bool IsControl() const { return state != State::Ordinary; }
    };
    using Span = std::vector<unsigned>;  // the vertices from one control point to the next, with both

    struct MultiLine_Points {
        Data::Line::MultilineExt line;
        Mesh mesh = {};
        std::vector<Point> points = {};  // for each vertex; the closing one of a closed polyline stays ordinary

        unsigned CountDistinct() const { return unsigned(points.size()) - (line.IsClosed() && !points.empty()); }
        std::vector<unsigned> GetControlPoints() const;
        std::vector<Span> BuildSpans() const;
        bool IsNearControlPoint(const GPointDouble& p, unsigned segment, double distance) const;
        GPointDouble Projected(const GPointDouble& p);
        void MovePoint(unsigned i, const GVector3& delta, bool project);
        void StretchSpan(const Span& span, const GVector3& delta, short mode, bool project);
        void Rebuild(const std::vector<Point>& wanted);
        void SpaceEvenly(int count, bool project);
    };

    std::vector<MultiLine_Points> m_Lines;
    double m_CtrlPointSize = 0.0;
};

}  // namespace kyl::Algo::Stretch
