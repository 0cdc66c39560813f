// The triangles that new ones must not cut: a list that grows, with boxes around runs of it, and around runs of those.
// The more the list goes from neighbour to neighbour, the fewer of them a test looks at.
#pragma once

#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"

namespace kyl::Algo::Reconstruction::Details {

class NearTriangles {
public:
    using Triangle = Data::Primitive::Triangle;

    enum class Covering { Allowed, Refused };  // of a part of a triangle, by a new one in its plane

    explicit NearTriangles(const std::vector<Triangle*>& triangles, Covering covering = Covering::Allowed);
    void Add(Triangle* t);
    bool Admits(const Triangle& candidate) const;  // as CheckTriangleInsertion with the whole list, but for covering
    Covering GetCovering() const { return m_Covering; }

private:
    struct Probe;
    bool HasRoom(const Probe& probe, std::size_t level, std::size_t first) const;  // among a run of the level

    Covering m_Covering;
    std::vector<Triangle*> m_Triangles;
    // Level 0 has a box for each triangle, each further one for each run of the level before; the last is one run.
    std::vector<std::vector<Data::Primitive::GBBox>> m_Levels{1};
};

}  // namespace kyl::Algo::Reconstruction::Details
