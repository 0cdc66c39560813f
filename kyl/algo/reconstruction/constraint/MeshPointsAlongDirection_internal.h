// The engine that meshes points as they are seen along a direction: a Delaunay triangulation of their places on the
// plane across it, in which each vertex keeps its height.
//
// It grows inside a frame, a rectangle that lies around and far below the points, and whose vertices are "internal".
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Primitive {
class TriangleSearch;
}

namespace kyl::Data::Surface {

struct AlongDirection {
    enum Mode : short {  // others are the zone mode of GPolyhedron::FillContourHoles_Private
        KeepInside = 2,  // of closed polylines
        NumberZones = 3,
        FrameOnly = 5,  // inserts nothing
    };
    enum Flags : int {
        RemoveFrame = 1,
        ScanningDirectionsAsNormals = 4,
        FromScannerPosition = 8,   // these directions
        RepresentativesOnly = 16,  // of the cells of an octree that is about as fine as the tolerance
    };
};

// Inserts the vertices of the polylines, makes their segments edges, then inserts the cloud from coarse to fine, but no
// point that lies closer to the mesh than the tolerance. An empty mesh starts as the frame; in another one, points
// beyond its border are left out. Without a direction, the cloud's mean scanning direction counts, or else z. The
// contour options are the modes of FillContourHoles_Private for edges and for vertices.
void MeshPointsAlongDirection(const std::optional<Cloud::PointCloud>& cloud,
                              const std::optional<Math::Algebra::GVector3>& direction, Mesh& mesh,
                              const std::optional<std::vector<Line::Multiline>>& lines, double tolerance,
                              short contourOptionA, short contourOptionB, short mode, int flags,
                              General::Thermometer* progress);

// Widens the box, and gives its floor as two triangles.
std::unique_ptr<GPolyhedron> CreateFrameMesh(Math::Algebra::GPointDouble& min, Math::Algebra::GPointDouble& max);

// Deletes the triangles of the frame, internal ones and, if asked, those in the zone; then the vertices left without a
// triangle. The search, which may be null, follows.
void RemoveFrameAndMarkedTriangles(GPolyhedron& mesh, int withZone, Primitive::TriangleSearch* search);

// The same order for a seed on every platform, which std::shuffle doesn't promise.
void ShuffleIndices(std::vector<std::uint32_t>& indices, std::uint32_t seed);
void Shuffle(std::vector<GPointDouble>& points);  // in that order, with the seed 0

}  // namespace kyl::Data::Surface
