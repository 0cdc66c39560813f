// Rounded ridges get more triangles, by a step of Loop's subdivision there.
#include <algorithm>
#include <cmath>

#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVtx_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;
using Data::Surface::Details::IsFlat;

namespace {

// A trifle less than a degree: an edge of just the given angle, as in a hexagon, counts as bent by it, whatever
// rounding makes of the normals.
constexpr double NearlyDegree = 3.14159 / 180.0;

enum EdgeState { Smooth = 0, BesideRidge = 1, Ridge = 2, Kept = 4 };

int StateOf(const Triangle& t, int edge) { return iS3_ReorgInfoTri::Of(&t)->GetEdgeState(edge); }
bool IsSplit(const Triangle& t, int edge) { return StateOf(t, edge) == BesideRidge || StateOf(t, edge) == Ridge; }

void ClassifyEdges(const std::vector<Triangle*>& triangles, double lowAngle, double highAngle) {
    const double flattest = std::cos(lowAngle * NearlyDegree), sharpest = std::cos(highAngle * NearlyDegree);
    for (const Triangle* const t : triangles) iS3_ReorgInfoTri::Of(t)->RecomputeFromTriangle(*t, true);
    for (const Triangle* const t : triangles) {
        iS3_ReorgInfoTri& record = *iS3_ReorgInfoTri::Of(t);
        for (int k = 0; k < 3; ++k) {
            const iS3_ReorgInfoTri* const other = iS3_ReorgInfoTri::Of(t->Neighbor[k]);
            record.SetEdgeState(k, Kept);
            // A flat triangle has no normal to tell an angle by, and its parts would have no area either.
            if (!other || EdgeBack(*t, k) < 0 || IsFlat(*t) || IsFlat(*t->Neighbor[k])) continue;
            const double cosine = Dot(record.Normal, other->Normal);
            if (!(cosine < sharpest)) {
                record.SetEdgeState(k, cosine > sharpest && cosine < flattest ? Ridge : Smooth);
                continue;
            }
            for (const MeshVertex* const end : {t->Vertex[k], t->Vertex[NextCorner(k)]})
                if (auto* const moving = iS3_SmoothInfoVtx::Of(end)) moving->Move = {};
        }
    }
    for (const Triangle* const t : triangles) {
        if (StateOf(*t, 0) != Ridge && StateOf(*t, 1) != Ridge && StateOf(*t, 2) != Ridge) continue;
        for (int k = 0; k < 3; ++k) {
            const int back = EdgeBack(*t, k);
            if (back < 0 || StateOf(*t, k) != Smooth) continue;
            iS3_ReorgInfoTri::Of(t)->SetEdgeState(k, BesideRidge);
            iS3_ReorgInfoTri::Of(t->Neighbor[k])->SetEdgeState(back, BesideRidge);
        }
    }
}

// Loop's point of an edge. The old vertices stay where they are, so it goes back by what they would have moved. No
// farther from the middle of the edge than vertices may move.
GPointDouble EdgePoint(const Triangle& t, int edge, int back, double mostMoved) {
    const MeshVertex* const around[] = {t.Vertex[edge], t.Vertex[NextCorner(edge)], t.Vertex[PreviousCorner(edge)],
                                        t.Neighbor[edge]->Vertex[PreviousCorner(back)]};
    GVector3 moves;
    int count = 0;
    for (const MeshVertex* const v : around)
        if (const auto* const moving = iS3_SmoothInfoVtx::Of(v)) moves += moving->Move, ++count;
    const GPointDouble middle = 0.5 * (around[0]->Position + around[1]->Position);
    const GPointDouble opposite = 0.5 * (around[2]->Position + around[3]->Position);
    const GVector3 way = 0.25 * (opposite - middle) - moves / std::max(count, 1);
    return middle + (way.SquareLength() > mostMoved * mostMoved ? way * (mostMoved / way.Length()) : way);
}

}  // namespace

std::vector<EdgeSplitter::Origin> SplitEdgesByDihedralAngle(GPolyhedron& mesh, General::Thermometer* progress,
                                                            double lowAngle, double highAngle, double mostMoved,
                                                            iS3_SmoothInfoVtx::Table& vertexRecords,
                                                            iS3_ReorgInfoTri::Table& triangleRecords) {
    General::ThermProgress steps(progress, 2);
    std::vector<Triangle*> triangles;
    std::copy_if(mesh.Triangles.begin(), mesh.Triangles.end(), std::back_inserter(triangles), iS3_ReorgInfoTri::Of);
    iS3_SmoothInfoVtx::ComputeMovement(mesh, {}, iS3_SmoothInfoVtx::Free, 0.0);
    ClassifyEdges(triangles, lowAngle, highAngle);
    steps.Progress(1, ProgressMode::Increment);

    EdgeSplitter splitter(mesh);
    for (Triangle* const t : triangles)
        for (int k = 0; k < 3; ++k)
            if (IsSplit(*t, k) && t->TableIndex < t->Neighbor[k]->TableIndex)
                splitter.Add(*t, k, EdgePoint(*t, k, EdgeBack(*t, k), mostMoved));
    splitter.AvoidFolds(EdgeSplitter::Remedy::SplitInTheMiddle);
    for (MeshVertex* const v : splitter.Split(triangleRecords)) vertexRecords.emplace_back(*v);
    steps.Progress(1, ProgressMode::Increment);
    return splitter.GetOrigins();
}

}  // namespace kyl::Algo::Polish
