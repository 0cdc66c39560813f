// Which triangles are at a border of their mesh. Triangle::IsOnFreeBorder tells the same of one, but turns around its
// corners each time, which takes for ever where thousands of triangles meet.
#pragma once

#include <optional>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface {

class TrianglesAtBorders {  // as long as the mesh doesn't change
public:
    explicit TrianglesAtBorders(const GPolyhedron& mesh);

    bool Has(const Triangle& t) const { return m_AreAtBorder ? (*m_AreAtBorder)[t.TableIndex] : t.IsOnFreeBorder(); }

private:
    // By table index. Nothing when links don't lead back: then each triangle has to look around by itself.
    std::optional<std::vector<bool>> m_AreAtBorder;
};

}  // namespace kyl::Data::Surface
