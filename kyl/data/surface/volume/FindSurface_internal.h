// What the steps of surface extraction share. See GPolyVolum::FindSurface for the whole.
//
// The surface grows vertex by vertex. The vertices that wait stand in a queue, the largest fan quality first:
//
//     1e38          to be handled next: the start of a piece, or a vertex that was just extended and has a gap left
//     Requeued      its surroundings have changed, or a new level gives it another chance
//     less than it  deferred: its fan is ready, but better ones come first
//     0             the vertex isn't in the queue
//
// The quality is part of the order, so a vertex is inserted again, or erased, right after it changes.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/surface/volume/CurrentExtraction.h"
#include "kyl/data/surface/volume/ExtractionOptions.h"
#include "kyl/data/surface/volume/SeedSet.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface {
class GPolyCont;
}
namespace kyl::General {
class ThermProgress;
}

namespace kyl::Data::Surface::FindSurface_internal {

using Algo::Reconstruction::FindSurface::CurrentExtraction;
using Primitive::BlocInfoExtrSfr1;
using Primitive::GContTri;
using Primitive::GEdge;
using Primitive::GTetFace;
using Primitive::GTetNeighb;
using Primitive::GTetrah;
using Primitive::TetraVertex;

constexpr double Requeued = double(1e38f);
constexpr int TinyHole = 5;  // edges; holes up to this size are gaps of the extraction, not of the scan

inline BlocInfoExtrSfr1& Block(const TetraVertex* v) { return *v->ExtractionBlock(); }

inline bool VertexIsOnMeshAndNotOnBorder(const TetraVertex* v) { return Block(v).IsInsideMesh(); }
bool FaceIsOnMesh(const GTetFace& face);  // whether a corner is such a vertex
// Gathered on the first question. Valid until the extraction has done with the vertex.
std::vector<GTetrah*>* GetTetrasAroundVertex(const TetraVertex* v);
// Whether a vertex knows on which side the front of a surface with that normal is. A ray that grazes the surface
// doesn't tell: noise decides from which side it seems to come.
bool KnowsFront(const TetraVertex& v, const GVector3& normal);
// Turns the normal of a vertex on the border into that of the triangles there, itself among them, and to the scanner if
// the vertex knows the front, or nothing else tells it.
void OrientNormal(const TetraVertex& v, GVector3& normal);
// The normal of a vertex, told by the spheres around it, where they tell any.
struct CellNormal {
    GVector3 Normal;  // to either side
    bool IsOnSharpEdge;
    const GTetrah* Smallest;  // of the tetrahedra there
};
std::optional<CellNormal> FindNormalOfCell(const TetraVertex& v, const std::vector<GTetrah*>& tetras);
// Replaces the normal of a vertex where the spheres around it tell a better one. Only the first call counts.
void TakeNormalFromCell(TetraVertex* v);

// ---- The candidates around a vertex ----

// What a face is measured by: the options, and the surroundings of one vertex.
struct PrepareTriangleParams {
    const ExtractionOptions* options;
    double minWeight, freeLengthFactor, borderLengthFactor;  // given by the level
    GVector3 scanDirection;
    GVector3 normal;  // of length 1, or null
    double maxSquaredLength = 0.0;
    double scale = 0.0;  // the radius that the circle around a face should have
    bool useNormal = true;

    explicit PrepareTriangleParams(const ExtractionOptions& options);
    void CalculateParameters(const TetraVertex* v);
};

// The faces from which the fan around a vertex is chosen, and those that the surface has beside its gap there. The
// first serves FindSurface, the old extraction, which callers may still ask for; the other FindSurface_New and the
// extraction along constraint lines. They differ in what they take over: the new one never takes a face that has a
// triangle on its back, and closes gaps at vertices that the surface passes several times.
CurrentExtraction PrepareTriangleList(const TetraVertex* v, const ExtractionOptions& options);
CurrentExtraction PrepareTriangleList_New(const TetraVertex* v, const ExtractionOptions& options);
// Turns a face over, if the border of the surface runs against it.
void SelectOrientation(GTetFace& face);
// The triangle behind the gap that opens at a hole element: the surface may pass through its vertex several times.
GContTri* GetCorrespondingEndTriangle(const GEdge* e, const BlocInfoExtrSfr1* block);

// ---- The fan at one vertex ----

struct TriangleFan {
    std::vector<GTetFace*> faces;  // of the extraction, in anticlockwise order
    double score = 0.0;            // as TSurfaceExtractor gives it
};
// A fan for a vertex that the surface hasn't reached.
TriangleFan ExtractFree(TetraVertex* v, CurrentExtraction& extraction);
// Whether the fan that waits at v still fits. Drops it, with true, when it has a corner that isn't among the vertices.
bool VerifyOldExtraction(const TetraVertex* v, const std::vector<TetraVertex*>& vertices);
void DeleteListAroundAndReinitPoint(BlocInfoExtrSfr1* block);  // drops that fan
void RemovePoint(SeedSet& seeds, TetraVertex* first);          // takes the first seed out for good

// ---- Growing

using Extend = void (GPolyCont::*)(SeedSet&, bool&, std::vector<TetraVertex*>&, const ExtractionOptions&,
                                   General::ThermProgress&);
// Those of up to so many edges.
void CloseSmallHoles(GPolyCont& contour, int largest, const ExtractionOptions& options,
                     General::ThermProgress& progress, Extend extend);

// ---- As meshes, for debugging: into a file, or into a dump of that name ----

void SaveToFile(const std::vector<GTetFace*>& faces, const std::string& name);
void SaveToFile(const std::vector<GTetFace*>& faces, const IO::FilePath& path);
void SaveToFile(const std::vector<GTetNeighb>& faces, const std::string& name);

}  // namespace kyl::Data::Surface::FindSurface_internal
