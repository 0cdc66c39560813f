#include "kyl/data/extradata/ProjectionLocationExtraData.h"

#include "kyl/data/extradata/PrimitiveExtraData.h"
#include "kyl/data/surface/edit/TriangleToolbox.h"

namespace kyl::Data::ExtraData {

ProjectionLocationExtraData::ProjectionLocationExtraData(const Math::Algebra::GPointDouble& point,
                                                         Primitive::Triangle& triangle)
    : Location(Algo::TriangleToolbox::ComputePointLocationInTriangle(point, triangle)) {}

ProjectionLocationExtraData* ProjectionLocationExtraData::AddDefaultProjectionLocation(PrimitiveExtraData& holder) {
    auto* const record = new ProjectionLocationExtraData;
    holder.AddExtraData(*record);
    return record;
}

}  // namespace kyl::Data::ExtraData
