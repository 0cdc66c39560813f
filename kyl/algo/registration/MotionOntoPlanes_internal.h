// The step of a best fit along surfaces: the rigid motions that bring points onto planes, where they may slide.
#pragma once

#include <cstddef>
#include <limits>
#include <span>
#include <vector>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Registration {

// Farther from their planes than this, points count for nothing; close ones count the most. Keep it from step to step:
// it starts without a limit, and shrinks to a few times the distance that most points keep.
struct Reach {
    double Now = std::numeric_limits<double>::infinity();
    double LeastNext = std::numeric_limits<double>::infinity();
    double LastMove = 0.0;  // of the points, the root mean square
    bool IsSteady = false;  // it no longer shrinks, so most pairs are right
};

// Points of one body, and the planes of another on which they belong. Each plane is given by a place on it, and its
// normal of length 1.
struct PointsOnPlanes {
    std::size_t PointBody = 1, PlaneBody = 0;
    std::span<const GPointDouble> Points, Places;
    std::span<const GVector3> Normals;
    // Of the surface that the points lie on, either way; empty, or invalid ones, where it isn't known.
    std::span<const GVector3> PointNormals = {};
};

// The motions that fit all of them best, one for each body. Body 0 stays. "sinceStart" has the motion that each body
// has made so far: what only noise seems to hold goes back to where it started.
std::vector<Matrix3x4> MotionsOntoPlanes(std::span<const PointsOnPlanes> contacts,
                                         std::span<const Matrix3x4> sinceStart, Reach& reach);

// Tells when the steps no longer matter. They shrink evenly, so two of them foretell the next.
class Settling {
public:
    void Restart() { m_PassCount = 0; }
    bool IsSettled(const Reach& reach);

private:
    int m_PassCount = 0;
    double m_Rate = 1.0;
    double m_Move = 0.0, m_Reach = std::numeric_limits<double>::infinity();
};

}  // namespace kyl::Algo::Registration
