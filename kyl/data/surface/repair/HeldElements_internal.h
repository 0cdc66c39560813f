// Tells that others hold on to triangles or vertices of a mesh, such as neighbours in another mesh.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// While it lives, work on the mesh may change and delete what it is asked to, but not put copies in the place of the
// rest. So it can't be undone.
class HeldElements {
public:
    explicit HeldElements(const GPolyhedron& mesh);
    ~HeldElements();
    HeldElements(const HeldElements&) = delete;
    HeldElements& operator=(const HeldElements&) = delete;

    static bool AreIn(const GPolyhedron& mesh);

private:
    const GPolyhedron& m_Mesh;
};

}  // namespace kyl::Data::Surface::Details
