// Refines one part of a perspective camera, so that it shows reference points where they were picked in its image.
//
//     CamExternalParams pose = map.GetExternalParams();  // roughly right
//     if (OptimizePoseFromRefPoints(points, map.GetInternalParams(), pose)) map.SetExternalParams(pose);
//
// Each is a least-squares fit that starts from the camera as it is. It needs as many points as it has unknowns, and
// changes the camera only when that lowers the sum of the distances in the image; those that return a bool tell whether
// they did. An orientation that is sought may be any at first, but a position must be about right. All take FocalX for
// both focal lengths. For panoramas and fisheyes see ProjectionModel.h.
//
// A wrong focal length is hidden by a wrong distance, so fits of the one and the other in turns get stuck. Where
// neither is known, KylTextureMap::ComputeTransformation finds them together.
#pragma once

#include <vector>

#include "kyl/texture/KylTextureMap.h"

namespace kyl::Math::Algebra {
class Matrix;
}

namespace kyl::Texture {

// One unknown, of a pinhole that has the lens's sensor, and neither its principal point nor its distortion. Returns the
// sum of the distances that are left, in texture coordinates.
double OptimizeFocalFromRefPoints(const std::vector<KylTexRefPoint*>& points, const CamExternalParams& pose,
                                  CamInternalParams& lens);
// Five: sensor, focal length and principal point, of a lens without distortion. An image tells only their ratios, so
// the sensor keeps its width.
bool OptimizeInternalFromRefPoints(const std::vector<KylTexRefPoint*>& points, const CamExternalParams& pose,
                                   CamInternalParams& lens);

// Three, three and six unknowns. They see through the lens with its distortion, but for Q, T, Skew and Affinity.
bool OptimizeOrientationFromRefPoints(const std::vector<KylTexRefPoint*>& points, const CamInternalParams& lens,
                                      CamExternalParams& pose);
bool OptimizePositionFromRefPoints(const std::vector<KylTexRefPoint*>& points, const CamInternalParams& lens,
                                   CamExternalParams& pose);
bool OptimizePoseFromRefPoints(const std::vector<KylTexRefPoint*>& points, const CamInternalParams& lens,
                               CamExternalParams& pose);

enum class OptimisationMatrixType {  // what is sought
    Pose = 0,
    Position = 1,
    Orientation = 2,
};

// What is known in those three problems, as a table with a row for each point. The caller gives it its size. There are
// 23 columns: x, y, z, u, v, FocalX, SensorWidth, SensorHeight, Aspect, PixelSize, CentreX, CentreY, PrincipalX,
// PrincipalY, K, P1, P2. For a position, the angles of the orientation follow; for an orientation, the position.
void GetPoseEstimationLVMMatrix(Math::Algebra::Matrix& rows, const std::vector<KylTexRefPoint*>& points,
                                const CamInternalParams& lens, const CamExternalParams& pose,
                                OptimisationMatrixType type);

// The x at which a x + b is 0, as the minimiser finds it from x0.
double EstimateAXmB(double a, double b, double x0);

}  // namespace kyl::Texture
