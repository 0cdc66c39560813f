// A patch that is shaped with only some of its border's vertices. Behind a border of short edges lie slivers, which
// would cost each step far more than the rest of the patch, and for nothing: the border doesn't move.
//
//     ThinnedBorder border(patch, longest);  // the patch has fewer vertices now, and other triangles
//     ...                                    // it gets new ones, and its inner vertices move
//     border.Complete(patch);
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

class ThinnedBorder {
public:
    // Vertices go where the border runs nearly straight, and its edges become up to so long. The patch stays as it is
    // where that are few, and where borders touch.
    ThinnedBorder(GPolyhedron& patch, double longest);

    // Puts them back, also into a copy of the patch. All first vertices have the indices then that they had at first;
    // those that have come follow.
    void Complete(GPolyhedron& patch) const;

private:
    using Index = std::uint32_t;

    bool FindBorder(const GPolyhedron& patch);
    void Thin(const GPolyhedron& patch, const std::vector<Index>& ring, double longest);
    bool Build(const GPolyhedron& patch, GPolyhedron& thinned) const;

    bool IsGap(const Triangle& t, int edge) const;  // an edge that stands for several
    void Fill(GPolyhedron& patch, Triangle& t, int gap) const;

    GPolyhedron m_Whole;          // empty when nothing was thinned
    std::vector<Index> m_Next;    // of each vertex, along the border; NoTableIndex for an inner one
    std::vector<Index> m_Images;  // the vertex itself, or the one on the border that stands for it
};

// Behind a rough border lie triangles that are hardly higher than it is rough, such as those between three of its
// vertices in a row, the ears. They fold over it where the patch is bent. So edges that come from the border are
// flipped where the two angles across from them are more than 180 degrees together, unless that makes an ear.
void FlipAtBorder(GPolyhedron& patch);

}  // namespace kyl::Data::Surface::Details
