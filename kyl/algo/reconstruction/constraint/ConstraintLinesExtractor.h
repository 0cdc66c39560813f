// Draws a surface out of a tetrahedrization so that given polylines are among its edges.
//
//     ConstraintLinesExtractor extractor(volume);
//     extractor.LineConstrainedMeshing(lines, {}, cloud, spacing, 3.0 * spacing, nullptr);
//     extractor.ExtractGlobalSurface(3.0 * spacing);
//     const Mesh mesh = extractor.GetSurface();
//
// The volume gets new vertices and its extraction tables, so it serves once. It outlives the extractor.
#pragma once

#include <utility>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/volume/GPolyCont.h"

namespace kyl::Data::Surface {

class ConstraintLinesExtractor {
public:
    using TetraEdge = std::pair<Primitive::TetraVertex*, Primitive::TetraVertex*>;  // in the direction of its line
    using TetraEdges = std::vector<TetraEdge>;
    using TetraVertex = Primitive::TetraVertex;
    using ExtractionOptions = GPolyCont::ExtractionOptions;

    explicit ConstraintLinesExtractor(GPolyVolum* tetrahedrization) : m_Volume(tetrahedrization) {}

    // Cuts the lines at their corners, and where they meet, into pieces, and these into edges of at most
    // maxSegmentLength; inserts them, and puts triangles around them. "scale" is the longest side of a triangle. The
    // surface faces as the normals say, one for each straight piece of the lines, wherever others meet it; where they
    // are missing or null, as those of the cloud do, or else the scanning directions of the vertices. Does nothing
    // without a vertex, a point, a line or a length. Throws E_Escape.
    void LineConstrainedMeshing(const std::vector<Multiline>& lines, const std::vector<GVector3>& normals,
                                const PointCloud& cloud, double maxSegmentLength, double scale, Thermometer* progress);
    // Grows the surface from there over all vertices. The triangles that it had stay its first ones.
    void ExtractGlobalSurface(double scale, Thermometer* progress = nullptr);

    Mesh GetSurface() const;  // a new mesh each time
    // As lines of two points. After the global surface, all segments that aren't edges of it; before, those known.
    std::vector<Multiline> GetNonInsertedLines() const { return m_NonInserted; }

    // ---- Steps of the surface around the lines (ConstraintLinesFans.cpp)

    void ExtractSurfaceFromLines(const std::vector<TetraEdges>& pieces, double scale);
    // Where three or more pieces meet; the edges leave that vertex. "normals": one for each, or empty to be filled.
    void ExtractSurfaceFromCorners(const TetraEdges& edges, double scale, std::vector<GVector3>& normals);
    // The sector from one of them anticlockwise to another, without touching a vertex.
    void ExtractCornerSurface(const TetraEdge& first, const TetraEdge& second, const ExtractionOptions& options,
                              const TetraVertex* excluded);
    void ExtractSurfaceAlongLines(const TetraEdges& edges, double scale, bool closed);
    // At the vertex between two edges; true when it got a fan, or had one. keepVertices: no face may have another
    // vertex in its circle, and half a fan won't do where there could be a whole one.
    bool ExtractSurfaceAroundSeed(const TetraEdge& incoming, const TetraEdge& outgoing,
                                  const ExtractionOptions& options, bool keepVertices);
    void AddLinesAsNonInserted(const TetraEdge& incoming, const TetraEdge& outgoing);

private:
    GPolyVolum* m_Volume;
    GPolyCont m_Surface;
    std::vector<TetraEdges> m_LineEdges;  // by piece
    std::vector<Multiline> m_NonInserted;
    std::size_t m_RefusedCount = 0;  // so many of these, the first ones, aren't even edges of the tetrahedra
};

}  // namespace kyl::Data::Surface
