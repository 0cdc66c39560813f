// The pieces of a mesh: what hangs together by edges.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

struct Piece {
    std::vector<Triangle*> Triangles;
    GBBox Box;
    double Volume = 0.0;  // below 0 when it faces inwards; without a meaning for an open one
    bool IsClosed = true;

    void Add(Triangle& t);
};

// In the order of the mesh. They end at edges with more than two triangles: where solids touch, each is closed by
// itself.
std::vector<Piece> FindPieces(const Mesh& mesh);

// Tells which closed pieces lie around others. The pieces live as long as this, and stay as they are.
class Nesting {
public:
    explicit Nesting(const std::vector<Piece>& pieces);
    ~Nesting();

    // The smallest of the wanted pieces that hold all of another one. What runs through a piece isn't held by it. With
    // a depth, all must be held that lies so far behind the triangles.
    std::optional<std::uint32_t> FindAround(std::uint32_t piece, const std::function<bool(std::uint32_t)>& isWanted,
                                            double depth = 0.0) const;

private:
    struct Trees;
    const std::vector<Piece>& m_Pieces;
    std::unique_ptr<Trees> m_Trees;
};

}  // namespace kyl::Data::Surface::Details
