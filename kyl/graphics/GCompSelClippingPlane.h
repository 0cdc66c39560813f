// The clipping planes of a view: each cuts away the side that its normal points to. What they hide cannot be picked.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/Fwd.h"

namespace kyl::Collection {
template <class T>
class TableClusterOf;
}

namespace kyl::Graphics {

// How a sphere lies to a number of planes, seen from their kept sides.
struct ClippingCounter {
    std::uint32_t Total = 0;
    std::uint32_t Positive = 0;  // its centre is on the positive side
    std::uint32_t Beyond = 0;    // and so is the whole sphere
    std::uint32_t TouchIn = 0;
    std::uint32_t Negative = 0;  // its centre is on the negative side, or on the plane, which cuts the sphere
    std::uint32_t TouchOut = 0;
};

class GCompSelClippingPlane {
public:
    using FPlane = Data::Feature::FPlane;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Iterator = const FPlane*;

    enum class EVisibilityState : std::uint32_t { Visible = 0, Partial = 1, Hidden = 2 };

    GCompSelClippingPlane() = default;
    explicit GCompSelClippingPlane(const Collection::TableSimpleOf<const FPlane>& planes) { AddPlanes(planes); }

    void AddPlane(const GPointDouble& origin, const GVector3& normal) { m_Planes.emplace_back(origin, normal); }
    void AddPlane(const FPlane& plane) { AddPlane(plane.Center, plane.Normal); }
    void AddPlanes(const Collection::TableSimpleOf<const FPlane>& planes);
    GCompSelClippingPlane& operator*=(const Math::Algebra::Matrix3x4& matrix);

    std::size_t size() const { return m_Planes.size(); }
    Iterator begin() const { return m_Planes.data(); }
    Iterator end() const { return m_Planes.data() + m_Planes.size(); }

    // In all tests, what lies up to the tolerance beyond a plane is still visible. Without planes everything is.
    bool IsPointVisible(const GPointDouble& p, double tolerance) const { return IsVisible(*this, p, tolerance); }
    static bool IsPointVisible(const GPointDouble& p, const Collection::TableClusterOf<FPlane>& planes,
                               double tolerance);
    EVisibilityState IsCubeVisible(const GPointDouble& centre, double halfSide, double tolerance) const;
    EVisibilityState IsSphereVisible(const GPointDouble& centre, double radius, double tolerance) const;
    EVisibilityState IsTriangleVisible(const Data::Primitive::Triangle& triangle, double tolerance) const;
    // A mesh without triangles is hidden.
    EVisibilityState IsMeshVisible(const Data::Surface::Mesh& mesh, double tolerance) const;
    EVisibilityState AreTrianglesVisible(std::span<const Data::Primitive::Triangle* const> triangles,
                                         double tolerance) const;

    // Adds how the sphere lies to each plane; Total becomes the number of planes. False as soon as the sphere lies
    // wholly on the negative side of one. The positive side is where the normal points to, or, with "reverse", the
    // visible side. TouchIn and TouchOut also count planes that cut the inner radius, when it is given.
    bool UpdateCounters(const GPointDouble& centre, double radius, const double* innerRadius, ClippingCounter& counter,
                        bool reverse) const;

private:
    template <class Planes>
    static bool IsVisible(const Planes& planes, const GPointDouble& p, double tolerance) {
        for (const FPlane& plane : planes) {
            if (Dot(p - plane.Center, plane.Normal) > tolerance) return false;
        }
        return true;
    }

    std::vector<FPlane> m_Planes;
};

}  // namespace kyl::Graphics
