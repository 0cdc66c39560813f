// Where the searches for triangles that cross or touch each other look for their pairs.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
class TriangleSearchOctree;
}

namespace kyl::Data::Surface::Details {

// Triangles to be paired: each of the first ones with all that stand behind it.
struct NearbyTriangles {
    std::span<Triangle* const> All;
    std::size_t FirstCount;
};

// Which triangles have nothing in common but a corner, if no direction leads from there into both.
enum class CommonCorner {
    Linked,  // those that are linked around a vertex, or lie in one plane around it
    AnyAtOnePlace,
};

// Whether a good part of the triangles have a corner with hundreds of others. Then an octree parts few of them.
bool IsFullOfFans(const MeshCore& mesh);

// Two triangles that meet stand together in some leaf of the mesh's search octree, often in several. The lists are good
// as long as it and this object stay.
class NearbyPairs {
public:
    explicit NearbyPairs(const MeshCore& mesh);  // all pairs of each leaf. Builds the octree if the mesh has none
    // Where thousands of triangles have a common corner, all stand in one leaf. This leaves out most pairs that have
    // nothing else in common, and keep farther apart than the tolerance everywhere else. A mesh without an octree stays
    // so: a coarser one serves the search, which is made faster, or none where fans make up much of the mesh. Heeds a
    // stop, but leaves the gauge.
    NearbyPairs(const MeshCore& mesh, double tolerance, CommonCorner kind, Thermometer* gauge = nullptr);
    // The same of the triangles in an octree, which may be some of the mesh. With null, of all, as without one; or of
    // those in a list, among which are many slivers. With marks, by the triangles' indices, pairs without a marked one
    // may be missing.
    NearbyPairs(const MeshCore& mesh, const Primitive::TriangleSearchOctree* octree, double tolerance,
                CommonCorner kind, Thermometer* gauge, const std::vector<char>* isMarked = nullptr,
                std::span<Triangle* const> list = {});
    ~NearbyPairs();
    NearbyPairs(const NearbyPairs&) = delete;
    NearbyPairs& operator=(const NearbyPairs&) = delete;

    const std::vector<NearbyTriangles>& GetGroups() const { return m_Groups; }

private:
    void AddOwn(std::vector<Triangle*> triangles, std::size_t firstCount);

    std::unique_ptr<Primitive::TriangleSearchOctree> m_Octree;  // if it isn't that of the mesh
    std::vector<NearbyTriangles> m_Groups;
    std::vector<std::vector<Triangle*>> m_Own;  // the lists that aren't those of a leaf
};

}  // namespace kyl::Data::Surface::Details
