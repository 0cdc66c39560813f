// A mesh that follows a growing surface triangle by triangle, so that it can be searched meanwhile.
//
//     GPolyCont contour;
//     contour.Observer = std::make_unique<ContourMirror>();
//     ...
//     const GPolyhedron& mesh = ContourMirror::Of(contour)->Mesh;
#pragma once

#include <unordered_map>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyCont.h"

namespace kyl::Data::Surface {

class ContourMirror final : public ContourObserver {
public:
    GPolyhedron Mesh;  // its triangles aren't linked with each other, and vertices stay when theirs are gone
    std::unordered_map<const Primitive::Triangle*, Primitive::GContTri*> ContourTriangles;  // by those of the mesh

    static ContourMirror* Of(const GPolyCont& contour) { return dynamic_cast<ContourMirror*>(contour.Observer.get()); }

    ContourMirror() = default;
    ~ContourMirror() override;
    // What fails here leaves a gap in the mesh, but not in the surface.
    void Inserted(Primitive::GContTri& t) override;
    void Removing(Primitive::GContTri& t) override;

private:
    std::unordered_map<const Primitive::GContTri*, Primitive::Triangle*> m_Triangles;
    std::unordered_map<Primitive::TetraVertex*, Primitive::MeshVertex*> m_Vertices;  // held
};

}  // namespace kyl::Data::Surface
