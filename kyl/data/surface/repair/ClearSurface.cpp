// The triangles are sorted along the Morton curve and put into a tree of boxes, eight to a node, which the processor
// compares together. Three tests follow each other, and each leaves little to the next.
//
// Of smooth surface, whole nodes are seen to be clear. Let no triangle near a node have a free edge or be steep, as
// seen along the node's mean normal. If two triangles crossed there, one could walk from the place on either sheet
// straight to any line along that normal, and would arrive at different points of the surface. So if such a line
// through the node meets the surface only once, nothing crosses.
//
// Elsewhere pairs of triangles are compared whose boxes meet. Most lie side by side in the surface. There a plane
// between them parts them, across the line between their middles or upright on an edge. The rest needs the exact
// answer.
#include "kyl/data/surface/repair/ClearSurface_internal.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstddef>
#include <limits>
#include <numeric>
#include <optional>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/OverlappingTriangles_internal.h"
#include "kyl/data/surface/repair/PartedTriangles_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/geometry/MortonCode_internal.h"
#include "kyl/partition/Simd_internal.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface::Details {

using Multithread::Indices;
using Partition::Simd::Abs;
using Partition::Simd::Float4;
using Partition::Simd::Int4;
using Primitive::NextCorner;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr std::uint32_t Fanout = 8;  // two registers of four numbers

using Float3 = std::array<float, 3>;

struct FloatBox {
    Float3 Low{Largest, Largest, Largest}, High{-Largest, -Largest, -Largest};  // empty

private:
    static constexpr float Largest = std::numeric_limits<float>::max();
};

// From a test of four numbers at once, for each half of the eight.
template <class Test>
[[gnu::always_inline]] inline std::uint32_t ToBits(const Test& test) {
    const Int4 marks = (test(0) & Int4{1, 2, 4, 8}) | (test(1) & Int4{16, 32, 64, 128});
    return std::uint32_t(marks[0] | marks[1] | marks[2] | marks[3]);
}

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
        return ToBits([&](int half) {
            Int4 meets = (m_Low[0][half] <= box.High[0]) & (m_High[0][half] >= box.Low[0]);
            for (const std::size_t axis : {1, 2})
                meets &= (m_Low[axis][half] <= box.High[axis]) & (m_High[axis][half] >= box.Low[axis]);
            return meets;
        });
    }
    // Which of them may come closer than that to a line, whose direction has length 1.
    std::uint32_t NearLine(const Float3& origin, const Float3& direction, float distance) const {
        return ToBits([&](int half) {
            Float4 along{}, square{}, reach = Float4{} + distance;
            for (const std::size_t axis : {0, 1, 2}) {
                const Float4 toCentre = 0.5f * (m_Low[axis][half] + m_High[axis][half]) - origin[axis];
                const Float4 extent = 0.5f * (m_High[axis][half] - m_Low[axis][half]);
                along += toCentre * direction[axis];
                square += toCentre * toCentre;
                reach += extent;
            }
            constexpr float Rounding = 1e-5f;  // of squares in single precision, with some to spare
            return ~(square - along * along > reach * reach + Rounding * square);  // also where numbers overflow
        });
    }

    // Which of them a line may meet. The balls that NearLine takes are far wider than the boxes of long triangles.
    std::uint32_t OnLine(const Float3& origin, const Float3& direction) const {
        return ToBits([&](int half) {
            constexpr float Rounding = 1e-6f;
            std::array<Float4, 3> toCentre, reach;
            for (const std::size_t axis : {0, 1, 2}) {
                toCentre[axis] = 0.5f * (m_Low[axis][half] + m_High[axis][half]) - origin[axis];
                reach[axis] = 0.5f * (m_High[axis][half] - m_Low[axis][half]) + Rounding * Abs(toCentre[axis]);
            }
            const auto isBeside = [&](std::size_t a, std::size_t b) {  // as seen along the third axis
                return Abs(toCentre[a] * direction[b] - toCentre[b] * direction[a]) >
                       reach[a] * std::abs(direction[b]) + reach[b] * std::abs(direction[a]);
            };
            return ~(isBeside(0, 1) | isBeside(1, 2) | isBeside(2, 0));
        });
    }
    // Which of them reach below a height along a direction.
    std::uint32_t Below(float height, const Float3& direction) const {
        return ToBits([&](int half) {
            const auto least = [&](std::size_t axis) {
                return (direction[axis] < 0.0f ? m_High : m_Low)[axis][half] * direction[axis];
            };
            return least(0) + least(1) + least(2) < height;
        });
    }

private:
    std::array<std::array<Float4, 2>, 3> m_Low, m_High;
};

class EightNormals {
public:
    void Set(std::uint32_t i, const Float3& normal) {
        for (const std::size_t axis : {0, 1, 2}) m_Of[axis][i / 4][i % 4] = normal[axis];
    }
    void AddTo(GVector3& sum) const {
        for (std::uint32_t i = 0; i < Fanout; ++i)
            sum += GVector3(m_Of[0][i / 4][i % 4], m_Of[1][i / 4][i % 4], m_Of[2][i / 4][i % 4]);
    }
    FloatBox GetRange() const {
        EightBoxes points;
        for (std::uint32_t i = 0; i < Fanout; ++i) {
            const Float3 normal{m_Of[0][i / 4][i % 4], m_Of[1][i / 4][i % 4], m_Of[2][i / 4][i % 4]};
            points.Set(i, {normal, normal});
        }
        return points.GetAll();
    }
    // Which of them make a larger angle with a direction of length 1, as bits.
    std::uint32_t Beyond(float cosine, const Float3& direction) const {
        return ToBits([&](int half) {
            return ~(m_Of[0][half] * direction[0] + m_Of[1][half] * direction[1] + m_Of[2][half] * direction[2] >=
                     cosine);
        });
    }

private:
    std::array<std::array<Float4, 2>, 3> m_Of{};
};

// The normal of a triangle across all whose edges the surface goes on, and else none.
Float3 FindSmoothNormal(const Triangle& t) {
    for (int k = 0; k < 3; ++k) {
        const int back = EdgeBack(t, k);
        if (back < 0 || t.Neighbor[k]->Vertex[back] == t.Vertex[k]) return {};
    }
    const GVector3 normal(t.Corner(0), t.Corner(1), t.Corner(2), true);
    return {float(normal.x), float(normal.y), float(normal.z)};
}

// What the tree keeps of a triangle.
struct Record {
    FloatBox Box;
    Float3 Normal{};
};

class Tree {
public:
    Tree(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles, Thermometer* progress) {
        StopGauge onlyForStop(progress);
        std::vector<char> isHere(mesh.Triangles.size());
        const GBBox bounds = TBBHelper::ParallelReduce(
            TBBHelper::MakeBlockedRange(triangles), GBBox(),
            [&](const auto& chunk, GBBox box) {
                for (const std::uint32_t t : chunk) {
                    if (!Partition::Octree3D::TriangleTree::IsUsable(mesh.Triangles[t])) continue;
                    isHere[t] = true;
                    for (const MeshVertex* const v : mesh.Triangles[t]->Vertex) box.Update(v->Position);
                }
                return box;
            },
            [](const GBBox& a, const GBBox& b) { return a + b; });
        m_Centre = bounds.GetCenter();
        const double size = bounds.GetDiagonalLength();
        m_Accuracy = Math::Utility::AccuracyWithin(bounds.GetMaxDimension(), m_Centre);
        m_Widening = 2.0 * m_Accuracy + std::numeric_limits<float>::epsilon() * size;

        // The triangles are read in the order of the mesh, where memory is near.
        constexpr double LastCell = 1023.0;  // so that the number of the triangle fits behind the code
        const double scale = LastCell / std::max(bounds.GetMaxDimension(), std::numeric_limits<double>::min());
        auto order = MakeLarge<std::uint64_t>(triangles.size());
        auto records = MakeLarge<Record>(triangles.size());
        TBBHelper::ParallelForEach(
            Indices(triangles),
            [&](std::size_t i) {
                order[i] = i;
                if (!isHere[triangles[i]]) return;
                const Triangle& t = *mesh.Triangles[triangles[i]];
                const GVector3 place = scale * (t.Corner(0) - bounds.GetLowerPt());
                const auto cell = [&](double d) { return std::uint32_t(std::clamp(d, 0.0, LastCell)); };
                order[i] |= Math::MortonCode(cell(place.x), cell(place.y), cell(place.z)) << 32;
                records[i].Box = BoxAround(t);
                // What has a neighbour that isn't in the tree counts as rough. Pieces of a mesh that is being read have
                // links to each other.
                const auto isInTree = [&](const Triangle* n) {
                    return mesh.Triangles.IsPresent(n) && isHere[n->TableIndex];
                };
                if (std::ranges::all_of(t.Neighbor, isInTree)) records[i].Normal = FindSmoothNormal(t);
            },
            &onlyForStop);
        tbb::parallel_sort(order.begin(), order.end());
        ThrowIfStopped(progress);

        m_Triangles = MakeLarge<const Triangle*>(order.size());
        m_Normals = MakeLarge<EightNormals>((order.size() + Fanout - 1) / Fanout);
        AddLevel(m_Levels, order.size(), [&](std::size_t i) {
            const auto from = std::uint32_t(order[i]);
            m_Triangles[i] = mesh.Triangles[triangles[from]];
            m_Normals[i / Fanout].Set(i % Fanout, records[from].Normal);
            return records[from].Box;
        });
        do {
            AddLevelAbove(m_Levels);
        } while (m_Levels.back().size() > 1);
        AddLevel(m_NormalRanges, m_Normals.size(), [&](std::size_t i) { return m_Normals[i].GetRange(); });
        while (m_NormalRanges.back().size() > 1) AddLevelAbove(m_NormalRanges);
        assert(m_Levels.size() >= 2);  // also for a single triangle: searches begin at the root and end at level 1
    }

    bool IsClear(Thermometer* progress) const {
        constexpr std::size_t grain = 8;  // nodes for each task
        const auto crossing = TBBHelper::BreakableParallelForRange(
            Indices<std::uint32_t>(0, std::uint32_t(m_Levels[1].size()), grain),
            [&](const auto& nodes) -> std::optional<bool> {
                for (const std::uint32_t node : nodes)
                    if (!IsClear(node)) return true;
                return {};
            },
            progress);
        return !crossing;
    }

    // All triangles that aren't surely clear of each other.
    std::vector<std::uint32_t> FindUnclear(Thermometer* progress) const {
        std::vector<std::uint8_t> isUnclear(m_Triangles.size());
        const auto at = [&](std::uint32_t i) { return std::atomic_ref(isUnclear[i]); };
        const auto mark = [&](std::uint32_t i, std::uint32_t j) {
            const bool areKnown = at(i).load(std::memory_order_relaxed) && at(j).load(std::memory_order_relaxed);
            if (!areKnown && !AreClear(*m_Triangles[i], *m_Triangles[j]))
                for (const std::uint32_t each : {i, j}) at(each).store(true, std::memory_order_relaxed);
            return true;
        };
        TBBHelper::ParallelForEach(
            Indices<std::uint32_t>(0, std::uint32_t(m_Levels[1].size())),
            [&](std::uint32_t node) { ForEachPair(node, mark); }, progress);
        std::vector<std::uint32_t> all;
        for (std::uint32_t i = 0; i < isUnclear.size(); ++i)
            if (isUnclear[i]) all.push_back(m_Triangles[i]->TableIndex);
        return all;
    }

    std::vector<std::uint32_t> FindNarrow(const std::function<double(const Triangle&)>& reachAt,
                                          Thermometer* progress) const {
        std::vector<std::uint8_t> isNarrow(m_Triangles.size());
        TBBHelper::ParallelForEach(
            Indices<std::uint32_t>(0, std::uint32_t(m_Levels[0].size())),
            [&](std::uint32_t group) {
                const std::uint32_t first = Fanout * group,
                                    count = std::min(Fanout, std::uint32_t(m_Triangles.size()) - first);
                std::array<float, Fanout> reaches{};
                for (std::uint32_t i = 0; i < count; ++i) reaches[i] = float(reachAt(*m_Triangles[first + i]));
                const float farthest = *std::ranges::max_element(reaches);
                const EightBoxes& boxes = m_Levels[0][group];
                GVector3 mean;
                m_Normals[group].AddTo(mean);
                mean = mean.Normalized();
                constexpr float Alike = 0.7f;  // a cosine; both sides of a thin wall, or of an edge, may be here
                const bool areAlike = !m_Normals[group].Beyond(Alike, {float(mean.x), float(mean.y), float(mean.z)});
                if (farthest == 0.0f || (areAlike && !HasOtherSheet(boxes.GetAll(), farthest, mean, group))) return;
                for (std::uint32_t i = 0; i < count; ++i)
                    isNarrow[first + i] =
                        reaches[i] > 0.0f &&
                        HasOtherSheet(boxes.Get(i), reaches[i], m_Triangles[first + i]->GetNormal(1), group);
            },
            progress);
        std::vector<std::uint32_t> all;
        for (std::uint32_t i = 0; i < m_Triangles.size(); ++i)
            if (isNarrow[i]) all.push_back(m_Triangles[i]->TableIndex);
        return all;
    }

    // Whether others lie within the reach of a triangle that hang together with it only farther off, or not at all.
    // isReached is working memory for the whole mesh, and false all over.
    bool IsBesideOthers(Triangle& t, float reach, std::vector<bool>& isReached) const {
        constexpr std::size_t MostReached = 1000;  // where more lie, it takes long to tell, and the answer is yes
        FloatBox around = BoxAround(t);
        for (const std::size_t axis : {0, 1, 2}) {
            around.Low[axis] -= reach;
            around.High[axis] += reach;
        }
        EightBoxes place{};
        place.Set(0, around);
        std::size_t count = 1, near = 0;
        const auto isNear = [&](const Triangle& from, int edge) {
            const Triangle& next = *from.Neighbor[edge];
            const bool isIn = count < MostReached && Partition::Octree3D::TriangleTree::IsUsable(&next) &&
                              (place.Meeting(BoxAround(next)) & 1) != 0;
            count += isIn;
            return isIn;
        };
        for (const Triangle* const each : FloodTriangles(&t, isNear, isReached)) isReached[each->TableIndex] = false;
        const auto meet = [&](std::size_t level, std::uint32_t node) { return m_Levels[level][node].Meeting(around); };
        return !ForEachGroup(0, meet, [&](std::uint32_t group) {
            near += std::size_t(std::popcount(meet(0, group)));
            return near <= count;
        });
    }

private:
    // In a box, but off its middle, where a regular mesh often has a vertex or an edge.
    static constexpr std::array<double, 3> Place{0.5137, 0.4871, 0.5219};

    FloatBox BoxAround(const Triangle& t) const {
        FloatBox box;
        for (const std::size_t axis : {0, 1, 2}) {
            const auto [low, high] = std::minmax({t.Corner(0)[axis], t.Corner(1)[axis], t.Corner(2)[axis]});
            box.Low[axis] = float(low - m_Centre[axis] - m_Widening);
            box.High[axis] = float(high - m_Centre[axis] + m_Widening);
        }
        return box;
    }

    using Levels = std::vector<std::vector<EightBoxes>>;

    template <class BoxAt>
    static void AddLevel(Levels& levels, std::size_t count, const BoxAt& boxAt) {
        auto level = MakeLarge<EightBoxes>((count + Fanout - 1) / Fanout);
        TBBHelper::ParallelForEach(Indices(level), [&](std::size_t group) {
            for (std::uint32_t i = 0; i < Fanout; ++i) {
                const std::size_t child = Fanout * group + i;
                level[group].Set(i, child < count ? boxAt(child) : FloatBox());
            }
        });
        levels.push_back(std::move(level));
    }
    static void AddLevelAbove(Levels& levels) {
        const std::vector<EightBoxes>& below = levels.back();
        AddLevel(levels, below.size(), [&](std::size_t i) { return below[i].GetAll(); });
    }

    // Calls visit(group) for groups of triangles, until it returns false. Returns whether it never did. Leaves out
    // those before the first group, and those that don't meet the place; meet(level, node) tells which do, as bits.
    template <class Meet, class Visit>
    bool ForEachGroup(std::uint32_t first, const Meet& meet, const Visit& visit) const {
        const auto search = [&](const auto& self, std::size_t level, std::uint32_t node) -> bool {
            for (std::uint32_t meeting = meet(level, node); meeting != 0; meeting &= meeting - 1) {
                const std::uint32_t child = Fanout * node + std::uint32_t(std::countr_zero(meeting));
                if (child < first >> 3 * (level - 1)) continue;
                if (!(level == 1 ? visit(child) : self(self, level - 1, child))) return false;
            }
            return true;
        };
        return search(search, m_Levels.size() - 1, 0);
    }

    // Each node of the second level has eight groups of triangles.
    bool IsClear(std::uint32_t node) const {
        constexpr std::size_t MostPairs = 2000;  // for a group; about ten times as many as in usual meshes
        return ForEachPair(
            node, [&](std::uint32_t i, std::uint32_t j) { return AreClear(*m_Triangles[i], *m_Triangles[j]); },
            MostPairs);
    }

    // Calls visit(place, place) for pairs whose boxes meet, until it returns false or a group has too many
    // pairs. Returns whether neither was so.
    template <class Visit>
    bool ForEachPair(std::uint32_t node, const Visit& visit, std::size_t mostPairs = ~std::size_t{0}) const {
        const std::uint32_t first = Fanout * node, last = std::min(first + Fanout, std::uint32_t(m_Levels[0].size()));
        if (IsOneSheet(m_Levels[1][node].GetAll(), first, last)) return true;
        for (std::uint32_t group = first; group < last; ++group)
            if (!IsOneSheet(m_Levels[0][group].GetAll(), group, group + 1) && !VisitPairs(group, visit, mostPairs))
                return false;
        return true;
    }

    // Whether the surface around a box, which has these groups, is smooth and passes through it only once.
    bool IsOneSheet(const FloatBox& box, std::uint32_t first, std::uint32_t last) const {
        constexpr double Steepest = 1.0, LeastCosine = 0.71;  // 45 degrees from the mean normal
        GVector3 normal;
        for (std::uint32_t group = first; group < last; ++group) m_Normals[group].AddTo(normal);
        normal = normal.Normalized();
        constexpr double Farthest = 0.53;  // a little more than from there to any face
        GVector3 origin, extent;
        for (const std::size_t axis : {0, 1, 2}) {
            extent[axis] = double(box.High[axis]) - double(box.Low[axis]);
            origin[axis] = box.Low[axis] + Place[axis] * extent[axis];
        }
        // The cylinder in which all ways from the box to the line lie.
        const double radius = Farthest * extent.Length();
        const double thickness =
            std::abs(normal.x * extent.x) + std::abs(normal.y * extent.y) + std::abs(normal.z * extent.z);
        const double height = Farthest * thickness + Steepest * radius;
        FloatBox around;
        Float3 lineOrigin, direction;
        for (const std::size_t axis : {0, 1, 2}) {
            const double n = normal[axis];
            const double reach = radius * std::sqrt(std::max(0.0, 1.0 - n * n)) + height * std::abs(n);
            around.Low[axis] = float(origin[axis] - reach);
            around.High[axis] = float(origin[axis] + reach);
            lineOrigin[axis] = float(origin[axis]);
            direction[axis] = float(n);
        }
        const auto meet = [&](std::size_t level, std::uint32_t node) {
            const EightBoxes& boxes = m_Levels[level][node];
            const std::uint32_t meeting = boxes.Meeting(around);
            return meeting ? meeting & boxes.NearLine(lineOrigin, direction, float(radius)) : 0;
        };
        int sheets = 0;
        return ForEachGroup(0, meet, [&](std::uint32_t group) {
            const EightBoxes& boxes = m_Levels[0][group];
            const std::uint32_t near = meet(0, group);
            if (near & m_Normals[group].Beyond(float(LeastCosine), direction)) return false;
            std::uint32_t onLine = near & boxes.NearLine(lineOrigin, direction, 0.0f);
            for (; onLine != 0; onLine &= onLine - 1)
                sheets += IsMetBy(*m_Triangles[Fanout * group + std::uint32_t(std::countr_zero(onLine))],
                                  m_Centre + origin, normal, m_Accuracy);
            return sheets <= 1;
        });
    }

    // Whether, within the reach of a box, surface turns back from a normal, or passes through twice along it. The other
    // side of a thin wall mostly is in the box's own group, so that is looked at first. Among slivers much of the mesh
    // is within the reach: either search leaves out whole nodes by their normals, or beside the line.
    bool HasOtherSheet(const FloatBox& box, float reach, const GVector3& normal, std::uint32_t own) const {
        constexpr float TurnsBack = -0.2f;  // a cosine: beyond a right angle
        FloatBox around;
        Float3 place, direction;
        for (const std::size_t axis : {0, 1, 2}) {
            around.Low[axis] = box.Low[axis] - reach;
            around.High[axis] = box.High[axis] + reach;
            place[axis] = box.Low[axis] + float(Place[axis]) * (box.High[axis] - box.Low[axis]);
            direction[axis] = float(normal[axis]);
        }
        const GPointDouble origin = m_Centre + GVector3(place[0], place[1], place[2]);
        const auto mayTurnBack = [&](std::size_t level, std::uint32_t node) -> std::uint32_t {
            const std::uint32_t near = m_Levels[level][node].Meeting(around);
            if (near == 0) return 0;
            return near & (level == 0 ? m_Normals[node].Beyond(TurnsBack, direction)
                                      : m_NormalRanges[level - 1][node].Below(TurnsBack, direction));
        };
        const auto goesOn = [&](std::uint32_t group) { return mayTurnBack(0, group) == 0; };
        if (!goesOn(own) || !ForEachGroup(0, mayTurnBack, goesOn)) return true;

        const auto mayBeOnLine = [&](std::size_t level, std::uint32_t node) {
            const std::uint32_t near = m_Levels[level][node].Meeting(around);
            return near ? near & m_Levels[level][node].OnLine(place, direction) : 0;
        };
        int sheets = 0;
        return !ForEachGroup(0, mayBeOnLine, [&](std::uint32_t group) {
            for (std::uint32_t onLine = mayBeOnLine(0, group); onLine != 0; onLine &= onLine - 1)
                sheets += IsMetBy(*m_Triangles[Fanout * group + std::uint32_t(std::countr_zero(onLine))], origin,
                                  normal, -m_Accuracy);
            return sheets <= 1;
        });
    }

    // Whether a line meets a triangle that faces along it, or passes it within an accuracy. Below 0, it passes inside.
    static bool IsMetBy(const Triangle& t, const GPointDouble& origin, const GVector3& direction, double accuracy) {
        for (int k = 0; k < 3; ++k) {
            const GVector3 toStart = t.Corner(k) - origin, edge = t.Corner(NextCorner(k)) - t.Corner(k);
            if (Dot(Cross(toStart, edge), direction) < -accuracy * edge.Length()) return false;
        }
        return true;
    }

    // A group against itself and all behind it.
    template <class Visit>
    bool VisitPairs(std::uint32_t group, const Visit& visit, std::size_t mostPairs) const {
        std::size_t pairs = 0;
        const FloatBox box = m_Levels[0][group].GetAll();
        const auto meet = [&](std::size_t level, std::uint32_t node) { return m_Levels[level][node].Meeting(box); };
        return ForEachGroup(group, meet, [&](std::uint32_t other) {
            const FloatBox others = m_Levels[1][other / Fanout].Get(other % Fanout);
            for (std::uint32_t own = m_Levels[0][group].Meeting(others); own != 0; own &= own - 1) {
                const auto i = std::uint32_t(std::countr_zero(own));
                std::uint32_t meeting = m_Levels[0][other].Meeting(m_Levels[0][group].Get(i));
                if (other == group) meeting &= ~0u << (i + 1);
                for (; meeting != 0; meeting &= meeting - 1) {
                    const std::uint32_t one = Fanout * group + i,
                                        next = Fanout * other + std::uint32_t(std::countr_zero(meeting));
                    if (++pairs > mostPairs || !visit(one, next)) return false;
                }
            }
            return true;
        });
    }

    bool AreClear(const Triangle& a, const Triangle& b) const {
        constexpr double Safety = 100.0;  // so that no rounding of the exact answer matters
        const double margin = Safety * m_Accuracy;
        return a.Neighbor[0] == &b || a.Neighbor[1] == &b || a.Neighbor[2] == &b || AreParted(a, b, margin) ||
               !DoShareSegment(a, b, m_Accuracy);
    }

    GPointDouble m_Centre;
    double m_Accuracy = 0.0, m_Widening = 0.0;
    std::vector<const Triangle*> m_Triangles;
    Levels m_Levels;  // those of the triangles first
    std::vector<EightNormals> m_Normals;
    Levels m_NormalRanges;  // those of groups first: they belong to the second level of boxes, and so on
};

std::vector<std::uint32_t> AllOf(const MeshCore& mesh) {
    std::vector<std::uint32_t> all(mesh.Triangles.size());
    std::iota(all.begin(), all.end(), 0u);
    return all;
}

}  // namespace

std::vector<std::uint32_t> FindDoubtful(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles,
                                        Thermometer* progress) {
    std::vector<std::uint32_t> doubtful = FindOverlapping(mesh, triangles, progress).value_or(triangles);
    if (!doubtful.empty() && Tree(mesh, doubtful, progress).IsClear(progress)) doubtful.clear();
    return doubtful;
}

std::vector<std::uint32_t> FindUnclear(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles,
                                       Thermometer* progress) {
    const auto overlapping = FindOverlapping(mesh, triangles, progress);
    if (overlapping && overlapping->empty()) return {};
    return Tree(mesh, overlapping ? *overlapping : triangles, progress).FindUnclear(progress);
}

std::vector<std::uint32_t> FindNarrow(const MeshCore& mesh, const std::function<double(const Triangle&)>& reachAt,
                                      Thermometer* progress) {
    return Tree(mesh, AllOf(mesh), progress).FindNarrow(reachAt, progress);
}

BoxTree BoxNarrowPlaces(const MeshCore& mesh, double reach, Thermometer* onlyForStop,
                        const std::function<bool(const Triangle&)>& mayMove) {
    const Tree tree(mesh, AllOf(mesh), onlyForStop);
    std::vector<std::uint32_t> places =
        tree.FindNarrow([&](const Triangle& t) { return !mayMove || mayMove(t) ? reach : 0.0; }, onlyForStop);
    std::vector<Triangle*> open;
    for (Triangle* const t : mesh.Triangles)
        if (std::ranges::find(t->Neighbor, nullptr) != std::end(t->Neighbor)) open.push_back(t);
    std::vector<std::uint8_t> isNarrow(open.size());
    TBBHelper::ParallelForRange(
        Indices(open),
        [&](const auto& chunk) {
            std::vector<bool> isReached(mesh.Triangles.size());
            for (const std::size_t i : chunk) isNarrow[i] = tree.IsBesideOthers(*open[i], float(reach), isReached);
        },
        onlyForStop);
    for (std::size_t i = 0; i < open.size(); ++i)
        if (isNarrow[i]) places.push_back(open[i]->TableIndex);
    const auto boxAround = [&](std::uint32_t t) {
        GBBox box;
        for (const MeshVertex* const v : mesh.Triangles[t]->Vertex) box.Update(v->Position);
        return Widened(box, reach);
    };
    return BoxTree(places, boxAround, onlyForStop);
}

bool IsSurelyClear(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles, Thermometer* progress) {
    return FindDoubtful(mesh, triangles, progress).empty();
}

bool IsSurelyClear(const MeshCore& mesh, Thermometer* progress) { return IsSurelyClear(mesh, AllOf(mesh), progress); }

}  // namespace kyl::Data::Surface::Details
