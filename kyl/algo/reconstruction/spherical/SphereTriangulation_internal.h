// The Delaunay triangulation of directions, which is the convex hull of their unit vectors. It always covers the whole
// sphere: it starts with some 64 auxiliary vertices, evenly spread.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Reconstruction::Details {

class SphereTriangulation {
public:
    static constexpr std::uint32_t AuxiliaryCount = 64;  // about
    static constexpr std::uint32_t None = ~0u;

    struct Vertex {
        GPointDouble Direction;  // on the unit sphere
        GPointDouble Place;      // the caller's
        bool IsAuxiliary = false;
    };
    // Anticlockwise from outside, and linked as a Triangle is. One that was dissolved has None as corners.
    struct Face {
        std::array<std::uint32_t, 3> Corner, Neighbor;
    };
    std::vector<Vertex> Vertices;
    std::vector<Face> Faces;

    SphereTriangulation();

    std::uint32_t Locate(const GPointDouble& direction);  // its face; quick when the last one was near
    void Insert(const Vertex& v, std::uint32_t face);     // into that face, and not at one of its corners
    // The last step: takes out the auxiliary vertices that only real ones surround, and closes their gaps.
    void DissolveLoneAuxiliaries();

private:
    struct Edge {
        std::uint32_t Face;
        int Index;
    };
    const GPointDouble& At(std::uint32_t v) const { return Vertices[v].Direction; }
    std::uint32_t Start(Edge e) const { return Faces[e.Face].Corner[e.Index]; }
    Edge Twin(Edge e) const;
    void Set(std::uint32_t face, const Face& value, int outerEdges);
    bool Flip(Edge e, std::uint32_t mayBeFlat);
    void MakeDelaunay();
    std::vector<Edge> EdgesLeaving(Edge first) const;
    void Dissolve(Edge leaving);

    std::uint32_t m_Last = 0;     // the face found last
    std::vector<Edge> m_Suspect;  // edges that may not be Delaunay
};

}  // namespace kyl::Algo::Reconstruction::Details
