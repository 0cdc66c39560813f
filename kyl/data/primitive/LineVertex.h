// A vertex of a polyline: 64 bytes, owned by its polyline.
#pragma once

#include <memory>

#include "kyl/data/extradata/PrimitiveExtraData.h"
#include "kyl/data/primitive/VertexBase.h"
#include "kyl/platform/Pool.h"

namespace kyl::Data::Primitive {

class LineVertex : public VertexBase, public PooledObject {
public:
    ExtraData::PrimitiveExtraData ExtraData;
    std::unique_ptr<Math::Algebra::GVector3> Vector;  // what was measured there, or null. Copies don't get it

    LineVertex() = default;
    explicit LineVertex(const Math::Algebra::GPointDouble& p) : VertexBase(p) {}
    explicit LineVertex(const VertexBase& v) : VertexBase(v) {}
    LineVertex(const LineVertex& v) : VertexBase(v), PooledObject(), ExtraData(v.ExtraData) {}
};
static_assert(sizeof(LineVertex) == 64);

}  // namespace kyl::Data::Primitive
