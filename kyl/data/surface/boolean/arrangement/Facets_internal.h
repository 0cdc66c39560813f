// Finds where triangles meet, and cuts them there.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/data/surface/boolean/arrangement/GridSurface_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Two triangles that meet in more than common corners and edges.
struct Contact {
    std::uint32_t First = 0, Second = 0;
    bool IsOverlap = false;               // of triangles in one plane
    Vertex From = nullptr, To = nullptr;  // the same if it's a single place

    void Add(Vertex place) {
        if (!From) From = To = place;
        if (place != From) To = place;
    }
};

std::vector<Contact> FindContacts(GridSurface& surface, const Thermometer* progress);

struct Facet {
    std::array<Vertex, 3> At;
    std::uint32_t Origin;  // a triangle that it's a part of, and which faces the same way
    bool IsPiece = false;  // else it's that triangle itself
    int Count = 1;         // of its solid's triangles there that face this way, less the others: always above 0
};

// Cuts all triangles where they meet; those that overlap in one plane together. First come those that stay whole.
std::vector<Facet> CutAll(GridSurface& surface, const std::vector<Contact>& contacts, const Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
