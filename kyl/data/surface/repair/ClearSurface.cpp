// Triangles whose boxes are apart don't cross. To find the others, the triangles are sorted along the Morton curve and
// put into a tree of boxes, eight to a node, which the processor compares together. Each node is then compared with
// those behind it.
//
// Nearly all pairs that are left lie side by side in the surface. There a plane between them parts them, across the
// line between their middles or upright on an edge: that is quickly seen, and only the rest needs the exact answer.
#include "kyl/data/surface/repair/ClearSurface_internal.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <limits>
#include <numeric>
#include <optional>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/geometry/MortonCode_internal.h"
#include "kyl/partition/Simd_internal.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface::Details {

using Multithread::Indices;
using Partition::Simd::Float4;
using Partition::Simd::Int4;
using Primitive::NextCorner;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr std::uint32_t Fanout = 8;

struct FloatBox {
    std::array<float, 3> Low{Largest, Largest, Largest}, High{-Largest, -Largest, -Largest};  // empty

private:
    static constexpr float Largest = std::numeric_limits<float>::max();
};

class EightBoxes {
public:
    void Set(std::uint32_t i, const FloatBox& box) {
        for (const std::size_t axis : {0, 1, 2}) {
            m_Low[axis][i / 4][i % 4] = box.Low[axis];
            m_High[axis][i / 4][i % 4] = box.High[axis];
        }
    }
    FloatBox Get(std::uint32_t i) const {
        FloatBox box;
        for (const std::size_t axis : {0, 1, 2}) {
            box.Low[axis] = m_Low[axis][i / 4][i % 4];
            box.High[axis] = m_High[axis][i / 4][i % 4];
        }
        return box;
    }
    FloatBox GetAll() const {
        FloatBox all;
        for (std::uint32_t i = 0; i < Fanout; ++i)
            for (const std::size_t axis : {0, 1, 2}) {
                all.Low[axis] = std::min(all.Low[axis], m_Low[axis][i / 4][i % 4]);
                all.High[axis] = std::max(all.High[axis], m_High[axis][i / 4][i % 4]);
            }
        return all;
    }
    // Which of them meet a box, as bits.
    std::uint32_t Meeting(const FloatBox& box) const {
        std::uint32_t bits = 0;
        for (const int half : {0, 1}) {
            Int4 meets{1, 2, 4, 8};
            for (const std::size_t axis : {0, 1, 2})
                meets &= (m_Low[axis][half] <= box.High[axis]) & (m_High[axis][half] >= box.Low[axis]);
            bits |= std::uint32_t(meets[0] | meets[1] | meets[2] | meets[3]) << 4 * half;
        }
        return bits;
    }

private:
    std::array<std::array<Float4, 2>, 3> m_Low, m_High;
};

// Whether a plane across the line between their middles parts two triangles, but for a common corner.
bool ArePartedInTheMiddle(const Triangle& a, const Triangle& b, double margin) {
    const MeshVertex* common = nullptr;
    for (const MeshVertex* const v : a.Vertex)
        for (const MeshVertex* const w : b.Vertex)
            if (v == w) common = v;
    const GPointDouble origin = common ? common->Position : a.Corner(0);
    std::array<GVector3, 3> toA, toB;
    for (int k = 0; k < 3; ++k) toA[k] = a.Corner(k) - origin, toB[k] = b.Corner(k) - origin;
    const GVector3 across = toB[0] + toB[1] + toB[2] - toA[0] - toA[1] - toA[2];
    double highest = -std::numeric_limits<double>::max(), lowest = -highest;
    for (int k = 0; k < 3; ++k) {
        if (a.Vertex[k] != common) highest = std::max(highest, Dot(toA[k], across));
        if (b.Vertex[k] != common) lowest = std::min(lowest, Dot(toB[k], across));
    }
    const auto isClear = [&](double gap) { return gap > 0.0 && gap * gap > margin * margin * across.SquareLength(); };
    return common ? isClear(-highest) && isClear(lowest) : isClear(lowest - highest);
}

// Whether one of the triangle's edges has the other triangle beyond it, where they may have corners in common.
bool HasBeyondAnEdge(const Triangle& t, const Triangle& other, double margin) {
    const GVector3 normal = Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(0));
    for (int k = 0; k < 3; ++k) {
        const MeshVertex *const start = t.Vertex[k], *const end = t.Vertex[NextCorner(k)];
        const GVector3 outwards = Cross(end->Position - start->Position, normal);
        const double least = margin * margin * outwards.SquareLength();
        if (std::ranges::all_of(other.Vertex, [&](const MeshVertex* v) {
                if (v == start || v == end) return true;
                const double height = Dot(v->Position - start->Position, outwards);
                return height > 0.0 && height * height > least;
            }))
            return true;
    }
    return false;
}

class Tree {
public:
    Tree(const GPolyhedron& mesh, const std::vector<std::uint32_t>& triangles) {
        GBBox bounds;
        for (const std::uint32_t t : triangles)
            if (IsUsable(mesh.Triangles[t]))
                for (const MeshVertex* const v : mesh.Triangles[t]->Vertex) bounds.Update(v->Position);
        m_Centre = bounds.GetCenter();
        const double size = bounds.GetDiagonalLength();
        m_Accuracy = Math::Utility::AccuracyWithin(size, m_Centre);
        m_Widening = 2.0 * m_Accuracy + std::numeric_limits<float>::epsilon() * size;
        Sort(mesh, triangles, bounds);
        BuildLevels();
    }

    bool IsClear(Thermometer* progress) const {
        constexpr std::size_t grain = 64;
        const auto crossing = TBBHelper::BreakableParallelForRange(
            Indices<std::uint32_t>(0, std::uint32_t(m_Levels[0].size()), grain),
            [&](const auto& groups) -> std::optional<bool> {
                for (const std::uint32_t group : groups)
                    if (!IsClear(group)) return true;
                return {};
            },
            progress);
        return !crossing;
    }

private:
    struct Entry {
        std::uint64_t Place;
        const Triangle* Of;
        std::uint32_t Index;
    };

    static bool IsUsable(const Triangle* t) { return Partition::Octree3D::TriangleTree::IsUsable(t); }

    void Sort(const GPolyhedron& mesh, const std::vector<std::uint32_t>& triangles, const GBBox& bounds) {
        constexpr double LastCell = 65535.0;
        const double scale = LastCell / std::max(bounds.GetMaxDimension(), std::numeric_limits<double>::min());
        std::vector<Entry> entries = MakeLarge<Entry>(triangles.size());
        TBBHelper::ParallelForEach(Indices(triangles), [&](std::size_t i) {
            const Triangle* const t = mesh.Triangles[triangles[i]];
            const auto cell = [&](std::size_t axis) {
                const double mean = (t->Corner(0)[axis] + t->Corner(1)[axis] + t->Corner(2)[axis]) / 3.0;
                return std::uint32_t(std::clamp((mean - bounds.GetLowerPt()[axis]) * scale, 0.0, LastCell));
            };
            const bool isUsable = IsUsable(t);
            entries[i] = {isUsable ? Math::MortonCode(cell(0), cell(1), cell(2)) : 0, isUsable ? t : nullptr,
                          std::uint32_t(i)};
        });
        tbb::parallel_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
            return a.Place != b.Place ? a.Place < b.Place : a.Index < b.Index;
        });
        m_Triangles = MakeLarge<const Triangle*>(entries.size());
        TBBHelper::ParallelForEach(Indices(entries), [&](std::size_t i) { m_Triangles[i] = entries[i].Of; });
    }

    FloatBox BoxAround(const Triangle* t) const {
        FloatBox box;
        if (!t) return box;
        for (const std::size_t axis : {0, 1, 2}) {
            const auto [low, high] = std::minmax({t->Corner(0)[axis], t->Corner(1)[axis], t->Corner(2)[axis]});
            box.Low[axis] = float(low - m_Centre[axis] - m_Widening);
            box.High[axis] = float(high - m_Centre[axis] + m_Widening);
        }
        return box;
    }

    void BuildLevels() {
        const auto addLevel = [this](std::size_t count, const auto& boxAt) {
            std::vector<EightBoxes> level((count + Fanout - 1) / Fanout);
            TBBHelper::ParallelForEach(Indices(level), [&](std::size_t group) {
                for (std::uint32_t i = 0; i < Fanout; ++i) {
                    const std::size_t child = Fanout * group + i;
                    level[group].Set(i, child < count ? boxAt(child) : FloatBox());
                }
            });
            m_Levels.push_back(std::move(level));
        };
        addLevel(m_Triangles.size(), [this](std::size_t i) { return BoxAround(m_Triangles[i]); });
        do {
            const std::size_t below = m_Levels.size() - 1;
            addLevel(m_Levels[below].size(), [&](std::size_t i) { return m_Levels[below][i].GetAll(); });
        } while (m_Levels.back().size() > 1);
    }

    // Against itself and all groups behind it.
    bool IsClear(std::uint32_t group) const {
        constexpr std::size_t MostPairs = 2000;  // about ten times as many as in usual meshes
        std::size_t pairs = 0;
        const FloatBox box = m_Levels[1][group / Fanout].Get(group % Fanout);
        const auto isClearOf = [&](std::uint32_t other) {
            for (std::uint32_t i = 0; i < Fanout; ++i) {
                std::uint32_t meeting = m_Levels[0][other].Meeting(m_Levels[0][group].Get(i));
                if (other == group) meeting &= ~0u << (i + 1);
                pairs += std::size_t(std::popcount(meeting));
                if (pairs > MostPairs) return false;
                for (; meeting != 0; meeting &= meeting - 1) {
                    const std::uint32_t j = std::uint32_t(std::countr_zero(meeting));
                    if (!AreClear(*m_Triangles[Fanout * group + i], *m_Triangles[Fanout * other + j])) return false;
                }
            }
            return true;
        };
        const auto search = [&](const auto& self, std::size_t level, std::uint32_t node) -> bool {
            for (std::uint32_t meeting = m_Levels[level][node].Meeting(box); meeting != 0; meeting &= meeting - 1) {
                const std::uint32_t child = Fanout * node + std::uint32_t(std::countr_zero(meeting));
                if (level == 1) {
                    if (child >= group && !isClearOf(child)) return false;
                } else if (child >= group >> 3 * (level - 1) && !self(self, level - 1, child)) {
                    return false;
                }
            }
            return true;
        };
        return search(search, m_Levels.size() - 1, 0);
    }

    bool AreClear(const Triangle& a, const Triangle& b) const {
        constexpr double Safety = 100.0;  // so that no rounding of the exact answer matters
        const double margin = Safety * m_Accuracy;
        return a.Neighbor[0] == &b || a.Neighbor[1] == &b || a.Neighbor[2] == &b ||
               ArePartedInTheMiddle(a, b, margin) || HasBeyondAnEdge(a, b, margin) || HasBeyondAnEdge(b, a, margin) ||
               !DoShareSegment(a, b, m_Accuracy);
    }

    GPointDouble m_Centre;
    double m_Accuracy = 0.0, m_Widening = 0.0;
    std::vector<const Triangle*> m_Triangles;
    std::vector<std::vector<EightBoxes>> m_Levels;  // those of the triangles first
};

}  // namespace

bool IsSurelyClear(const GPolyhedron& mesh, const std::vector<std::uint32_t>& triangles, Thermometer* progress) {
    return triangles.empty() || Tree(mesh, triangles).IsClear(progress);
}

bool IsSurelyClear(const GPolyhedron& mesh, Thermometer* progress) {
    std::vector<std::uint32_t> all(mesh.Triangles.size());
    std::iota(all.begin(), all.end(), 0u);
    return IsSurelyClear(mesh, all, progress);
}

}  // namespace kyl::Data::Surface::Details
