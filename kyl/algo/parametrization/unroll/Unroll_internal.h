// What the sources of AlgoUnroll share.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/algo/parametrization/unroll/AlgoUnroll.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/PolylineFeet_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace AlgoUnroll {

using kyl::GPointDouble;
using kyl::Mesh;
using kyl::Multiline;
using Lines = std::vector<std::unique_ptr<GMultiLine>>;

inline const GVector3 Down(0.0, 0.0, -1.0);

// The two sides of a cut, as the dumps name them. A triangle is red when the cut runs along its edge in the order of
// its corners; a vertex when its angle is negative.
enum class UnrollSide : std::int32_t { Unknown = 0, Red = 1, Black = 2 };

// A handle, for algorithms that only read through it.
inline Mesh Borrow(const GPolyhedron& mesh) {
    return Mesh(const_cast<GPolyhedron*>(&mesh), kyl::Data::Conversion::DontTakeOwnership());
}

// The point of the axis that is nearest to another one.
struct AxisFoot {
    GPointDouble Point;
    std::uint32_t Index;  // of the vertex at which its segment begins; at the end of the axis, of the last one
    std::uint32_t Segment;
    GVector3 Along;  // that segment, from end to end
};
using AxisSearch = kyl::Algo::Projection::PolylineFeet;
std::optional<AxisFoot> FindFoot(const AxisSearch& axis, const GPointDouble& p);  // none for a point that isn't finite

// ExtendAxis, and where the mesh meets the ribbon that the seam direction sweeps along the axis. The direction becomes
// the unit vector with which that sweep starts. Both let exceptions through.
void Extend(GMultiLine& axis, const GVector3& reference, const GPolyhedron* mesh, const GCloud* cloud);
Lines ComputeCutLines(const GPolyhedron& mesh, const GMultiLine& axis, GVector3& seamDirection, Thermometer* progress);

}  // namespace AlgoUnroll
