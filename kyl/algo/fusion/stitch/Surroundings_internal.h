// The surface round a place on a mesh, laid out flat: a direction is an angle. So one can turn right or left there,
// also at sharp edges and at corners, where the whole turn is less than 360 degrees, or more.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "kyl/algo/fusion/stitch/VertexProjection_internal.h"

namespace kyl::Algo::Fusion::Stitch {

class Surroundings {
public:
    // Of the point in the triangle that is nearest to p. What lies within the distance of an edge or a corner is there.
    Surroundings(Triangle& t, const GPointDouble& p, double distance);

    bool IsClosed() const { return m_IsClosed; }  // false at a border

    struct Place {
        Triangle* Face = nullptr;
        std::array<double, 3> Weights{};  // of its corners, all above 0
        GVector3 Offset;                  // from the middle
    };
    struct Passed {           // an edge, which runs from right to left in the triangle that is left there
        Triangle *From, *To;  // one is null where the edge is free
        int FromEdge, ToEdge;
        double Leftwards;  // where on it, from 0 to 1
    };
    struct Passage {
        Place Arrival, Departure;
        std::vector<Passed> Edges;  // from one to the other
    };
    // How a way that comes from "last" and goes on to "next" passes the middle at that distance, with it on the left.
    // It arrives to the right of the first direction, and departs to the right of the second; mostly one place is both.
    // At a border it may arrive on the mesh and leave it there, or come onto it: then one of the two has no triangle.
    // None when all of its right side is off the mesh.
    std::optional<Passage> PassOnTheRight(const GVector3& last, const GVector3& next, double distance) const;

private:
    struct Sector {
        Triangle* Face;
        GVector3 First, Second;        // of length 1, along the surface; the second is 90 degrees to the left
        double Begin, Size;            // angles
        std::array<double, 3> Middle;  // its barycentric coordinates
        int FirstEdge, LastEdge;       // where the sector before ends, and the next one begins
    };
    void AddSector(Triangle& t, int firstEdge, int lastEdge, double size, const std::array<double, 3>& middle);
    void PassLastEdge(const Sector& s, double distance, Passage& passage) const;
    std::optional<Passage> PassOverGap(double last, double next, double distance) const;
    const Sector& SectorAt(double angle) const;
    Place PlaceAt(double angle, double distance) const;
    double AngleOf(const GVector3& direction) const;

    std::vector<Sector> m_Sectors;  // anticlockwise
    double m_Whole = 0.0;
    bool m_IsClosed = true;
};

}  // namespace kyl::Algo::Fusion::Stitch
