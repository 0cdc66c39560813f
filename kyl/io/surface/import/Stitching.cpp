// Only triangles with a free edge are looked at. The ends of such edges give way to the first vertex within the
// tolerance, in all triangles that use them; and where two triangles then share an edge, they become neighbours. A
// triangle that is taken out leaves free edges, so its neighbours' turn comes again.
//
// Triangles that lie on each other with the same three corners are no neighbours: they are the two sides of a sheet, or
// the common face of two solids.
#include "kyl/io/surface/import/Stitching_internal.h"

#include <algorithm>
#include <cassert>
#include <deque>
#include <optional>
#include <unordered_map>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"
#include "kyl/io/surface/import/DivergentNormals_internal.h"
#include "kyl/io/surface/import/FindAll_internal.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/math/GVector3.h"
#include "kyl/partition/VoxBaseAccur.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::Helper::PolyLoadHelper::LoadResult;

namespace {

bool HasFreeEdge(const Triangle& t) { return !t.Neighbor[0] || !t.Neighbor[1] || !t.Neighbor[2]; }

// The triangles around each vertex. Lists that change are kept apart.
class ChangingTriangles {
public:
    explicit ChangingTriangles(const MeshCore& mesh) : m_Mesh(mesh) {}

    std::vector<Triangle*>& Get(const MeshVertex* v) {
        if (!m_Original) m_Original.emplace(m_Mesh.Triangles, m_Mesh.Vertices);  // most meshes have nothing to merge
        const auto [place, isNew] = m_Changed.try_emplace(v);
        if (isNew) {
            const auto original = (*m_Original)[v->TableIndex];
            place->second.assign(original.begin(), original.end());
        }
        return place->second;
    }

private:
    const GPolyhedron& m_Mesh;
    std::optional<Data::Surface::TrianglesOfVertices> m_Original;
    std::unordered_map<const MeshVertex*, std::vector<Triangle*>> m_Changed;
};

class Stitcher {
public:
    Stitcher(LoadResult& loaded, double accuracy, bool markSeams, MeshReport& report)
        : m_Loaded(loaded),
          m_Mesh(*loaded.Mesh),
          m_Accuracy(accuracy),
          m_MarkSeams(markSeams),
          m_Report(report),
          m_Around(m_Mesh),
          m_IsRemoved(m_Mesh.Triangles.size()) {}

    void Run(General::Thermometer* progress) {
        General::ThermProgress steps(progress, m_Mesh.Triangles.size());
        const auto process = [&](Triangle* t) {
            if (!HasFreeEdge(*t)) return;
            m_Queue.push_back(t);
            while (!m_Queue.empty()) {
                Triangle* const next = m_Queue.front();
                m_Queue.pop_front();
                if (!IsRemoved(next)) Process(*next);
            }
            steps.Progress(t->TableIndex, ProgressMode::Position);
        };
        // Until something changes, no others get free edges than those that have them now.
        const std::vector<std::size_t> open =
            FindAll(m_Mesh.Triangles.size(), [this](std::size_t t) { return HasFreeEdge(*m_Mesh.Triangles[t]); });
        std::size_t done = 0;
        for (const std::size_t i : open) {
            if (m_HasChanged) break;
            process(m_Mesh.Triangles[i]);
            done = i + 1;
        }
        for (; m_HasChanged && done < m_Mesh.Triangles.size(); ++done) process(m_Mesh.Triangles[done]);
        if (!open.empty()) RemoveLooseFlatTriangles();
        for (std::uint32_t i = m_Mesh.Triangles.size(); i-- > 0;) {  // the last one moves into the gap
            if (!m_IsRemoved[i]) continue;
            if (auto& records = m_Loaded.TriangleRecords; !records.empty()) {
                records[i]->Made = nullptr;
                records[i] = records.back();
                records.pop_back();
            }
            m_Mesh.RemoveTriAndDel(m_Mesh.Triangles[i]);
        }
        if (m_HasChanged) m_Loaded.IsOriented = m_Loaded.IsOnePiece = false;
        if (m_HasChanged || m_MarkSeams) m_Mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    }

private:
    bool IsRemoved(const Triangle* t) const { return m_IsRemoved[t->TableIndex]; }

    // It stays in the mesh until the end, without links.
    void Remove(Triangle& t) {
        ++m_Loaded.Code;
        m_IsRemoved[t.TableIndex] = m_HasChanged = true;
        for (Triangle*& n : t.Neighbor) {
            if (!n) continue;
            for (Triangle*& back : n->Neighbor)
                if (back == &t) back = nullptr;
            m_Queue.push_back(n);
            n = nullptr;
        }
    }

    void Process(Triangle& t) {
        MeshVertex* kept[3];
        for (int k = 0; k < 3; ++k) {
            const bool isOnBorder = !t.Neighbor[k] || !t.Neighbor[PreviousCorner(k)];
            kept[k] = isOnBorder ? m_Welder.Insert(*t.Vertex[k], m_Accuracy, 0) : t.Vertex[k];
        }
        if (kept[0] == kept[1] || kept[1] == kept[2] || kept[2] == kept[0]) return Remove(t);
        for (int k = 0; k < 3 && !IsRemoved(&t); ++k)
            if (t.Vertex[k] != kept[k]) Merge(t.Vertex[k], kept[k]);
    }

    // A triangle without area may join others, as where a long side meets two short ones. So it only goes when it has
    // less than two neighbours, once all are found.
    void RemoveLooseFlatTriangles() {
        const auto isLooseAndFlat = [this](const Triangle& t) {
            return std::ranges::count(t.Neighbor, nullptr) >= 2 && !IsRemoved(&t) &&
                   Math::Algebra::GVector3().VectProdParal(t.Corner(0) - t.Corner(1), t.Corner(0) - t.Corner(2));
        };
        for (const std::size_t i :
             FindAll(m_Mesh.Triangles.size(), [&](std::size_t t) { return isLooseAndFlat(*m_Mesh.Triangles[t]); }))
            m_Queue.push_back(m_Mesh.Triangles[i]);
        for (; !m_Queue.empty(); m_Queue.pop_front()) {
            Triangle& t = *m_Queue.front();
            if (!isLooseAndFlat(t)) continue;
            m_Report.PrintSuppressed("This triangle has 3 vertice aligned", {t.Corner(0), t.Corner(1), t.Corner(2)});
            Remove(t);
        }
    }

    void Merge(MeshVertex* merged, MeshVertex* kept) {
        Data::Surface::Details::ResetDivergentVertexNormal(*merged, *kept, true);
        m_HasChanged = true;
        std::vector<Triangle*> moved;
        moved.swap(m_Around.Get(merged));
        std::erase_if(moved, [this](const Triangle* t) { return IsRemoved(t); });
        const std::vector<Triangle*> present = m_Around.Get(kept);
        for (Triangle* const t : moved) {
            const int k = t->FindVertexIndex(merged);
            assert(k >= 0);
            const MeshVertex *const a = t->Vertex[NextCorner(k)], *const b = t->Vertex[PreviousCorner(k)];
            t->Vertex[k] = kept;
            if (IsNear(*a, *kept) || IsNear(*b, *kept)) Remove(*t);
        }
        for (Triangle* const t : moved) {
            for (Triangle* const other : present) {
                if (IsRemoved(t)) break;
                if (other != t && !IsRemoved(other) && HasFreeEdge(*other)) Link(*t, *other);
            }
        }
        std::vector<Triangle*>& all = m_Around.Get(kept);
        for (Triangle* const t : moved) {
            if (IsRemoved(t)) continue;
            all.push_back(t);
            if (m_MarkSeams) MarkSeam(*t);
        }
    }

    bool IsNear(const MeshVertex& a, const MeshVertex& b) const {
        return (a.Position - b.Position).SquareLength() <= m_Accuracy * m_Accuracy;
    }

    void Link(Triangle& t, Triangle& other) {
        int e = -1, f = -1;
        if (Triangle::GetEdgeCommon(&t, e, &other, f, false) == Triangle::CommonEdge::None) return;
        if (IsNear(*t.Vertex[PreviousCorner(e)], *other.Vertex[PreviousCorner(f)])) return;  // they lie on each other
        Triangle *&there = t.Neighbor[e], *&back = other.Neighbor[f];
        if ((!there || there == &other) && (!back || back == &t)) {
            there = &other;
            back = &t;
        } else {
            if (there == &other) there = nullptr;
            if (back == &t) back = nullptr;
        }
    }

    void MarkSeam(const Triangle& t) {
        std::vector<Triangle*> around;
        for (const MeshVertex* const v : t.Vertex) t.TriangleAroundVertex(v, around, false, 1);
        for (Triangle* const n : around) n->Flags |= Triangle::SelectedFlag;
    }

    LoadResult& m_Loaded;
    GPolyhedron& m_Mesh;
    const double m_Accuracy;
    const bool m_MarkSeams;
    MeshReport& m_Report;

    ChangingTriangles m_Around;
    std::vector<bool> m_IsRemoved;  // by table index
    Partition::Octree3D::VoxBaseAccur<MeshVertex> m_Welder{false};
    std::deque<Triangle*> m_Queue;
    bool m_HasChanged = false;
};

}  // namespace

void Stitch(LoadResult& loaded, double accuracy, bool markSeams, MeshReport& report, General::Thermometer* progress) {
    Stitcher(loaded, accuracy, markSeams, report).Run(progress);
    if (markSeams)
        for (Triangle* const t : loaded.Mesh->Triangles) t->Flags ^= Triangle::SelectedFlag;
}

}  // namespace kyl::IO::MeshImport
