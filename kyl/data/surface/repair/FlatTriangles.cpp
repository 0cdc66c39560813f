// Flipping the long edge of a cap splits the triangle behind it at the cap's corner. Caps that lie on one another go
// from the outside in, as each flip gives the next one a sound neighbour. Each step lessens the number of flat
// triangles, or shortens an edge between two of them, so the work ends.
#include "kyl/data/surface/repair/FlatTriangles_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Data::Surface::Details {

using Primitive::NextCorner;
using Primitive::PreviousCorner;

double RelativeHeight(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    const double longest = std::max({(b - a).SquareLength(), (c - b).SquareLength(), (a - c).SquareLength()});
    return longest > 0.0 ? Cross(b - a, c - a).Length() / longest : 0.0;
}

bool IsFlat(const Triangle& t, double flatHeight) {
    return !(RelativeHeight(t.Corner(0), t.Corner(1), t.Corner(2)) > flatHeight);
}

namespace {

bool TakesPart(const Triangle& t) { return t.IsSelected() && !(t.Flags & Triangle::InternalFlag); }

// The edge of a cap on which its third corner lies; -1 for all other triangles, and where a marked edge must stay.
int BaseOfCap(const Triangle& t, MarkedLines marked = MarkedLines::Follow, double mostHeight = AnyHeight) {
    const double height = RelativeHeight(t.Corner(0), t.Corner(1), t.Corner(2));
    if (!(height <= FlatHeight && height * t.LongestEdge() <= mostHeight)) return -1;
    for (int k = 0; k < 3; ++k) {
        const GVector3 base = t.Corner(NextCorner(k)) - t.Corner(k);
        const double along = Dot(t.Corner(PreviousCorner(k)) - t.Corner(k), base), square = base.SquareLength();
        if (along > FlatHeight * square && along < (1.0 - FlatHeight) * square)
            return marked == MarkedLines::Keep && t.GetAttribEdge(k) ? -1 : k;
    }
    return -1;
}

bool AreJoined(const Triangle& t, const MeshVertex* corner, const MeshVertex* other) {
    bool areJoined = false;
    const auto state =
        WalkFan(&t, corner, [&](const Triangle& each, int) { areJoined |= each.FindVertexIndex(other) >= 0; });
    return areJoined || state == Primitive::TriangleFanCursor::State::Broken;
}

// The marks of the two edges beside the base: the marked line that ran along the base runs along these now.
void PassMarkOn(Triangle& cap, int base) {
    if (!cap.GetAttribEdge(base)) return;
    for (int k = 0; k < 3; ++k) {
        if (k == base) continue;
        cap.SetAttribEdge(k, 1);
        if (cap.Neighbor[k]) cap.Neighbor[k]->SetAttribEdge(EdgeBack(cap, k), 1);
    }
}

bool FlipBase(GPolyhedron& mesh, Triangle& cap, int base) {
    Triangle& behind = *cap.Neighbor[base];
    const int back = EdgeBack(cap, base);
    if (back < 0 || !TakesPart(behind)) return false;
    const MeshVertex *const tip = cap.Vertex[PreviousCorner(base)], *const far = behind.Vertex[PreviousCorner(back)];
    const GPointDouble &a = cap.Corner(base), &b = cap.Corner(NextCorner(base));
    const GVector3 facing = Cross(a - b, far->Position - b);
    const auto getsTriangle = [&facing](const GPointDouble& p, const GPointDouble& q, const GPointDouble& r) {
        return RelativeHeight(p, q, r) > FlatHeight && Dot(Cross(q - p, r - p), facing) > 0.0;
    };
    // Behind the cap may lie a needle that is hardly higher, and reaches past the base: it would fold.
    const bool getsArea =
        getsTriangle(a, far->Position, tip->Position) && getsTriangle(b, tip->Position, far->Position);
    if (!(getsArea || BaseOfCap(behind) == back) || AreJoined(cap, tip, far)) return false;

    PassMarkOn(cap, base);
    const int marks[] = {behind.GetAttribEdge(NextCorner(back)), cap.GetAttribEdge(NextCorner(base))};
    if (!mesh.FlipEdge(cap, base, behind, back)) return false;
    cap.SetAttribEdge(base, marks[0]);  // FlipEdge marks free edges
    behind.SetAttribEdge(back, marks[1]);
    return true;
}

}  // namespace

void RemoveCaps(GPolyhedron& mesh, std::vector<Triangle*>& triangles, bool deleteOnFreeEdges, MarkedLines marked,
                double mostHeight) {
    std::vector<Triangle*> waiting, gone;
    const auto baseOf = [=](const Triangle& t) { return BaseOfCap(t, marked, mostHeight); };
    const auto lookAt = [&](Triangle* t) {
        if (t && TakesPart(*t) && baseOf(*t) >= 0) waiting.push_back(t);
    };
    std::ranges::for_each(triangles, lookAt);
    for (std::size_t i = 0; i < waiting.size(); ++i) {
        Triangle* const cap = waiting[i];
        const int base = mesh.Triangles.IsPresent(cap) ? baseOf(*cap) : -1;
        if (base < 0) continue;
        if (Triangle* const behind = cap->Neighbor[base]) {
            if (!FlipBase(mesh, *cap, base)) continue;
            for (Triangle* const changed : {cap, behind}) {
                triangles.push_back(changed);
                std::ranges::for_each(changed->Neighbor, lookAt);
            }
        } else if (deleteOnFreeEdges && EdgeBack(*cap, NextCorner(base)) >= 0 &&
                   EdgeBack(*cap, PreviousCorner(base)) >= 0) {
            PassMarkOn(*cap, base);
            for (const int k : {NextCorner(base), PreviousCorner(base)}) {
                Triangle* const n = cap->Neighbor[k];
                cap->Vertex[k]->TriUsing = cap->Vertex[NextCorner(k)]->TriUsing = n;
                CutLink(*cap, k);
                lookAt(n);
            }
            mesh.RemoveTriFromTable(gone.emplace_back(cap));
        }
    }
    if (gone.empty()) return;
    std::erase_if(triangles, [&mesh](const Triangle* t) { return !mesh.Triangles.IsPresent(t); });
    for (const Triangle* const t : gone) delete t;
}

}  // namespace kyl::Data::Surface::Details
