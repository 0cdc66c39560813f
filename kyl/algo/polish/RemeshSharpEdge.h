// Gives a mesh back the sharp edges that scanning has rounded: polylines tell where they are to be, and the band around
// them is rebuilt as flanks that run straight from its border into them.
//
//     RemeshSharpEdge::Compute({lines, whereTheRoundingEnds, nullptr}, {mesh});
//
// The polylines become chains of marked edges, as far as they run over the mesh. They should end at a free border: what
// lies beyond may draw it out into a tip. Nothing moves outside the band, and no hole opens. The triangles should be
// small beside the band's radius. Where a line crosses thousands of slivers that meet in a vertex, it takes up to ten
// times as long, as many of them are cut for each of its points.
//
// Triangles that are turned against their neighbours are turned over first. The vertices that were moved are selected
// afterwards, but for a few close to the new edge, beside those that were before. Textures follow, and go on into the
// new edge, as do values and colours that change evenly there. Vertices that no triangle uses are deleted. The mesh has
// a search octree afterwards if it had one.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

struct RemeshSharpEdge {
    struct Input {
        const std::vector<Multiline>& Lines;  // those whose ends touch are taken as one
        const GPointDouble& ReferencePoint;   // its distance from the lines is the radius of the band
        Thermometer* Thermo = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    enum class ExitCode : std::uint32_t {
        // Also when the last smoothing of the flanks has failed, or a chain has a gap where the mesh took no point.
        Success = 0,
        // The mesh is unchanged. It is empty; the lines have no segment, or aren't finite, or are longer than ten
        // million of its edges; or the border of the band misses it.
        PreparationFailed = 1,
        ExceptionCaught = 2,  // or a requested stop. The mesh keeps the changes made so far
    };

    static ExitCode Compute(const Input& iParam, InOut ioParam);
};

}  // namespace kyl::Algo::Polish
