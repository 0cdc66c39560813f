// What all fits of a camera to reference points share.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kyl/math/solver/LevenbergMarquardt.h"
#include "kyl/texture/CamExternalParams.h"

namespace kyl::Texture {

class CamInternalParams;
struct KylTexRefPoint;

// A variable that a fit may change, and a change of it that would be a large one.
struct Unknown {
    double* Value;
    double Unit;
};

// Writes two misses for each point, one for each axis of the image, by the present values of the unknowns.
using Misses = std::function<void(std::span<double>)>;

// Leaves the unknowns where the sum of the squared misses is least.
void FitUnknowns(const std::vector<Unknown>& unknowns, std::size_t pointCount, const Misses& evaluate,
                 const Math::LevenbergMarquardt::Control& control = {});

// Of a perspective photograph: the pose, but for what KylTextureMap::Keep says; and the focal length, where the points
// clearly contradict that of the lens. (Calibration.cpp)
void FitPhotograph(const std::vector<KylTexRefPoint*>& points, unsigned kept, CamInternalParams& lens,
                   CamExternalParams& pose);

// A pose as a turn and a shift away from another one. So no pose of the camera is near a gimbal lock, and none far from
// the origin.
class MovablePose {
public:
    MovablePose(const CamExternalParams& start, const std::vector<KylTexRefPoint*>& points);

    // They point into this object.
    void AddPosition(std::vector<Unknown>& unknowns);
    void AddOrientation(std::vector<Unknown>& unknowns);

    CamExternalParams InWorld() const { return {Orientation(), m_Start.GetPosition() + m_Shift}; }
    // The pose and a point of the world, both with the start as their origin.
    CamExternalParams Local() const { return {Orientation(), GPointDouble(m_Shift)}; }
    GPointDouble Local(const GPointDouble& p) const { return GPointDouble(p - m_Start.GetPosition()); }

private:
    Matrix3x3 Orientation() const;

    CamExternalParams m_Start;
    double m_Reach = 0.0;  // the mean distance of the points
    GVector3 m_Shift, m_Angles;
};

}  // namespace kyl::Texture
