// The part of a surface that is cut where it may meet others.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/arrangement/Facets_internal.h"
#include "kyl/data/surface/boolean/arrangement/GridSurface_internal.h"
#include "kyl/data/surface/boolean/LinkedTriangles_internal.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

SliverTree::Corners CornersOf(const LinkedTriangles& surface, std::uint32_t t);
GBBox BoxAround(const LinkedTriangles& surface, std::uint32_t t);

// What is cut: triangles that may meet others, and all around them. The rest hangs together in regions, each of which
// stays or goes as one.
struct Part {
    const LinkedTriangles& Surface;
    std::vector<std::uint32_t> Triangles, Vertices;  // of the surface, by rising numbers
    MeshShape Shape;                                 // of these
    std::vector<std::uint32_t> RegionOf;             // of all triangles of the surface; None in the part
    std::uint32_t RegionCount = 0;
    const std::uint32_t FirstOfB;  // of the surface: from there on, triangles belong to another solid

    // Changes the surface first: triangles of the part that are less high than the flatness join the face beside them.
    Part(LinkedTriangles& surface, const std::vector<std::uint8_t>& mayMeet, std::uint32_t firstOfB, double thinnest,
         double flatness);

    std::unique_ptr<GridSurface> OnGrid(std::vector<GPointDouble> places, double largest, double reach,
                                        const Thermometer* progress) const;
    bool IsAtItsBorder(std::uint32_t triangle) const {
        const std::uint32_t* const twins = &Surface.Twins[3 * std::size_t{Triangles[triangle]}];
        return std::any_of(twins, twins + 3, [&](std::uint32_t h) { return h != None && RegionOf[h / 3] != None; });
    }
    // The half-edge of the surface beyond an edge of a facet, if it isn't of the part.
    std::uint32_t FindBeyond(const Facet& facet, std::uint32_t edge) const {
        if (facet.IsPiece) return None;
        const std::uint32_t twin = Surface.Twins[3 * std::size_t{Triangles[facet.Origin]} + edge];
        return twin != None && RegionOf[twin / 3] != None ? twin : None;
    }
};

}  // namespace kyl::Data::Surface::Details
