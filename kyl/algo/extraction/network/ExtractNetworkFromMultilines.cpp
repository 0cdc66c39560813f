// The polylines become chains of segments in a grid, where they are cut and linked at their crossings. Junctions become
// nodes, dead branches are pruned, and each branch that is left becomes an edge. The stages are in Network_internal.h.
#include "kyl/algo/extraction/network/ExtractNetworkFromMultilines.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <unordered_map>

#include "kyl/algo/extraction/network/Network_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

using Input = ExtractNetworkFromMultilines::Input;
using Output = ExtractNetworkFromMultilines::Output;
using ExitCode = ExtractNetworkFromMultilines::ExitCode;
using namespace Details;
using NodeTable = Collection::TableClusterOf<NetworkNode>;
using EdgeIndex = std::unordered_map<const GMultiLine*, std::size_t>;

namespace {

constexpr double LeastCosineToMerge = 0.96;  // 16 degrees

void ChainTogether(const HalfSegment& a, const HalfSegment& b) {
    a.Neighbour() = b.Segment;
    b.Neighbour() = a.Segment;
    a.Links().clear();
    b.Links().clear();
}

// Makes a node where this end meets others, or chains it to the only one.
void SettleJunction(const HalfSegment& end, bool merge, const Mesh* mesh, NodeTable& nodes) {
    // Where several lines meet, an end may know some of the others only through a third.
    const std::vector<HalfSegment> junction = JunctionAt(end);
    end.Links().clear();
    for (const HalfSegment& other : junction | std::views::drop(1))
        if (other.Segment != end.Neighbour()) end.Links().push_back(other.Segment);
    if (end.Links().empty()) return;

    const bool isEndToEnd = junction.size() == 2 && !junction[1].Neighbour();
    const double cosine = std::abs(Dot(end.Segment->Dir, junction[1].Segment->Dir));
    // Two ends in line give a node no normal, so there is none; but the edge through them must not be lost.
    const bool goOnAsOne = merge ? cosine >= LeastCosineToMerge : !mesh && 1.0 - cosine < Math::Utility::EPSIL_DBLE;
    const bool hasNode = !(isEndToEnd && goOnAsOne) && MakeNetworkNode(nodes, *end.Segment, end.End, mesh);
    if (!hasNode && isEndToEnd) ChainTogether(end, junction[1]);
}

std::vector<NetworkNode*> MakeNodes(const std::vector<KylSeg3D*>& segments, const Input& iParam, const Mesh* mesh,
                                    NodeTable& table) {
    for (KylSeg3D* segment : segments | std::views::reverse) {
        for (const HalfSegment& end : {HalfSegment{segment, 0}, HalfSegment{segment, 1}}) {
            if (!end.Links().empty() && !end.Node()) SettleJunction(end, iParam.MergeOption, mesh, table);
        }
        if (!iParam.ComputeSegmentNormals || !mesh) continue;
        // At its middle: its ends tend to lie on edges of the mesh, where the wrong triangle is as near.
        if (const Triangle* under = TriangleUnder((segment->P0 + segment->P1) / 2, *mesh))
            segment->Normal = under->GetNormal(1);
    }
    std::vector<NetworkNode*> nodes;
    for (NetworkNode& node : table) nodes.push_back(&node);
    return nodes;
}

// Reverses the edges that run from the last point of a given polyline to its first. Polylines are looked up by where
// the middle of their ends lies along a direction, an odd one so that a regular drawing has few ties.
void FollowGivenDirections(GMultiLine::MultiLineTable& edges, const std::vector<Multiline>& lines) {
    const auto keyOf = [](const GMultiLine& line) {
        const GPointDouble middle = (line.GetPoint(0) + line.GetPoint(line.GetPointCount() - 1)) / 2;
        return Dot(GVector3(middle), GVector3(0.7390851, 0.5671433, 0.3183099));
    };
    std::vector<std::pair<double, std::size_t>> keys;
    for (std::size_t i = 0; i < lines.size(); ++i)
        if (!lines[i].IsEmpty() && std::isfinite(keyOf(lines[i].Convert())))
            keys.emplace_back(keyOf(lines[i].Convert()), i);
    std::ranges::sort(keys);

    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(edges), [&](std::size_t e) {
        GMultiLine& edge = *edges[e];
        const GPointDouble first = edge.GetPoint(0), last = edge.GetPoint(edge.GetPointCount() - 1);
        const double key = keyOf(edge), reach = 2 * Math::Utility::s_AbsoluteAccuracy;
        std::size_t match = lines.size();  // the first polyline with these ends
        bool isAgainst = false;
        auto near = std::ranges::lower_bound(keys, std::pair(key - reach, std::size_t(0)));
        for (; near != keys.end() && near->first <= key + reach; ++near) {
            const Multiline& line = lines[near->second];
            const bool along = first.IsEqual(line.GetFirstPoint()) && last.IsEqual(line.GetLastPoint());
            const bool against = last.IsEqual(line.GetFirstPoint()) && first.IsEqual(line.GetLastPoint());
            if (near->second > match || !(along || against)) continue;
            match = near->second;
            isAgainst = !along;
        }
        if (isAgainst) edge.Reverse();
    });
}

void ListLoops(const std::vector<NetworkNode*>& nodes, const EdgeIndex& indexOf, const Thermometer* onlyForStop,
               Output& output) {
    std::vector<NetworkLoop> loops;
    for (NetworkNode* node : nodes | std::views::reverse) {
        ThrowIfStopped(onlyForStop);
        TraceNodeLoops(node, loops);
    }
    for (const NetworkLoop& loop : loops) {
        if (loop.HasNegativeTurn) output.NegativeTurnLoops.push_back(output.Loops.size());
        std::vector<std::size_t>& indices = output.Loops.emplace_back();
        for (const GMultiLine* edge : loop.Edges) indices.push_back(indexOf.at(edge));
    }
}

void ListNodes(const std::vector<NetworkNode*>& nodes, const EdgeIndex& indexOf, Output& output) {
    for (const NetworkNode* node : nodes) {
        std::vector<std::size_t> indices;
        for (const KylSeg3D* segment : node->Segments) indices.push_back(indexOf.at(segment->Polyline));
        if (indices.size() >= 2) output.Nodes.emplace_back(PlaceOf(*node), std::move(indices));
    }
}

Result<Output, ExitCode> Run(const Input& iParam) {
    if (iParam.Multilines.empty()) return {{}, ExitCode::NoMultiline};
    General::ThermProgress progress(iParam.ProgressBar, 8);
    const auto advance = [&](double steps) { progress.Progress(steps, ProgressMode::Increment); };

    const Mesh* const mesh = iParam.Mesh ? &*iParam.Mesh : nullptr;
    StopGauge onlyForStop(iParam.ProgressBar);
    if (mesh) Data::Surface::Details::OptimStructWithProgress(mesh->Convert(), &onlyForStop);
    VoxBaseSegment3D grid(iParam.Multilines, 1, iParam.ProgressBar);
    advance(1);
    {
        Thermometer crossing(3.0 / 8, iParam.ProgressBar);
        IntersectNetworkSegments(grid, iParam.AccuracyIntersection, mesh, &crossing);
    }
    advance(3);

    const std::vector<KylSeg3D*> segments = grid.GetLinkedSegments();
    NodeTable nodeTable;
    const std::vector<NetworkNode*> nodes = MakeNodes(segments, iParam, mesh, nodeTable);
    for (NetworkNode* node : nodes)
        if (!mesh && !node->Processed) PropagateNodeNormals(node);
    std::ranges::for_each(nodes, SortNodeSegments);
    advance(1);
    std::ranges::for_each(nodes | std::views::reverse, PruneNodeBranches);
    if (iParam.ComputeSegmentNormals) std::ranges::for_each(nodes | std::views::reverse, OrientSegmentNormals);
    advance(1);

    GMultiLine::MultiLineTable edges;
    for (KylSeg3D* segment : segments) segment->Polyline = nullptr;
    for (NetworkNode* node : nodes | std::views::reverse) BuildNodePolylines(node, edges);
    FollowGivenDirections(edges, iParam.Multilines);
    advance(1);

    Output output;
    EdgeIndex indexOf;
    for (GMultiLine*& edge : edges) {
        indexOf.emplace(edge, output.Multilines.size());
        output.Multilines.emplace_back(std::unique_ptr<GMultiLine>(std::exchange(edge, nullptr)));
    }
    if (iParam.ComputeLoops) ListLoops(nodes, indexOf, &onlyForStop, output);
    if (iParam.ComputeNodes) ListNodes(nodes, indexOf, output);
    advance(1);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractNetworkFromMultilines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multilines, iParam.Mesh, iParam.MergeOption, iParam.AccuracyIntersection, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
