// How constraint lines become vertices and edges of a tetrahedrization, with normals.
#pragma once

#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor.h"

namespace kyl::Data::Surface::ConstraintLinesExtractor_Internal {

using TetraEdge = ConstraintLinesExtractor::TetraEdge;
using TetraEdges = ConstraintLinesExtractor::TetraEdges;

// Appends the straight pieces of a line; a circle stays whole.
void ReassembleMulti(const Multiline& line, std::vector<Multiline>& pieces);

// Appends each segment to the edges, or to the lines that weren't inserted.
void InsertLineInTetrahedrisation(const Multiline& line, GPolyVolum& volume, TetraEdges& edges,
                                  std::vector<Multiline>& nonInserted, double maxSegmentLength);

struct LinePiece {
    Multiline Line;
    std::size_t Straight;  // the number of the straight piece that it is a part of, counted over all lines
};

// Both for all lines, cut where they meet, with long segments divided; and then the tables of the extraction. False,
// and nothing happens, unless the length is positive.
bool PrepareExtraction(const std::vector<Multiline>& lines, GPolyVolum& volume, std::vector<LinePiece>& pieces,
                       std::vector<Multiline>& nonInserted, std::vector<TetraEdges>& edges, double maxSegmentLength);

// Gives the vertices of a piece their normal: the one given, or, if that is null, that of the points within "radius".
void EstimateFeatureNormals(const Multiline& line, const PointCloud& cloud, const TetraEdges& edges,
                            const GVector3& normal, double radius, double maxRadius);

// The mean scanning direction in the tetrahedra at a vertex whose spheres are no larger; null without any.
GVector3 NormalFromTetrahedra(const Primitive::TetraVertex* v, double maxRadius);

}  // namespace kyl::Data::Surface::ConstraintLinesExtractor_Internal
