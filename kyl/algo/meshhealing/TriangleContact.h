// How two triangles of one mesh touch: the narrow phase of the search for self-intersections.
//
// The tolerance is a length above 0, and the same for all calls on one pair.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/algo/meshhealing/ComputeIntersectionTriTriType.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::MeshHealing::Details::SelfIntersection {

// Where a point lies on one triangle of a pair: that triangle's bit, and at most one more. None: inside the face.
struct ContactLocation {
    enum : std::uint8_t { OnFirst = 1, OnSecond = 2, Vertex0 = 4, Edge0 = 32 };

    static constexpr int VertexOf(std::uint8_t code) { return code & 4 ? 0 : code & 8 ? 1 : code & 16 ? 2 : -1; }
    static constexpr int EdgeOf(std::uint8_t code) { return code & 32 ? 0 : code & 64 ? 1 : code & 128 ? 2 : -1; }
};

enum class ContactKind : std::uint8_t {
    Centre = 0,  // of an overlap that is no larger than the tolerance
    VertexAtVertex = 1,
    VertexInFace = 2,
    VertexOnEdge = 3,
    EdgeThroughFace = 4,
    EdgeAcrossEdge = 5,
};

struct ContactPoint {
    GPointDouble Point;
    ContactKind Kind = ContactKind::Centre;
    std::uint8_t LocationOnFirst = ContactLocation::OnFirst;
    std::uint8_t LocationOnSecond = ContactLocation::OnSecond;
};

struct ContactType {
    enum : std::uint32_t {
        // ---- Before the test
        Unrelated = 0,  // no common vertex, or a common edge at an angle
        CoplanarAtVertex = 0x5000,
        ParallelNeighbours = 0x10000000,  // with a common vertex or edge
        AlignedAtVertex = 0x20000000,     // an edge of each leaves the common vertex in the same direction
        AngledAtVertex = 0x40000000,

        // ---- One point
        SharedVertex = 1,
        PointOnEdge = 3,
        PointInFace = 5,
        // ---- Two points
        SegmentAlongEdge = 18,
        SegmentAcrossFaces = 20,
        OtherSegment = 256,
        // ---- An area. The corners of polygons come in turn.
        SameVertices = 0x4008,  // also before the test
        Contained = 0x8008,
        Polygon3 = 0x40008,
        Polygon4 = 0x100008,
        Polygon5 = 0x200008,
        Polygon6 = 0x400008,
    };
};

struct PotentialIntersection {
    std::uint32_t Type = ContactType::Unrelated;
    const Triangle* First = nullptr;  // the one with the lower table index
    const Triangle* Second = nullptr;
    std::vector<ContactPoint> Points;
    GPointDouble PlanePointFirst, PlanePointSecond;  // any point of each plane
    GVector3 NormalFirst, NormalSecond;              // of length 1; null for a degenerate triangle
    bool Parallel = false;
};

// Of unit normals, either way round. Triangles that are don't cross, but lie on each other.
bool AreParallel(const GVector3& firstNormal, const GVector3& secondNormal);

enum class SharedVertices { One = 0, OneWithAlignedEdges = 1, Edge = 2, All = 3, None = 4 };

// Compares vertices by identity. For each triangle it gives the corner of a common vertex, and then that of the second
// one, or of the end of its edge that lies on a line with an edge of the other; -1 where there is none.
SharedVertices ClassifySharedVertices(const Triangle& first, const Triangle& second, std::array<int, 2>& outFirst,
                                      std::array<int, 2>& outSecond, double tol);

// The record of a pair, ready for the test; the triangles may come in either order.
PotentialIntersection MakeCandidate(const Triangle& a, const Triangle& b, double tol);

// Whether the two touch in a way that is asked for; then the record has its points and their type. Neighbours in the
// mesh only count where they fold over each other or cut each other.
bool TestCandidate(ComputeIntersectionTriTriType type, PotentialIntersection& record, double tol);

// Within the tolerance of the plane, and over the triangle or exactly over its border.
bool IsPointInTriangle(const Triangle& triangle, const GVector3& unitNormal, const GPointDouble& point, double tol);

}  // namespace kyl::Algo::MeshHealing::Details::SelfIntersection
