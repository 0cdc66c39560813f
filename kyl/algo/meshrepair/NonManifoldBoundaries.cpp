#include "kyl/algo/meshrepair/NonManifoldBoundaries_internal.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::MeshRepair::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

struct Edge {
    const Triangle* triangle;
    int edge;
};

class Tracer {
public:
    explicit Tracer(const std::vector<const Triangle*>& triangles) : m_Triangles(triangles) {
        for (const Triangle* const t : triangles) m_IsLeft[t] = true;
    }

    std::vector<Multiline> TraceAll() {
        std::vector<Multiline> boundaries;
        for (const Triangle* const t : m_Triangles) {
            if (!m_IsLeft[t]) continue;
            const auto start = FindStart(*t);
            if (!start) continue;
            std::vector<GPointDouble> boundary = Trace(*start);
            if (boundary.empty()) continue;
            Multiline line;
            for (const GPointDouble& p : boundary) line.InsertBack(p, 0.0);
            boundaries.push_back(line);
            LeaveOutThoseOn(std::move(boundary));
        }
        return boundaries;
    }

private:
    bool IsInside(const Triangle* t) const { return m_IsLeft.contains(t); }

    std::optional<Edge> FindStart(const Triangle& t) const {
        for (int k = 0; k < 3; ++k)
            if (t.Vertex[k] && t.Neighbor[k] && !IsInside(t.Neighbor[k])) return Edge{&t, k};
        return std::nullopt;
    }

    // Turns around the first vertex of the edge, through the triangles inside.
    std::optional<Edge> Next(Edge at) const {
        const MeshVertex* const pivot = at.triangle->Vertex[at.edge];
        for (;;) {
            const int edge = PreviousCorner(at.edge);
            const Triangle* const n = at.triangle->Neighbor[edge];
            if (!n || !IsInside(n)) return Edge{at.triangle, edge};
            const int corner = n->FindVertexIndex(pivot);
            if (corner < 0 || n->Vertex[NextCorner(corner)] != at.triangle->Vertex[edge] ||
                n->Neighbor[corner] != at.triangle)
                return std::nullopt;
            at = {n, corner};
        }
    }

    // Empty when the line doesn't close.
    std::vector<GPointDouble> Trace(Edge at) {
        const MeshVertex *const first = at.triangle->Vertex[at.edge], *previous = nullptr;
        std::vector<GPointDouble> boundary{first->Position};
        do {
            const auto next = Next(at);
            if (!next || !next->triangle->Neighbor[next->edge]) return {};
            at = *next;
            const MeshVertex* const v = at.triangle->Vertex[at.edge];
            if (!v || v == previous) return {};
            boundary.push_back(v->Position);
            previous = v;
            m_IsLeft[at.triangle] = false;
        } while (previous != first);
        return boundary;
    }

    void LeaveOutThoseOn(std::vector<GPointDouble> boundary) {
        const double accuracy = Math::Utility::s_AbsoluteAccuracy;
        const auto byX = [](const GPointDouble& a, const GPointDouble& b) { return a.x < b.x; };
        std::sort(boundary.begin(), boundary.end(), byX);
        const auto isOn = [&](const MeshVertex* v) {
            if (!v) return false;
            const GPointDouble& p = v->Position;
            auto i = std::lower_bound(boundary.begin(), boundary.end(), GPointDouble(p.x - accuracy, 0.0, 0.0), byX);
            for (; i != boundary.end() && i->x <= p.x + accuracy; ++i)
                if ((*i - p).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare) return true;
            return false;
        };
        for (auto& [t, isLeft] : m_IsLeft)
            if (isLeft && std::any_of(t->Vertex, t->Vertex + 3, isOn)) isLeft = false;
    }

    const std::vector<const Triangle*>& m_Triangles;
    std::unordered_map<const Triangle*, bool> m_IsLeft;  // the triangles inside; whether a line may still start there
};

}  // namespace

std::vector<Multiline> ExtractNonManifoldBoundaries(const std::vector<const Triangle*>& triangles) {
    return Tracer(triangles).TraceAll();
}

bool IsTriangleDegenerated(const Triangle& t) {
    return t.Vertex[0] == t.Vertex[1] || t.Vertex[1] == t.Vertex[2] || t.Vertex[2] == t.Vertex[0];
}

}  // namespace kyl::Algo::MeshRepair::Details
