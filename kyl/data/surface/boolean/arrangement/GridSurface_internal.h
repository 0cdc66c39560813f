// Triangles whose corners are exact places.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/data/surface/boolean/arrangement/FlatCut_internal.h"
#include "kyl/data/surface/boolean/arrangement/PlaceTable_internal.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/repair/FanTree_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

struct Face {
    std::array<Vertex, 3> At{};
    View Seen{0};  // along the axis that shows it broadest
    int Turn = 0;  // of the corners there; 0 if they lie on a line

    Face() = default;
    explicit Face(const std::array<Vertex, 3>& corners);
    Plane GetPlane() const { return {*At[0], *At[1], *At[2]}; }
    bool HasCorner(Vertex v) const { return v == At[0] || v == At[1] || v == At[2]; }
    bool Contains(Vertex placeInPlane) const;
};

// The sides of a triangle on which the corners of another one lie.
std::array<int, 3> FindSidesOfCorners(const Face& of, const Face& at);

// The grid has 2^60 steps for the largest coordinate: far more than doubles tell apart there.
struct GridSurface {
    MeshShape Shape;
    std::vector<GPointDouble> Final;  // where the vertices of the shape are in the result
    PlaceTable Places;
    double Scale = 1.0;                  // from coordinates to whole numbers
    std::vector<Vertex> Vertices;        // by their indices, once they have one: those of the shape first
    std::vector<std::uint32_t> InputAt;  // these, as they came. What lies in one place is one vertex
    std::vector<Face> Faces;
    std::uint32_t FirstOfB = ~0u;  // from there on, triangles belong to another solid
    std::optional<FanTree> Tree;   // of those that have an area
    // All pairs of these that may meet or come nearer than the reach, in parts of which each is some work for a thread.
    std::vector<std::vector<std::pair<std::uint32_t, std::uint32_t>>> NearPairs;

    // No coordinate is larger than the largest.
    GridSurface(MeshShape shape, std::vector<GPointDouble> final, double largest, double reach,
                const Thermometer* progress);

    ExactPlace OnGrid(const GPointDouble& p) const;
    bool IsOfB(std::uint32_t triangle) const { return triangle >= FirstOfB; }
    void GiveIndex(Vertex v);
    GPointDouble GetPlace(Vertex v) const;  // in the result
    SliverTree::Corners CornersOf(std::uint32_t t) const {
        const auto& [a, b, c] = Shape.Corners[t];
        return {Shape.Places[a], Shape.Places[b], Shape.Places[c]};
    }
};

}  // namespace kyl::Data::Surface::Details
