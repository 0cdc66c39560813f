// Laying a network on a mesh: its vertices, and then its edges. All points here are in the caller's coordinates.
#pragma once

#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::FieldRemesher {

// The mesh, and what is known about it. Any number of threads may read it.
struct Surface {
    // Borrows the mesh and the curves. Gives the mesh its search octree; a stop meanwhile throws Exception::E_Escape.
    Surface(const GPolyhedron& mesh, double scale, const Collection::TableSimpleOf<GMultiLine>& curves,
            double curveDistanceRatio, Thermometer* progress = nullptr);

    struct Ball {
        GPointDouble Centre;
        double Radius;
    };

    Mesh Triangles;
    std::vector<Multiline> Contours;  // its free borders
    std::vector<Ball> ContourBounds;
    double Reach;  // how far a vertex may move to get onto the mesh, and an edge stray from its straight line
    std::vector<Multiline> Curves;
    double CurveDistance;  // within which a vertex moves onto a curve
};

// A point, and the triangle that it lies on; null off the mesh.
struct EdgeEnd {
    GPointDouble Point;
    const Triangle* Anchor = nullptr;
};

enum class EdgePieceKind {
    OnMesh,    // from one end to the other
    ToBorder,  // on the mesh, from one end to a free border
    Bridge,    // straight, where there is no mesh
};

struct EdgePiece {
    std::vector<GPointDouble> Points;  // none within the absolute accuracy of the one before
    EdgePieceKind Kind;
};
using EdgePieces = std::vector<EdgePiece>;

// ---- Anchoring.cpp

// The place on the mesh straight above or below a vertex, or nearly so. Without one, the vertex as it is.
EdgeEnd AnchorVertex(const Surface& surface, const GPointDouble& point, const GVector3& normal);

struct CurveAnchor {
    EdgeEnd Place;
    const Multiline* Curve;
};
// The place on the mesh at the nearest curve, if that is near enough to both.
std::optional<CurveAnchor> SnapVertexToCurve(const Surface& surface, const GPointDouble& point);

// The stretch of the curve between the ends of a traced edge, if it stays near that edge.
std::optional<EdgePiece> FollowCurve(const Surface& surface, const EdgePieces& edge, const Multiline& curve);

// ---- EdgeTracing.cpp

// A short way over the mesh, in a plane that roughly holds the normal. None for ends that coincide. An edge that
// doesn't lie wholly on the mesh begins with what spans the gap, and has the pieces at its ends last.
EdgePieces TraceEdge(const Surface& surface, const EdgeEnd& a, const EdgeEnd& b, const GVector3& normal);

double LengthOf(const std::vector<GPointDouble>& points);
std::vector<Multiline> Merged(const EdgePieces& pieces);  // joined at their ends; none if that fails

}  // namespace kyl::Algo::FieldRemesher
