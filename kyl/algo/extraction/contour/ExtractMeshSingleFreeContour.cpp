/*
 * Walks along a mesh's border from the first free edge of a seed triangle until it is back at that
 * same edge. NextFacetOnContour takes each step from the triangle, edge and end corner of the last
 * one, while Run gathers points, vertices and triangles on the way. A failure gives back an empty
 * output, even when links have been mended before it.
 */
#include "kyl/algo/extraction/contour/ExtractMeshSingleFreeContour.h"

#include <algorithm>
#include <set>

#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

using Output = ExtractMeshSingleFreeContour::Output;
using ExitCode = ExtractMeshSingleFreeContour::ExitCode;
using TriangleOnBorder = ExtractMeshSingleFreeContour::TriangleOnBorder;

namespace {

Result<Output, ExitCode> Run(const ExtractMeshSingleFreeContour::Input& iParam) {
    Triangle* const seed = iParam.SeedTriangle;
    if (!seed) return {{}, ExitCode::NullSeed};
    // The index of the first null neighbor, which is the free edge to start on. With three
    // neighbors std::find gives the end, so 3.
    const auto seedEdge =
        static_cast<signed char>(std::find(seed->Neighbor, seed->Neighbor + 3, nullptr) - seed->Neighbor);
    if (seedEdge == 3) return {{}, ExitCode::NoFreeEdge};

    Output output;
    const auto append = [&](MeshVertex* v) {
        output.Contour.InsertBack(v->Position, 0.0);
        std::vector<MeshVertex*>& vertices = output.VerticesOnBorder;
        // The contour gets each point, but a vertex that would follow itself is listed just once.
        if (iParam.ExtractVerticesOnBorder && (vertices.empty() || vertices.back() != v)) vertices.push_back(v);
    };
    const bool listsEdges = iParam.ExtractTriangleOnBorder == TriangleOnBorder::OneEdge;
    const bool listsFans = iParam.ExtractTriangleOnBorder == TriangleOnBorder::OneVertex;
    const std::uint32_t search = Triangle::SearchNumInit();
    Collection::TableSimpleOf<Triangle> crossed;
    std::set<std::pair<const Triangle*, int>> walked;  // a border that is mended on the way may miss its start

    Triangle* t = seed;
    signed char edge = seedEdge, end = static_cast<signed char>(Data::Primitive::NextCorner(edge));
    append(seed->Vertex[edge]);
    // A triangle with two free edges is met once for each, so the edge must match too. A lone
    // triangle takes three steps and gives four points.
    do {
        t->SearchNumber = search;
        if (listsEdges) output.TrianglesOnBorder.push_back(t);
        append(t->Vertex[end]);
        // A pair that comes again before the start does means that the walk circles elsewhere, and
        // would never end.
        if (!walked.emplace(t, edge).second || Data::Surface::GPolyhedron2::NextFacetOnContour(
                                                   t, edge, end, t, edge, end, listsFans ? &crossed : nullptr,
                                                   Data::Surface::GPolyhedron2::BorderWalkMode::CompleteLinks) !=
                                                   Data::Surface::GPolyhedron2::BorderWalkResult::Found)
            return {{}, ExitCode::BrokenBorder};
    } while (t != seed || edge != seedEdge);

    if (listsEdges) output.TrianglesOnBorder.push_back(seed);
    if (listsFans) output.TrianglesOnBorder.assign(crossed.begin(), crossed.end());
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractMeshSingleFreeContour::Compute(const Input& iParam) {
    KYL_TRACE(iParam.SeedTriangle, iParam.ExtractVerticesOnBorder, iParam.ExtractTriangleOnBorder);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
