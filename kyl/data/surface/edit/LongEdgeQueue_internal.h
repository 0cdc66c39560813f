// The edges of a mesh that are too long, the most urgent first: free edges, then creases by their angle, and among
// equals the longer ones.
//
// A triangle has one entry at most, for splitting any of its edges replaces it. Entries go by table index, so whoever
// edits the mesh adds the new triangles before the old ones go, and then pushes the new ones by rising index.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface {

// Whether a triangle is so thin that its normal may be nothing but rounding errors.
bool HasNoArea(const Math::Algebra::GPointDouble& a, const Math::Algebra::GPointDouble& b,
               const Math::Algebra::GPointDouble& c);
inline bool HasNoArea(const Primitive::Triangle& t) { return HasNoArea(t.Corner(0), t.Corner(1), t.Corner(2)); }

class LongEdgeQueue {
public:
    // With flat triangles only, all creases that are pushed later are equally urgent.
    enum class MeshKind { Unknown = 0, WithGivenNormals = 1, OnlyFlatTriangles = 2 };

    LongEdgeQueue(const GPolyhedron& mesh, double squareSize);  // pushes all triangles

    MeshKind GetKind() const { return m_Kind; }
    void Push(const Primitive::Triangle& t);
    // Null when nothing is left. The key has the class of the edge in bits 5 to 9, and how often it must be halved,
    // less one, below.
    Primitive::Triangle* Pop(int& edge, int& key);

private:
    struct Urgency {
        int Key;
        double Weight;  // the sharper the more
        double SquareLength;
    };
    struct Slot {
        int Key = -1;  // -1: the triangle has no entry
        int Edge = 0;
        std::uint32_t Version = 0;  // entries of earlier ones are dead
    };
    struct Entry {
        std::uint32_t Triangle, Version;
    };

    std::optional<Urgency> Rate(const Primitive::Triangle& t, int edge) const;
    void Enter(std::uint32_t triangle, int key, int edge);

    const GPolyhedron& m_Mesh;
    const double m_SquareSize;
    MeshKind m_Kind = MeshKind::Unknown;
    std::vector<Slot> m_Slots;                 // by table index
    std::vector<std::deque<Entry>> m_Buckets;  // by key
    int m_Top = -1;                            // higher buckets are empty
};

}  // namespace kyl::Data::Surface
