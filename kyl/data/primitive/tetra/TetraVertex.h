// A vertex of a tetrahedrization: 96 bytes, on the heap. It belongs to the tetrahedra and contour edges that hold it:
// the last one to let go frees it.
#pragma once

#include <cstdint>

#include "kyl/data/primitive/VertexBase.h"
#include "kyl/platform/LinkedObject.h"

namespace kyl::Data::Primitive {

class GEdge;
class GTetrah;

class TetraVertex final : public VertexBase, public LinkedObject {
public:
    // What every insertion touches comes first and shares a cache line with the position.
    GTetrah* Tetrah = nullptr;     // one that has this vertex
    std::uint32_t Ticket = 0;      // of those who made it, while many points go in side by side
    std::uint16_t VoxelLevel = 0;  // of the cloud's octree, where the point came from
    double VoxelSize = 0.0;        // the same
    Math::Algebra::GVector3 AccumulatedNormal;

    // The normal of the vertex itself, GetCompressedNormal, is the direction from which its point was scanned.
    TetraVertex() = default;
    explicit TetraVertex(const Math::Algebra::GPointDouble& p, const Math::Algebra::GVector3* direction = nullptr)
        : VertexBase(p) {
        SetDirection(direction);
    }
    explicit TetraVertex(const Math::Algebra::GPointSimple& p, const Math::Algebra::GVector3* direction = nullptr)
        : VertexBase(p) {
        SetDirection(direction);
    }
    TetraVertex(double x, double y, double z, const Math::Algebra::GVector3* direction = nullptr)
        : VertexBase(x, y, z) {
        SetDirection(direction);
    }
    TetraVertex(const TetraVertex& v)  // held by nothing, and of no tetrahedron
        : VertexBase(v),
          LinkedObject(),
          VoxelLevel(v.VoxelLevel),
          VoxelSize(v.VoxelSize),
          AccumulatedNormal(v.AccumulatedNormal) {}

    void Hold() { ++HolderCount; }
    void LetGo() {
        if (--HolderCount == 0) delete this;
    }

    bool IsScanningDirectionSet() const { return GetCompressedNormalType() >= 0; }
    // Adds n to the accumulated normal. One that points against it is turned over first, or, when the vertex has a
    // scanning direction, left out.
    void UpdateNormal(const Math::Algebra::GVector3& n);

    // The contour edge that starts at a vertex, and how many hole elements do. Null, and the count stays, for a null
    // vertex and outside of a surface extraction.
    static GEdge* GetEdge(const VertexBase* v, int& holeCount);
    static void SetEdge(const VertexBase* v, GEdge* edge, int holeCountChange);

private:
    void SetDirection(const Math::Algebra::GVector3* direction) {
        if (direction) SetCompressedNormal(*direction, 2);
    }
};
static_assert(sizeof(TetraVertex) == 96);

}  // namespace kyl::Data::Primitive
