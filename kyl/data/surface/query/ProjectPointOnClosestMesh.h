// ProjectPointOnMesh for several meshes: the nearest point of all, or the first that is met along a direction.
// Of equally near points, that on the later mesh is taken.
#pragma once

#include "kyl/data/surface/query/ProjectPointOnMesh.h"

namespace kyl::Algo::Projection {

struct ProjectPointOnClosestMesh {
    struct Input {  // see ProjectPointOnMesh
        const std::vector<Mesh>& Meshes;
        const GPointDouble& PointToProject;
        std::optional<GVector3> ProjDirection = {};
        bool ConsiderThePointToProjectAsTheOriginOfProjDir = false;
        bool ConsiderTriangleAsSurfacePatch = false;
        bool ConsiderBothExactAndCalculatedNormals = false;
        bool ConsiderProjDirAsUnsignedDirection = false;
        std::optional<GPointDouble> PreviousPoint = {};
        std::optional<GVector3> PointScanDir = {};
        Unit::Radian MaxAngleWithScanningDirection{1.5707963267948966};
        // An element for each mesh; a null or missing one doesn't clip. May be null.
        const std::vector<Graphics::GCompSelClippingPlane*>* ClippingPlanes = nullptr;
    };
    using Output = ProjectPointOnMesh::Output;      // the triangle's Owner tells the mesh
    using ExitCode = ProjectPointOnMesh::ExitCode;  // InvalidMesh: there is no mesh, or any one of them is invalid
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Projection
