// A bucket queue: edges get small integer keys, by their class (free, creased, flat) and their length, so no heap is
// needed.
#include "kyl/data/surface/edit/LongEdgeQueue_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/surface/edit/SharpEdges_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Data::Surface {

using Math::Utility::EqualR;
using Primitive::NextCorner;

namespace {

constexpr int Levels = 32;
constexpr int FlatClass = 0, FoldedClass = 29, FreeClass = 31;
constexpr double FlatCosine = 0.999999;  // 0.08 degrees

// Edges at which the mesh folds back are left alone, up to this many times the square of the size. Over one of more
// than 1.5 times the size, halving the two other sides would never end: their common corner only hops between the
// thirds of the edge, ever closer to it.
constexpr double LongestFold = 2.0;

double CosineBetween(const Triangle& t, const Triangle& u) {
    if (HasNoArea(t) || HasNoArea(u)) return -1.0;
    const GVector3 a = t.GetNormal(0), b = u.GetNormal(0);
    const double lengths = std::sqrt(a.SquareLength() * b.SquareLength());
    return lengths > 0.0 && std::isfinite(lengths) ? Dot(a, b) / lengths : -1.0;
}

}  // namespace

bool HasNoArea(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    constexpr double Thinnest = 1e-6;  // height by length
    const double longest = std::max({(b - a).SquareLength(), (c - b).SquareLength(), (a - c).SquareLength()});
    return !(Cross(b - a, c - b).SquareLength() > Thinnest * Thinnest * longest * longest);
}

LongEdgeQueue::LongEdgeQueue(const GPolyhedron& mesh, double squareSize)
    : m_Mesh(mesh), m_SquareSize(squareSize), m_Buckets((FreeClass + 1) * Levels) {
    for (const Triangle* const t : mesh.Triangles) Push(*t);
    const auto isGiven = [](const MeshVertex* v) { return HasGivenNormal(*v); };
    m_Kind = std::any_of(mesh.Vertices.begin(), mesh.Vertices.end(), isGiven) ? MeshKind::WithGivenNormals
                                                                              : MeshKind::OnlyFlatTriangles;
}

std::optional<LongEdgeQueue::Urgency> LongEdgeQueue::Rate(const Triangle& t, int edge) const {
    const double squareLength = (t.Corner(NextCorner(edge)) - t.Corner(edge)).SquareLength();
    if (!(squareLength > m_SquareSize) || !std::isfinite(squareLength)) return std::nullopt;

    const bool allAlike = m_Kind == MeshKind::OnlyFlatTriangles;
    int edgeClass = FreeClass;
    double weight = allAlike ? 1.0 : 31.0;
    if (t.Neighbor[edge]) {
        const double cosine = CosineBetween(t, *t.Neighbor[edge]);
        weight = 1.0 - cosine;
        edgeClass = cosine > FlatCosine ? FlatClass : int(weight * 0.5 * 29.0 + 1.0);
        if (edgeClass >= FoldedClass && squareLength <= LongestFold * m_SquareSize) return std::nullopt;
    }
    if (allAlike) edgeClass = std::min(edgeClass, 1);

    int level = 0;
    for (double halved = squareLength / 4.0; halved >= m_SquareSize && level < Levels - 1; halved /= 4.0) ++level;
    return Urgency{edgeClass * Levels + level, weight, squareLength};
}

void LongEdgeQueue::Enter(std::uint32_t triangle, int key, int edge) {
    Slot& slot = m_Slots[triangle];
    slot = {key, edge, slot.Version + 1};
    m_Buckets[std::size_t(key)].push_back({triangle, slot.Version});
    m_Top = std::max(m_Top, key);
}

void LongEdgeQueue::Push(const Triangle& t) {
    if (t.TableIndex >= m_Slots.size()) m_Slots.resize(t.TableIndex + std::size_t(1));
    m_Slots[t.TableIndex].Key = -1;

    std::optional<Urgency> best;
    int bestEdge = 0;
    const auto beatsBest = [&](const Urgency& u, int edge) {
        if (u.Key != best->Key) return u.Key > best->Key;
        if (u.Key >= Levels && !EqualR(u.Weight, best->Weight)) return u.Weight > best->Weight;
        if (!EqualR(u.SquareLength, best->SquareLength)) return u.SquareLength > best->SquareLength;
        return std::less<GPointDouble>()(t.Corner(bestEdge), t.Corner(edge));
    };
    for (int k = 0; k < 3; ++k) {
        const std::optional<Urgency> urgency = Rate(t, k);
        if (!urgency) continue;
        // Of two neighbours, the one with the lower index stands for their edge.
        const Triangle* const n = t.Neighbor[k];
        if (const int back = n && n->TableIndex < t.TableIndex ? EdgeBack(t, k) : -1; back >= 0) {
            if (m_Slots[n->TableIndex].Key < urgency->Key) Enter(n->TableIndex, urgency->Key, back);
        } else if (!best || beatsBest(*urgency, k)) {
            best = urgency;
            bestEdge = k;
        }
    }
    if (best) Enter(t.TableIndex, best->Key, bestEdge);
}

Triangle* LongEdgeQueue::Pop(int& edge, int& key) {
    for (; m_Top >= 0; --m_Top) {
        for (std::deque<Entry>& bucket = m_Buckets[std::size_t(m_Top)]; !bucket.empty();) {
            const Entry entry = bucket.front();
            bucket.pop_front();
            Slot& slot = m_Slots[entry.Triangle];
            if (slot.Key < 0 || slot.Version != entry.Version) continue;
            slot.Key = -1;
            if (entry.Triangle >= m_Mesh.Triangles.size()) continue;
            edge = slot.Edge;
            key = m_Top;
            return m_Mesh.Triangles.begin()[entry.Triangle];
        }
    }
    return nullptr;
}

}  // namespace kyl::Data::Surface
