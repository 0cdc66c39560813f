// A point inside a triangle makes three of it, and one on an edge two of each triangle there. Nothing is flipped. So
// a segment that lay in one triangle is an edge afterwards, or crosses only parts of that triangle, which are coplanar.
//
// All points are located before the first cut. From then on, a point is looked for among the parts of the triangles
// that it lay on. So the mesh's octree loses each triangle once, and gets what is left of it in the end: slivers,
// thousands of which may meet in a vertex, lie in so many of its leaves that following each cut would be most of the
// work.
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::NearestTriangleTo;
using Primitive::NearTriangle;
using Primitive::NextCorner;
using Primitive::TriangleSearchOctree;

namespace {

struct EdgePoint {
    int Edge = 0;
    GPointDouble Position;
};

// The nearest point of the triangle's outline, if it is within the accuracy.
std::optional<EdgePoint> OnOutline(const Triangle& t, const GPointDouble& p) {
    std::optional<EdgePoint> nearest;
    double least = s_AbsoluteAccuracySquare;
    for (int k = 0; k < 3; ++k) {
        const GVector3 side = t.Corner(NextCorner(k)) - t.Corner(k);
        const double share = Dot(p - t.Corner(k), side) / side.SquareLength();
        if (!(share > 0.0 && share < 1.0)) continue;
        const GPointDouble foot = t.Corner(k) + share * side;
        if (const double square = (foot - p).SquareLength(); square < least) least = square, nearest = {k, foot};
    }
    return nearest;
}

// Whether the neighbour knows the triangle, and runs through the edge the other way.
bool HasSoundLink(const Triangle& t, int edge) {
    const int back = EdgeBack(t, edge);
    return back >= 0 && t.Neighbor[edge]->Vertex[back] == t.Vertex[NextCorner(edge)];
}

// The parts of a triangle. Of equally near ones, the last that came is found, as in an octree.
class Parts {
public:
    explicit Parts(Triangle* whole) : m_Few{whole} {}

    bool IsCut = false;

    void Add(Triangle* t) {
        if (m_Many) return m_Many->InsertTriangle(t);
        m_Few.push_back(t);
        if (m_Few.size() <= MostInList) return;
        m_Many = std::make_unique<TriangleSearchOctree>();
        for (Triangle* const each : std::exchange(m_Few, {})) m_Many->InsertTriangle(each);
    }
    void Remove(Triangle* t) { m_Many ? m_Many->RemoveTriangle(t) : void(std::erase(m_Few, t)); }

    // Within the accuracy.
    NearTriangle NearestTo(const GPointDouble& p) const {
        if (m_Many) return NearestTriangleTo(*m_Many, p, s_AbsoluteAccuracy);
        NearTriangle nearest{.SquareDistance = std::numeric_limits<double>::infinity()};
        for (std::size_t i = m_Few.size(); i-- > 0;) {
            const double square = SquareDistance(*m_Few[i], p);
            if (square < nearest.SquareDistance) nearest.Found = m_Few[i], nearest.SquareDistance = square;
        }
        return nearest;
    }
    static double SquareDistance(const Triangle& t, const GPointDouble& p) {
        signed char where = 0;
        GVector3 normal;
        return t.SquareDistPtTri(p, where, normal, s_AbsoluteAccuracySquare);
    }

private:
    static constexpr std::size_t MostInList = 200;
    std::vector<Triangle*> m_Few;
    std::unique_ptr<TriangleSearchOctree> m_Many;
};

class PointSplitter {
public:
    PointSplitter(MeshCore& mesh, TriangleSearchOctree& search) : m_Mesh(mesh, nullptr), m_Search(&search) {}

    // Points are located in the order in which they are inserted.
    void Locate(const GPointDouble& p);
    void ForgetSearch() { m_Search = nullptr; }  // which won't follow what comes
    void InsertNext(GPointDouble& p);            // which moves onto the vertex that stands for it
    void UpdateSearch(const Thermometer* progress);

private:
    struct Known {
        std::uint32_t Whole = 0;  // of which triangle it is a part
        std::uint32_t Time = 0;   // when it was cut last; 0: never
    };

    Known& Know(Triangle* t);
    Triangle* TriangleUnderNext(const GPointDouble& p);
    void TakeOut(Triangle* t);
    void PutBack(Triangle* t, std::uint32_t whole);
    GPointDouble SplitAt(Triangle* t, const GPointDouble& p);

    TrackedMesh m_Mesh;
    TriangleSearchOctree* m_Search;  // holds what was never cut; or null
    std::vector<Parts> m_Wholes;
    std::unordered_map<const Triangle*, Known> m_Known;
    std::vector<std::uint32_t> m_Under;  // numbers of triangles under the points; those of point i end at m_Ends[i]
    std::vector<std::size_t> m_Ends;
    std::size_t m_Next = 0;
    std::uint32_t m_Time = 0;
};

PointSplitter::Known& PointSplitter::Know(Triangle* t) {
    const auto [at, isNew] = m_Known.try_emplace(t, Known{std::uint32_t(m_Wholes.size())});
    if (isNew) m_Wholes.emplace_back(t);
    return at->second;
}

void PointSplitter::Locate(const GPointDouble& p) {
    const auto [t, where, square] = p.IsValid() ? NearestTriangleTo(*m_Search, p, s_AbsoluteAccuracy) : NearTriangle();
    if (t && square < s_AbsoluteAccuracySquare) {
        std::vector<Triangle*> under{t};
        const auto isAtCorner = [&](const Triangle& each) { return each.FindVertexIndexAt(p) >= 0; };
        for (std::size_t i = 0; i < under.size() && !isAtCorner(*under[i]); ++i)
            for (Triangle* const n : under[i]->Neighbor)
                if (n && std::ranges::find(under, n) == under.end() &&
                    Parts::SquareDistance(*n, p) < s_AbsoluteAccuracySquare)
                    under.push_back(n);
        for (Triangle* const each : under) m_Under.push_back(Know(each).Whole);
    }
    m_Ends.push_back(m_Under.size());
}

Triangle* PointSplitter::TriangleUnderNext(const GPointDouble& p) {
    const std::size_t first = m_Next == 0 ? 0 : m_Ends[m_Next - 1], end = m_Ends[m_Next];
    ++m_Next;
    NearTriangle nearest{.SquareDistance = s_AbsoluteAccuracySquare};
    for (std::size_t i = first; i < end; ++i) {
        const NearTriangle part = m_Wholes[m_Under[i]].NearestTo(p);
        if (!part.Found || !(part.SquareDistance <= nearest.SquareDistance)) continue;
        const bool isNearer = part.SquareDistance < nearest.SquareDistance;
        if (isNearer || (nearest.Found && Know(part.Found).Time > Know(nearest.Found).Time)) nearest = part;
    }
    return nearest.Found;
}

void PointSplitter::InsertNext(GPointDouble& p) {
    if (Triangle* const t = TriangleUnderNext(p)) p = SplitAt(t, p);
}

void PointSplitter::TakeOut(Triangle* t) {
    Parts& parts = m_Wholes[Know(t).Whole];
    if (!std::exchange(parts.IsCut, true) && m_Search) m_Search->RemoveTriangle(t);
    parts.Remove(t);
    m_Known.erase(t);
}

void PointSplitter::PutBack(Triangle* t, std::uint32_t whole) {
    m_Wholes[whole].Add(t);
    m_Known[t] = {whole, ++m_Time};
}

// Gives the place of the vertex that stands for the point: a new one, or one that is there.
GPointDouble PointSplitter::SplitAt(Triangle* t, const GPointDouble& p) {
    const std::optional<EdgePoint> onEdge = OnOutline(*t, p);
    Triangle* const across = onEdge ? t->Neighbor[onEdge->Edge] : nullptr;
    const GPointDouble place = onEdge ? onEdge->Position : p;
    const auto isNear = [&](const GPointDouble& corner) {
        return std::min((corner - p).SquareLength(), (corner - place).SquareLength()) < s_AbsoluteAccuracySquare;
    };
    for (const Triangle* const each : {t, across})
        for (int k = 0; each && k < 3; ++k)
            if (isNear(each->Corner(k))) return each->Corner(k);
    if (across && !HasSoundLink(*t, onEdge->Edge)) return p;

    auto* const v = new MeshVertex(place);
    m_Mesh.mesh.Vertices.RecordNewElm(v);
    const std::uint32_t whole = Know(t).Whole, wholeAcross = across ? Know(across).Whole : 0;
    TakeOut(t);
    if (across) TakeOut(across);
    if (!onEdge) {
        for (Triangle* const part : FanFromCorners(m_Mesh, t, *v)) PutBack(part, whole);
        return v->Position;
    }
    const auto [near, far] = SplitEdge(m_Mesh, t, onEdge->Edge, *v);
    for (Triangle* const part : {t, near}) PutBack(part, whole);
    if (across)
        for (Triangle* const part : {across, far}) PutBack(part, wholeAcross);
    return v->Position;
}

// In the order of the cuts, on which depends what a search finds of equally near triangles.
void PointSplitter::UpdateSearch(const Thermometer* progress) {
    if (!m_Search) return;
    std::vector<std::pair<std::uint32_t, const Triangle*>> parts;
    for (const auto& [t, known] : m_Known)
        if (known.Time > 0) parts.emplace_back(known.Time, t);
    std::ranges::sort(parts);
    for (const auto& [time, t] : parts) {
        m_Search->InsertTriangle(const_cast<Triangle*>(t));
        ThrowIfStopped(progress);
    }
}

}  // namespace

bool IsOctreeSoonerMadeAnew(const MeshCore& mesh, std::size_t points) {
    constexpr std::size_t ManyFromOneIn = 4;  // points, beside the triangles
    constexpr std::uint32_t LargeFan = 1000;  // triangles
    if (points <= mesh.Triangles.size() / ManyFromOneIn) return false;
    std::vector<std::uint32_t> users(mesh.Vertices.size());
    return std::ranges::any_of(mesh.Triangles, [&users](const Triangle* t) {
        return std::ranges::any_of(t->Vertex, [&](const auto* v) { return ++users[v->TableIndex] >= LargeFan; });
    });
}

std::vector<MeshVertex*> FindVerticesAt(const std::vector<GPointDouble>& places, const MeshCore& mesh) {
    const Partition::RemainingPoints search(places);
    std::vector<MeshVertex*> vertices(places.size());
    std::vector<double> squares(places.size(), s_AbsoluteAccuracySquare);
    std::vector<bool> isKnown(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles) {
        for (MeshVertex* const v : t->Vertex) {
            if (isKnown[v->TableIndex]) continue;
            isKnown[v->TableIndex] = true;
            search.ForEachWithin(v->Position, s_AbsoluteAccuracySquare, [&](std::uint32_t i, double square) {
                if (square < squares[i]) squares[i] = square, vertices[i] = v;
            });
        }
    }
    return vertices;
}

bool AreVertices(const std::vector<GPointDouble>& places, const MeshCore& mesh) {
    return std::ranges::equal(FindVerticesAt(places, mesh), places, [](const MeshVertex* v, const GPointDouble& p) {
        return v && (v->Position - p).SquareLength() == 0.0;
    });
}

void SplitAtPoints(Mesh& mesh, std::vector<Multiline>& lines, Thermometer* progress) {
    if (mesh.IsEmpty()) return;
    MeshCore& core = CoreOf(mesh);
    StopGauge onlyForStop(progress);
    Details::OptimStructWithProgress(core, &onlyForStop);
    ScopeBase dropOctree([&core] { core.OptimStruct(MeshCore::Operation::Delete, MeshCore::WaitMode::Wait); });
    {
        MeshEdit edit(mesh.Convert(), Collection::Span<Triangle* const>());
        TriangleSearchOctree* const search = edit.BorrowOctree();
        if (!search) return;
        std::size_t count = 0;
        for (const Multiline& line : lines) count += line.GetPointCount();
        General::ThermProgress steps(progress, 2.0 * double(count));
        PointSplitter splitter(core, *search);
        for (const Multiline& line : lines)
            for (const GPointDouble& p : line) {
                splitter.Locate(p);
                steps.Progress(1.0, ProgressMode::Increment);
            }
        // Often nobody needs it afterwards.
        constexpr std::size_t Reluctance = 4;
        const bool keepsOctree = !IsOctreeSoonerMadeAnew(core, Reluctance * count);
        if (!keepsOctree) splitter.ForgetSearch();
        for (Multiline& line : lines) {
            for (GPointDouble& p : line) {
                splitter.InsertNext(p);
                steps.Progress(1.0, ProgressMode::Increment);
            }
            line.InvalidateCache();
        }
        splitter.UpdateSearch(progress);
        if (keepsOctree) dropOctree.Drop();
    }
    core.UpdateCompressedNormal(MeshCore::NormalUpdate::Triangles);
}

}  // namespace kyl::Data::Surface
