// The triangles that new ones must not cut: a list that grows, with the extents of runs of it, and of runs of those.
// The more the list goes from neighbour to neighbour, the fewer of them a test looks at. So the first triangles are
// sorted, and the others may get places.
#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Algo::Reconstruction::Details {

class NearTriangles {
public:
    using Triangle = Data::Primitive::Triangle;

    // Of a part of a triangle, by a new one in its plane. The list can't tell which are beside the hole to be filled:
    // refusing those only is for the caller.
    enum class Covering { Allowed, RefusedBesideHole, Refused };

    // Triangles touch within the accuracy, see AccuracyWithin.
    explicit NearTriangles(const std::vector<Triangle*>& triangles, Covering covering = Covering::Allowed,
                           double accuracy = Math::Utility::s_AbsoluteAccuracy);
    void Add(Triangle* t);
    // Places for triangles that come later, so that those near each other stand together. The first of so many, where
    // they will lie side by side in that order; and those of some that are known, but for what becomes of them.
    std::size_t Reserve(std::size_t count);
    std::vector<std::size_t> Reserve(const std::vector<Triangle*>& triangles);
    void Add(Triangle* t, std::size_t place);      // which may be taken: then as above
    bool Admits(const Triangle& candidate) const;  // as CheckTriangleInsertion with the whole list, but for covering
    Covering GetCovering() const { return m_Covering; }

private:
    using MeshVertex = Data::Primitive::MeshVertex;

    // What a run takes up. Thousands of slivers may meet in a vertex, and a new triangle with them. All their boxes
    // meet there, so a corner that the whole run has in common is kept apart from the others.
    struct Extent {
        Extent() = default;
        Extent(const Triangle& t, const Data::Primitive::GBBox& box) : Box(box) {
            std::ranges::copy(t.Vertex, Common.begin());
        }
        void Add(const Extent& other);

        struct Part {
            Data::Primitive::GBBox Box;
            const MeshVertex* Only = nullptr;  // all that is in it
        };
        void AddPart(const Part& part);
        Math::Algebra::GVector3 GetLongDirection() const;

        Data::Primitive::GBBox Box;
        std::array<const MeshVertex*, 3> Common{};  // null where there are fewer
        // Around the other corners. Slivers side by side have one at either end, or the box around them would be mostly
        // empty.
        std::array<Part, 2> Others;
    };
    struct Probe;
    void Put(Triangle* t, std::size_t place);
    void RaiseLevels();
    bool HasRoom(const Probe& probe, std::size_t level, std::size_t first) const;  // among runs of the level
    bool HasRoomAmong(const Probe& probe, std::size_t first) const;                // the triangles of one run

    Covering m_Covering;
    double m_Accuracy;
    std::vector<Triangle*> m_Triangles;           // null at places that aren't taken
    std::vector<Data::Primitive::GBBox> m_Boxes;  // of the triangles
    // Level 0 has one for each run of triangles, each further one for each run of the level before; the last is one
    // run.
    std::vector<std::vector<Extent>> m_Levels{1};
};

}  // namespace kyl::Algo::Reconstruction::Details
