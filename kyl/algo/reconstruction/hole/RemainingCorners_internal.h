// The corners that are left of a long contour, to find those in a region without a walk around it.
//
// On a smooth contour, most ears and the circles around them touch it from within. So the hierarchy is one of runs of
// the contour, each with a box that is turned along it and as thin as the run is flat. The boxes have a fourth
// dimension, the squared distance from the middle of the contour: with it, spheres are half spaces, and arcs are flat
// (the lifting map to a paraboloid).
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <random>
#include <vector>

#include "kyl/algo/reconstruction/hole/HoleEars_internal.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/partition/segment/SegmentRun.h"

namespace kyl::Algo::Reconstruction::Details {

class RemainingCorners {
public:
    using Cell = Data::Surface::KylContTriExtCell;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;

    static constexpr std::uint32_t FewestForSearch = 500;  // below, a walk around the hole is as fast

    // A ball, or the half space of the places p for which Dot(p - From, Upwards) > -Reach.
    struct Limit {
        GPointDouble From;
        double Reach;        // of a ball, the squared radius
        GVector3 Upwards{};  // null: a ball
    };

    using PlaceOf = const GPointDouble& (*)(const Cell&);
    explicit RemainingCorners(const HoleEars& ears, PlaceOf placeOf = PlaceOfVertex);
    void Remove(std::uint32_t ear);  // when the vertex of its cell has been cut off
    void Move(std::uint32_t ear);    // to where it is now

    // A cell for which isWanted(cell) holds; null when there is none. It may only hold for places within all limits. Of
    // several, it is a random one: an ear that waits for the nearest would soon have to be judged again.
    template <class IsWanted>
    const Cell* Find(std::initializer_list<Limit> limits, const IsWanted& isWanted) const {
        return Find(Region(*this, limits), Root(), isWanted);
    }

private:
    static const GPointDouble& PlaceOfVertex(const Cell& cell);

    using Run = Partition::Segment::SegmentRun;  // of ears
    using Place = std::array<double, 4>;
    struct Box {
        std::array<Place, 4> Axes;  // upright on each other
        Place Low, High;            // along them
        std::uint32_t Count = 0;    // of the corners that are left
    };
    struct Region {
        struct HalfSpace {  // where a linear function is positive
            Place Slope;
            double Offset;
        };
        Region(const RemainingCorners& corners, std::initializer_list<Limit> limits);
        bool MayMeet(const Box& box) const;

        std::array<HalfSpace, 3> Limits;
        std::size_t Count;
    };

    template <class IsWanted>
    const Cell* Find(const Region& region, const Run& run, const IsWanted& isWanted) const {
        if (m_Boxes[run.Place].Count == 0 || !region.MayMeet(m_Boxes[run.Place])) return nullptr;
        if (!run.IsLeaf()) {
            const int first = int(m_Random() % 2);
            const Cell* const found = Find(region, run.Half(first), isWanted);
            return found ? found : Find(region, run.Half(1 - first), isWanted);
        }
        for (std::uint32_t ear = run.First; ear < run.End; ++ear)
            if (m_Ears.IsLeft(ear) && isWanted(m_Ears.Cell(ear))) return &m_Ears.Cell(ear);
        return nullptr;
    }
    Run Root() const { return {0, 0, m_Ears.GetCountAtFirst()}; }
    Place Lift(const GPointDouble& p) const;
    void Build(const Run& run, const std::vector<Place>& places);
    template <class Function>
    void ForEachBoxAround(std::uint32_t ear, const Function& function);

    const HoleEars& m_Ears;
    const PlaceOf m_PlaceOf;
    GPointDouble m_Middle;
    double m_Radius = 0.0;  // of the contour, around its middle
    std::vector<Box> m_Boxes;
    mutable std::minstd_rand m_Random;
};

}  // namespace kyl::Algo::Reconstruction::Details
