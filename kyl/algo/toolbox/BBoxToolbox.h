// Boxes along the axes: how two lie to each other, what a ray or a cone meets, and a box as a mesh.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::BBoxToolbox {

// With 0 for the lower and 1 for the upper x, y and z: 000, 100, 010, 001, 110, 011, 101, 111.
std::array<GPointDouble, 8> GetCorners(const GBBox& box);
// These corners, and twelve triangles that face outwards. Empty for an empty box, and on failure.
Mesh CreateMeshFromBBox(const GBBox& box);

// ---- Two boxes

bool AreBBoxEqual(const GBBox& a, const GBBox& b);                     // exactly; an empty box equals nothing
std::optional<GBBox> GetIntersection(const GBBox& a, const GBBox& b);  // none for boxes that only touch
bool IsConvexUnion(const GBBox& a, const GBBox& b);                    // whether together they fill a box
// Whether a whole face of one is a face of the other, within EPSIL_DBLE. A flat box is a face itself.
bool ShareOneFace(const GBBox& a, const GBBox& b);

// ---- Rays and cones

enum RayResult : signed char { BoxBehindRay = -1, LineMissesBox = 0, RayHitsBox = 1 };
signed char BBoxIntersectsRay(const GBBox& box, const GPointDouble& origin, const GVector3& direction);

// The narrowest cone from the point, towards the centre of the box, that holds the box: its base lies beyond the box,
// its top is the point. None when the point is in the box or so near that no such cone does, and for an empty box.
std::optional<Data::Feature::FCone> GetConeEnclosingBBoxFromPoint(const GPointDouble& point, const GBBox& box);

// A quick test for culling: false only when the box and the solid cone are apart, but true also for some boxes that
// come near it, or that reach across the plane of its wide end.
bool CheckIntersectionConeBBox(const Data::Feature::FCone& cone, const GBBox& box);

// The meshes that may hide some of the box from the point, in their order: those whose boxes pass that test with the
// cone around the box, or all when there is no such cone. The handles share the meshes.
std::vector<Mesh> FilterMeshesFromVisibilityCone(const std::vector<Mesh>& meshes, const GPointDouble& point,
                                                 const GBBox& box);

}  // namespace kyl::Algo::BBoxToolbox
