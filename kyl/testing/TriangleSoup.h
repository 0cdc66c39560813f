// Triangles without a mesh, for tests of what works on triangles alone. Each element knows its position.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <deque>
#include <map>
#include <random>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"

namespace kyl::Testing {

// Keeps vertices by value in a deque and owns its triangles through plain pointers. A deque
// doesn't move its elements as it grows, so triangles can hold the addresses that AddVertex gives;
// a vector would break them. Adding a triangle by points makes three vertices of its own, as
// Random does, while Field shares the vertices of a grid and then links neighbours.
struct TriangleSoup {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using MeshVertex = Data::Primitive::MeshVertex;
    using Triangle = Data::Primitive::Triangle;

    std::deque<MeshVertex> Vertices;
    std::vector<Triangle*> Triangles;
    Data::Primitive::GBBox Box;

    TriangleSoup() = default;
    // The moved vector leaves its source empty, so no triangle is deleted twice, and the vertices
    // keep their addresses. Declaring this also rules out copies, which would share triangles.
    TriangleSoup(TriangleSoup&&) = default;
    ~TriangleSoup() {
        for (Triangle* const t : Triangles) delete t;
    }

    MeshVertex* AddVertex(const GPointDouble& p) {
        MeshVertex& v = Vertices.emplace_back(p);
        v.TableIndex = std::uint32_t(Vertices.size() - 1);
        Box.Update(p);
        return &v;
    }
    Triangle* Add(MeshVertex* a, MeshVertex* b, MeshVertex* c) {
        Triangles.push_back(new Triangle(a, b, c));
        Triangles.back()->TableIndex = std::uint32_t(Triangles.size() - 1);
        return Triangles.back();
    }
    Triangle* Add(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
        return Add(AddVertex(a), AddVertex(b), AddVertex(c));
    }

    // Squares of side 1 in two triangles each, from (0, 0), at the heights that height(x, y) gives; linked.
    template <class Height>
    static TriangleSoup Field(int size, const Height& height) {
        TriangleSoup soup;
        for (int y = 0; y <= size; ++y)
            for (int x = 0; x <= size; ++x) soup.AddVertex({double(x), double(y), height(x, y)});
        // A row has size + 1 vertices: with size 2, at(1, 2) is number 2 * 3 + 1 = 7.
        const auto at = [&](int x, int y) { return &soup.Vertices[std::size_t(y * (size + 1) + x)]; };
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                // Both triangles run counterclockwise seen from +z, so they pass their common
                // diagonal in opposite directions. Link relies on that.
                soup.Add(at(x, y), at(x + 1, y), at(x, y + 1));
                soup.Add(at(x + 1, y + 1), at(x, y + 1), at(x + 1, y));
            }
        soup.Link();
        return soup;
    }
    static TriangleSoup Random(unsigned seed, int count, double size) {  // in the cube from 0 to 1
        TriangleSoup soup;
        std::mt19937 random(seed);
        std::uniform_real_distribution<double> place(0.0, 1.0), step(-size, size);
        for (int i = 0; i < count; ++i) {
            const GPointDouble p(place(random), place(random), place(random));
            // A corner lies up to size from p along each axis, so triangles may stick out of the
            // cube by that much.
            const auto corner = [&] { return p + GVector3(step(random), step(random), step(random)); };
            soup.Add(corner(), corner(), corner());
        }
        return soup;
    }

private:
    void Link() {
        // From an edge in its direction to its triangle and the edge's number there. If two
        // triangles run along an edge in the same direction, the later one replaces the earlier.
        std::map<std::pair<const MeshVertex*, const MeshVertex*>, std::pair<Triangle*, int>> edges;
        for (Triangle* const t : Triangles)
            for (int i = 0; i < 3; ++i) edges[{t->Vertex[i], t->Vertex[(i + 1) % 3]}] = {t, i};
        for (const auto& [ends, edge] : edges) {
            const auto other = edges.find({ends.second, ends.first});
            // Sets one side; the other is set when the loop comes to the reversed edge. At the rim
            // there is none, and Neighbor stays as it was.
            if (other != edges.end()) edge.first->Neighbor[edge.second] = other->second.first;
        }
    }
};

}  // namespace kyl::Testing
