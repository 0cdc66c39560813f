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

    struct Place {
        Triangle* Face = nullptr;
        std::array<double, 3> Weights{};  // of its corners, all above 0
        GVector3 Offset;                  // from the middle
    };
    struct Passed {  // an edge, which runs from right to left in the triangle that is left there
        Triangle* From;
        int Edge;
        double Leftwards;  // where on it, from 0 to 1
    };
    struct Passage {
        Place Arrival, Departure;
        std::vector<Passed> Edges;  // from one to the other
    };
    // How a way that comes from "last" and goes on to "next" passes the middle at that distance, with it on the left.
    // It arrives to the right of the first direction, and departs to the right of the second; mostly one place is both.
    // None when the mesh ends there.
    std::optional<Passage> PassOnTheRight(const GVector3& last, const GVector3& next, double distance) const;

private:
    struct Sector {
        Triangle* Face;
        GVector3 First, Second;        // of length 1, along the surface; the second is 90 degrees to the left
        double Begin, Size;            // angles
        std::array<double, 3> Middle;  // its barycentric coordinates
        int LastEdge;                  // where the next sector begins
    };
    void AddSector(Triangle& t, const GVector3& first, double size, const std::array<double, 3>& middle, int lastEdge);
    const Sector& SectorAt(double angle) const;
    Place PlaceAt(double angle, double distance) const;
    double AngleOf(const GVector3& direction) const;

    std::vector<Sector> m_Sectors;  // anticlockwise
    double m_Whole = 0.0;
    bool m_IsClosed = true;
};

}  // namespace kyl::Algo::Fusion::Stitch
