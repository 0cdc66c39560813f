// Two walkers go along the contours, and each step of one of them spans a triangle to where the other stands. At a
// point that the contours share, the first to arrive waits. Elsewhere the step goes to the one that keeps both equally
// far along their ways; or, between contours around one centre, to the one that leaves the better angle.
#include "kyl/algo/reconstruction/ContourStitching_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/line/GMultiLineOrientation_internal.h"
#include "kyl/data/line/GMultiLineToolbox.h"
#include "kyl/data/line/ShapeMeasures.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/VoxBaseAccur.h"

namespace kyl::Algo::Reconstruction {

using Data::Line::GMultiLineToolbox;

namespace {

// Their centres lie within a fifth of the smaller one's size.
bool SurroundOnePlace(const Multiline& a, const Multiline& b) {
    using MultilineToolbox::ComputeInertiaCenter;
    const double size = std::min(a.GetBoundingBox().GetDiagonalLength(), b.GetBoundingBox().GetDiagonalLength());
    return (ComputeInertiaCenter(a) - ComputeInertiaCenter(b)).Length() < size / 5.0;
}

constexpr double ParallelTolerance = 1e-5f;  // of the edges of a triangle without area

struct Walker {
    Walker(const Contour& contour, double scale) : Way(contour), Scale(scale) {}

    bool IsDone() const { return Position + 1 == Way.Line.GetPointCount(); }
    unsigned Here() const { return Vertices[Position % Vertices.size()]; }
    unsigned Ahead() const { return Vertices[(Position + 1) % Vertices.size()]; }
    double StepLength() const { return Scale * Way.Segments[Position].Length; }
    bool IsOnSharedSegment() const { return !IsDone() && Way.IsShared.GetBit(Position); }
    bool WaitsFor(const Walker& other) const {
        return IsSharedPoint.GetBit(Position) && other.Position < Twin[Position];
    }
    void Step() {
        Walked += StepLength();
        ++Position;
    }

    const Contour& Way;
    double Scale;                    // makes both ways equally long
    std::vector<unsigned> Vertices;  // of the band, for each point but a closing one
    GMultiLineToolbox::Bits IsSharedPoint;
    GMultiLineToolbox::Map Twin;  // of such a point, on the other way
    unsigned Position = 0;
    double Walked = 0.0;
};

// The points of both ways. One of b that lies at an earlier one is used through that.
std::vector<GPointDouble> MakeVertices(Walker& a, Walker& b) {
    std::vector<GPointDouble> points;
    for (Walker* const walker : {&a, &b}) {
        const Multiline& line = walker->Way.Line;
        for (unsigned k = 0; k < line.GetPointCount() - line.IsClosed(); ++k) {
            walker->Vertices.push_back(unsigned(points.size()));
            points.push_back(line[k]);
        }
    }
    Partition::Octree3D::VoxBaseAccur<GPointDouble> welder(false);
    for (const unsigned v : a.Vertices) welder.Insert(points[v], 0.0, 0);
    for (unsigned& v : b.Vertices) v = unsigned(welder.Insert(points[v], 0.0, 0) - points.data());
    return points;
}

bool IsTurnOfFirst(const Walker& a, const Walker& b, const std::vector<GPointDouble>& points, bool byAngles) {
    if (a.IsDone() || b.IsDone()) return b.IsDone();
    if (a.WaitsFor(b)) return false;
    if (b.WaitsFor(a)) return true;
    if (byAngles) {
        return Data::Line::CompareAdvanceAngles(points[a.Here()], points[a.Ahead()], points[b.Here()],
                                                points[b.Ahead()],
                                                /*signedAngles=*/true);
    }
    const double lead = a.Walked - b.Walked;
    return std::abs(lead + a.StepLength()) < std::abs(lead - b.StepLength());
}

}  // namespace

Mesh StitchContours(const Contour& first, const Contour& second, bool sameSide, bool areSimilar,
                    const Thermometer* onlyForStop) {
    Walker a(first, 1.0),
        b(second, second.Line.GetLength() > 0.0 ? first.Line.GetLength() / second.Line.GetLength() : 1.0);
    GMultiLineToolbox::FindIdenticalPoints(first.Line.Convert(), second.Line.Convert(), a.IsSharedPoint,
                                           b.IsSharedPoint, &a.Twin, &b.Twin);
    const std::vector<GPointDouble> points = MakeVertices(a, b);
    const bool byAngles = !areSimilar && SurroundOnePlace(first.Line, second.Line);

    std::vector<unsigned> corners;
    const auto add = [&](unsigned p, unsigned q, unsigned r) {
        if (!sameSide) std::swap(p, q);
        if (!Triangle::IsDegenerated(points[p], points[q], points[r], 0.0, ParallelTolerance))
            corners.insert(corners.end(), {p, q, r});
    };
    while (!a.IsDone() || !b.IsDone()) {
        ThrowIfStopped(onlyForStop);
        const bool isShared = a.IsOnSharedSegment() && b.IsOnSharedSegment();
        if (isShared || (a.Here() == b.Here() && !a.IsDone() && !b.IsDone())) {
            if (!isShared) add(a.Here(), a.Ahead(), b.Ahead());
            a.Step();
            b.Step();
        } else if (IsTurnOfFirst(a, b, points, byAngles)) {
            add(a.Here(), a.Ahead(), b.Here());
            a.Step();
        } else {
            add(b.Ahead(), b.Here(), a.Here());
            b.Step();
        }
    }
    if (corners.empty()) return {};

    Mesh band(MeshFromArrays(points, corners, /*addIndexExtraData=*/false, nullptr));
    ThrowIfStopped(onlyForStop);
    BuildNeighborhood(band);
    band.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::CountTriangles);
    return band;
}

}  // namespace kyl::Algo::Reconstruction
