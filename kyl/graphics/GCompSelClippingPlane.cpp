// A point is visible when it lies behind all planes. A larger body is compared with each plane by how far it reaches
// along the normal: it may be wholly on one side, or cut.
#include "kyl/graphics/GCompSelClippingPlane.h"

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Graphics {

using EVisibilityState = GCompSelClippingPlane::EVisibilityState;

namespace {

// reach(normal): how far the body extends from its centre along a plane's normal.
template <class Reach>
EVisibilityState VisibilityOf(const GCompSelClippingPlane& planes, const GPointDouble& centre, double tolerance,
                              Reach reach) {
    // Starts as Visible and can only get worse: each plane leaves it, makes it Partial or ends the
    // loop with Hidden, even after another plane has cut the body.
    EVisibilityState state = EVisibilityState::Visible;
    for (const auto& plane : planes) {
        const double height = Dot(centre - plane.Center, plane.Normal), limit = reach(plane.Normal) + tolerance;
        if (height > limit) return EVisibilityState::Hidden;
        // Touching counts as cut. With a reach of 1 and tolerance 0, centres at heights -3, 0.5
        // and 1.5 give Visible, Partial and Hidden.
        if (height >= -limit) state = EVisibilityState::Partial;
    }
    return state;
}

// Combines the states of single triangles. A cut triangle raises both flags, as do a hidden and a
// visible one together; from then on no later triangle can change the result.
template <class TriangleAt>
EVisibilityState VisibilityOfAll(const GCompSelClippingPlane& planes, std::size_t count, double tolerance,
                                 TriangleAt triangleAt) {
    bool isAnyVisible = false, isAnyHidden = false;
    for (std::size_t i = 0; i < count; ++i) {
        const EVisibilityState state = planes.IsTriangleVisible(triangleAt(i), tolerance);
        isAnyVisible |= state != EVisibilityState::Hidden;
        isAnyHidden |= state != EVisibilityState::Visible;
        if (isAnyVisible && isAnyHidden) return EVisibilityState::Partial;
    }
    // At most one flag is set here. With no triangles neither is, so the result is Hidden even
    // without planes.
    return isAnyVisible ? EVisibilityState::Visible : EVisibilityState::Hidden;
}

}  // namespace

// Only Center and Normal of each plane are passed on. The table must hold no null pointers, nor
// pointers to planes of this object, since adding can move those in memory.
void GCompSelClippingPlane::AddPlanes(const Collection::TableSimpleOf<const FPlane>& planes) {
    for (const FPlane* plane : planes) AddPlane(*plane);
}

GCompSelClippingPlane& GCompSelClippingPlane::operator*=(const Math::Algebra::Matrix3x4& matrix) {
    for (FPlane& plane : m_Planes) plane *= matrix;
    return *this;
}

bool GCompSelClippingPlane::IsPointVisible(const GPointDouble& p, const Collection::TableClusterOf<FPlane>& planes,
                                           double tolerance) {
    return IsVisible(planes, p, tolerance);
}

EVisibilityState GCompSelClippingPlane::IsCubeVisible(const GPointDouble& centre, double halfSide,
                                                      double tolerance) const {
    // The corner farthest along the normal takes the sign of each component, hence the absolute
    // values: a half side of 1 and the normal (0.6, 0.8, 0) give 1.4. The sides of the cube are
    // parallel to the axes.
    return VisibilityOf(*this, centre, tolerance, [&](const GVector3& normal) {
        return halfSide * (std::abs(normal.x) + std::abs(normal.y) + std::abs(normal.z));
    });
}

EVisibilityState GCompSelClippingPlane::IsSphereVisible(const GPointDouble& centre, double radius,
                                                        double tolerance) const {
    // This presumes normals of length 1, for the height grows with the length of the normal and
    // the radius doesn't.
    return VisibilityOf(*this, centre, tolerance, [&](const GVector3&) { return radius; });
}

EVisibilityState GCompSelClippingPlane::IsTriangleVisible(const Triangle& triangle, double tolerance) const {
    EVisibilityState state = EVisibilityState::Visible;
    for (const FPlane& plane : m_Planes) {
        // Counted afresh for each plane: a triangle whose corners are hidden by different planes
        // stays Partial, even if none of them is visible.
        int hidden = 0;
        for (int i = 0; i < 3; ++i) hidden += Dot(triangle.Corner(i) - plane.Center, plane.Normal) > tolerance;
        if (hidden == 3) return EVisibilityState::Hidden;
        if (hidden > 0) state = EVisibilityState::Partial;
    }
    return state;
}

EVisibilityState GCompSelClippingPlane::AreTrianglesVisible(std::span<const Triangle* const> triangles,
                                                            double tolerance) const {
    return VisibilityOfAll(*this, triangles.size(), tolerance,
                           [&](std::size_t i) -> const Triangle& { return *triangles[i]; });
}

EVisibilityState GCompSelClippingPlane::IsMeshVisible(const Data::Surface::Mesh& mesh, double tolerance) const {
    return VisibilityOfAll(*this, mesh.GetTriangleCount(), tolerance, [&](std::size_t i) -> const Triangle& {
        return mesh.GetTriangle(static_cast<std::uint32_t>(i));
    });
}

bool GCompSelClippingPlane::UpdateCounters(const GPointDouble& centre, double radius, const double* innerRadius,
                                           ClippingCounter& counter, bool reverse) const {
    // Total is set, while the other counters are added to, so a counter used again keeps its
    // earlier counts.
    counter.Total = static_cast<std::uint32_t>(size());
    for (const FPlane& plane : m_Planes) {
        const double height = Dot(centre - plane.Center, plane.Normal), d = reverse ? -height : height;
        // With radius 1 and inner radius 0.5, d = 0.7 adds to Positive and TouchIn, 0.3 to
        // TouchOut as well, and -0.3 to TouchIn, TouchOut and Negative.
        const bool isInnerCut = innerRadius && *innerRadius > std::abs(d);
        if (d > 0.0) {
            ++counter.Positive;
            if (d > radius) {
                ++counter.Beyond;
            } else {
                ++counter.TouchIn;
                counter.TouchOut += isInnerCut;
            }
        } else {
            // The plane that ends the loop isn't counted itself, but the counts of the planes
            // before it stay.
            if (-d > radius) return false;
            counter.TouchIn += isInnerCut;
            ++counter.TouchOut;
            ++counter.Negative;
        }
    }
    return true;
}

}  // namespace kyl::Graphics
