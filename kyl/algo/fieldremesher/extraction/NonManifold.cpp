// Faces claim their directed edges and diagonals, one after the other, and a face that comes too late is dropped. Then
// the faces around each vertex must hang together without it.
#include <map>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

bool Contains(const VectorXu& list, std::uint32_t value) { return std::ranges::find(list, value) != list.end(); }

// DeleteLateFaces has to run first, because it fills the lists that the other methods read; before
// it, no vertex would seem pinched. Deleted columns are only overwritten with INVALID and stay in
// m_Incident, so column numbers hold until remove_nonmanifold closes the gaps.
class NonManifoldFinder {
public:
    NonManifoldFinder(MatrixXu& faces, std::size_t vertexCount)
        : F(faces), m_Outgoing(vertexCount), m_Incident(vertexCount) {}

    std::uint32_t DeleteLateFaces();  // gives their number
    bool IsPinched(std::uint32_t v) const;
    void DeleteFacesAround(std::uint32_t v);

private:
    bool IsDeleted(std::uint32_t f) const { return F(0, f) == INVALID; }
    void delete_face(std::uint32_t f) { std::ranges::fill(F.col(f), INVALID); }
    bool Claim(std::span<const std::uint32_t> ring, std::span<const std::uint32_t> columns, std::size_t checkedSteps);
    VectorXu RingOf(const VectorXu& fan) const;

    MatrixXu& F;
    std::vector<VectorXu> m_Outgoing;  // of each vertex: where its claimed edges and diagonals lead
    std::vector<VectorXu> m_Incident;  // its faces; of a fan, all columns
};

// For a face, unless the way from one of its corners to one of the next checkedSteps is taken.
bool NonManifoldFinder::Claim(std::span<const std::uint32_t> ring, std::span<const std::uint32_t> columns,
                              std::size_t checkedSteps) {
    const std::size_t n = ring.size();
    // All checks come before the first entry, so that a refused face leaves no claims behind that
    // would block later ones.
    for (std::size_t i = 0; i < n; ++i)
        for (std::size_t step = 1; step <= checkedSteps; ++step)
            if (Contains(m_Outgoing[ring[i]], ring[(i + step) % n])) return false;
    for (std::size_t i = 0; i < n; ++i) {
        // Leaves out the last step, which is the way back along the previous edge and belongs to
        // the neighbour there. In a quad 0 1 2 3, corner 0 claims the ways to 1 and 2 but not to
        // 3; a triangle claims just its edges.
        for (std::size_t step = 1; step + 1 < n; ++step) m_Outgoing[ring[i]].push_back(ring[(i + step) % n]);
        m_Incident[ring[i]].insert(m_Incident[ring[i]].end(), columns.begin(), columns.end());
    }
    return true;
}

// Its corners in order; none unless they make one simple ring.
VectorXu NonManifoldFinder::RingOf(const VectorXu& fan) const {
    // Each column of a fan holds one side, from row 0 to row 1. The walk goes from the end of a
    // side to the column that starts there, until a corner comes up again.
    VectorXu ring;
    std::uint32_t corner = F(0, fan.front());
    while (!Contains(ring, corner)) {
        ring.push_back(corner);
        const auto side = std::ranges::find(fan, corner, [&](std::uint32_t f) { return F(0, f); });
        if (side == fan.end()) return {};
        corner = F(1, *side);
    }
    // The first test refuses a walk that ends in a loop further on, such as 1 2 3 2; the second
    // refuses a fan with columns left over beside the ring.
    return corner == ring.front() && ring.size() == fan.size() ? ring : VectorXu();
}

std::uint32_t NonManifoldFinder::DeleteLateFaces() {
    std::uint32_t rejected = 0;
    std::map<std::uint32_t, VectorXu> fans;  // by their centres
    for (std::uint32_t f = 0; f < F.cols(); ++f) {
        if (IsDeleted(f)) continue;
        if (is_fan_column(F, f)) {
            // Fans wait until all other faces have made their claims, and so give way to them
            // wherever both want the same edge.
            fans[F(2, f)].push_back(f);
        } else if (!Claim(F.col(f), {&f, 1}, F.rows() - 2)) {
            // The number of rows less two is the number of steps to check: for triangles the
            // edges, and for quads the diagonals as well.
            delete_face(f);
            ++rejected;
        }
    }
    for (const auto& [centre, fan] : fans) {
        const VectorXu ring = RingOf(fan);
        if (!ring.empty() && Claim(ring, fan, 1)) continue;
        // A fan goes as a whole and counts as one face, however many columns it has.
        for (const std::uint32_t f : fan) delete_face(f);
        ++rejected;
    }
    return rejected;
}

// Spreads from one face of v to those that share another corner with it.
bool NonManifoldFinder::IsPinched(std::uint32_t v) const {
    // Two triangles v 1 2 and v 2 3 hang together through 2, while v 1 2 and v 3 4 meet only in v,
    // which makes it pinched. The columns of one fan are joined by their common centre.
    VectorXu pending = m_Incident[v];
    std::erase_if(pending, [&](std::uint32_t f) { return IsDeleted(f); });
    if (pending.empty()) return false;
    VectorXu reached{pending.back()};
    pending.pop_back();
    while (!reached.empty()) {
        const auto corners = F.col(reached.back());
        reached.pop_back();
        // The predicate also moves what it finds: a column that touches leaves pending and enters
        // reached in the same step, so none is looked at twice and the loop must end.
        std::erase_if(pending, [&](std::uint32_t f) {
            const bool touches = std::ranges::any_of(
                corners, [&](std::uint32_t w) { return w != v && std::ranges::count(F.col(f), w) != 0; });
            if (touches) reached.push_back(f);
            return touches;
        });
    }
    return !pending.empty();
}

void NonManifoldFinder::DeleteFacesAround(std::uint32_t v) {
    for (const std::uint32_t f : m_Incident[v]) delete_face(f);
}

}  // namespace

void remove_nonmanifold(MatrixXu& faces, const MatrixXf& positions, MatrixXf& faceNormals) {
    NonManifoldFinder finder(faces, positions.size());
    const std::uint32_t rejected = finder.DeleteLateFaces();
    std::uint32_t nonManifoldVertices = 0;
    // The deletions take effect at once: a vertex further on is judged without the faces that were
    // deleted for the ones before it.
    for (std::uint32_t v = 0; v < positions.size(); ++v) {
        if (!finder.IsPinched(v)) continue;
        finder.DeleteFacesAround(v);
        ++nonManifoldVertices;
    }
    if (nonManifoldVertices != 0 || rejected != 0)
        solverLog("Non-manifold elements:  vertices={}, edges={}", nonManifoldVertices, rejected);

    // Closes the gaps in place. Since kept never runs ahead of f, no column is overwritten before
    // it has been read: if 1 of the columns 0 to 3 is deleted, 2 moves to 1 and 3 to 2. The
    // normals move along, so there must be one for each column.
    std::uint32_t kept = 0;
    for (std::uint32_t f = 0; f < faces.cols(); ++f) {
        if (faces(0, f) == INVALID) continue;
        for (std::uint32_t k = 0; k < faces.rows(); ++k) faces(k, kept) = faces(k, f);
        faceNormals[kept++] = faceNormals[f];
    }
    if (kept != faces.cols()) solverLog("Faces reduced from {} -> {}", faces.cols(), kept);
    faces.resizeCols(kept);
    faceNormals.resize(kept);
}

// A flap is a pair of triangles with the same corners, back to back, on an edge where a further
// triangle is attached. Both go, and the others keep their order and their direction.
MatrixXu without_flaps(const MatrixXu& triangles, std::size_t vertexCount) {
    std::vector<VectorXu> leaving(vertexCount);  // the directed edges of each vertex
    for (std::uint32_t e = 0; e < triangles.size(); ++e) leaving[triangles.from(e)].push_back(e);
    const auto apexOf = [&](std::uint32_t e) { return triangles.from(triangles.prev(e)); };

    Flags isDropped(triangles.cols());
    for (std::uint32_t e = 0; e < triangles.size(); ++e) {
        if (isDropped[e / 3]) continue;
        std::uint32_t opposites = 0, twin = INVALID;
        // Looks for the edge in the opposite direction among those that leave its end. Triangles
        // already dropped no longer count.
        for (const std::uint32_t back : leaving[triangles.to(e)]) {
            if (triangles.to(back) != triangles.from(e) || isDropped[back / 3]) continue;
            ++opposites;
            if (apexOf(back) == apexOf(e)) twin = back / 3;
        }
        // For the edge from 1 to 2 of triangle 1 2 3, the triangles 2 1 3 and 2 1 4 are two
        // opposites, and the first is the twin, so 1 2 3 and 2 1 3 go. Without 2 1 4 there would
        // be one opposite, and the pair would stay for this edge.
        if (twin != INVALID && opposites >= 2) isDropped[e / 3] = isDropped[twin] = true;
    }

    VectorXu corners;
    for (std::uint32_t e = 0; e < triangles.size(); ++e)
        if (!isDropped[e / 3]) corners.push_back(triangles.from(e));
    return MatrixXu(3, std::move(corners));
}

}  // namespace kyl::Algo::FieldRemesher
