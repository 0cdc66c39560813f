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

GPolyhedron Tetrahedron();  // of the origin and the three unit points: volume 1/6
GPolyhedron Cube(double side = 1.0, const GPointDouble& lowest = {});  // 12 triangles
GPolyhedron Sphere(int level, double radius = 1.0);  // about the origin: 20 * 4^level triangles, vertices on the sphere
GPolyhedron Torus(double radius = 2.0, double tube = 0.5, int around = 24, int across = 12);  // about the z axis
// Over the unit grid from 0 to columns and rows: two triangles to a square.
GPolyhedron Sheet(int columns, int rows, const std::function<double(double x, double y)>& height = {});

struct NamedMesh {
    std::string name;
    GPolyhedron mesh;
};
std::vector<NamedMesh> ClosedMeshes();
std::vector<NamedMesh> OpenMeshes();
std::vector<NamedMesh> AllMeshes();

}  // namespace kyl::Testing::Shapes
