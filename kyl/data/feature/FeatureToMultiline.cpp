#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"

namespace kyl::Data::Feature {

using Algo::Feature::DiscretizeToMultiline;

Line::Multiline FeatureToMultiline(const GFeature* feature, double deviation) {
    const auto draw = [deviation](DiscretizeToMultiline::Curve curve) {
        return DiscretizeToMultiline::Compute({.Feature = curve, .Deviation = deviation}).Output;
    };
    if (const auto* const circle = dynamic_cast<const FCircle*>(feature)) return draw(circle);
    if (const auto* const line = dynamic_cast<const FLine*>(feature)) return draw(line);
    if (const auto* const polygon = dynamic_cast<const FRegularPolygon*>(feature)) return draw(polygon);
    if (const auto* const slot = dynamic_cast<const FRoundSlot*>(feature)) return draw(slot);
    if (const auto* const slot = dynamic_cast<const FSquareSlot*>(feature)) return draw(slot);
    return {};
}

}  // namespace kyl::Data::Feature
