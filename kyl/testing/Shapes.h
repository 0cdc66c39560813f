// Meshes with known answers. All are oriented: closed ones outwards, open ones upwards.
//
//     for (const auto& [name, mesh] : Shapes::ClosedMeshes()) {
//         SCOPED_TRACE(name);
//         ...
//     }
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Testing::Shapes {

using Corners = std::array<unsigned, 3>;

// From points and the corners of triangles. Two triangles are neighbours where they run through an edge in opposite
// directions; an edge that appears once more stays free there.
GPolyhedron FromArrays(const std::vector<GPointDouble>& points, const std::vector<Corners>& triangles);

struct Arrays {
    std::vector<GPointDouble> points;
    std::vector<Corners> triangles;
};
Arrays ToArrays(const GPolyhedron& mesh);

GPolyhedron Tetrahedron();  // of the origin and the three unit points: volume 1/6
GPolyhedron Cube(double side = 1.0, const GPointDouble& lowest = {});  // 12 triangles
// With so many cells along each edge, two triangles to a cell.
GPolyhedron Box(const GVector3& size, int cells = 1, const GPointDouble& lowest = {});
GPolyhedron GriddedCube(int cells, double side = 1.0, const GPointDouble& lowest = {});
GPolyhedron Sphere(int level, double radius = 1.0);  // about the origin: 20 * 4^level triangles, vertices on the sphere
// Of latitudes and longitudes, with poles on the z axis and a ring on the equator, and with about so many triangles.
GPolyhedron Globe(int triangles, double radius = 1.0, const GPointDouble& centre = {});
// About the z axis, from 0 up to the height. The tube is open; the cylinder has a fan at each end.
GPolyhedron Tube(double radius, double height, int around = 32, int along = 8);
GPolyhedron Cylinder(double radius, double height, int around = 32, int along = 8);
GPolyhedron Torus(double radius = 2.0, double tube = 0.5, int around = 24, int across = 12);  // about the z axis
// Slivers around the origin, whose spokes are out of order, so that many cross each other.
GPolyhedron CrumpledFan(int triangles);
// Over the unit grid from 0 to columns and rows: two triangles to a square.
GPolyhedron Sheet(int columns, int rows, const std::function<double(double x, double y)>& height = {});
// Any surface over the square from 0 to 1, such as a sheet of another size, or a folded one.
GPolyhedron Patch(int columns, int rows, const std::function<GPointDouble(double u, double v)>& point);

// New meshes from others, of their places and corners only.
GPolyhedron Mapped(const GPolyhedron& mesh, const std::function<GPointDouble(const GPointDouble&)>& place);
GPolyhedron Moved(const GPolyhedron& mesh, const GVector3& shift);
GPolyhedron Together(const GPolyhedron& a, const GPolyhedron& b);  // as pieces of one mesh; nothing is welded
// Less the triangles for whose centre the condition holds, and the vertices that only those used.
GPolyhedron Without(const GPolyhedron& mesh, const std::function<bool(const GPointDouble& centre)>& isGone);

struct NamedMesh {
    std::string name;
    GPolyhedron mesh;
};
std::vector<NamedMesh> ClosedMeshes();
std::vector<NamedMesh> OpenMeshes();
std::vector<NamedMesh> AllMeshes();

}  // namespace kyl::Testing::Shapes
