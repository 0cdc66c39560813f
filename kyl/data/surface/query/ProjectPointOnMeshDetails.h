// The two ways of ProjectPointOnMesh, for algorithms that have checked their input already. The codes are Success,
// NoProjection and ExceptionCaught. "minimumCosine" is that of the largest angle with the scanning direction.
#pragma once

#include "kyl/data/surface/query/ProjectPointOnMesh.h"

namespace kyl::Algo::Projection::Details {

using MeshProjection =
    Container::Result<Projection::ProjectPointOnMesh::Output, Projection::ProjectPointOnMesh::ExitCode>;

// Waits for a search octree that is being built.
MeshProjection ProjectPointOnMesh(const Data::Surface::Mesh& mesh, const Math::Algebra::GPointDouble& p,
                                  bool patchWithExactNormals, bool patchWithOtherNormals,
                                  const std::optional<Math::Algebra::GPointDouble>& previous,
                                  const std::optional<Math::Algebra::GVector3>& scanDirection, double minimumCosine);

// Doesn't wait. Parts of the mesh that are hidden aren't hit. The clipping planes may be null.
MeshProjection ProjectPointOnMeshAlongDirection(const Data::Surface::Mesh& mesh, const Math::Algebra::GPointDouble& p,
                                                const Math::Algebra::GVector3& direction, bool isOrigin,
                                                bool isUnsigned,
                                                const std::optional<Math::Algebra::GPointDouble>& previous,
                                                const std::optional<Math::Algebra::GVector3>& scanDirection,
                                                double minimumCosine, Graphics::GCompSelClippingPlane* clipping);

// The point of a triangle nearest to p, when a search has told where it is (a Triangle::Location).
GPointDouble FootAt(const Triangle& t, int where, const GPointDouble& p);

// The edge of a triangle beyond which a point with these weights lies; -1 inside, on an edge, and beyond a corner.
int GetExitEdgeFromBarycentric(double b0, double b1, double b2);

}  // namespace kyl::Algo::Projection::Details
