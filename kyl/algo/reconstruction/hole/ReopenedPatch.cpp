// The best triangulation of a border is found by dynamic programming (Klincsek; for holes in space, Barequet and
// Sharir). As Liepa has it, "best" means: the sharpest bend is the smallest, and then the area.
#include "kyl/algo/reconstruction/hole/ReopenedPatch_internal.h"

#include <algorithm>
#include <array>
#include <deque>
#include <limits>

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"

namespace kyl::Algo::Reconstruction::Details {

namespace {

using MeshVertex = Data::Primitive::MeshVertex;
using Triangle = Data::Primitive::Triangle;
using Math::Algebra::GVector3;

constexpr std::size_t MostEdges = 40;  // the time grows with their cube, and few dead ends need more than 20

struct Side {  // of the border
    MeshVertex* Start;
    Triangle* Beyond;
};

// Compared by bend first and by area only on a tie, so the order of the fields matters: (0.1, 9)
// beats (0.2, 1). The infinite default stands for a part that can't be closed.
struct Score {
    double Bend = std::numeric_limits<double>::infinity(), Area = 0.0;
    auto operator<=>(const Score&) const = default;
};

// The best way to close what lies between two corners of the border and the line that joins them.
struct Part {
    Score Total;
    std::size_t Apex = 0;  // of the triangle on that line
    GVector3 Normal;       // of the same, or beyond a side of the border
};

// Fills a table of parts from short to long, so both halves of a part are ready when it is looked
// at. With 5 corners these are the sides, then the parts over 2, 3 and 4 sides; the last, from 0
// to 4, is the whole. The patch, border and maximum are kept by reference and must outlive it.
class Triangulation {
public:
    Triangulation(const HolePatch& patch, const std::vector<Side>& border, const std::optional<double>& squareMaximum)
        : m_Patch(patch), m_Border(border), m_SquareMaximum(squareMaximum), m_Parts(border.size() * border.size()) {
        const std::size_t last = border.size() - 1;
        // A side costs nothing itself but brings the normal beyond it, so that bends against the
        // surroundings count as well.
        for (std::size_t i = 0; i < last; ++i) At(i, i + 1) = {{0.0, 0.0}, 0, NormalBeyond(i)};
        for (std::size_t length = 2; length <= last; ++length)
            for (std::size_t from = 0; from + length <= last; ++from) FindBest(from, from + length);
    }
    bool IsFound() const { return At(0, m_Border.size() - 1).Total < Score(); }

    // Calls a function with the three corners of each triangle, in an order in which all are ears.
    template <class Function>
    void ForEach(const Function& function) const {
        Visit(0, m_Border.size() - 1, function);
    }

private:
    Part& At(std::size_t from, std::size_t to) { return m_Parts[from * m_Border.size() + to]; }
    const Part& At(std::size_t from, std::size_t to) const { return m_Parts[from * m_Border.size() + to]; }
    GVector3 NormalBeyond(std::size_t side) const {
        const Triangle* const t = m_Border[side].Beyond;
        return t ? t->GetNormal(1) : GVector3();
    }
    // One minus the cosine, for unit normals: 0 when flat, 1 at a right angle, 2 when folded back.
    static double BendBetween(const GVector3& a, const GVector3& b) { return 1.0 - Dot(a, b); }

    bool MayJoin(std::size_t from, std::size_t to) const {
        // This line is the last side of the border. It exists already, so neither the link nor the
        // length may count against it; any other line becomes a new inner edge.
        if (from == 0 && to == m_Border.size() - 1) return true;
        const MeshVertex &a = *m_Border[from].Start, &b = *m_Border[to].Start;
        return !m_Patch.AreLinked(&a, &b) &&
               (!m_SquareMaximum || (b.Position - a.Position).SquareLength() <= *m_SquareMaximum);
    }

    bool Fits(std::size_t a, std::size_t b, std::size_t c) const {
        LooseTriangle t(m_Border[a].Start, m_Border[b].Start, m_Border[c].Start);
        // Only a side of the border has a triangle beyond it to agree with. The modulus catches
        // the last side, such as 4 to 0 of 5.
        const auto mayMeet = [&](std::size_t from, std::size_t to) {
            return (from + 1) % m_Border.size() != to || m_Patch.MayMeet(t, m_Border[from].Beyond);
        };
        return mayMeet(a, b) && mayMeet(b, c) && mayMeet(c, a) && m_Patch.HasRoomFor(t);
    }

    void FindBest(std::size_t from, std::size_t to) {
        if (!MayJoin(from, to)) return;
        constexpr double Flattest = 1e-6;  // twice the area, in squares of the longest side
        const auto placeOf = [&](std::size_t i) { return m_Border[i].Start->Position; };
        const GVector3 base = placeOf(to) - placeOf(from);
        Part& best = At(from, to);
        for (std::size_t apex = from + 1; apex < to; ++apex) {
            const Part &left = At(from, apex), &right = At(apex, to);
            // A total is never less than that of its worse half, so an apex that fails here can't
            // win. This also drops one with a half that can't be closed.
            Score score = std::max(left.Total, right.Total);
            if (!(score < best.Total)) continue;
            const GVector3 side = placeOf(apex) - placeOf(from), normal = Cross(base, side);
            const double longest =
                std::max({base.SquareLength(), side.SquareLength(), (placeOf(apex) - placeOf(to)).SquareLength()});
            // The length of the cross product is twice the area. With a longest side of 10 the
            // limit is 1e-4, so the opposite corner must be more than 1e-5 away from that side.
            if (!(normal.Length() > Flattest * longest)) continue;
            const GVector3 unit = normal.Normalized();
            score.Bend = std::max(
                {left.Total.Bend, right.Total.Bend, BendBetween(unit, left.Normal), BendBetween(unit, right.Normal)});
            // On the whole border the line is a side too, so the bend against the triangle beyond
            // it counts here; neither half holds that normal.
            if (from == 0 && to + 1 == m_Border.size())
                score.Bend = std::max(score.Bend, BendBetween(unit, NormalBeyond(to)));
            score.Area = left.Total.Area + right.Total.Area + 0.5 * normal.Length();
            // The test for room comes last, so it is made only for an apex that would win.
            if (score < best.Total && Fits(from, apex, to)) best = {score, apex, unit};
        }
    }

    template <class Function>
    void Visit(std::size_t from, std::size_t to, const Function& function) const {
        // Both halves come before the triangle on their line. For 4 corners with apex 1 on the
        // whole, that gives 1-2-3 and then 0-1-3: corner 2 is gone when corner 1 is cut off.
        if (to - from < 2) return;
        const std::size_t apex = At(from, to).Apex;
        Visit(from, apex, function);
        Visit(apex, to, function);
        function(from, apex, to);
    }

    const HolePatch& m_Patch;
    const std::vector<Side>& m_Border;
    const std::optional<double>& m_SquareMaximum;
    std::vector<Part> m_Parts;
};

class Reopening {
public:
    Reopening(HolePatch& patch, KylContTriExtList& left) : m_Patch(patch), m_Left(left) {
        const KylContTriExtCell* cell = left.First;
        for (std::uint32_t i = 0; i < left.Count; ++i, cell = cell->Next)
            m_Border.push_back({cell->BorderVertex, cell->BorderTriangle});
    }

    bool Close(const std::optional<double>& squareMaximum) {
        constexpr double LeastGrowth = 1.25;  // before it is worth another search
        for (std::size_t tried = 0; m_Border.size() <= MostEdges;) {
            const bool isWidest = !Widen();
            // A new search waits until the border is a quarter longer: after one with 12 edges the
            // next has at least 15, unless nothing more can be opened. The loop still ends, as
            // each widening adds a side.
            if (double(m_Border.size()) < LeastGrowth * double(tried) && !isWidest) continue;
            const Triangulation best(m_Patch, m_Border, squareMaximum);
            if (best.IsFound() && !CutsItself(best)) {
                Accept(best);
                return true;
            }
            if (isWidest) break;
            tried = m_Border.size();
        }
        // The opened triangles were only set aside, so they can be put back, and the caller's list
        // has not been touched yet.
        for (Triangle* const t : m_Opened) m_Patch.TryWith(t);
        return false;
    }

private:
    // By the triangles of the patch beside it that bring in a new corner. False when there are none.
    bool Widen() {
        std::vector<Side> wider;
        const auto isAt = [](const MeshVertex* v) { return [v](const Side& side) { return side.Start == v; }; };
        const std::size_t opened = m_Opened.size();
        for (const Side& side : m_Border) {
            wider.push_back(side);
            if (!m_Patch.Has(side.Beyond)) continue;
            Triangle& t = *side.Beyond;
            const int next = Data::Primitive::NextCorner(t.FindVertexIndex(side.Start));
            const int apex = Data::Primitive::NextCorner(next);
            // A corner that is in the border already would make it touch itself there. The new
            // list is searched as well, since two sides may reach the same corner in one round.
            if (std::ranges::any_of(m_Border, isAt(t.Vertex[apex])) || std::ranges::any_of(wider, isAt(t.Vertex[apex])))
                continue;
            m_Patch.SetAside(t);
            m_Opened.push_back(&t);
            // A neighbour is listed under the corner at which its side starts. With Start at
            // corner 1, next is 2 and apex is 0, so the two new sides get Neighbor[0] and
            // Neighbor[2].
            wider.back().Beyond = t.Neighbor[apex];
            wider.push_back({t.Vertex[apex], t.Neighbor[next]});
        }
        m_Border = std::move(wider);
        return m_Opened.size() > opened;
    }

    bool CutsItself(const Triangulation& best) {
        // The search tests triangles against the patch but not against each other, so here they
        // are put in one by one. A deque leaves its elements in place as it grows, which the
        // pointers to them rely on; all are set aside again before it is destroyed.
        std::deque<LooseTriangle> tried;
        std::vector<Side> left = m_Border;
        bool cuts = false;
        best.ForEach([&](std::size_t a, std::size_t b, std::size_t c) {
            Triangle* const beyondLast = a == 0 && c + 1 == left.size() ? left[c].Beyond : nullptr;
            LooseTriangle& t = tried.emplace_back(left[a].Start, left[b].Start, left[c].Start,
                                                  std::array{left[a].Beyond, left[b].Beyond, beyondLast});
            left[a].Beyond = &t;
            cuts = cuts || !m_Patch.HasRoomFor(t);
            m_Patch.TryWith(&t);
        });
        for (const LooseTriangle& t : tried) m_Patch.SetAside(t);
        return cuts;
    }

    void Accept(const Triangulation& best) {
        for (Triangle* const t : m_Opened) m_Patch.Remove(t);
        m_Left.Delete();
        // Cells are kept by their index in the border, by which the triangulation names its
        // corners. Since each triangle is an ear, the apex cell directly follows the first one
        // when its turn comes. Of n cells n - 2 are removed that way, and the final Delete clears
        // the last two.
        std::vector<KylContTriExtCell*> cells;
        for (const auto& [start, beyond] : m_Border) {
            m_Left.InsertLast(start, beyond);
            cells.push_back(m_Left.Last);
        }
        best.ForEach([&](std::size_t from, std::size_t apex, std::size_t) {
            m_Patch.AddUntested(*cells[from], m_Left.Count == 3);
            m_Left.RemoveCell(cells[apex]);
        });
        m_Left.Delete();
    }

    HolePatch& m_Patch;
    KylContTriExtList& m_Left;
    std::vector<Side> m_Border;
    std::vector<Triangle*> m_Opened;
};

}  // namespace

bool CloseReopened(HolePatch& patch, KylContTriExtList& left, const std::optional<double>& squareMaximum) {
    return Reopening(patch, left).Close(squareMaximum);
}

}  // namespace kyl::Algo::Reconstruction::Details
