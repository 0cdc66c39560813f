// A vertex of a triangle mesh: 64 bytes, owned by its mesh.
#pragma once

#include <functional>

#include "kyl/data/extradata/PrimitiveExtraData.h"
#include "kyl/data/primitive/VertexBase.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Pool.h"

namespace kyl::Data::Primitive {

class MeshVertex : public VertexBase, public PooledObject {
public:
    ExtraData::PrimitiveExtraData ExtraData;
    Triangle* TriUsing = nullptr;  // one triangle that has this vertex, or null; the mesh keeps it valid

    MeshVertex() = default;
    using VertexBase::VertexBase;
    MeshVertex(const MeshVertex& v) : VertexBase(v), PooledObject(), ExtraData(v.ExtraData) {}

    struct CopyPart {  // added up
        enum : unsigned {
            Attributes = 1,  // index, colour, attributes and position
            TriUsing = 2,
            ExtraData = 4,  // copies of them
        };
    };
    void CopyFrom(const MeshVertex& source, unsigned what);
    void PartialReset();  // as new, but with its position and extra data

    // Whether the positions are at most the absolute accuracy apart.
    friend bool operator==(const MeshVertex& a, const MeshVertex& b) {
        return (a.Position - b.Position).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare;
    }
    MeshVertex operator*(const Math::Algebra::Matrix3x3& matrix) const;  // a new vertex at the image
    static void ProductMatrixPoint(const Math::Algebra::Matrix3x3& matrix, const MeshVertex& source,
                                   MeshVertex& target);

    // The direction from which the vertex was scanned, kept as extra data. Get gives 0, or NoScanningDirection.
    static constexpr short NoScanningDirection = 2;
    bool ScanningDirectionExist() const;
    short ScanningDirectionGet(Math::Algebra::GVector3& direction) const;
    void ScanningDirectionSet(const Math::Algebra::GVector3& direction);
    void ScanningDirectionReverse();
    void ScanningDirectionReset();
};
static_assert(sizeof(MeshVertex) == 64);

}  // namespace kyl::Data::Primitive

// By position: exact, by x, then y, then z.
template <>
struct std::less<kyl::Data::Primitive::MeshVertex> {
    bool operator()(const kyl::Data::Primitive::MeshVertex& a, const kyl::Data::Primitive::MeshVertex& b) const {
        return std::less<kyl::Math::Algebra::GPointDouble>()(a.Position, b.Position);
    }
};
