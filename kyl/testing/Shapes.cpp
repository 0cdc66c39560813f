/*
 * Builds triangle meshes in two stages: a shape first lists its points and the corner indices of
 * its triangles, then FromArrays makes the vertices and triangles and links the neighbours. Round
 * shapes about the z axis reach it through Revolved. Functions that derive a mesh from others read
 * the lists back with ToArrays, change them and build anew. Globe and Patch instead move the
 * vertices of a finished mesh, which leaves its links alone. The order of the corners carries the
 * orientation through all of this, and linking depends on it.
 */
#include "kyl/testing/Shapes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <utility>

namespace kyl::Testing::Shapes {
namespace {

using Data::Primitive::NextCorner;

// A surface of revolution about the z axis, from a profile (x: radius, z: height) that runs upwards on the outside.
// A point on the axis becomes a single vertex.
GPolyhedron Revolved(const std::vector<GPointDouble>& profile, int around) {
    std::vector<GPointDouble> points;
    std::vector<unsigned> rings;  // the first vertex of each
    for (const GPointDouble& p : profile) {
        rings.push_back(unsigned(points.size()));
        // The comparison with 0 is exact: a radius that is merely tiny gets a whole ring of nearly
        // equal vertices.
        for (int i = 0; i < (p.x == 0.0 ? 1 : around); ++i) {
            const double angle = 2 * std::numbers::pi * i / around;
            points.push_back({p.x * std::cos(angle), p.x * std::sin(angle), p.z});
        }
    }
    std::vector<Corners> triangles;
    // The index wraps, so the last sector ends at the first vertex of the ring; on the axis all
    // sectors share the single vertex.
    const auto at = [&](std::size_t k, int i) { return rings[k] + unsigned(profile[k].x == 0.0 ? 0 : i % around); };
    for (std::size_t k = 0; k + 1 < profile.size(); ++k) {
        for (int i = 0; i < around; ++i) {
            // The first triangle has an edge on the lower ring, the second on the upper one. Where
            // that ring is a point on the axis, the triangle would have two equal corners and is
            // left out, which turns the quads into a fan. A cylinder of 32 by 8 thus has 8 * 64 +
            // 2 * 32 = 576 triangles.
            if (profile[k].x != 0.0) triangles.push_back({at(k, i), at(k, i + 1), at(k + 1, i + 1)});
            if (profile[k + 1].x != 0.0) triangles.push_back({at(k, i), at(k + 1, i + 1), at(k + 1, i)});
        }
    }
    return FromArrays(points, triangles);
}

// Gives one point more than segments, of which there must be at least 1, as 0 would divide zero by
// zero.
std::vector<GPointDouble> Upright(double radius, double height, int segments) {
    std::vector<GPointDouble> profile;
    for (int k = 0; k <= segments; ++k) profile.push_back({radius, 0.0, height * k / segments});
    return profile;
}

}  // namespace

GPolyhedron FromArrays(const std::vector<GPointDouble>& points, const std::vector<Corners>& triangles) {
    GPolyhedron mesh;
    // Recorded in the order of the list, because the corners find their vertices by index.
    for (const GPointDouble& p : points) mesh.Vertices.RecordNewElm(new MeshVertex(p));
    // Holds the edges still without a partner, each in the direction in which its triangle runs
    // through it, with that triangle and the number of the side.
    std::map<std::pair<unsigned, unsigned>, std::pair<Triangle*, int>> open;  // edges by their ends
    for (const Corners& c : triangles) {
        auto* const t = new Triangle(mesh.Vertices[c[0]], mesh.Vertices[c[1]], mesh.Vertices[c[2]]);
        mesh.InsertInTable(t);
        for (int k = 0; k < 3; ++k) {
            const unsigned from = c[std::size_t(k)], to = c[std::size_t(NextCorner(k))];
            // A triangle of the same orientation runs through the shared edge the other way. In
            // the tetrahedron, {0, 2, 1} leaves its edge from 1 to 0 open, and {0, 1, 3} meets it
            // from 0 to 1.
            if (const auto other = open.find({to, from}); other != open.end()) {
                t->Neighbor[k] = other->second.first;
                other->second.first->Neighbor[other->second.second] = t;
                // Once paired, the edge is gone, so a third triangle there cannot overwrite the
                // link.
                open.erase(other);
            } else {
                // If the same direction is already open, insert keeps the earlier triangle, and
                // the later one stays unlinked on this side.
                open.insert({{from, to}, {t, k}});
            }
        }
    }
    return mesh;
}

Arrays ToArrays(const GPolyhedron& mesh) {
    Arrays arrays;
    // The points follow the order of the table, and the corners below are given by TableIndex, so
    // the two agree only while that is the vertex's place in the table.
    for (const MeshVertex* const v : mesh.Vertices) arrays.points.push_back(v->Position);
    for (const Triangle* const t : mesh.Triangles)
        arrays.triangles.push_back({t->Vertex[0]->TableIndex, t->Vertex[1]->TableIndex, t->Vertex[2]->TableIndex});
    return arrays;
}

GPolyhedron Tetrahedron() {
    return FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {0, 3, 2}});
}

GPolyhedron Cube(double side, const GPointDouble& lowest) {
    std::vector<GPointDouble> points;
    for (int i = 0; i < 8; ++i)  // bits 0, 1, 2: x, y, z
        points.push_back({lowest.x + (i & 1) * side, lowest.y + (i >> 1 & 1) * side, lowest.z + (i >> 2) * side});
    // Two triangles to a face, in the order lower z, upper z, lower y, upper y, lower x, upper x.
    // Corner 5, with bits 0 and 2 set, is at the upper x and z.
    return FromArrays(points, {{0, 2, 3},
                               {0, 3, 1},
                               {4, 5, 7},
                               {4, 7, 6},
                               {0, 1, 5},
                               {0, 5, 4},
                               {2, 6, 7},
                               {2, 7, 3},
                               {0, 4, 6},
                               {0, 6, 2},
                               {1, 3, 7},
                               {1, 7, 5}});
}

GPolyhedron Box(const GVector3& size, int cells, const GPointDouble& lowest) {
    std::vector<GPointDouble> points;
    std::vector<Corners> triangles;
    // Whole numbers as keys let the faces share the vertices on their common edges without
    // comparing rounded coordinates. With 2 cells there are 26 vertices, not 6 * 9 = 54.
    std::map<std::array<int, 3>, unsigned> vertices;  // by their place in the grid
    for (std::size_t axis = 0; axis < 3; ++axis) {
        for (const int level : {0, cells}) {
            const auto at = [&](int u, int v) {
                // Swapping mirrors the pattern within the face, which reverses the corner order
                // and keeps the lower faces outwards too.
                if (level == 0) std::swap(u, v);  // the lower face looks the other way
                std::array<int, 3> n;
                // The axes follow each other in a cycle, so u, v and the face's axis are
                // right-handed for all three.
                n[axis] = level, n[(axis + 1) % 3] = u, n[(axis + 2) % 3] = v;
                // The size is the number that a new vertex will get; for a known place, insert
                // changes nothing and returns the earlier number.
                const auto [place, isNew] = vertices.insert({n, unsigned(points.size())});
                if (isNew)
                    points.push_back(lowest +
                                     GVector3(size.x * n[0] / cells, size.y * n[1] / cells, size.z * n[2] / cells));
                return place->second;
            };
            for (int v = 0; v < cells; ++v) {
                for (int u = 0; u < cells; ++u) {
                    triangles.push_back({at(u, v), at(u + 1, v), at(u + 1, v + 1)});
                    triangles.push_back({at(u, v), at(u + 1, v + 1), at(u, v + 1)});
                }
            }
        }
    }
    return FromArrays(points, triangles);
}

GPolyhedron GriddedCube(int cells, double side, const GPointDouble& lowest) {
    return Box({side, side, side}, cells, lowest);
}

GPolyhedron Sphere(int level, double radius) {
    const double g = std::numbers::phi;
    // The corners of an icosahedron, not yet at the right distance; the last loop scales them.
    std::vector<GPointDouble> points = {{-1, g, 0},  {1, g, 0},  {-1, -g, 0}, {1, -g, 0}, {0, -1, g},  {0, 1, g},
                                        {0, -1, -g}, {0, 1, -g}, {g, 0, -1},  {g, 0, 1},  {-g, 0, -1}, {-g, 0, 1}};
    std::vector<Corners> triangles = {{0, 11, 5}, {0, 5, 1},  {0, 1, 7},   {0, 7, 10}, {0, 10, 11},
                                      {1, 5, 9},  {5, 11, 4}, {11, 10, 2}, {10, 7, 6}, {7, 1, 8},
                                      {3, 9, 4},  {3, 4, 2},  {3, 2, 6},   {3, 6, 8},  {3, 8, 9},
                                      {4, 9, 5},  {2, 4, 11}, {6, 2, 10},  {8, 6, 7},  {9, 8, 1}};
    for (; level > 0; --level) {
        // Both triangles at an edge must get the same middle, or the mesh would come apart. They
        // run through the edge in opposite directions, so the key has the smaller index first.
        std::map<std::pair<unsigned, unsigned>, unsigned> middles;
        const auto middle = [&](unsigned a, unsigned b) {
            const auto [place, isNew] = middles.insert({std::minmax(a, b), unsigned(points.size())});
            if (isNew) points.push_back((points[a] + points[b]) * 0.5);
            return place->second;
        };
        std::vector<Corners> finer;
        for (const auto& [a, b, c] : triangles) {
            const unsigned ab = middle(a, b), bc = middle(b, c), ca = middle(c, a);
            // Three triangles at the corners and one in the middle, all in the parent's
            // orientation.
            finer.insert(finer.end(), {{a, ab, ca}, {ab, b, bc}, {ca, bc, c}, {ab, bc, ca}});
        }
        triangles = std::move(finer);
    }
    // Only now do the points move out to the sphere. The middles were taken on the flat faces, so
    // triangles near the centre of an original face end up larger than those at its corners.
    for (GPointDouble& p : points) p *= radius / std::sqrt(p.x * p.x + p.y * p.y + p.z * p.z);
    return FromArrays(points, triangles);
}

// With b bands, and 2 b sectors, there are 4 b (b - 1) triangles.
GPolyhedron Globe(int triangles, double radius, const GPointDouble& centre) {
    // Solves the formula above for b, and rounds half of it so that b is even and a ring falls on
    // the equator. For 1000 triangles, 32.64 / 4 rounds to 8, giving 16 bands and 960 triangles.
    // The least is 2 bands, with 8 triangles.
    const int bands = 2 * std::max(1, int(std::lround((1.0 + std::sqrt(1.0 + triangles)) / 4.0)));
    // The poles are written with a plain 0, since the cosine of a rounded right angle is not
    // exactly 0 and Revolved would make a ring of it.
    std::vector<GPointDouble> profile{{0.0, 0.0, -radius}};
    for (int k = 1; k < bands; ++k) {
        const double latitude = std::numbers::pi * (k - bands / 2) / bands;
        profile.push_back({radius * std::cos(latitude), 0.0, radius * std::sin(latitude)});
    }
    profile.push_back({0.0, 0.0, radius});
    GPolyhedron globe = Revolved(profile, 2 * bands);
    for (MeshVertex* const v : globe.Vertices) v->Position = centre + GVector3(v->Position);
    return globe;
}

GPolyhedron Tube(double radius, double height, int around, int along) {
    return Revolved(Upright(radius, height, along), around);
}

GPolyhedron Cylinder(double radius, double height, int around, int along) {
    std::vector<GPointDouble> profile = Upright(radius, height, along);
    // With a point on the axis at either end, Revolved closes the wall with fans that share its
    // outer rings.
    profile.insert(profile.begin(), GPointDouble());
    profile.push_back({0.0, 0.0, height});
    return Revolved(profile, around);
}

GPolyhedron Torus(double radius, double tube, int around, int across) {
    std::vector<GPointDouble> points;
    std::vector<Corners> triangles;
    // Both indices wrap, which closes the surface in both directions. Triangles may name vertices
    // that are added later, as the lists are read only after the loops.
    const auto at = [&](int i, int k) { return unsigned(i % around * across + k % across); };
    for (int i = 0; i < around; ++i) {
        for (int k = 0; k < across; ++k) {
            const double a = 2 * std::numbers::pi * i / around, b = 2 * std::numbers::pi * k / across;
            const double r = radius + tube * std::cos(b);
            points.push_back({r * std::cos(a), r * std::sin(a), tube * std::sin(b)});
            triangles.push_back({at(i, k), at(i + 1, k), at(i + 1, k + 1)});
            triangles.push_back({at(i, k), at(i + 1, k + 1), at(i, k + 1)});
        }
    }
    return FromArrays(points, triangles);
}

GPolyhedron CrumpledFan(int triangles) {
    std::vector<GPointDouble> points{{}};
    std::vector<Corners> fan;
    for (int i = 0; i < triangles; ++i) {
        // The sine moves a spoke by up to 20 places either way, so spokes next to each other in
        // the list may lie far apart or in reverse. The links are still those of a plain disc.
        const double angle = 2.0 * std::numbers::pi * (i + 20.0 * std::sin(7.0 * i)) / triangles;
        const double length = 5.0 + std::sin(11.0 * i);
        points.push_back({length * std::cos(angle), length * std::sin(angle), 0.1 * std::cos(13.0 * i)});
        // The last triangle returns to the first spoke: with 5 triangles it is {0, 5, 1}.
        fan.push_back({0, unsigned(i + 1), unsigned((i + 1) % triangles + 1)});
    }
    return FromArrays(points, fan);
}

GPolyhedron Sheet(int columns, int rows, const std::function<double(double, double)>& height) {
    std::vector<GPointDouble> points;
    std::vector<Corners> triangles;
    const auto at = [&](int x, int y) { return unsigned(y * (columns + 1) + x); };
    // One more point than squares each way, so 7 by 5 squares have 48 vertices. An empty height
    // function must not be called, as that throws, and stands for a flat sheet.
    for (int y = 0; y <= rows; ++y)
        for (int x = 0; x <= columns; ++x) points.push_back({double(x), double(y), height ? height(x, y) : 0.0});
    for (int y = 0; y < rows; ++y) {
        for (int x = 0; x < columns; ++x) {
            triangles.push_back({at(x, y), at(x + 1, y), at(x + 1, y + 1)});
            triangles.push_back({at(x, y), at(x + 1, y + 1), at(x, y + 1)});
        }
    }
    return FromArrays(points, triangles);
}

GPolyhedron Patch(int columns, int rows, const std::function<GPointDouble(double, double)>& point) {
    GPolyhedron patch = Sheet(columns, rows);
    // The grid position becomes u and v from 0 to 1. Vertices that land on the same place stay
    // separate, so a patch rolled into a tube keeps an open seam.
    for (MeshVertex* const v : patch.Vertices) v->Position = point(v->Position.x / columns, v->Position.y / rows);
    return patch;
}

GPolyhedron Mapped(const GPolyhedron& mesh, const std::function<GPointDouble(const GPointDouble&)>& place) {
    auto [points, triangles] = ToArrays(mesh);
    // The corners keep their order, so a mapping that mirrors turns the mesh inside out.
    for (GPointDouble& p : points) p = place(p);
    return FromArrays(points, triangles);
}

GPolyhedron Moved(const GPolyhedron& mesh, const GVector3& shift) {
    return Mapped(mesh, [&](const GPointDouble& p) { return p + shift; });
}

GPolyhedron Together(const GPolyhedron& a, const GPolyhedron& b) {
    auto [points, triangles] = ToArrays(a);
    const Arrays second = ToArrays(b);
    // Taken before the points of b are added, as it is the shift of their indices: with 4 points
    // in a, {0, 2, 1} becomes {4, 6, 5}.
    const auto first = unsigned(points.size());
    points.insert(points.end(), second.points.begin(), second.points.end());
    for (const Corners& c : second.triangles) triangles.push_back({first + c[0], first + c[1], first + c[2]});
    return FromArrays(points, triangles);
}

GPolyhedron Without(const GPolyhedron& mesh, const std::function<bool(const GPointDouble&)>& isGone) {
    const auto [points, triangles] = ToArrays(mesh);
    Arrays left;
    // Old indices to new ones, given out at first use, which drops vertices that no remaining
    // triangle needs. If the tetrahedron loses {0, 2, 1}, then {0, 1, 3} becomes {0, 1, 2}.
    std::map<unsigned, unsigned> newIndices;
    // A copy, because its corners are renumbered in place.
    for (Corners c : triangles) {
        if (isGone((points[c[0]] + points[c[1]] + points[c[2]]) * (1.0 / 3.0))) continue;
        for (unsigned& corner : c) {
            const auto [place, isNew] = newIndices.insert({corner, unsigned(left.points.size())});
            if (isNew) left.points.push_back(points[corner]);
            corner = place->second;
        }
        left.triangles.push_back(c);
    }
    return FromArrays(left.points, left.triangles);
}

std::vector<NamedMesh> ClosedMeshes() {
    std::vector<NamedMesh> meshes;
    meshes.push_back({"tetrahedron", Tetrahedron()});
    meshes.push_back({"cube", Cube()});
    // Near 5 million a float moves in steps of 0.5, so a calculation that passes through float
    // distorts this cube visibly.
    meshes.push_back({"cube far from the origin", Cube(3.0, {4.0e6, -5.0e6, 100.0})});
    meshes.push_back({"sphere", Sphere(2)});
    meshes.push_back({"torus", Torus()});
    return meshes;
}

std::vector<NamedMesh> OpenMeshes() {
    std::vector<NamedMesh> meshes;
    meshes.push_back({"triangle", FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}})});
    meshes.push_back({"flat sheet", Sheet(7, 5)});
    meshes.push_back({"waves", Sheet(12, 9, [](double x, double y) { return std::sin(x) + 0.5 * std::cos(y); })});
    // They have no edge in common, so FromArrays does not make them neighbours.
    meshes.push_back({"two triangles that share a vertex only",
                      FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}}, {{0, 1, 2}, {0, 3, 4}})});
    return meshes;
}

std::vector<NamedMesh> AllMeshes() {
    std::vector<NamedMesh> meshes = ClosedMeshes();
    // The temporary list lives until the loop ends, so its meshes can be moved from.
    for (NamedMesh& open : OpenMeshes()) meshes.push_back(std::move(open));
    return meshes;
}

}  // namespace kyl::Testing::Shapes
