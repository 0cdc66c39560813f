#include "kyl/data/surface/repair/FoldedPairs_internal.h"

#include <algorithm>
#include <array>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface::Details {

bool LieOnEachOther(const GVector3& a, const GVector3& b) {
    constexpr double SmallestAngle = 1e-3;  // radians
    const double cosine = Dot(a, b);        // times both lengths, as the sine is
    return cosine < 0.0 && Cross(a, b).Length() < -SmallestAngle * cosine;
}

bool AreFolded(const Triangle& a, const Triangle& b) {
    using Primitive::NextCorner, Primitive::PreviousCorner;
    const auto isSame = [](const GPointDouble& p, const GPointDouble& q) {
        return p.x == q.x && p.y == q.y && p.z == q.z;
    };
    const auto heightOver = [](const Triangle& t, int k) {
        const GVector3 edge = t.Corner(NextCorner(k)) - t.Corner(k), side = t.Corner(PreviousCorner(k)) - t.Corner(k);
        return side - Dot(side, edge) / edge.SquareLength() * edge;
    };
    for (int k = 0; k < 3; ++k)
        for (int j = 0; j < 3; ++j) {
            const GPointDouble &start = a.Corner(k), &end = a.Corner(NextCorner(k));
            const GPointDouble &from = b.Corner(j), &to = b.Corner(NextCorner(j));
            if ((isSame(start, from) && isSame(end, to)) || (isSame(start, to) && isSame(end, from)))
                return LieOnEachOther(heightOver(a, k), -heightOver(b, j));
        }
    return false;
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindFoldedPairs(const MeshCore& mesh,
                                                                     const std::vector<char>& isMarked) {
    std::vector<std::array<bool, 3>> isFolded(mesh.Triangles.size());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(isFolded), [&](std::size_t i) {
        const Triangle& t = *mesh.Triangles[i];
        const auto isAsked = [&](const Triangle* n) {
            return n && n->TableIndex > i && (isMarked.empty() || isMarked[i] || isMarked[n->TableIndex]);
        };
        for (std::size_t k = 0; k < 3; ++k) {
            const Triangle* const n = t.Neighbor[k];
            isFolded[i][k] = isAsked(n) && LieOnEachOther(t.GetNormal(0), n->GetNormal(0));
        }
    });
    std::vector<std::pair<std::uint32_t, std::uint32_t>> pairs;
    for (std::uint32_t i = 0; i < isFolded.size(); ++i) {
        const std::size_t first = pairs.size();
        for (std::size_t k = 0; k < 3; ++k)
            if (isFolded[i][k]) pairs.emplace_back(i, mesh.Triangles[i]->Neighbor[k]->TableIndex);
        std::sort(pairs.begin() + std::ptrdiff_t(first), pairs.end());
    }
    return pairs;
}

}  // namespace kyl::Data::Surface::Details
