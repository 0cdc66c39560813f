// Undoes edge flips where they made a mesh cross itself.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

// A triangle as it was before flips.
struct SavedTriangle {
    explicit SavedTriangle(Triangle& t);
    void Restore() const;

    Triangle& Tri;
    std::array<MeshVertex*, 3> Vertex;
    std::array<Triangle*, 3> Neighbor;
    std::uint8_t Flags;
    Data::ExtraData::TriangleUVCoords* const Coordinates;  // of its texture, or null
    std::optional<Data::ExtraData::TriangleUVCoords> FormerCoordinates;
};

class FlipsWayBack {
public:
    explicit FlipsWayBack(MeshCore& mesh);  // before the flips; until the call below, there are no other edits

    // Where a flipped triangle crosses another one or lies on a neighbour, it becomes what it was, and so do the
    // flipped ones that it hangs together with. Belongs into a MeshEdit of the whole mesh.
    void TakeBackCrossings(Thermometer* progress) const;

private:
    MeshCore& m_Mesh;
    const std::vector<SavedTriangle> m_Former;
};

}  // namespace kyl::Algo::Polish
