// The regions into which marked edges cut a mesh. The outside is the frame, with the internal triangles that hang on it
// or on a free edge. Border zones reach the outside or a free edge without crossing a mark; inner zones lie one mark
// farther in.
#include <algorithm>
#include <vector>

#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

namespace {

bool IsInternal(const Triangle& t) { return t.Flags & Triangle::InternalFlag; }
bool IsOfFrame(const MeshVertex* v) { return v->GetAttribInternal() != 0; }

// Numbers for the triangles: border zones from 1 on, then inner zones, then what else gets one.
class Zones {
public:
    static constexpr int None = 0, Outside = -1;

    explicit Zones(GPolyhedron& mesh) : m_Mesh(mesh), m_Numbers(mesh.Triangles.size(), None) {
        FindOutside();
        BorderCount = OpenZones([&](const Triangle& t, int k) {
            return !t.GetAttribEdge(k) && (!t.Neighbor[k] || Of(*t.Neighbor[k]) != None);
        });
        m_LargestSize = 0;
        InnerCount = OpenZones([&](const Triangle& t, int k) {
            const Triangle* const n = t.Neighbor[k];
            return t.GetAttribEdge(k) && (!n || (Of(*n) != None && Of(*n) <= BorderCount));
        });
    }

    int Of(const Triangle& t) const { return m_Numbers[t.TableIndex]; }
    int GetLast() const { return m_Last; }
    void NumberTheRest() {
        OpenZones([](const Triangle&, int) { return true; });
    }
    // The largest inner zone, with all that it encloses or touches further in, gets a new number.
    int JoinLargestInnerZone() {
        m_IsNumbered.clear();
        Flood(*m_LargestSeed, ++m_Last, [&](const Triangle& t, int k) {
            const int number = Of(*t.Neighbor[k]);
            return number == None || number > BorderCount;
        });
        return m_Last;
    }

    bool IsInner(int number) const { return number > BorderCount && number <= BorderCount + InnerCount; }
    // Whether contours alone were meshed in a frame: then the border zones have no vertex of their own, and are only
    // the gaps between islands.
    bool AreIslands() const {
        if (InnerCount < 2 || std::ranges::none_of(m_Mesh.Vertices, IsOfFrame)) return false;
        std::vector<bool> isOnContour(m_Mesh.Vertices.size());
        for (const Triangle* const t : m_Mesh.Triangles)
            for (int k = 0; k < 3; ++k)
                if (t->GetAttribEdge(k)) isOnContour[t->Vertex[k]->TableIndex] = true;
        return std::ranges::all_of(m_Mesh.Triangles, [&](const Triangle* t) {
            return Of(*t) <= None || Of(*t) > BorderCount ||
                   std::ranges::all_of(t->Vertex, [&](const MeshVertex* v) { return isOnContour[v->TableIndex]; });
        });
    }

    int BorderCount = 0, InnerCount = 0;

private:
    // Numbers what can be reached from the seed, and tells how many triangles that is.
    template <class MayCross>
    std::size_t Flood(Triangle& seed, int number, const MayCross& mayCross) {
        std::size_t size = 0;
        VisitFlooded(seed, mayCross, m_IsNumbered, [&](const Triangle& t) {
            m_Numbers[t.TableIndex] = number;
            ++size;
        });
        return size;
    }

    void FindOutside() {
        for (Triangle* const t : m_Mesh.Triangles) {
            if (Of(*t) != None) continue;
            const bool hasFreeEdge = !t->Neighbor[0] || !t->Neighbor[1] || !t->Neighbor[2];
            if (!(IsInternal(*t) && hasFreeEdge) && std::none_of(t->Vertex, t->Vertex + 3, IsOfFrame)) continue;
            t->Flags |= Triangle::InternalFlag;
            Flood(*t, Outside,
                  [](const Triangle& from, int k) { return !from.GetAttribEdge(k) && IsInternal(*from.Neighbor[k]); });
        }
    }

    // Starts a zone at each triangle without one that has an edge for which isWayIn holds. Gives their number.
    template <class IsWayIn>
    int OpenZones(const IsWayIn& isWayIn) {
        const int before = m_Last;
        for (Triangle* const t : m_Mesh.Triangles) {
            if (Of(*t) != None || IsInternal(*t) || !(isWayIn(*t, 0) || isWayIn(*t, 1) || isWayIn(*t, 2))) continue;
            const std::size_t size = Flood(*t, ++m_Last, [&](const Triangle& from, int k) {
                return !from.GetAttribEdge(k) && !IsInternal(*from.Neighbor[k]);
            });
            if (size > m_LargestSize) m_LargestSize = size, m_LargestSeed = t;
        }
        return m_Last - before;
    }

    GPolyhedron& m_Mesh;
    std::vector<int> m_Numbers;      // by table index
    std::vector<bool> m_IsNumbered;  // floods don't enter these
    int m_Last = 0;
    std::size_t m_LargestSize = 0;
    Triangle* m_LargestSeed = nullptr;
};

}  // namespace

int GPolyhedron::MarkContourTriangles_Private(int mode) {
    Zones zones(*this);
    for (Triangle* const t : Triangles) {
        t->Flags &= std::uint8_t(~Triangle::ZoneFlag);
        t->Scratch = nullptr;
    }
    if (mode == ZoneMarking::Number) {
        zones.NumberTheRest();
        for (Triangle* const t : Triangles)
            t->Scratch = reinterpret_cast<void*>(std::uintptr_t(std::max(zones.Of(*t), 0)));
        return zones.GetLast() + 1;
    }
    if (mode == ZoneMarking::KeepLargest && zones.InnerCount > 0) {
        const int kept = zones.JoinLargestInnerZone();
        for (Triangle* const t : Triangles)
            t->Flags =
                std::uint8_t(zones.Of(*t) == kept ? t->Flags & ~Triangle::InternalFlag : t->Flags | Triangle::ZoneFlag);
        return ZoneResult::SomeGoes;
    }

    if (zones.AreIslands()) {
        for (Triangle* const t : Triangles)
            if (!zones.IsInner(zones.Of(*t))) t->Flags |= Triangle::ZoneFlag;
        return ZoneResult::SomeGoes;
    }

    // Where one zone stands out, all others go; internal triangles go in any case.
    const int single = zones.InnerCount == 1 ? zones.GetLast() : zones.BorderCount == 1 ? 1 : Zones::None;
    bool isAnyLeftOut = single != Zones::None && zones.InnerCount > 0 && zones.BorderCount > 0;
    for (Triangle* const t : Triangles) {
        const int number = zones.Of(*t);
        const bool isKept =
            single == Zones::None || number == single || (mode == ZoneMarking::KeepLargest && number == Zones::None);
        if (!isKept || IsInternal(*t)) t->Flags |= Triangle::ZoneFlag;
        isAnyLeftOut |= number == Zones::Outside || (isKept && IsInternal(*t));
    }
    return isAnyLeftOut ? ZoneResult::SomeGoes : ZoneResult::AllStays;
}

}  // namespace kyl::Data::Surface
