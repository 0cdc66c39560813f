// An edge without length is collapsed. An edge with the opposite corner of one of its triangles on it is flipped, or
// goes with its triangle when it is free. Such triangles are found in parallel, but repaired one after the other: each
// repair changes what the next one finds.
#include <algorithm>
#include <deque>
#include <unordered_map>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface {

using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr int MostReturns = 10;  // of a triangle to the queue: flips may undo each other
constexpr int EdgesInTurn[] = {2, 0, 1};

enum class Fault { None, Short, Flat };

Fault FaultAt(const Triangle& t, int edge, double squareTolerance) {
    const GVector3 along = t.Corner(NextCorner(edge)) - t.Corner(edge);
    const double length = along.SquareLength();
    if (length < squareTolerance) return Fault::Short;
    const auto liesOnEdge = [&](const GPointDouble& corner) {
        const GVector3 to = corner - t.Corner(edge);
        return Dot(to, along) > 0.0 && to.SquareLength() < length &&
               Cross(to, along).SquareLength() < squareTolerance * length;
    };
    if (liesOnEdge(t.Corner(PreviousCorner(edge)))) return Fault::Flat;
    const int back = EdgeBack(t, edge);
    return back >= 0 && liesOnEdge(t.Neighbor[edge]->Corner(PreviousCorner(back))) ? Fault::Flat : Fault::None;
}

// So that a loop over all triangles sees each edge once.
bool StandsFor(const Triangle& t, int edge) {
    return !t.Neighbor[edge] || t.Neighbor[edge]->TableIndex >= t.TableIndex;
}

class Repair {
public:
    enum Result { NothingDone = 0, Repaired = 1, Failed = 2 };

    Repair(GPolyhedron& mesh, double squareTolerance) : m_Mesh(mesh), m_SquareTolerance(squareTolerance) {}

    Result Run(bool borderOnly) {
        FindFaulty(borderOnly);
        while (!m_Queue.empty()) {
            Triangle* const t = m_Queue.front();
            m_Queue.pop_front();
            State& state = m_States[t];
            state.IsWaiting = false;
            if (!state.IsDeleted) Examine(t);
        }
        return m_Result;
    }

private:
    struct State {
        int Returns = 0;
        bool IsWaiting = false, IsDeleted = false;
    };

    void Note(Result result) { m_Result = std::max(m_Result, result); }

    void FindFaulty(bool borderOnly) {
        std::vector<char> isFaulty(m_Mesh.Triangles.size());
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(isFaulty), [&](std::size_t i) {
            const Triangle& t = *m_Mesh.GetTriangles()[i];
            if (borderOnly && t.Neighbor[0] && t.Neighbor[1] && t.Neighbor[2]) return;
            isFaulty[i] = std::ranges::any_of(
                EdgesInTurn, [&](int k) { return StandsFor(t, k) && FaultAt(t, k, m_SquareTolerance) != Fault::None; });
        });
        for (Triangle* const t : m_Mesh.Triangles) {
            if (!isFaulty[t->TableIndex]) continue;
            m_Queue.push_back(t);
            m_States[t].IsWaiting = true;
        }
    }

    bool Requeue(Triangle* t) {
        if (!t || m_States[t].IsDeleted) return true;
        State& state = m_States[t];
        if (state.Returns == MostReturns) return Note(Failed), false;
        ++state.Returns;
        if (!std::exchange(state.IsWaiting, true)) m_Queue.push_back(t);
        return true;
    }

    void Delete(Triangle* t) {
        if (!t || std::exchange(m_States[t].IsDeleted, true)) return;
        for (MeshVertex* const v : t->Vertex)
            if (v->TriUsing == t) v->TriUsing = nullptr;
        m_Mesh.RemoveTriAndDel(t);
    }

    void Examine(Triangle* t) {
        bool isWaiting = false;
        for (const int k : EdgesInTurn) {
            const Fault fault = FaultAt(*t, k, m_SquareTolerance);
            if (fault == Fault::None) continue;
            if (fault == Fault::Short) {
                if (Collapse(t, k)) return;
                isWaiting = true;
                continue;
            }
            Triangle* const across = t->Neighbor[k];
            if (!across) {
                for (Triangle* const n : t->Neighbor) Requeue(n);
                return Delete(t);
            }
            if (GPolyhedron2::SwitchEdge(t, across, GPolyhedron2::SwitchFlag::KeepOctree) ==
                GPolyhedron2::SwitchResult::Done) {
                if (Requeue(t) && Requeue(across)) Note(Repaired);
                return;
            }
            // A triangle with a short edge is flat over a long one too: the flip isn't what it needs.
            for (Triangle* const each : {t, across})
                for (const int j : EdgesInTurn)
                    if (FaultAt(*each, j, m_SquareTolerance) == Fault::Short && Collapse(each, j)) return;
            Note(Failed);
        }
        if (isWaiting) Requeue(t);  // until what is in the way has collapsed
    }

    // The end of the edge goes, and its start takes over. False, and nothing is changed, when that would open the mesh
    // or fold it.
    bool Collapse(Triangle* t, int edge) {
        MeshVertex *const kept = t->Vertex[edge], *const gone = t->Vertex[NextCorner(edge)];
        if (!MayCollapse(*t, edge)) return false;
        std::vector<Triangle*> fan;
        Primitive::WalkFan(t, gone, [&](Triangle& each, int) { fan.push_back(&each); });
        Note(Repaired);
        for (const Triangle* const each : fan)  // more than two where several edges join the vertices, as at a slit
            if (each->GetEdge(gone, kept) >= 0) {
                m_States[each].IsDeleted = true;
                for (Triangle* const n : each->Neighbor) Requeue(n);
            }
        TrackedMesh tracked(m_Mesh, nullptr);
        CollapseFan(tracked, fan, *gone, *kept, CollapseMarks::OfEither);
        gone->TriUsing = nullptr;
        return true;
    }

    GPolyhedron& m_Mesh;
    const double m_SquareTolerance;
    std::deque<Triangle*> m_Queue;
    std::unordered_map<const Triangle*, State> m_States;  // no triangle is made meanwhile, so no address comes again
    Result m_Result = NothingDone;
};

}  // namespace

int GPolyhedron::FlatTriangleRepair(double tolerance, bool borderOnly) {
    const int result =
        Repair(*this, tolerance == 0.0 ? s_AbsoluteAccuracySquare : tolerance * tolerance).Run(borderOnly);
    UpdateTriUsing(DeleteUnused);
    return result;
}

short GPolyhedron::DetectDoublePrecision(bool repairFlat) {
    const short repairs = repairFlat ? short(FlatTriangleRepair(0.0, false)) : short(0);
    for (const Triangle* const t : Triangles) {
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &a = t->Corner(k), &b = t->Corner(NextCorner(k));
            if (StandsFor(*t, k) && (b - a).SquareLength() > s_AbsoluteAccuracySquare &&
                Math::Utility::EqualR(a, b, double(1e-7f)))
                return repairs | FlatRepair::NeedsDoubles;
        }
    }
    return repairs;
}

}  // namespace kyl::Data::Surface
