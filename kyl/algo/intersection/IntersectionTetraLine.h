// The tetrahedra that the straight way from one vertex of a tetrahedrization to another leads through.
//
// The walk leaves marks in the tetrahedra while it runs: one at a time for each tetrahedrization.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Surface {
class GPolyVolum;
}

namespace kyl::Algo::Intersection {

struct IntersectionTetraLine {
    struct Input {
        const Data::Surface::GPolyVolum& Tetrahedrization;
        const std::pair<Data::Primitive::TetraVertex*, Data::Primitive::TetraVertex*>& Edge;  // start and end
    };
    struct Output {
        std::vector<Data::Primitive::GTetrah*> Tetrahedra;  // from the start on; the last one has the end
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyTetrahedrization = 1,
        EdgeExists = 2,
        DegenerateEdge = 3,  // the ends are within the absolute accuracy
        WalkFailed = 4,      // as when the way meets an edge, or runs within a face
        ExceptionCaught = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

namespace IntersectionTetraLineHelpers {

using Data::Primitive::GTetFace;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;

// How a ray leaves a tetrahedron.
enum class IntersectionType : std::uint32_t {
    None = 0,  // not at all, or through an edge
    Face = 1,
    Vertex = 2,
};
constexpr int NoFace = -1;  // as the number of a GTetFace

// The tetrahedra that a walk has met bear a mark, and the functions below avoid them. Its caller clears the marks.
void ClearWalkMarks(const std::vector<GTetrah*>& tetras);

// Walks until the test accepts a tetrahedron, or there is no way on. It starts at the vertex opposite to the face, or,
// with NoFace, inside of the face's tetrahedron.
std::vector<GTetrah*> WalkOnTetra(GPointDouble start, const GPointDouble& end, const GTetFace& startFace,
                                  const std::function<bool(GTetrah*)>& stop);

// Where the ray from p leaves the tetrahedron that it entered by a face. The exit has NoFace unless the type is Face.
IntersectionType ComputeIntersectionTetrahEdgeFace(const GTetFace& entry, const GPointDouble& p,
                                                   const GVector3& direction, GTetFace& exit);
// The same for the ray from a vertex. "face" gets the one opposite to it; NoFace when the vertex isn't there.
IntersectionType ComputeIntersectionTetrahEdgeVertex(const GTetrah& t, const TetraVertex* v, const GVector3& direction,
                                                     int& face);
// Finds the tetrahedron that the ray from a vertex enters; along an edge, one of those around it. False unless there is
// just one way.
bool VisitTetraAroundVertex(const TetraVertex* v, const GVector3& direction, GTetFace& found, IntersectionType& type);

}  // namespace IntersectionTetraLineHelpers
}  // namespace kyl::Algo::Intersection
