// What edge flips and smoothing keep for each triangle that takes part, and the flips themselves.
//
// A triangle reaches its record by its Scratch pointer; the caller owns the records. A triangle without one takes no
// part, and no edge towards it is flipped, nor a seam of a texture. Nothing here tells a search octree: take the
// triangles out of it before.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <limits>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Polish {

// Asked about flips before they stay.
struct FlipChain {
    using Triangle = Data::Primitive::Triangle;
    std::function<bool(const std::vector<Triangle*>&)> Accept;
    std::vector<Triangle*> Changed = {};    // by the flips so far, two by each
    std::vector<char> NarrowVertices = {};  // by table index: passes ask only about flips beside these

    bool IsNarrow(const Triangle* t) const {
        return std::ranges::any_of(t->Vertex, [this](const auto* v) { return NarrowVertices[v->TableIndex]; });
    }
};

class BorderLinks;
struct iS3_ReorgEdge;

namespace ReorganizationHelpers {

// The patch of each triangle, by its table index.
struct TriangleGroup {
    static constexpr signed char None = -1, NotListed = -2;
    signed char Group = NotListed;  // or 0 to 7
    bool IsSeparator = false;
};
using TriangleGroups = std::vector<TriangleGroup>;

// Eight patches, and behind them the separators: all triangles around the vertices where patches meet.
constexpr int PatchCount = 8;
using Patches = std::array<std::vector<Data::Primitive::Triangle*>, PatchCount + 1>;

// Marks all edges of triangles while it lives. Those that were marked before stay so.
class FrozenEdges {
public:
    explicit FrozenEdges(const std::vector<Data::Primitive::Triangle*>& triangles);
    FrozenEdges(const FrozenEdges&) = delete;
    FrozenEdges& operator=(const FrozenEdges&) = delete;
    ~FrozenEdges();

private:
    const std::vector<Data::Primitive::Triangle*>& m_Triangles;
    std::vector<std::uint8_t> m_Flags;
};

}  // namespace ReorganizationHelpers

struct iS3_ReorgInfoTri {
    using GPolyhedron = Data::Surface::GPolyhedron;
    using GVector3 = Math::Algebra::GVector3;
    using Triangle = Data::Primitive::Triangle;
    using Scratch = Data::Surface::ScratchOf<Triangle, iS3_ReorgInfoTri>;
    using Table = std::deque<iS3_ReorgInfoTri>;  // whose records stay where they are when it grows

    GVector3 Normal;            // of length 1; after a flip shorter, until it is recomputed
    GVector3 EdgeDir[3];        // of length 1, or null
    double EdgeValues[3] = {};  // see EdgeValue; 0: not computed, or not to be flipped
    double SweptVolume = 0.0;
    BorderLinks* Borders = nullptr;  // of the mesh, borrowed; without them, flips beside large fans are slow
    // Where the vertices came from, by their table indices; borrowed. With it, the triangles that flips make would face
    // the right way there, too: so vertices may go back.
    const std::vector<GPointDouble>* FormerPlaces = nullptr;
    FlipChain* Chain = nullptr;                                  // borrowed; flips that it doesn't accept go back
    double MovedBy = 0.0;                                        // how far flips have moved the surface here
    double MostMoved = std::numeric_limits<double>::infinity();  // and may
    // Each has a byte of its own, so that threads may write different ones.
    bool IsSettled = false;  // for callers that sweep until nothing changes; a flip nearby clears it
    bool IsFlipped = false;
    bool IsNormalValid = false;
    std::uint8_t EdgeStates[3] = {};  // 0 to 7, whose meaning is the caller's; a flip leaves 0

    // ---- Records (iS3_ReorgInfoTri.cpp)
    explicit iS3_ReorgInfoTri(Triangle* t = nullptr) {  // becomes the triangle's record
        if (t) Scratch::Attach(*t, *this);
    }
    static iS3_ReorgInfoTri* NewInTable(Table& table, Triangle* t) { return &table.emplace_back(t); }
    static iS3_ReorgInfoTri* Of(const Triangle* t) { return Scratch::Find(t); }

    struct RefinementState {  // of an edge
        enum : int {
            New = 0,  // flipped, or made by a split
            MaySplit = 1,
            Locked = 3,
            LeftWhole = 4,  // a refinement has looked at it
        };
    };
    short GetEdgeState(int edge) const { return EdgeStates[edge]; }
    void SetEdgeState(int edge, int state) { EdgeStates[edge] = std::uint8_t(state & 7); }
    static void SetEdgeStateOnBothSides(const Triangle& t, int edge, int state);  // t has a record

    static GVector3 EdgeDirection(const Triangle& t, int edge);
    void RecomputeFromTriangle(const Triangle& t, bool withEdgeDirections);  // the normal; clears the edges' values
    // The same for all records. False when a link between two triangles with records doesn't lead back.
    static bool RecomputeAllNormals(GPolyhedron& mesh);
    static bool RemoveTriData(GPolyhedron& mesh);  // detaches all records, and clears these triangles' normals; false
    // Before a refinement. Edges of selected triangles between two records may be split, all others are locked; those
    // that were left whole on both sides stay so, unless forced. Always 0.
    static short ResetParamForRefine(GPolyhedron& mesh, bool force);
    // Sets or clears the marks of all edges between these triangles and their neighbours, on both sides.
    static void SetAttribOnEdges(const std::vector<Triangle*>& triangles, bool on, bool clearValues);

    // ---- For MeshSmoothing, whose vertices have their records by then (iS3_SmoothInfoVrtx.cpp)
    // Gives a record to each triangle that may change: those at a vertex with a record. Returns them. A triangle
    // without neighbours gets none and has its corners locked, as it could only shrink to a point.
    static std::vector<Triangle*> InitTriData(GPolyhedron& mesh, Table& table);
    // The volume between the previous and the present surface, positive on the side of the normals. Each triangle's
    // record gets its own part, which is 0 unless all its corners have records.
    static double ComputeVolumeModification(GPolyhedron& mesh);

    // ---- Flips (iS3_ReorgInfoTriFlips.cpp)
    // How bad an edge is: the angle between its triangles in radians, and a little for corners far from 60 degrees. 0
    // for a marked edge. The triangle has a record.
    static double EdgeValue(const Triangle& t, int edge);
    // Of two edges at a vertex. With the penalty, from 0 to 1, equal values count less: a straight crease is good.
    static double CombineEdgeValues(double a, double b, double penalty);
    // Flips the worst edge of the ring, and goes on beside it, as long as the chain doesn't raise the sum of the
    // values; as many steps as the budget may do so on the way. Gives the change of the sum, added to "gain": 0 or
    // less. The first call has gain and depth 0. The tolerance is about the sine of the smallest new angle; new normals
    // face the direction, which may be null.
    static double FlipBestEdge(iS3_ReorgEdge* ring, double gain, int budget, int depth, double parallelTolerance,
                               const GVector3* direction);
    // The same for the three edges of a triangle.
    static double FlipBestEdge(Triangle& t, int budget, double parallelTolerance, const GVector3* direction);

    // ---- Patches, and passes over them (iS3_ReorgInfoTriPatches.cpp)
    // The one farthest from the centroid of the mesh; null for an empty list.
    static Triangle* FindFarthestTriangle(const GPolyhedron& mesh, const std::vector<Triangle*>& triangles);
    // Grows patches of equal size, the first from the seed. 0, or 1 without triangles, their mesh or a seed.
    static short CreatePatchesFromMesh(const std::vector<Triangle*>& triangles, Triangle* seed,
                                       ReorganizationHelpers::TriangleGroups& groups,
                                       ReorganizationHelpers::Patches& patches);
    // Adds budget + 1 rings of listed triangles.
    static void ExpandSeparators(std::vector<Triangle*>& separators, int budget,
                                 ReorganizationHelpers::TriangleGroups& groups);
    // One pass of flips at the worse ones of these triangles, which are all of their mesh that have records, with
    // current normals. Edge marks stay. False when there are no patches.
    static bool FlipWorstEdges(const std::vector<Triangle*>& triangles, Triangle* seed, int budget,
                               double parallelTolerance, General::Thermometer* progress, FlipChain* chain = nullptr);
    struct ReorgResult {
        enum : short { Done = 0, NoPatches = 2, Exception = -1 };
    };
    // The same for all triangles that have records, if any; free edges count too. Flips start only at edges of the
    // triangles from that index on. Gives a ReorgResult.
    static short MakeReorg(GPolyhedron& mesh, short budget, double parallelTolerance, General::Thermometer* progress,
                           unsigned firstIndex, FlipChain* chain = nullptr);
};

// An edge that may be flipped, in a ring of such. The ring of a triangle has its edges in their order.
struct iS3_ReorgEdge {
    Data::Primitive::Triangle* Tri;
    iS3_ReorgEdge *Prev, *Next;
    std::uint8_t Edge;
    bool IsDone;  // no candidate, or no more

    // Links itself in between the two; without them, it is a ring by itself.
    iS3_ReorgEdge(Data::Primitive::Triangle* t, int edge, iS3_ReorgEdge* prev = nullptr, iS3_ReorgEdge* next = nullptr)
        : Tri(t),
          Prev(prev ? prev : this),
          Next(next ? next : this),
          Edge(std::uint8_t(edge)),
          IsDone(!iS3_ReorgInfoTri::Of(t->Neighbor[edge])) {
        Prev->Next = Next->Prev = this;
    }
    ~iS3_ReorgEdge() {
        Prev->Next = Next;
        Next->Prev = Prev;
    }
    iS3_ReorgEdge(const iS3_ReorgEdge&) = delete;
    iS3_ReorgEdge& operator=(const iS3_ReorgEdge&) = delete;
};

// Whether neither of two triangles overlaps a neighbour of the other one. They share these edges.
bool IsConfigurationValid(const Data::Primitive::Triangle& a, const Data::Primitive::Triangle& b, unsigned edgeA,
                          unsigned edgeB);
// Whether two triangles that share these corners have more in common.
bool IntersectionTriTriWithSameVertex(const Data::Primitive::Triangle& a, const Data::Primitive::Triangle& b,
                                      unsigned cornerA, unsigned cornerB);

// What Loop's subdivision gives to the mean of a vertex's neighbours.
double LoopVertexWeight(int valence);

inline bool CompareTriangleIndex(const Data::Primitive::Triangle* a, const Data::Primitive::Triangle* b) {
    return a->TableIndex < b->TableIndex;
}

}  // namespace kyl::Algo::Polish
