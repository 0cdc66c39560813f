#include "kyl/data/extradata/ProjectionLocationExtraData.h"

#include "kyl/algo/toolbox/TriangleToolbox.h"

namespace kyl::Data::ExtraData {

ProjectionLocationExtraData::ProjectionLocationExtraData(const Math::Algebra::GPointDouble& point,
                                                         Primitive::Triangle& triangle)
    : Location(Algo::TriangleToolbox::ComputePointLocationInTriangle(point, triangle)) {}

}  // namespace kyl::Data::ExtraData
