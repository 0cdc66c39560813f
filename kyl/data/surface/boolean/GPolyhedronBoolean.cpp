#include "kyl/data/surface/boolean/SolidUnion_internal.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

std::unique_ptr<GPolyhedron::MeshTable> GPolyhedron::BooleanOperation_Private(const GPolyhedron& a,
                                                                              const GPolyhedron& b,
                                                                              Thermometer* progress, int mode) {
    auto pieces = Details::UniteSolids(a, b, mode & BooleanOnlyFirst, progress);
    if (pieces.empty()) return nullptr;
    auto table = std::make_unique<MeshTable>();
    for (auto& piece : pieces) table->Add(piece.release());
    return table;
}

}  // namespace kyl::Data::Surface
