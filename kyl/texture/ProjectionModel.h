// Finds the camera of a panorama or of a fisheye image from reference points.
//
//     ProjectionModel model{map.GetInternalParams(), map.GetExternalParams()};
//     if (EstimateEquirectangularTransformation(model, {}, points, 0, 0)) map.SetExternalParams(model.External);
//
// KylTextureMap::ComputeTransformation does this for a map's own points, and can tell the two kinds of image apart.
//
// The search starts from the model's pose, and from an upright camera amid the points; its heading may be anything. The
// flags, of KylTextureMap::Keep, say what is known already. The points are shifted by the offset against the model's
// position, and so is the position that comes back, even one that is kept.
//
// Both return false and leave the model alone when the points can't tell: there must be one for every two unknowns, and
// all must be finite. Error is the root of a mean square, for which a panorama's points count double when they are
// fewer than 6, a fisheye's when fewer than 7.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {

struct ProjectionModel {
    CamInternalParams Internal;
    CamExternalParams External;
    double Error = 0.0;
};

// What a panorama covers; added up. An axis that isn't partial becomes whole: 360 or 180 degrees.
struct CoverageMode {
    enum : std::uint16_t {
        Separate = 1,  // a partial axis keeps its coverage, instead of taking the mean of both
        PartialWidth = 2,
        PartialHeight = 4,
    };
};

// The points' v may run from -1 to 0, as a map projects it, or from 0 to 1. Error is of the sines of the misses in
// longitude and of twice those in latitude, by the coverage that the model came with and without vertical offset.
bool EstimateEquirectangularTransformation(ProjectionModel& model, const GVector3& offset,
                                           const std::vector<KylTexRefPoint*>& points, std::uint16_t flags,
                                           std::uint16_t coverageMode);

// Also finds the focal length, for the projection without distortion. The upright camera stands at "start" instead. A
// missing sensor gets the proportions of the image; false when that has no size either. Error is in pixels.
bool EstimateFisheyeTransformation(ProjectionModel& model, const GVector3& offset,
                                   const std::vector<KylTexRefPoint*>& points, unsigned width, unsigned height,
                                   const GPointDouble& start, std::uint16_t flags);

}  // namespace kyl::Texture
