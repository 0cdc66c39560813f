// The walk over the stripes or the tiles of a cloud, patch by patch.
#pragma once

#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/data/cloud/CloudRange.h"

namespace kyl::Scanner {

// Calls beginGroup() for the first patch, and for each further one up to that of the last attribute: also for those
// that have none, so that the groups are numbered as the patches are. visit(attribute, point) gets an iterator over
// "points" that stands at the attribute's first point, and may move it on.
template <class Attribute, class Range, class BeginGroup, class Visit>
void WalkByPatch(const PointCloud& cloud, const Range& points, const BeginGroup& beginGroup, const Visit& visit) {
    using namespace Data::Cloud;
    beginGroup();
    CloudAttributeCursor<Data::Cloud::Attribute::CloudPatch> patch(cloud.Convert());
    auto point = points.begin();
    for (CloudAttributeCursor<Attribute> attribute(cloud.Convert()); !attribute.IsAtEnd(); ++attribute) {
        for (; !patch.IsAtEnd() && patch->Last < attribute->First; ++patch) beginGroup();
        if (point.GetPointIndex() > attribute->First) point = points.begin();  // tiles may overlap
        point += std::ptrdiff_t(attribute->First - point.GetPointIndex());
        visit(*attribute, point);
    }
}

}  // namespace kyl::Scanner
