// What should be left of the free borders of two meshes once they are sewn together: all but what lies on the other
// one.
#pragma once

#include <utility>
#include <vector>

#include "kyl/algo/fusion/stitch/VertexProjection_internal.h"

namespace kyl::Algo::Fusion::Stitch {

class LastingBorder {
public:
    // Both have their search octrees, and face alike where they lie on each other.
    LastingBorder(const Mesh& base, const Mesh& overlapping, double tolerance);

    // Whether the sewn mesh ends elsewhere, too: at a gap. Not where its surface goes on within reach of such a border,
    // as where the two have parted. Also whether it ends right beside other triangles, where neither mesh did: at a
    // seam that is still open, or a face that is there twice. The mesh may get a search octree.
    bool IsExceededBy(Mesh& sewn) const;

private:
    void Add(const Mesh& mesh, const Mesh& other);

    Reach m_Reach;
    std::vector<std::pair<GPointDouble, GPointDouble>> m_Segments;
    std::vector<GPointDouble> m_OpenSeams;  // that the meshes had
};

}  // namespace kyl::Algo::Fusion::Stitch
