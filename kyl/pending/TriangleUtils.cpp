/*
 * IsOverHole examines neither the triangle nor the cloud, and writes no point through its pointer:
 * it calls NotBuiltYet.
 */
#include "kyl/data/primitive/TriangleUtils.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Primitive {

short TriangleUtils::IsOverHole(const Triangle&, const Cloud::PointCloud&, double, bool, GPointDouble*, double) {
    NotBuiltYet("whether a cloud has a hole under a triangle");
}

}  // namespace kyl::Data::Primitive
