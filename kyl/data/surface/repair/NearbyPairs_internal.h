// Where the searches for triangles that cross or touch each other look for their pairs.
#pragma once

#include <span>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Triangles to be paired: each of the first ones with all that stand behind it.
struct NearbyTriangles {
    std::span<Triangle* const> All;
    std::size_t FirstCount;
};

// Two triangles that meet stand together in some leaf of the mesh's search octree, often in several. The octree is
// built if the mesh has none; the lists are good as long as it and this object stay.
class NearbyPairs {
public:
    explicit NearbyPairs(const GPolyhedron& mesh);  // all pairs of each leaf
    // Leaves out pairs that are linked around a common vertex with very many triangles, and keep farther apart than the
    // tolerance everywhere else. They have nothing in common but that vertex, yet all stand in one leaf.
    NearbyPairs(const GPolyhedron& mesh, double tolerance);
    NearbyPairs(const NearbyPairs&) = delete;
    NearbyPairs& operator=(const NearbyPairs&) = delete;

    const std::vector<NearbyTriangles>& GetGroups() const { return m_Groups; }

private:
    void AddOwn(std::vector<Triangle*> triangles, std::size_t firstCount);

    std::vector<NearbyTriangles> m_Groups;
    std::vector<std::vector<Triangle*>> m_Own;  // the lists that aren't those of a leaf
};

}  // namespace kyl::Data::Surface::Details
