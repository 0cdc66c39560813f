// How a cloud lies on another one, found by trying poses: the one that lays the most points on the reference wins.
//
// The reference needs its normal table (GCloud::NormalTableCreate), without which no point counts. The moving cloud is
// moved about meanwhile, and then put back; so it belongs to the caller alone. Of equal poses the first is taken.
#pragma once

#include <cstdint>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Approximation {

struct iS3_BestInertia {
    // How many points of the moving cloud lie on the reference as they are now, within a tenth of its longest side.
    static std::uint64_t FittingNumberAlign(const GCloud& reference, const GCloud& moving);

    // The translation that brings corners of the two boxes together. An axis along which the clouds are equally long
    // needs only one of its sides tried. Null with a count of 0.
    static GVector3 BestTranslationAlign(const GCloud& iReference, GCloud& ioMoving, bool iSameX, bool iSameY,
                                         bool iSameZ, int& oCount);

    // The quarter and half turns about the axes of the world, each with its best translation. A count above the
    // threshold ends the search. The identity with a count of 0.
    static Matrix3x4 FindBestAxisPose(const GCloud& reference, GCloud& moving, int threshold, int& bestCount,
                                      Thermometer* progress);
    // The half turns alone, about the origin, and the identity.
    static Matrix3x4 FindBestHalfTurn(const GCloud& reference, GCloud& moving, int& bestCount);
};

}  // namespace kyl::Algo::Approximation
