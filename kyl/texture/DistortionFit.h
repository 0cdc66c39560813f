// The distortion of a lens, fitted to where a pinhole would show some points and where the image does.
//
//     std::vector<distoUV> table;
//     map.GetSimpleUVTableFromUserPoints(table);  // of a map whose pose and focal length are right
//     ComputeDistortionFromUVTable(table, map.GetInternalParams());
//
// Each fit changes the lens only when that brings the points closer, by the sum of their distances. It takes FocalX
// along both axes, and the principal point as the middle of the image.
#pragma once

#include <vector>

#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {

// K[1] to K[3], P1, P2 and the centre, from at least seven samples; the light one only K[1] and K[2], from two. They
// return whether the lens has changed.
bool ComputeDistortionFromUVTable(const std::vector<distoUV>& table, CamInternalParams& lens);
bool ComputeDistortionFromUVTableLite(const std::vector<distoUV>& table, CamInternalParams& lens);

// Drops the distortion in any case, and fits K[1] and K[2] to at least four points as they are seen from the pose.
// Returns the sum of the distances that remain.
double ComputeDistortionFromUVTable(const std::vector<KylTexRefPoint*>& points, CamInternalParams& lens,
                                    const CamExternalParams& pose);

// The lens that distorts as the given one does by the legacy model, sampled in so many steps across the image.
CamInternalParams UpdateInternalParameterModel(const CamInternalParams& legacy, int steps);

}  // namespace kyl::Texture
