// The two stages that lead from curvatures to feature lines. Ridges and valleys go through them apart, and only read
// the mesh and its curvatures.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/query/Curvature.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Extraction::FeatureLines {

enum class Kind { Valley = 0, Ridge = 1 };

// Cubic1 is the extremality: it goes with the derivative of Kappa1 along Direction1.
using VertexCurvatureInfo = Data::Surface::CurvatureVertexInfo;
using Curvatures = Collection::TableClusterOf<VertexCurvatureInfo>;  // by the indices of the vertices

struct FeatureTriangleInfo {
    std::uint8_t Crossed = 0;        // bit e: a line that isn't traced yet crosses edge e
    std::uint8_t CrossingCount = 0;  // 1: a line ends here; 2: it passes, or has been joined; 3: a junction

    bool IsCrossed(int edge) const { return Crossed >> edge & 1; }
    void Consume(int edge) { Crossed &= std::uint8_t(~(1 << edge)); }
};
using Crossings = std::vector<FeatureTriangleInfo>;  // by the indices of the triangles

Crossings FindFeatureCrossings(const MeshCore& mesh, const Curvatures& curvatures, Kind kind);
// Where the extremality is 0 on an edge; the very same point from both of its triangles.
GPointDouble CrossingPoint(const Triangle& t, int edge, const Curvatures& curvatures);

std::vector<Multiline> TraceFeatureLines(const MeshCore& mesh, const Curvatures& curvatures, Kind kind,
                                         Crossings crossings, const Thermometer* onlyForStop = nullptr);

}  // namespace kyl::Algo::Extraction::FeatureLines
