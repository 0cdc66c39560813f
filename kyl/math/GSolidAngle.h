// A convex cone of directions, grown one direction at a time: whether the normals around a vertex or an edge still fit
// together, and the axis that stands for them all.
#pragma once

#include <cstddef>
#include <vector>

#include "kyl/math/GVector3.h"

namespace kyl::Math::Algebra {

// The corners of a convex polygon on the unit sphere. No two of them have a dot product below the threshold.
class GSolidAngle {
public:
    explicit GSolidAngle(double threshold = double(-0.996f)) : m_Threshold(threshold) {}
    GSolidAngle(const GVector3& v, double threshold) : m_Threshold(threshold) { Insert(v); }

    struct Fit {
        enum : int {
            No = 0,
            Inside = 1,  // already, or the vector is null
            Grows = 2,   // only this changes the cone
        };
    };
    int Insert(const GVector3& v);
    // What Insert would say, but for a direction within rounding of the cone, where this may say Grows and Insert
    // Inside.
    int Check(const GVector3& v) const;

    // The direction in the middle, not of length 1; null for an empty cone.
    GVector3 GetNormal() const;

    std::size_t GetCount() const { return m_Corners.size(); }
    void Clear() { m_Corners.clear(); }  // keeps the threshold
    void Copy(const GSolidAngle& other) { *this = other; }

private:
    struct Corner {
        GVector3 dir;
        GVector3 normal;  // of the side to the next corner, pointing inwards; both of length 1
    };
    // Where a direction outside the cone joins it: behind corner "from", in front of corner "to", and the corners
    // between them vanish; or in place of corner "from" when both are the same.
    struct Place {
        std::size_t from, to;
    };
    int Look(const GVector3& u, Place& place) const;

    std::vector<Corner> m_Corners;
    double m_Threshold;
};

}  // namespace kyl::Math::Algebra
