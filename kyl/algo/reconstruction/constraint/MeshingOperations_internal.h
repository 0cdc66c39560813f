// GPolyhedron's meshing of points and lines as the library itself calls it: what isn't usual stands by name. For its
// meaning see GPolyhedron.h.
//
//     const std::vector<Mesh> pieces = CutAlongLines(mesh, lines, {.Progress = progress});
#pragma once

#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Reconstruction {

using Data::Surface::GPolyhedron;

struct PlanarMeshing {
    double Tolerance = 0.0;
    int Flags = 0;  // of GPolyhedron::Mesh2DFlag
    Thermometer* Progress = nullptr;
};
// A cloud as seen along a direction, as a mesh; empty when there is none.
inline Mesh MeshSeenAlong(const GVector3& direction, const PointCloud& cloud, const PlanarMeshing& how = {}) {
    return GPolyhedron::MeshIn2DWithDirection(cloud, direction, how.Tolerance, how.Progress, how.Flags);
}

struct LineCutting {
    GVector3 Direction = {};                       // null: the lines go into the curved mesh near them
    short Zones = GPolyhedron::MeshContourDivide;  // see GPolyhedron::MeshContourZones
    double AngleLimit = 0.0;                       // a cosine, see GPolyhedron::AddPointVoro3D
    Thermometer* Progress = nullptr;
};
// Makes lines edges of a mesh, and cuts it there. They split each edge that they cross, and pass through the vertices
// close to them. Empty when nothing was meshed.
inline std::vector<Mesh> CutAlongLines(Mesh& mesh, const std::vector<Multiline>& lines, const LineCutting& how) {
    constexpr double Tolerance = 0.0;  // for points of a cloud, of which there is none
    return GPolyhedron::MeshContour(PointCloud(), how.Direction, mesh, lines, Tolerance, GPolyhedron::EdgeSplit::Always,
                                    how.Zones, how.Progress, GPolyhedron::VertexPass::Close, how.AngleLimit);
}

// Puts points into a mesh that has triangles, as both are seen along a direction.
inline void InsertSeenAlong(const GVector3& direction, const PointCloud& points, Mesh& mesh, Thermometer* progress) {
    constexpr double AnyDistance = 0.0, AnyAngle = 0.0;
    GPolyhedron::MeshContour(points, direction, mesh, /*lines=*/{}, AnyDistance, GPolyhedron::EdgeSplit::Never,
                             GPolyhedron::MeshContourTrim, progress, GPolyhedron::VertexPass::Never, AnyAngle);
}

// Makes lines edges of a curved mesh, as CutAlongLines does, but cuts nothing.
inline void InsertLines(GPolyhedron& mesh, const Collection::TableSimpleOf<Data::Line::GMultiLine>& lines) {
    constexpr double Tolerance = 0.0, UsualAngle = 0.0;
    GPolyhedron::Tolerance3DMeshContour(/*cloud=*/nullptr, mesh, &lines, Tolerance, GPolyhedron::EdgeSplit::Always,
                                        GPolyhedron::VertexPass::Close, GPolyhedron::ContourZone::None, /*cleanUp=*/1,
                                        /*interleave=*/1, UsualAngle, /*progress=*/nullptr, /*refused=*/nullptr);
}

}  // namespace kyl::Algo::Reconstruction
