/*
 * Measures a box along the two axes of a plane and sets the plane's length and width to cover it,
 * with a margin and lower limits.
 */
#include "kyl/algo/toolbox/FitToBoundingBox.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Algo::FeatureToolbox {

void FitToBoundingBox(Data::Feature::FPlane& plane, const Data::Primitive::GBBox& box, bool recenter, double factor,
                      double minSize) {
    // The shadow lies evenly around that of the box's centre.
    const GVector3 half = box.IsValid() ? box.GetHalfExtents() : GVector3();
    const GVector3 toMiddle = box.IsValid() ? box.GetCenter() - plane.Center : GVector3();
    const auto sizeAlong = [&](const GVector3& axis) {
        const double reach = std::abs(axis.x * half.x) + std::abs(axis.y * half.y) + std::abs(axis.z * half.z);
        // A centre that stays put must reach the far side both ways: with a half extent of 2 and a
        // middle 2 away, the size is 8 instead of 4.
        return 2.0 * (recenter ? reach : reach + std::abs(Dot(toMiddle, axis)));
    };
    const double length = sizeAlong(plane.XDir), width = sizeAlong(plane.YDir);
    const double margin = std::max(length, width) * (factor - 1.0);

    if (recenter) plane.Center += Dot(toMiddle, plane.XDir) * plane.XDir + Dot(toMiddle, plane.YDir) * plane.YDir;
    // The last limit keeps the size above 0 even for an empty box with a minSize of 0.
    plane.Length = std::max({length + margin, minSize, Math::Utility::s_AbsoluteAccuracySquare});
    plane.Width = std::max({width + margin, minSize, Math::Utility::s_AbsoluteAccuracySquare});
}

}  // namespace kyl::Algo::FeatureToolbox
