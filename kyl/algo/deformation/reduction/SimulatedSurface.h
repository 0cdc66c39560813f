// A few triangles as an edit would leave them, to be judged before the mesh is touched.
#pragma once

#include <array>
#include <cstdint>
#include <memory_resource>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Deformation {

class ReduceTriangleED;

// Made for measuring many points. It borrows its vertices, which mustn't move.
class SimulatedTriangle {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Corners = std::array<const Data::Primitive::MeshVertex*, 3>;

    SimulatedTriangle(const Data::Primitive::Triangle& source, const Corners& corners);

    Corners Vertex;
    ReduceTriangleED* SourceData;  // of the triangle that would become this one; null when that has none

    const GPointDouble& Corner(int i) const;
    const GVector3& GetNormal() const { return m_Normal; }  // of length 1; null without area
    double SquareDistance(const GPointDouble& p) const;

private:
    friend class SimulatedSurface;
    double Beside(const GVector3& fromOrigin) const;  // beyond the line of an edge; negative over the triangle
    double LowerBound(const GPointDouble& p) const;   // of the square distance, and just that over the triangle

    GPointDouble m_Origin;  // corner 0
    GVector3 m_Normal;
    GVector3 m_Outward[3];  // from the edges, in the plane and of length 1
    double m_Reach;         // from the origin to edge 1
};

class SimulatedSurface {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    SimulatedSurface() = default;
    explicit SimulatedSurface(std::pmr::memory_resource* memory) : Triangles(memory) {}

    std::pmr::vector<SimulatedTriangle> Triangles;

    // The nearest triangle, the first of equal ones; null when all are beyond the limit.
    const SimulatedTriangle* FindNearest(const GPointDouble& p, double squareLimit) const;

    // For triangles that all have the same corner 0. If they are many, FindNearest then tries the one in whose sector a
    // point lies, and is content when that is within the limit.
    void SortIntoSectors();

private:
    double BearingOf(const GPointDouble& p) const;

    Math::Algebra::GVector3 m_East, m_North;
    std::vector<std::pair<double, std::uint32_t>> m_Sectors;  // the bearing at which each triangle begins, rising
};

}  // namespace kyl::Algo::Deformation
