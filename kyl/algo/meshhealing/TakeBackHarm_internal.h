// Undoes work on a mesh only in the places where it did harm.
#pragma once

#include <cstddef>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

constexpr double MostLost = 5e-3;  // of the area that could be seen: crumbs go with the cuts that they come from

// Whether so many new crossings and folds are little against those that went for them.
inline bool AreWorthIt(std::size_t twisted, std::size_t formerCrossings, std::size_t presentCrossings) {
    constexpr std::size_t Each = 50;
    return Each * twisted + presentCrossings <= formerCrossings;
}

// For a mesh that was made from a former one, and still has many of its triangles. The others form places, each of
// which hangs together by corners. Where one has come to cross or lie on another triangle, has longer borders or more
// non-manifold edges than before, or lacks surface that could be seen farther away than the reach, the former triangles
// come back. All places together may lack that area. Whether anything of the work is left; else the mesh stays as it
// is. Throws Exception::E_Escape after a stop.
bool TakeBackHarm(Mesh& mesh, const Mesh& former, double reach, double mayLose, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
