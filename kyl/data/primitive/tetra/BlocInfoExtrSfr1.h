// What surface extraction knows about a vertex of the tetrahedrization: 56 bytes, reached through
// VertexBase::ExtractionBlock(), and more for those near the border of the surface.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/math/GSolidAngle.h"

namespace kyl::Data::Primitive {

class GContElmChn;
class GEdge;

struct BlocInfoExtrSfr1 {
    // What the choice of the next triangles needs. Most vertices get all of theirs at once, and never have it.
    struct Surroundings : PooledObject {
        std::vector<GTetrah*> Tetras;                  // empty: not gathered yet
        std::vector<std::unique_ptr<GTetFace>> Faces;  // a fan that waits for its turn
        Math::Algebra::GSolidAngle SolidAngle;         // the normals of the surface around the vertex
    };
    // One contour edge that starts at the vertex: a hole element when there is one, else an edge of a triangle, null
    // when the surface doesn't reach the vertex.
    GEdge* Edge = nullptr;
    GTetrah* Tetrah = nullptr;             // the one with the smallest sphere at the vertex
    std::unique_ptr<Surroundings> Around;  // null: all of it is empty
    double FanQuality = 0.0;               // the place in the queue, see StlComparExtrSfr1
    double MeanRadius = 0.0;               // of the circles around the contour triangles at the vertex
    double NormalStrength = 0.0;           // ranks the vertices that may start a surface, see Compare
    std::int16_t HoleCount = 0;            // hole elements that start at the vertex; negative: closed to the extraction
    std::int16_t TriangleCount = 0;        // contour triangles with this vertex
    std::uint32_t SeedPlace : 28 = 0;      // belongs to SeedSet
    bool IsProcessed : 1 = false;
    bool IsOnLine : 1 = false;
    bool IsCellKnown : 1 = false;    // its Voronoi cell has been asked for the normal
    bool IsOnSharpEdge : 1 = false;  // by that cell; the normal lies between the sides, and no triangle turns it

    BlocInfoExtrSfr1() = default;
    BlocInfoExtrSfr1(const BlocInfoExtrSfr1&) : BlocInfoExtrSfr1() {}  // a copy starts empty
    BlocInfoExtrSfr1& operator=(const BlocInfoExtrSfr1& other);        // with copies of the faces around

    Surroundings& GetAround() {  // made on first use
        if (!Around) Around = std::make_unique<Surroundings>();
        return *Around;
    }
    bool HasFacesAround() const { return Around && !Around->Faces.empty(); }
    void Clear() { Around.reset(); }
    void ClearListAround() {  // the faces
        if (Around) Around->Faces.clear();
    }
    void ClearForNextExtraction() {
        if (IsInsideMesh()) Clear();
    }
    bool IsInsideMesh() const { return HoleCount != 0 ? HoleCount < 0 : Edge != nullptr; }
    bool IsOnBorder() const { return HoleCount != 0 && Edge; }
    GContElmChn* GetChainElm() const;  // a hole element that starts here, or null
    void RecalculateSolidAngle();      // from the contour triangles around the vertex

    // Whether a starts a surface before b: one whose smallest sphere has at most the squared radius "threshold" comes
    // before one that hasn't; then the stronger normal, the smaller distance to p and the smaller x, y, z decide.
    static bool Compare(const TetraVertex* a, const TetraVertex* b, double threshold,
                        const Math::Algebra::GPointDouble& p) {
        return Rank(a, threshold, p) < Rank(b, threshold, p);
    }
    // All that Compare needs of a vertex, for sorting many.
    struct Rank {
        Rank(const TetraVertex* v, double threshold, const Math::Algebra::GPointDouble& p);
        bool operator<(const Rank& other) const;

        const TetraVertex* Vertex;
        double NormalStrength, SquareDistance;
        bool IsSmall;
    };
};
static_assert(sizeof(BlocInfoExtrSfr1) == 56);

}  // namespace kyl::Data::Primitive
