// The neighbours of a point as seen along its normal: by their angle around that axis, their distance from it and their
// height along it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Extraction::Details {

struct Axis;

struct CylindricCoords {
    double Angle = 0.0;  // from U towards V, in [-pi, pi]; pi/2 on the axis itself
    double SquaredRadius = 0.0;
    double Radius = 0.0;
    double Height = 0.0;
    std::uint64_t Index = 0;  // of the point in its cloud

    CylindricCoords() = default;
    CylindricCoords(const GPointDouble& point, const Axis& axis, std::uint64_t index);

    // By angle, then by squared radius, both within the absolute accuracy, then by height.
    bool operator<(const CylindricCoords& other) const;
};

// A right-handed frame of unit vectors. One that can't be told from the vectors given is null.
struct Axis {
    GPointDouble Origin;
    GVector3 U = GVector3::XDir;
    GVector3 V = GVector3::YDir;
    GVector3 Direction = GVector3::ZDir;

    Axis() = default;
    Axis(const GPointDouble& origin, const GVector3& direction) { Initialize(origin, direction, true); }

    // The vector becomes Direction, with U towards x (or y, if need be); or else it becomes U.
    void Initialize(const GPointDouble& origin, const GVector3& vector, bool isDirection);
    void Initialize(const GPointDouble& origin, const GVector3& a, const GVector3& b);  // Direction a x b, V along b

    void ComputeCylindricCoordsOnUVPlane(const GPointDouble& point, CylindricCoords& coords) const;  // Index stays
    CylindricCoords ComputeCylindricCoordsOnUVPlane(const GPointDouble& point, std::uint64_t index) const {
        return {point, *this, index};
    }
    GPointDouble ComputeCoord(const CylindricCoords& coords) const;  // the way back
    GPointDouble ProjectOnUVPlane(const GPointDouble& point, double* height = nullptr) const;
};

// Coordinates in their order. Of those that the order can't tell apart, one stays.
class CylindricCoordsSet {
public:
    CylindricCoordsSet() = default;
    explicit CylindricCoordsSet(const std::vector<CylindricCoords>& unordered);

    void insert(const CylindricCoords& coords);  // quick near the end
    void clear() { m_Coords.clear(); }

    std::size_t size() const { return m_Coords.size(); }
    bool empty() const { return m_Coords.empty(); }
    auto begin() const { return m_Coords.begin(); }
    auto end() const { return m_Coords.end(); }
    const CylindricCoords& back() const { return m_Coords.back(); }
    const CylindricCoords& operator[](std::size_t i) const { return m_Coords[i]; }

private:
    std::vector<CylindricCoords> m_Coords;
};

}  // namespace kyl::Algo::Extraction::Details
