#include "kyl/data/primitive/tetra/TetraVertex.h"

#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"

namespace kyl::Data::Primitive {

void TetraVertex::UpdateNormal(const Math::Algebra::GVector3& n) {
    if (Dot(AccumulatedNormal, n) >= 0.0)
        AccumulatedNormal += n;
    else if (!IsScanningDirectionSet())
        AccumulatedNormal -= n;
}

GEdge* TetraVertex::GetEdge(const VertexBase* v, int& holeCount) {
    const BlocInfoExtrSfr1* const block = v ? v->ExtractionBlock() : nullptr;
    if (!block) return nullptr;
    holeCount = block->HoleCount;
    return block->Edge;
}
void TetraVertex::SetEdge(const VertexBase* v, GEdge* edge, int holeCountChange) {
    BlocInfoExtrSfr1* const block = v ? v->ExtractionBlock() : nullptr;
    if (!block) return;
    block->HoleCount = static_cast<std::int16_t>(block->HoleCount + holeCountChange);
    block->Edge = edge;
}

}  // namespace kyl::Data::Primitive
