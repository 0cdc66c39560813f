// Splits single edges of a mesh in their middle, and meshes anew around the new vertex. SubdivideMesh drives it.
//
// The splits are counted in passes: the edges of a new vertex wait for the next one. No vertex may leave the mesh
// during a pass. Splitting whatever is too long, pass after pass, comes to an end on any mesh.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
class TriangleSearchOctree;
}

namespace kyl::Algo::Polish {

class TriangleSplit {
public:
    using Mesh = Data::Surface::Mesh;
    using Triangle = Data::Primitive::Triangle;
    using SquareLengths = std::array<double, 3>;

    // Triangles stay whose normal has a cosine below the limit with that of the split one, or none above 0, and so
    // do marked edges.
    // Without splitFree, only edges between two selected triangles are split.
    TriangleSplit(double maximumLength, double cosineLimit, bool splitFree);
    ~TriangleSplit();

    // If wanted, before the first split: so that none makes triangles that cross others. The mesh, which has no octree,
    // gets one that only serves for this.
    void KeepSheetsApart(GPolyhedron& mesh, General::Thermometer* onlyForStop);
    void SetTargetSurface(const Mesh& mesh);  // new vertices go onto a copy of it; folds of 60 degrees stay
    // New vertices keep half the maximum length away from the polylines; without splitFree, also from the border of
    // the selected triangles. False, and the constraints stay as they were, when one has a point that isn't finite or
    // they can't be built.
    bool SetupBordersConstraints(const Mesh& mesh, const std::vector<Data::Line::Multiline>& lines);
    void NextIteration();

    // 0 for edges that aren't to be split now. True when one that is too long has to wait for the next pass.
    bool GetEdgesSquareLengths(const Triangle& t, SquareLengths& lengths) const;
    short GetEdgeToInvestigate(const SquareLengths& lengths) const;  // the longest, if it is too long; else -1
    // True: the triangle is gone. False: nothing is changed; it may work once longer edges nearby are split.
    bool SplitTriangleEdge(Triangle* t, short edge);

private:
    class Borders;

    Math::Algebra::GPointDouble GetNewVertexCoordinates(const Triangle& t, int edge) const;
    bool IsNewVertexAccepted(const Math::Algebra::GPointDouble& p) const;

    std::uint32_t m_Pass = 0;
    std::uint32_t m_FirstNewVertex = Data::Primitive::NoTableIndex;  // of this pass
    double m_SquareMaximum;
    double m_CosineLimit;
    bool m_SplitFree;
    Mesh m_Target;                                              // may be empty
    std::unique_ptr<Borders> m_Borders;                         // may be null
    Data::Primitive::TriangleSearchOctree* m_Narrow = nullptr;  // the mesh's; may be null
};

}  // namespace kyl::Algo::Polish
