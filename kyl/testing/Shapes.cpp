#include "kyl/testing/Shapes.h"

#include <cmath>
#include <map>
#include <numbers>
#include <utility>

namespace kyl::Testing::Shapes {
namespace {

using Data::Primitive::NextCorner;

}  // namespace

GPolyhedron FromArrays(const std::vector<GPointDouble>& points, const std::vector<Corners>& triangles) {
    GPolyhedron mesh;
    for (const GPointDouble& p : points) mesh.Vertices.RecordNewElm(new MeshVertex(p));
    std::map<std::pair<unsigned, unsigned>, std::pair<Triangle*, int>> open;  // edges by their ends
    for (const Corners& c : triangles) {
        auto* const t = new Triangle(mesh.Vertices[c[0]], mesh.Vertices[c[1]], mesh.Vertices[c[2]]);
        mesh.InsertInTable(t);
        for (int k = 0; k < 3; ++k) {
            const unsigned from = c[std::size_t(k)], to = c[std::size_t(NextCorner(k))];
            if (const auto other = open.find({to, from}); other != open.end()) {
                t->Neighbor[k] = other->second.first;
                other->second.first->Neighbor[other->second.second] = t;
                open.erase(other);
            } else {
                open.insert({{from, to}, {t, k}});
            }
        }
    }
    return mesh;
}

GPolyhedron Tetrahedron() {
    return FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {0, 3, 2}});
}

GPolyhedron Cube(double side, const GPointDouble& lowest) {
    std::vector<GPointDouble> points;
    for (int i = 0; i < 8; ++i)  // bits 0, 1, 2: x, y, z
        points.push_back({lowest.x + (i & 1) * side, lowest.y + (i >> 1 & 1) * side, lowest.z + (i >> 2) * side});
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

GPolyhedron Sphere(int level, double radius) {
    const double g = std::numbers::phi;
    std::vector<GPointDouble> points = {{-1, g, 0},  {1, g, 0},  {-1, -g, 0}, {1, -g, 0}, {0, -1, g},  {0, 1, g},
                                        {0, -1, -g}, {0, 1, -g}, {g, 0, -1},  {g, 0, 1},  {-g, 0, -1}, {-g, 0, 1}};
    std::vector<Corners> triangles = {{0, 11, 5}, {0, 5, 1},  {0, 1, 7},   {0, 7, 10}, {0, 10, 11},
                                      {1, 5, 9},  {5, 11, 4}, {11, 10, 2}, {10, 7, 6}, {7, 1, 8},
                                      {3, 9, 4},  {3, 4, 2},  {3, 2, 6},   {3, 6, 8},  {3, 8, 9},
                                      {4, 9, 5},  {2, 4, 11}, {6, 2, 10},  {8, 6, 7},  {9, 8, 1}};
    for (; level > 0; --level) {
        std::map<std::pair<unsigned, unsigned>, unsigned> middles;
        const auto middle = [&](unsigned a, unsigned b) {
            const auto [place, isNew] = middles.insert({std::minmax(a, b), unsigned(points.size())});
            if (isNew) points.push_back((points[a] + points[b]) * 0.5);
            return place->second;
        };
        std::vector<Corners> finer;
        for (const auto& [a, b, c] : triangles) {
            const unsigned ab = middle(a, b), bc = middle(b, c), ca = middle(c, a);
            finer.insert(finer.end(), {{a, ab, ca}, {ab, b, bc}, {ca, bc, c}, {ab, bc, ca}});
        }
        triangles = std::move(finer);
    }
    for (GPointDouble& p : points) p *= radius / std::sqrt(p.x * p.x + p.y * p.y + p.z * p.z);
    return FromArrays(points, triangles);
}

GPolyhedron Torus(double radius, double tube, int around, int across) {
    std::vector<GPointDouble> points;
    std::vector<Corners> triangles;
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

GPolyhedron Sheet(int columns, int rows, const std::function<double(double, double)>& height) {
    std::vector<GPointDouble> points;
    std::vector<Corners> triangles;
    const auto at = [&](int x, int y) { return unsigned(y * (columns + 1) + x); };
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

std::vector<NamedMesh> ClosedMeshes() {
    std::vector<NamedMesh> meshes;
    meshes.push_back({"tetrahedron", Tetrahedron()});
    meshes.push_back({"cube", Cube()});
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
    meshes.push_back({"two triangles that share a vertex only",
                      FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}}, {{0, 1, 2}, {0, 3, 4}})});
    return meshes;
}

std::vector<NamedMesh> AllMeshes() {
    std::vector<NamedMesh> meshes = ClosedMeshes();
    for (NamedMesh& open : OpenMeshes()) meshes.push_back(std::move(open));
    return meshes;
}

}  // namespace kyl::Testing::Shapes
