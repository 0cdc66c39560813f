// Segments, spheres and tests of alignment for the healing of meshes. Each test takes its tolerance, which is a length.
#pragma once

#include <array>
#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::MeshHealing::Details {

enum class SegmentLocation : std::uint8_t { None = 0, Inside = 1, AtOrigin = 2, AtEnd = 3 };

class SimpleSegment {
public:
    // The segments meet when the locations aren't None; either both are or neither. Parameters and points are those at
    // which the two lines come closest, also beyond the ends. For skew and parallel lines they stay as below.
    struct Intersection {
        SegmentLocation ThisLocation = SegmentLocation::None;
        double ThisParameter = -1.0;  // 0 at the origin, 1 at the end
        GPointDouble ThisPoint;
        SegmentLocation OtherLocation = SegmentLocation::None;
        double OtherParameter = -1.0;
        GPointDouble OtherPoint;
    };

    SimpleSegment() = default;
    SimpleSegment(const GPointDouble& origin, const GPointDouble& end) : m_Origin(origin), m_End(end) {}

    GPointDouble& Origin() { return m_Origin; }
    const GPointDouble& Origin() const { return m_Origin; }
    GPointDouble& End() { return m_End; }
    const GPointDouble& End() const { return m_End; }

    GVector3 GetDirection() const { return m_End - m_Origin; }
    GVector3 GetNormalizedDirection() const { return GetDirection().Normalized(); }  // null without length
    double GetLength() const { return GetDirection().Length(); }
    double GetLengthSq() const { return GetDirection().SquareLength(); }
    bool IsNull(double tol) const { return GetLengthSq() < tol * tol; }
    bool IsNotNull(double tol) const { return !IsNull(tol); }

    // Coordinate by coordinate; the tolerance is relative for coordinates beyond 1. IsSame also takes the reverse.
    bool IsOrientSame(const SimpleSegment& s, double tol) const;
    bool IsNotOrientSame(const SimpleSegment& s, double tol) const { return !IsOrientSame(s, tol); }
    bool IsSame(const SimpleSegment& s, double tol) const;
    bool IsNotSame(const SimpleSegment& s, double tol) const { return !IsSame(s, tol); }
    bool operator==(const SimpleSegment& s) const;  // IsSame within the absolute accuracy

    void Reverse();
    void Orient(double tol);  // so that x rises; where it is level within the tolerance y, and then z

    // An end within the tolerance counts, the end before the origin. Parallel segments never meet.
    Intersection Intersects(const SimpleSegment& other, double tol) const;

private:
    GPointDouble m_Origin, m_End;
};

class SimpleSphere {
public:
    SimpleSphere() = default;  // null
    SimpleSphere(double radius, const GPointDouble& center) : m_Radius(radius), m_Center(center) {}
    // The smallest one through the corners; null without a triangle, and for a degenerate one.
    explicit SimpleSphere(const Triangle* triangle);

    double& Radius() { return m_Radius; }
    const double& Radius() const { return m_Radius; }
    GPointDouble& Center() { return m_Center; }
    const GPointDouble& Center() const { return m_Center; }

    bool IsNull(double /*tol*/) const { return m_Radius < 0.0; }
    bool IsNotNull(double tol) const { return !IsNull(tol); }
    bool Intersects(const SimpleSphere& s, double tol) const;  // as balls, with a gap of at most tol
    bool NotIntersects(const SimpleSphere& s, double tol) const { return !Intersects(s, tol); }
    bool IsSame(const SimpleSphere& s, double tol) const;  // radius and each coordinate; the tolerance is absolute
    bool IsNotSame(const SimpleSphere& s, double tol) const { return !IsSame(s, tol); }
    bool operator==(const SimpleSphere& s) const;  // IsSame within the absolute accuracy

private:
    double m_Radius = -1.0;
    GPointDouble m_Center;
};

// ---- All of these are strict: at a distance of exactly tol they are false.

bool InRange(double value, double a, double b, double tol);  // a and b in either order
// One point is nearer than tol to the line through the other two.
bool IsAligned(const std::array<GPointDouble, 3>& points, double tol);
// The last point is nearer than tol to the plane of the others; true when these span none.
bool IsCoplanar(const std::array<GPointDouble, 4>& points, double tol);
bool IsInTrianglePlane(const Triangle& triangle, const GPointDouble& point, double tol);

}  // namespace kyl::Algo::MeshHealing::Details
