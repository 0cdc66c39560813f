// Cuts a face of a mesh file into triangles, be it convex or not.
//
//     for (cutter.Begin(points, isTaken); cutter.HasMore();) Add(cutter.Cut());
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <tuple>
#include <utility>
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

    static constexpr std::size_t MostCorners = 10'000;  // the time grows with their square: more would take seconds

    // isTaken may be empty.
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

// The same for a file's faces that name their vertices: no two are cut between the same ones.
class IndexedFaceCutter {
public:
    // Whether it becomes a fan of triangles from its first corner, whatever was cut before.
    static bool IsFan(std::span<const std::uint32_t> face, std::span<const GPointDouble> points);
    // False for a face that can't be cut: with fewer than three corners, or too many to be cut in time. The face and
    // the points of all vertices must stay. One with a vertex that doesn't exist becomes a fan.
    bool Begin(std::span<const std::uint32_t> face, std::span<const GPointDouble> points) {
        m_Face = face;
        m_Points = points;
        m_TrianglesLeft = 1;
        return face.size() == 3 || BeginToCut();
    }
    bool HasMore() const { return m_TrianglesLeft > 0; }
    std::array<std::uint32_t, 3> Cut() {  // the vertices of the next triangle
        const std::size_t last = m_Face.size() - m_TrianglesLeft--;
        if (m_Cutter.HasMore()) return CutEar();
        return {m_Face[0], m_Face[last - 1], m_Face[last]};
    }

private:
    bool BeginToCut();
    std::array<std::uint32_t, 3> CutEar();

    std::span<const GPointDouble> m_Points;
    std::span<const std::uint32_t> m_Face;
    std::size_t m_TrianglesLeft = 0;
    FaceCutter m_Cutter;                                       // of faces that aren't convex
    std::set<std::pair<std::uint32_t, std::uint32_t>> m_Cuts;  // all that it has made
};

}  // namespace kyl::IO::MeshImport
