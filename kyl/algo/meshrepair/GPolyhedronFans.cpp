// Takes away what touches the surface in a single vertex. Links don't lead from one fan of a vertex to another, so each
// vertex gets a list of all its triangles, which follows the deletions and the patches.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/RepeatedTriangles_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface {
namespace {

using Fan = std::vector<Triangle*>;
using VertexSet = std::unordered_set<const MeshVertex*>;

std::array<Triangle*, 2> NeighborsAt(const Triangle& t, const MeshVertex& v) {
    const int corner = t.FindVertexIndex(&v);
    if (corner < 0) return {};
    return {t.Neighbor[corner], t.Neighbor[Primitive::PreviousCorner(corner)]};
}

bool HasFreeEdge(const Triangle* t) { return !t->Neighbor[0] || !t->Neighbor[1] || !t->Neighbor[2]; }
bool IsNearBorder(const Triangle* t) { return HasFreeEdge(t) || std::ranges::any_of(t->Neighbor, HasFreeEdge); }

class FanRemoval {
public:
    explicit FanRemoval(GPolyhedron& mesh) : m_Mesh(mesh) { ListTrianglesFrom(0); }

    void Run() {
        const std::size_t count = m_Mesh.Vertices.size();  // those of patches have one fan
        for (std::size_t i = 0; i < count; ++i)
            if (const Fan strays = FindStrays(*m_Mesh.Vertices[i]); !strays.empty()) Remove(strays);
        std::erase_if(m_Bared, [this](const MeshVertex* v) { return !m_Users[v->TableIndex].empty(); });
        for (MeshVertex* const v : m_Bared) m_Mesh.DeleteVertex(v);
    }

private:
    void ListTrianglesFrom(std::size_t first) {
        m_Users.resize(m_Mesh.Vertices.size());
        m_MetAt.resize(m_Mesh.Triangles.size());
        for (std::size_t i = first; i < m_Mesh.Triangles.size(); ++i)
            for (const MeshVertex* const v : m_Mesh.Triangles[i]->Vertex) {
                Fan& users = m_Users[v->TableIndex];
                if (users.empty() || users.back() != m_Mesh.Triangles[i]) users.push_back(m_Mesh.Triangles[i]);
            }
    }

    // Empty when the seed is in a fan that was walked before.
    Fan WalkFan(Triangle* seed, const MeshVertex& v) {
        Fan fan;
        const auto meet = [&](Triangle* t) {
            if (t && t->FindVertexIndex(&v) >= 0 && std::exchange(m_MetAt[t->TableIndex], &v) != &v) fan.push_back(t);
        };
        meet(seed);
        for (std::size_t i = 0; i < fan.size(); ++i) std::ranges::for_each(NeighborsAt(*fan[i], v), meet);
        return fan;
    }

    // Those that also share an edge are one, whatever the links say: where a surface is folded back on itself, or
    // solids touch along a line, they meet in more than the vertex.
    std::vector<Fan> FindFans(const MeshVertex& v) {
        std::vector<Fan> fans;
        for (Triangle* const t : m_Users[v.TableIndex])
            if (Fan fan = WalkFan(t, v); !fan.empty()) fans.push_back(std::move(fan));
        if (fans.size() < 2) return fans;

        Collection::DisjointSets joined(fans.size());
        std::unordered_map<const MeshVertex*, std::uint32_t> firstAt;  // by the other end of an edge
        for (std::uint32_t i = 0; i < fans.size(); ++i)
            for (const Triangle* const t : fans[i])
                for (const MeshVertex* const end : t->Vertex)
                    if (end != &v) joined.unite_lock_free(firstAt.emplace(end, i).first->second, i);
        for (std::uint32_t i = 0; i < fans.size(); ++i) {
            Fan& whole = fans[joined.find(i)];
            if (&whole == &fans[i]) continue;
            whole.insert(whole.end(), fans[i].begin(), fans[i].end());
            fans[i].clear();
        }
        std::erase_if(fans, [](const Fan& fan) { return fan.empty(); });
        return fans;
    }

    Fan FindStrays(const MeshVertex& v) {
        Fan largest, others;
        for (Fan& fan : FindFans(v)) {
            if (fan.size() > largest.size()) fan.swap(largest);
            others.insert(others.end(), fan.begin(), fan.end());
        }
        if (others.empty()) return others;
        GVector3 normal;
        bool isClosed = true;
        for (const Triangle* const t : largest) {
            normal += t->GetNormal(1);
            isClosed &= std::ranges::count(NeighborsAt(*t, v), nullptr) == 0;
        }
        if (!isClosed) std::erase_if(others, [&](const Triangle* t) { return !(Dot(t->GetNormal(1), normal) < 0.0); });
        return others;
    }

    void Remove(const Fan& strays) {
        const bool isInterior = std::ranges::none_of(strays, IsNearBorder);
        const std::unordered_set<const Triangle*> going(strays.begin(), strays.end());
        Fan rim;
        std::vector<MeshVertex*> corners;
        for (Triangle* const t : strays) {
            for (Triangle* const n : t->Neighbor)
                if (n && !going.contains(n)) rim.push_back(n);
            for (MeshVertex* const v : t->Vertex) {
                corners.push_back(v);
                if (std::erase(m_Users[v->TableIndex], t) && m_Users[v->TableIndex].empty()) m_Bared.push_back(v);
            }
        }
        for (Triangle* const t : strays) m_Mesh.RemoveTriAndDel(t);
        for (MeshVertex* const v : corners)
            v->TriUsing = m_Users[v->TableIndex].empty() ? nullptr : m_Users[v->TableIndex].front();
        if (isInterior) FillHoles(rim, VertexSet(corners.begin(), corners.end()));
    }

    // A hole that reaches beyond the corners of what went has joined an older border, and stays open.
    void FillHoles(const Fan& rim, const VertexSet& corners) {
        using namespace Algo::Reconstruction;
        Mesh mesh(&m_Mesh, Conversion::DontTakeOwnership{});
        const std::size_t firstNew = m_Mesh.Triangles.size();
        for (Triangle* const t : rim) {
            if (!HasFreeEdge(t)) continue;
            MeshHole hole(t, -1);
            bool isNew = !hole.IsEmpty();
            hole.ForEachCell([&](const KylContTriExtCell& cell) { isNew &= corners.contains(cell.BorderVertex); });
            if (isNew) FillHole3D::Compute({.ForceFilling = true}, {&mesh, &hole});
        }
        ListTrianglesFrom(firstNew);
    }

    GPolyhedron& m_Mesh;
    std::vector<Fan> m_Users;                // by the index of the vertex
    std::vector<const MeshVertex*> m_MetAt;  // by that of the triangle: the last vertex around which it was walked
    std::vector<MeshVertex*> m_Bared;        // that have lost their last triangle
};

}  // namespace

void GPolyhedron::RemoveNonManifoldFans() {
    const MeshEdit edit(*this, Collection::Span<Triangle* const>());
    Details::RemoveRepeatedTriangles(*this);  // each would be a fan of its own
    FanRemoval(*this).Run();
}

}  // namespace kyl::Data::Surface
