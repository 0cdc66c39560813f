// Cuts a face of a mesh file into triangles, be it convex or not.
//
//     for (cutter.Begin(points, isTaken); cutter.HasMore();) Add(cutter.Cut());
#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <tuple>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::IO::MeshImport {

// Whether the face turns the same way at every corner, so that a fan of triangles covers it.
bool IsConvex(std::span<const GPointDouble> face);

class FaceCutter {
public:
    // Whether another face has been cut between two corners of this one.
    using IsTaken = std::function<bool(std::size_t, std::size_t)>;

    // The time grows with the square of the number of corners. isTaken may be empty.
    void Begin(std::span<const GPointDouble> face, IsTaken isTaken);
    bool HasMore() const { return m_Left.size() >= 3; }
    // The corners of the next triangle, as places in the face. The cut runs from the last one to the first.
    std::array<std::size_t, 3> Cut();

private:
    using Flaws = std::tuple<bool, bool, double>;  // taken, no ear, and how far from equilateral
    struct Corner {
        GPointDouble Position;
        std::size_t Place;                // in the face
        std::optional<Flaws> Known = {};  // of the triangle that begins here
    };

    const Corner& At(std::size_t i) const { return m_Left[i < m_Left.size() ? i : i - m_Left.size()]; }
    bool IsEar(std::size_t start) const;
    std::size_t FindBestEar();

    std::vector<Corner> m_Left;
    GVector3 m_Normal;  // of length 1
    IsTaken m_IsTaken;
};

}  // namespace kyl::IO::MeshImport
